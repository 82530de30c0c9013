/*
 * Checks the contract as plain data, without a running backend. All groups are flattened into one
 * list of functions and one of tables, and the tests go over these for counts, index fields and
 * secrets in results. The last test tries the schemas of one group on sample values.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { CloudBackendSpec, cloudBackendApi } from './cloud-backend.ts'
import type { BackendFunction, Table } from './define.ts'

interface Group {
  readonly tables: Readonly<Record<string, Table>>
  readonly functions: Readonly<Record<string, BackendFunction & { readonly address: string }>>
}
const groups: readonly Group[] = Object.values(CloudBackendSpec)
const functions = groups.flatMap((group) => Object.values(group.functions))
const tables = groups.flatMap((group) => Object.entries(group.tables))

test('the backend has all its tables and functions', () => {
  const countOf = (kind: string) => functions.filter((known) => known.kind === kind).length
  expect(groups).toHaveLength(38)
  // The set counts a name once, even if two groups list a table under it.
  expect(new Set(tables.map(([name]) => name)).size).toBe(87)
  // The numbers follow the order of the kinds before them, 509 functions in all. Adding or
  // removing a function means changing its number here.
  expect(['query', 'mutation', 'internalQuery', 'internalMutation', 'internalAction'].map(countOf)).toEqual([
    55, 84, 141, 226, 3,
  ])
  expect(cloudBackendApi.public.accounts.me.address).toBe('accounts:me')
})

test('an index goes by fields that its table has', () => {
  // Index names and fields are joined into one run of words. `by_embedding` of the context chunks
  // yields `by_embedding embedding 1536 scope ownerId` and so on: the name drops out by its
  // prefix, the number by its digits, and the rest must be fields. An index named without `by_`
  // would itself be reported.
  const strangers = tables.flatMap(([name, { fields, indexes }]) =>
    Object.entries(indexes)
      .flatMap(([index, by]) => [index, typeof by === 'string' ? by : Object.values(by).join(' ')])
      .join(' ')
      .split(' ')
      .filter((word) => !word.startsWith('by_') && !/^\d+$/.test(word) && !(word in fields))
      .map((word) => `${name}: ${word}`),
  )
  expect(strangers).toEqual([])
})

test('no public function gives a secret that the backend keeps', () => {
  // The check goes by quoted names that end in `Enc` in the written-out result schema, so a stored
  // secret must bear that suffix to be covered.
  const open = functions
    .filter(({ kind }) => kind === 'query' || kind === 'mutation')
    .filter(({ result }) => /"\w+Enc"/.test(JSON.stringify(Schema.toRepresentation(result))))
    .map(({ address }) => address)
  // The devices themselves seal the history of their keys.
  expect(open).toEqual(['e2eeDevices:revokeE2eeDevice', 'e2eeDevices:getEpochChain'])
})

test('a field that may be missing is not null, and a twin says for whom it acts', () => {
  const { projects } = cloudBackendApi.internal
  const takes = Schema.is(projects.list.args)
  expect([{}, { teamId: 't' }, { teamId: null }].map((args) => takes(args))).toEqual([true, true, false])
  expect(Object.keys(projects.listInternal.args.fields)).toEqual(['accountId', 'teamId', 'includeArchived'])
  // The twin acts for a named account instead of a session, so a revoked session is not among its
  // refusals.
  const refusal = { _tag: 'SessionRevokedError', sid: 's', revokedAtMs: 1 }
  expect(Schema.is(projects.remove.error)(refusal)).toBe(true)
  expect(Schema.is(projects.removeInternal.error)(refusal)).toBe(false)
})
