import type { Handlers, Request } from '#platform/page/index.ts'
import type { AppModel } from './app-model.ts'
import type { AppMessages } from './messages.ts'
import type { PageFacts } from './page-facts.ts'

/** The page's program, `VantrelApp`. */
export interface AppShape {
  props: { page: PageFacts }
  model: AppModel
  messages: AppMessages
  events: {}
}

/** The handlers of one table of messages: `const loginHandlers: AppHandlers<LoginMessages> = { … }`. */
export type AppHandlers<Table extends Partial<AppMessages>> = Handlers<AppShape, keyof Table & keyof AppMessages>

/** What a handler may ask for besides the next model. */
export type AppRequest = Request<AppShape>

/** The same as a list always, so that a caller can go on from it: `const [next, ...asked] = showConversation(…)`. */
export type AppStep = readonly [AppModel, ...ReadonlyArray<AppRequest | false | null | undefined>]
