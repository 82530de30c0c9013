import type { Effect } from 'effect'
import type { StoredAnswer } from '../parts.ts'
import type { AnswerWriter } from './answer-writer.ts'

/** What a running execution shares with those who look at its session meanwhile. */
export interface Turn {
  readonly sessionID: string
  /** The newest answer of this execution. */
  answer?: { readonly record: StoredAnswer; readonly writer: AnswerWriter }
}

/** Opens a part of a masked effect to interruption. */
export type Restore = <A, E, R>(effect: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
