import { Schema } from 'effect'
import { maybe, number, text } from './fields.ts'

/** The form of the realtime backend's contract: groups of tables and of functions. */

type Type = Schema.ConstraintDecoder<unknown>
type Fields = { readonly [name: string]: Type }

export interface Table<Record extends Fields = Fields> {
  readonly fields: Record
  readonly indexes: Indexes
}

/** Each goes by some fields of the table, in the order in which they stand. */
type Indexes = Readonly<Record<`by_${string}`, string | SearchIndex | VectorIndex>>
type SearchIndex = { readonly search: string; readonly filters: string }
type VectorIndex = { readonly vector: string; readonly dimensions: number; readonly filters: string }

export const table = <const Record extends Fields>(fields: Record, indexes: Indexes): Table<Record> => ({
  fields,
  indexes,
})

/** A stored document, with the two fields that the backend adds. */
export const docOf = <Record extends Fields>({ fields }: Table<Record>) =>
  Schema.Struct({ ...text('_id'), ...number('_creationTime'), ...fields })

export interface BackendFunction<
  Kind extends string = string,
  Args extends Fields = Fields,
  Result extends Type = Type,
  Error extends Type = Type,
> {
  readonly kind: Kind
  readonly args: Schema.Struct<Args>
  readonly result: Result
  /** What it can refuse with. */
  readonly error: Error
}

/** How a function of the backend refuses: a record with a `_tag`. */
export const refusal = Schema.TaggedStruct

export const UnauthenticatedError = refusal('UnauthenticatedError', maybe(text('reason')))
export const SessionRevokedError = refusal('SessionRevokedError', { ...text('sid'), ...number('revokedAtMs') })

/** Anybody may call it who is signed in. It acts for their account. */
const publicFunction =
  <const Kind extends string>(kind: Kind) =>
  <const Args extends Fields, Result extends Type, Error extends Type = Schema.Never>(
    args: Args,
    result: Result,
    error?: Error,
  ) => ({
    kind,
    args: Schema.Struct(args),
    result,
    error: Schema.Union([error ?? Schema.Never, UnauthenticatedError, SessionRevokedError]),
  })

/** Only the backend itself calls it. */
const internalFunction =
  <const Kind extends string>(kind: Kind) =>
  <const Args extends Fields, Result extends Type, Error extends Type = Schema.Never>(
    args: Args,
    result: Result,
    error?: Error,
  ) => ({ kind, args: Schema.Struct(args), result, error: error ?? Schema.Never })

export const query = publicFunction('query')
export const mutation = publicFunction('mutation')
export const internalQuery = internalFunction('internalQuery')
export const internalMutation = internalFunction('internalMutation')
export const internalAction = internalFunction('internalAction')

type PublicFunction = BackendFunction<'query' | 'mutation', Fields, Type, Schema.Union<readonly [Type, Type, Type]>>

/** The same for the backend's own use, which says for whom it acts. */
type Twin<Public extends PublicFunction> = BackendFunction<
  Public['kind'] extends 'query' ? 'internalQuery' : 'internalMutation',
  { readonly accountId: Schema.String } & Public['args']['fields'],
  Public['result'],
  Public['error']['members'][0]
>

/** Each public function once more, as `…Internal`. */
export const twinsOf = <const Functions extends Readonly<Record<string, PublicFunction>>>(functions: Functions) =>
  Object.fromEntries(
    Object.entries(functions).map(([name, { kind, args, result, error }]) => [
      `${name}Internal`,
      (kind === 'query' ? internalQuery : internalMutation)(
        { ...text('accountId'), ...args.fields },
        result,
        error.members[0],
      ),
    ]),
  ) as { readonly [Name in keyof Functions & string as `${Name}Internal`]: Twin<Functions[Name]> }

/** Gives each function its address, by which it is called. */
export const group = <
  const Name extends string,
  const Tables extends Readonly<Record<string, Table>>,
  const Functions extends Readonly<Record<string, BackendFunction>>,
>(
  name: Name,
  { tables, functions }: { readonly tables: Tables; readonly functions: Functions },
) => ({
  name,
  tables,
  functions: Object.fromEntries(
    Object.entries(functions).map(([key, definition]) => [key, { ...definition, address: `${name}:${key}` }]),
  ) as { readonly [Key in keyof Functions & string]: Functions[Key] & { readonly address: `${Name}:${Key}` } },
})
