import { Schema } from 'effect'

/** The words in which the records of the protocol are written down. */

const extras = Schema.Record(Schema.String, Schema.Unknown)

export const text = Schema.String
export const flag = Schema.Boolean
export const anything = Schema.Unknown
export const number = Schema.Number
export const integer = Schema.Int
export const count = integer.check(Schema.isGreaterThanOrEqualTo(0))
export const { Array: list, Literal: is, Literals: oneOf, optionalKey: optional } = Schema
export const mapOf = <Value extends Schema.Top>(value: Value) => Schema.Record(Schema.String, value)
export const some = <Item extends Schema.Top>(item: Item) => list(item).check(Schema.isMinLength(1))

/** May be left out, and may be null. */
export const nullable = <Value extends Schema.Top>(value: Value) => optional(Schema.NullOr(value))

/** A text for which agents also have words of their own. */
export const word = (..._known: readonly string[]) => text

/** Every record can carry more than the protocol knows. */
export const record = <Fields extends Schema.Struct.Fields>(fields: Fields) =>
  Schema.Struct({ ...fields, _meta: nullable(extras) })

/** Something that is supported when it is there. */
export const ability = nullable(record({}))

type Variant = Schema.Struct<Schema.Struct.Fields>

/** One of several records, told apart by the value of one field. */
export const variants = <const Variants extends readonly Variant[]>(...all: Variants) => Schema.Union(all)

/** The same, and any other record whose field has a value that isn't known here. */
export function openVariants<const Variants extends readonly Variant[]>(tag: string, ...all: Variants) {
  const known: unknown[] = all.map(({ fields }) => {
    const field = fields[tag]
    return field && 'literal' in field ? field.literal : undefined
  })
  const isOther = Schema.makeFilter<Readonly<Record<string, unknown>>>(
    (value) => typeof value[tag] === 'string' && !known.includes(value[tag]),
  )
  return Schema.Union([...all, extras.check(isOther)])
}
