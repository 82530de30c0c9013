/*
 * Runs a component's update handler for one message and returns the next model with the requests
 * it made, reduced to plain records that a test can compare. Nothing is carried out: the requests
 * are only described.
 */
import type { ComponentType, Definition, Fresh, Inputs, Message, Request } from './component.tsx'
import { handle } from './handlers.ts'
import type { AnyMessage, AnyShape, Shape } from './message.ts'

/** What a handler asked for, as a plain record. */
export type Asked =
  | { readonly event: object }
  | { readonly run: string; readonly args: unknown }
  | { readonly cancel: string }
  | { readonly focus: string }
  | { readonly tell: string; readonly message: object }

/** Handles one message as a component does, without a page. */
export function update<S extends Shape>(
  { definition }: ComponentType<S>,
  model: S['model'],
  message: Message<S>,
  props: Inputs<S>,
  fresh: Partial<Fresh> = {},
): { readonly model: S['model']; readonly asked: ReadonlyArray<Asked> } {
  // Counts anew in each call, so the first id is `id-1` every time. Values in `fresh` are spread
  // last and replace these defaults.
  let ids = 0
  const [next, requests] = handle(
    (definition as unknown as Definition<AnyShape>).update,
    message as AnyMessage,
    model,
    props,
    { now: 0, uuid: () => `id-${++ids}`, ...fresh },
  )
  return { model: next, asked: requests.map(asked) }
}

function asked(request: Request<AnyShape>): Asked {
  if ('_tag' in request) return { event: request }
  if ('run' in request) return { run: request.run, args: request.args }
  // Keeps the name of the share in place of the share itself.
  if ('tell' in request) return { tell: request.tell.name, message: request.message }
  return request
}
