import { Effect } from 'effect'
import { command } from '#platform/page/index.ts'
import { hostGlobals } from '../../host-bridge/host-globals.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import type { WorldwrightMessages } from '../model/messages/worldwright.ts'

const OpenWorldwright = command('vantrel/OpenWorldwright', () =>
  Effect.promise(async () => {
    await hostGlobals.__VANTREL_WORLDWRIGHT_HOST__?.openWindow()
  }),
)

/** The building game has a window of its own, which the main process opens. */
export const worldwrightHandlers: AppHandlers<WorldwrightMessages> = {
  RequestedWorldwright: (model) => [model, OpenWorldwright()],
}
