import type { IdeInvokeResult } from '#shared/ipc/invoke.ts'
import type { JsonRecord } from '#shared/json/fields.ts'

/** Methods that pages can invoke, and who answers them. `Context` is what they need of the running program. */
export interface InvokeFamily<Context = unknown> {
  readonly methods: readonly string[]
  /** Only for one of `methods`. A failure reaches the page as the sentence that it carries. */
  handle(context: Context, method: string, params: JsonRecord): Promise<IdeInvokeResult>
}

export type InvokeHandler<Context> = (
  context: Context,
  params: JsonRecord,
) => IdeInvokeResult | Promise<IdeInvokeResult>

/** A family made of one handler for each method. */
export function invokeFamily<Context = unknown>(
  handlers: Readonly<Record<string, InvokeHandler<Context>>>,
): InvokeFamily<Context> {
  return {
    methods: Object.keys(handlers),
    handle: async (context, method, params) => handlers[method]!(context, params),
  }
}
