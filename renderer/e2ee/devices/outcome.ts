import { messageOf } from '#shared/text/message-of.ts'
import { extractErrorText } from '../../base/error-text.ts'

/** What came of something that a person has asked for. */
export type Outcome<Success extends object> = ({ readonly ok: true } & Readonly<Success>) | Refusal

export interface Refusal {
  readonly ok: false
  /** For them. */
  readonly message: string
}

export const refusal = (error: unknown): Refusal => ({ ok: false, message: extractErrorText(messageOf(error)) })
