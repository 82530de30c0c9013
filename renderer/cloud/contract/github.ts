/*
 * Declares an account's connection as two tables, a status row and a token row, both found by
 * `accountId`. `setConnectionInternal` takes the fields of both in one call but answers with the
 * status alone. `getTokenInternal` is the one function here whose result carries `tokenEnc`.
 */
import { Schema } from 'effect'
import { docOf, group, internalMutation, internalQuery, mutation, query, table } from './define.ts'
import { flag, maybe, number, orNull, text, texts } from './fields.ts'

/** The account's connection with GitHub. Its token never leaves the backend. */

const tables = {
  githubStatus: table(
    {
      ...text('accountId'),
      ...flag('connected'),
      ...maybe(text('login')),
      ...texts('scopes'),
      ...flag('needsReauth'),
      ...number('updatedMs'),
    },
    { by_accountId: 'accountId' },
  ),
  githubTokens: table(
    { ...text('accountId tokenEnc keyVersion'), ...maybe(number('expiresAtMs')), ...number('updatedMs') },
    { by_accountId: 'accountId' },
  ),
}
/**
 * Built from the status table alone, so what `getStatus` sends out has no token field; a field
 * added to that table would reach clients.
 */
export const GitHubStatusDoc = docOf(tables.githubStatus)

/**
 * `needsReauth` may be left out of `setConnectionInternal` although the status row requires it, so
 * the handler has to choose a value.
 */
export const github = group('github', {
  tables,
  functions: {
    getStatus: query({}, orNull(GitHubStatusDoc)),
    disconnect: mutation({}, Schema.Null),
    setConnectionInternal: internalMutation(
      {
        ...text('accountId'),
        ...flag('connected'),
        ...maybe(text('login')),
        ...texts('scopes'),
        ...maybe(flag('needsReauth')),
        ...text('tokenEnc keyVersion'),
        ...maybe(number('expiresAtMs')),
      },
      GitHubStatusDoc,
    ),
    getTokenInternal: internalQuery(text('accountId'), orNull(docOf(tables.githubTokens))),
  },
})
