/*
 * Describes stored browser sessions and splits what can be read of them into two forms. Where
 * public calls and their twins return a session, it is a summary without the ciphertext and its
 * key version, whereas `getByIdInternal` gives the backend the whole document. `upsertEncrypted`
 * is the internal way in for the ciphertext, and no public call takes or returns it.
 */
import { BrowserHostKind, BrowserSessionStatus, BrowserStorageMode } from '../records/browser-sessions.ts'
import { docOf, group, internalMutation, internalQuery, mutation, query, refusal, table, twinsOf } from './define.ts'
import { either, flag, list, maybe, nullable, number, only, orNull, record, text, texts, without } from './fields.ts'

/** Browsers in which the person is signed in somewhere, lent to agents. Their cookies never leave the backend. */

const tables = {
  browserSessions: table(
    {
      ...text('sessionId accountId origin label'),
      status: BrowserSessionStatus,
      storageMode: BrowserStorageMode,
      hostKind: BrowserHostKind,
      ...texts('grantedOrigins'),
      ...maybe(text('previewSessionId')),
      ...number('cookieCount'),
      ...maybe(text('ciphertextEnc keyVersion')),
      ...number('lastUsedAtMs createdAtMs'),
      ...maybe(number('expiresAtMs')),
      ...number('updatedAtMs'),
    },
    {
      by_sessionId: 'sessionId',
      by_accountId: 'accountId lastUsedAtMs',
      by_account_sessionId: 'accountId sessionId',
      by_account_origin: 'accountId origin',
    },
  ),
}
const { fields } = tables.browserSessions
/**
 * What remains of the table goes to pages through `listByAccount`, `getById` and `touchLastUsed`,
 * so a further secret field has to be left out here as well.
 */
const Summary = record({ ...without(fields, 'ciphertextEnc keyVersion'), ...nullable(number('expiresAtMs')) })

const BrowserSessionForbiddenError = refusal('BrowserSessionForbiddenError', text('reason'))

const functions = {
  listByAccount: query({}, list(Summary)),
  getById: query(text('sessionId'), orNull(Summary)),
  touchLastUsed: mutation(
    { ...text('sessionId'), ...maybe(number('nowMs')) },
    orNull(Summary),
    BrowserSessionForbiddenError,
  ),
  revoke: mutation(
    { ...text('sessionId'), ...maybe(number('nowMs')) },
    record(flag('revoked')),
    BrowserSessionForbiddenError,
  ),
  wipeAll: mutation({}, record(number('wipedCount'))),
}
const twins = twinsOf(functions)

/**
 * Twins are picked by name, since `getByIdInternal` is written by hand with a fuller answer. A new
 * public function has no twin in the group until its name is added. In `upsertEncrypted` the later
 * spread makes `lastUsedAtMs` and `createdAtMs` optional and lets `expiresAtMs` be null, in place
 * of the table's forms.
 */
export const browserSessions = group('browserSessions', {
  tables,
  functions: {
    ...functions,
    ...only(twins, 'listByAccountInternal'),
    getByIdInternal: internalQuery(text('accountId sessionId'), orNull(docOf(tables.browserSessions))),
    upsertEncrypted: internalMutation(
      {
        ...text('accountId'),
        ...without(fields, 'updatedAtMs'),
        ...maybe({ ...number('lastUsedAtMs createdAtMs'), ...nullable(number('expiresAtMs')), ...number('nowMs') }),
      },
      Summary,
      either(BrowserSessionForbiddenError, refusal('InvalidBrowserSessionError', text('reason'))),
    ),
    ...only(twins, 'touchLastUsedInternal revokeInternal wipeAllInternal'),
  },
})
