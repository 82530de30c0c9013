/*
 * Declares the stored row, its indexes and the callable functions for environments, as schemas
 * alone. The row shape doubles, through `EnvironmentDoc`, as the answer of `list`, `get` and
 * `upsert`, so a field added to the table also reaches callers.
 */
import { Schema } from 'effect'
import { docOf, group, mutation, query, refusal, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, text } from './fields.ts'
import { RepoRef } from './thread-settings.ts'

/** What turns in the cloud run in: an image, repositories and a set-up command. */

const EnvironmentKind = oneOf('cloud self_hosted')

/**
 * Each index string is made of field names from the same table, so a renamed field has to be
 * renamed there too.
 */
const tables = {
  environments: table(
    {
      ...text('accountId envId'),
      ...maybe({ ...text('teamId projectId'), envKind: EnvironmentKind }),
      ...text('name description image'),
      repos: list(RepoRef),
      ...text('setupCommand'),
      ...maybe({ ...text('networkingJson packagesJson envKeyDigest'), ...number('archivedAtMs') }),
      ...flag('isDefault'),
      ...number('updatedMs'),
    },
    { by_account_envId: 'accountId envId', by_account_default: 'accountId isDefault', by_team: 'teamId updatedMs' },
  ),
}
export const EnvironmentDoc = docOf(tables.environments)

/**
 * `upsert` takes `description`, `image`, `setupCommand` and `isDefault` as optional, but the row
 * requires them, so its handler has to settle values before it stores or answers. An unknown
 * `envId` can come back as null from `get`, while `remove` has a refusal for it.
 */
export const environments = group('environments', {
  tables,
  functions: {
    list: query({}, list(EnvironmentDoc)),
    get: query(text('envId'), orNull(EnvironmentDoc)),
    upsert: mutation(
      {
        ...text('name'),
        repos: list(RepoRef),
        ...maybe({ ...text('envId teamId description image setupCommand'), ...flag('isDefault') }),
      },
      EnvironmentDoc,
      refusal('InvalidEnvironmentError', text('reason')),
    ),
    remove: mutation(text('envId'), Schema.Null, refusal('EnvironmentNotFoundError', text('envId'))),
  },
})
