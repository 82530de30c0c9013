import { Schema, Struct } from 'effect'

/**
 * The words in which the contract is written. A record lists types, each with the names of the fields that have it:
 * `{ ...text('accountId title'), ...maybe(number('keyEpoch')), status: DeviceStatus }`.
 */

/** The names in a text, parted by blanks. */
type Words<Names extends string> = Names extends `${infer First} ${infer Rest}` ? First | Words<Rest> : Names

const each =
  <Type extends Schema.Constraint>(type: Type) =>
  <const Names extends string>(names: Names) =>
    Object.fromEntries(names.split(' ').map((name) => [name, type])) as Record<Words<Names>, Type>

export const text = each(Schema.String)
export const number = each(Schema.Number)
export const flag = each(Schema.Boolean)
export const texts = each(Schema.Array(Schema.String))
/** Ids of files in the backend's storage. */
export const storedFile = each(Schema.String)

/** Fields that may be missing. Null is a value of its own, which they don't take. */
export const maybe = <const Fields extends Schema.Struct.Fields>(fields: Fields) => Struct.map(fields, Schema.optional)
/** Fields that are always there, but may be null. */
export const nullable = <const Fields extends Schema.Struct.Fields>(fields: Fields) => Struct.map(fields, Schema.NullOr)

export const record = Schema.Struct
export const list = Schema.Array
export const orNull = Schema.NullOr
export const textMap = Schema.Record(Schema.String, Schema.String)

export const oneOf = <const Values extends string>(values: Values) =>
  Schema.Literals(values.split(' ') as Words<Values>[])

/** Any of several records. */
export const either = <const Types extends readonly Schema.Constraint[]>(...types: Types) => Schema.Union(types)

/** All but some fields of a record. */
export const without = <Fields extends object, const Names extends string>(
  fields: Fields,
  names: Words<Names> extends keyof Fields ? Names : never,
) => Struct.omit(fields, names.split(' ') as (Words<Names> & keyof Fields)[])

/** Some fields of a record. */
export const only = <Fields extends object, const Names extends string>(
  fields: Fields,
  names: Words<Names> extends keyof Fields ? Names : never,
) => Struct.pick(fields, names.split(' ') as (Words<Names> & keyof Fields)[])
