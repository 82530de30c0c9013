import { Effect } from 'effect'
import { EngineToolError } from '#platform/engine/index.ts'
import { messageOf } from '#shared/text/message-of.ts'

/** A promise's work as part of a tool: the model reads what it fails with. */
export const toolWork = <Result>(work: (signal: AbortSignal) => Promise<Result>) =>
  Effect.tryPromise({ try: work, catch: (error) => new EngineToolError({ message: messageOf(error) }) })
