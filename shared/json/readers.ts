import { booleanOf, type JsonRecord, listOf, numberOf, recordOf, textOf } from './fields.ts'

/**
 * Reads records that another process sends, field by field: a field that is missing or has the wrong type gets its
 * default, so that one odd value never costs the rest. A record is a table of readers, `recordReader({ id: text() })`.
 */
export type Reader<Value> = (value: unknown) => Value

export const text =
  (fallback = ''): Reader<string> =>
  (value) =>
    textOf(value) ?? fallback

/** Without blanks around; nothing left counts as missing. */
export const trimmed =
  (fallback = ''): Reader<string> =>
  (value) =>
    textOf(value)?.trim() || fallback

/** Zero counts as missing, where a fallback is given. */
export const number =
  (fallback = 0): Reader<number> =>
  (value) =>
    numberOf(value) || fallback

/** Whole and not negative. */
export const count: Reader<number> = (value) => Math.max(0, Math.trunc(numberOf(value) ?? 0))

export const percentage: Reader<number> = (value) => Math.min(100, Math.max(0, numberOf(value) ?? 0))

export const flag =
  (fallback = false): Reader<boolean> =>
  (value) =>
    booleanOf(value) ?? fallback

export const oneOf =
  <const Values extends readonly string[]>(values: Values, fallback: Values[number]): Reader<Values[number]> =>
  (value) =>
    values.find((known) => known === value) ?? fallback

/** Null when there is nothing to read, or only an empty text. */
export const textOrNull: Reader<string | null> = (value) => textOf(value)?.trim() || null
export const numberOrNull: Reader<number | null> = (value) => numberOf(value) ?? null

/** Undefined when there is nothing to read. */
export const maybeText: Reader<string | undefined> = textOf
export const maybeNumber: Reader<number | undefined> = numberOf
export const maybeFlag: Reader<boolean | undefined> = booleanOf

export const list =
  <Item>(read: Reader<Item | null | undefined>): Reader<readonly Item[]> =>
  (value) =>
    listOf(value, read)

export const maybeList =
  <Item>(read: Reader<Item | null | undefined>): Reader<readonly Item[] | undefined> =>
  (value) =>
    Array.isArray(value) ? listOf(value, read) : undefined

export const maybeRecord =
  <Value extends object>(read: (told: JsonRecord) => Value): Reader<Value | undefined> =>
  (value) => {
    const told = recordOf(value)
    return told && read(told)
  }

/** What is no record is read as an empty one. */
export function recordReader<Value extends object>(
  fields: {
    readonly [Name in keyof Value]-?: Reader<Value[Name]>
  },
): (value: unknown) => Value {
  const readers = Object.entries<Reader<unknown>>(fields)
  return (value) => {
    const told: JsonRecord = recordOf(value) ?? {}
    const read: Record<string, unknown> = {}
    for (const [name, reader] of readers) {
      const field = reader(told[name])
      if (field !== undefined) read[name] = field
    }
    return read as Value
  }
}
