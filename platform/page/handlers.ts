import type { Fresh, Handlers, Inputs, Next, Request, WithRequests } from './component.tsx'
import type { AnyMessage, AnyShape } from './message.ts'

type Both<A, B> = {
  readonly [Tag in keyof A | keyof B]: Tag extends keyof A
    ? Tag extends keyof B
      ? 'This tag is in two tables.'
      : A[Tag]
    : B[Tag & keyof B]
}

/** The table that `mergeHandlers` makes of several. */
export type Merged<Tables> = Tables extends readonly [infer First, ...infer Rest] ? Both<First, Merged<Rest>> : {}

/** One update table from several; each tag must be in exactly one. */
export function mergeHandlers<const Tables extends ReadonlyArray<object>>(...tables: Tables): Merged<Tables> {
  const merged: Record<string, unknown> = {}
  for (const table of tables) {
    for (const [tag, handler] of Object.entries(table)) {
      if (tag in merged) throw new Error(`Two update tables handle ${tag}.`)
      merged[tag] = handler
    }
  }
  return merged as Merged<Tables>
}

/** Calls the handler of a message; returns the next model and what the handler asked for. */
export function handle(
  handlers: Handlers<AnyShape>,
  { _tag, ...payload }: AnyMessage,
  model: object,
  inputs: Inputs<AnyShape>,
  fresh: Fresh,
): readonly [model: object, requests: ReadonlyArray<Request<AnyShape>>] {
  const handler = handlers[_tag]
  if (!handler) throw new Error(`There is no handler for ${_tag}.`)
  const next = handler(model, payload, inputs, fresh)
  if (!isWithRequests(next)) return [next, []]
  const [newModel, ...requests] = next
  return [newModel, requests.filter((request) => !!request)]
}

const isWithRequests = (next: Next<AnyShape>): next is WithRequests<AnyShape> => Array.isArray(next)
