/*
 * Mounts AppView as a running program with the app's own handlers, commands and shortcuts, but
 * without cloud sync, and offers short ways to find, click and await elements by test id. A test's
 * model is laid over the `local` defaults, and messages sent to the program pass through the same
 * update as in the app.
 */
import { Layer } from 'effect'
import { expect, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { appCommands } from '../../app/commands/app-commands.ts'
import { CloudWriter } from '../../app/commands/cloud-writer.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import type { AppShape } from '../../app/model/app-shape.ts'
import { shortcutKeys } from '../../app/subscriptions/shortcuts.ts'
import { appHandlers } from '../../app/update/app-handlers.ts'
import { desktop, local } from '../../app/update/tell.fixture.ts'
import { withoutCloudSync } from '../../cloud/sync/cloud-sync.ts'
import { AppView } from './app-view.tsx'

const services = Layer.provide(appCommands, Layer.merge(withoutCloudSync, CloudWriter.layer))

interface Surroundings {
  readonly narrow?: boolean
  /** Handlers that answer as the host would. */
  readonly answers?: Partial<typeof appHandlers>
}

/** The page's program without a host, as it is after some time of use. */
export function open(model: Partial<AppModel>, { narrow = false, answers }: Surroundings = {}) {
  const program = component<AppShape>('Program', {
    init: () => ({ ...local, ...model }),
    update: { ...appHandlers, ...answers },
    subscriptions: () => [shortcutKeys],
    view: AppView,
  })
  return show(program, { page: { ...desktop, narrow: () => narrow } }, services)
}

/**
 * Looks the element up anew each time, since a drawing may have replaced it. It gives null if
 * there is none.
 */
export const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`)
export const click = (testId: string) => userEvent.click(find(testId)!)
export const hasFocus = (testId: string) => vi.waitFor(() => expect(document.activeElement).toBe(find(testId)))
