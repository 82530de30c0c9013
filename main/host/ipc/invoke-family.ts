import type { Answer, CallTable, Said } from '#shared/ipc/calls/call.ts'
import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import type { JsonRecord } from '#shared/json/fields.ts'

/** Answers to calls of pages, by name. A failure reaches the page as the sentence that it carries. */
export type Invokes = Readonly<Record<string, (said: JsonRecord) => Promise<IdeInvokeResult>>>

/** One handler for each call of an area. Of what a page says only the names are sure, the values are `unknown`. */
export type InvokeHandlers<Calls, Host> = {
  readonly [Name in keyof Calls]: (host: Host, said: Unchecked<Said<Calls[Name]>>) => MaybeLater<Told<Calls[Name]>>
}

type Unchecked<Fields> = { readonly [Name in keyof Fields]?: unknown }
type MaybeLater<Value> = Value | Promise<Value>
/** An answer without `ok` is a good one. */
type Told<Call> =
  (Answer<Call> & { readonly ok?: true }) | ({ readonly ok: boolean; readonly error?: string } & Partial<Answer<Call>>)

/** Answers the calls of an area. `current` gives the host anew for each call. */
export function invokeFamily<Calls extends CallTable<Calls>, Host = unknown>(handlers: InvokeHandlers<Calls, Host>) {
  const all = Object.entries(handlers) as [string, (host: Host, said: JsonRecord) => MaybeLater<object | undefined>][]
  return (current: () => Host): Invokes =>
    Object.fromEntries(
      all.map(([name, handle]) => [name, async (said) => ({ ok: true, ...(await handle(current(), said)) })]),
    )
}
