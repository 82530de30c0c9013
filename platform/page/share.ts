import type { AnyMessage, Tagged } from './message.ts'

/** A value that a component offers to all components below it, which may report back to it and message it. */
export interface Share<Value = unknown, Report = unknown, Messages = unknown> {
  readonly name: string
  /** For the compiler only; never there. */
  readonly carries?: { readonly value: Value; readonly report: Report; readonly messages: Messages }
}

/** Declares a shared value. `Messages` are tags that the offering component handles. */
export const share = <Value, Report = never, Messages = {}>(name: string): Share<Value, Report, Messages> => ({ name })

/** Asks to send a message to the nearest component above that offers the share. */
export interface Tell {
  readonly tell: Share
  readonly message: AnyMessage
}

export const tell = <Messages extends object>(
  to: Share<unknown, unknown, Messages>,
  message: Tagged<Messages, keyof Messages & string>,
): Tell => ({ tell: to, message })
