import { Effect, Schema } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { cloudRequest, HttpJsonError, type HttpMethod } from '../http-json.ts'

/** Asks the cloud for an answer of a certain shape. An answer that has another one is a failure, too. */
export const askFor = <Shape extends Schema.ConstraintDecoder<unknown>>(
  shape: Shape,
  method: HttpMethod,
  path: string,
  body?: object,
): Effect.Effect<Shape['Type'], HttpJsonError> =>
  Effect.flatMap(cloudRequest(method, path, body), (answer) =>
    Effect.mapError(
      Schema.decodeUnknownEffect(shape)(answer),
      (error) => new HttpJsonError({ message: messageOf(error), status: 200 }),
    ),
  )

/** An address with those fields of a search that have something in them. */
export function withSearch(path: string, fields: Readonly<Record<string, string | null | undefined>>): string {
  const search = new URLSearchParams()
  for (const [name, value] of Object.entries(fields)) if (value?.trim()) search.set(name, value.trim())
  return search.size > 0 ? `${path}?${search}` : path
}

/** A part of an address. */
export const segment = (id: string): string => encodeURIComponent(id.trim())
