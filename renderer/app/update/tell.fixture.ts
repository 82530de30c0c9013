/*
 * Lets tests run the page's handlers without a page. `tell` passes a message through a program
 * made of the real handlers, and `told` unpacks a step that a function returned; both give the
 * next model and the commands by short name. The models and builders here are shared starting
 * points that tests spread and change, so a new default affects each test that uses it.
 */
import { component } from '#platform/page/index.ts'
import { update } from '#platform/page/testing.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { type AppModel, initAppModel } from '../model/app-model.ts'
import type { AppShape, AppStep } from '../model/app-shape.ts'
import type { AppMsg } from '../model/messages.ts'
import type { AppMessage } from '../model/transcript.ts'
import { appHandlers } from './app-handlers.ts'

export const desktop = { desktop: true, narrow: () => false }
export const web = { desktop: false, narrow: () => false }

/**
 * Made with the same desktop facts that `tell` takes unless told otherwise.
 */
export const atStart: AppModel = initAppModel(desktop)

export const signedIn: AppModel = {
  ...atStart,
  authState: 'signed_in',
  authAccountId: 'acc',
  hydratedAccountId: 'acc',
  cwd: '/p',
}

export const local: AppModel = { ...atStart, authState: 'local_only', selectedModel: 'agent-tavik/agent-tavik' }

/**
 * A finished message by default. `more` comes last and so overrides any field, the text included.
 */
export const message = (id: string, role: AppMessage['role'], text: string, more: Partial<AppMessage> = {}) => ({
  id,
  role,
  text,
  rawText: text,
  activity: [],
  errorText: '',
  startedAtMs: 0,
  durationMs: null,
  streaming: false,
  fadeActive: false,
  ...more,
})

export const summary = (
  id: string,
  updatedMs: number,
  more: Partial<ConversationSummary> = {},
): ConversationSummary => ({
  id,
  title: id,
  workspace: '',
  sourceDevice: '',
  updatedMs,
  ...more,
})

export const idsOf = (items: readonly { id: string }[]) => items.map(({ id }) => id)

/** What came of a message: the next model, and the commands that were asked for, by their short names. */
export interface Told {
  readonly model: AppModel
  readonly asked: readonly (readonly [name: string, args: unknown])[]
}

/**
 * Handlers are all that counts here, so nothing is rendered.
 */
const program = component<AppShape>('Handlers', {
  init: () => atStart,
  update: appHandlers,
  view: () => null,
})

/** Handles a message as the page's program does. It is second 1; new ids are `id-1`, `id-2`, … */
export function tell(model: AppModel, message: AppMsg, page = desktop): Told {
  const { model: next, asked } = update(program, model, message, { page }, { now: 1000 })
  // Requests without a `run` are left out, so `asked` doesn't show them. The order of the others
  // is kept, and tests rely on it.
  return { model: next, asked: asked.flatMap((request) => ('run' in request ? [named(request)] : [])) }
}

/** The same for a step that a function has made. */
export const told = ([model, ...requests]: AppStep): Told => ({
  model,
  asked: requests.flatMap((request) => (request && 'run' in request ? [named(request)] : [])),
})

/**
 * Only the prefix goes; the arguments are handed on unchanged.
 */
const named = ({ run, args }: { run: string; args: unknown }) => [run.replace('vantrel/', ''), args] as const

/**
 * For tests that care which commands were asked for and in what order, but not about their
 * arguments.
 */
export const namesOf = ({ asked }: Told): readonly string[] => asked.map(([name]) => name)
