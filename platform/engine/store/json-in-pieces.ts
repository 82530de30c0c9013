import { Predicate } from 'effect'

const pieceLength = 200_000

/** How many characters the texts in a value have. */
export function textLength(value: unknown): number {
  if (typeof value === 'string') return value.length
  let length = 0
  if (Predicate.isObjectOrArray(value)) for (const key in value) length += textLength(value[key])
  return length
}

/** The value as JSON, for a file. Its long texts come in pieces, so that others are answered while they are written. */
export function* jsonInPieces(value: unknown): Generator<string> {
  if (typeof value === 'string' && value.length > pieceLength) {
    yield '"'
    for (let start = 0; start < value.length; start += pieceLength)
      yield JSON.stringify(value.slice(start, start + pieceLength)).slice(1, -1)
    yield '"'
  } else if (Array.isArray(value)) {
    yield '['
    for (const [index, entry] of value.entries()) {
      if (index > 0) yield ','
      yield* jsonInPieces(entry)
    }
    yield ']'
  } else if (Predicate.isObject(value)) {
    const fields = Object.entries(value).filter(([, field]) => field !== undefined)
    yield '{'
    for (const [index, [key, field]] of fields.entries()) {
      yield `${index > 0 ? ',' : ''}${JSON.stringify(key)}:`
      yield* jsonInPieces(field)
    }
    yield '}'
  } else yield JSON.stringify(value) ?? 'null'
}
