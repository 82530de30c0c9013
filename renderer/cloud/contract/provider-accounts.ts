/*
 * Declares accounts with model providers, their encrypted credentials, and the calls that keep
 * both up to date. Descriptions and secrets sit in two tables joined by `providerAccountId`, so
 * the user-facing calls can answer with the first alone, and secrets appear only in the results of
 * internal calls. A refresh runs in order: acquire the lock, then complete with the new secret or
 * release without one. A sign-in under way is saved in the secrets table, then read or consumed by
 * its flow id, and expired ones are cleaned up in batches.
 */
import {
  ExecutionScope,
  ProviderAccountStatus,
  ProviderAuthKind,
  ProviderBackend,
  ProviderKind,
  ProviderModelInfo,
} from '../records/provider-accounts.ts'
import { docOf, group, internalMutation, internalQuery, mutation, query, refusal, table } from './define.ts'
import { either, flag, list, maybe, number, oneOf, orNull, record, text, without } from './fields.ts'

/** Accounts with makers of models. Their credentials never leave the backend. */

const tables = {
  providerAccounts: table(
    {
      ...text('providerAccountId accountId'),
      ...maybe(text('teamId')),
      provider: ProviderKind,
      ...text('label'),
      authKind: ProviderAuthKind,
      ...maybe({ backend: ProviderBackend }),
      executionScope: ExecutionScope,
      ...maybe(text('desktopHostId')),
      ...text('identitySummary'),
      availableModels: list(ProviderModelInfo),
      status: ProviderAccountStatus,
      ...maybe({ ...text('statusDetail'), ...number('resetAtMs') }),
      ...number('updatedMs'),
    },
    {
      by_accountId: 'accountId updatedMs',
      by_providerAccountId: 'providerAccountId',
      by_account_providerAccountId: 'accountId providerAccountId',
      by_account_desktopHostId: 'accountId desktopHostId',
      by_desktopHostId: 'desktopHostId',
      by_teamId: 'teamId updatedMs',
    },
  ),
  /** A sign-in that is going on has the id of its flow as `providerAccountId`. */
  providerAccountSecrets: table(
    {
      ...text('providerAccountId accountId'),
      ...maybe({ recordKind: oneOf('credential pending_oauth') }),
      ...text('secretEnc keyVersion'),
      ...maybe(number('expiresAtMs refreshLockUntilMs')),
      ...number('updatedMs'),
    },
    {
      by_providerAccountId: 'providerAccountId',
      by_account_providerAccountId: 'accountId providerAccountId',
      by_accountId: 'accountId',
      by_expiresAtMs: 'expiresAtMs',
      by_recordKind_expiresAtMs: 'recordKind expiresAtMs',
    },
  ),
}
/**
 * Has no secret fields, which is why the user-facing queries can return it whole. A column added
 * to `providerAccounts` shows up in those answers too.
 */
const Account = docOf(tables.providerAccounts)
/**
 * Serves finished credentials and pending sign-ins alike, since both live in one table.
 * `recordKind` may be absent, so a reader can't count on it to tell them apart. Credentials can
 * carry `expiresAtMs` as well, so a search for expired sign-ins has to go by kind and time
 * together, as the index `by_recordKind_expiresAtMs` allows.
 */
const Secret = docOf(tables.providerAccountSecrets)

/** One that a computer has found in its own programs. */
const DiscoveredProviderAccount = record({
  ...text('providerAccountId'),
  provider: oneOf('anthropic openai google'),
  ...text('label identitySummary'),
  availableModels: list(ProviderModelInfo),
  ...maybe({ status: ProviderAccountStatus, ...text('statusDetail') }),
})

const ProviderAccountForbiddenError = refusal('ProviderAccountForbiddenError', text('reason'))
const InvalidProviderAccountError = refusal('InvalidProviderAccountError', text('reason'))

/**
 * Plain fields and not a record, so it can be a whole input or be spread into a larger one. The
 * pair matches the index `by_account_providerAccountId`, which ties each lookup to the owner and
 * not to the provider account's id alone.
 */
const account = text('accountId providerAccountId')
/** What a refreshed credential changes besides. */
const details = {
  ...text('statusDetail'),
  ...flag('clearStatusDetail'),
  ...number('resetAtMs'),
  ...flag('clearResetAt'),
}
/**
 * Completing or releasing a refresh declares no refusal, so the caller has to read `applied` to
 * learn whether the write took hold. For example, a worker that was given `lockUntilMs` 1060000
 * sends 1060000 back as `expectedLockUntilMs`; `account` may be missing from the answer.
 */
const ProviderAccountUpdateResult = record({ ...flag('applied'), ...maybe({ account: Account }) })
/**
 * Shared by the read and the consume call, so both address a sign-in in the same way. `flowId` is
 * what the secrets table holds as `providerAccountId`. The account is optional here, though saving
 * the sign-in requires it.
 */
const flow = { ...maybe(text('accountId')), ...text('flowId'), ...maybe(number('nowMs')) }
/**
 * Both halves are required. An account without a stored secret, as a locally discovered one can
 * be, doesn't fit this record, and null is the only other answer.
 */
const ProviderAccountWithSecret = record({ account: Account, secret: Secret })

/**
 * The schema doesn't tie the optional fields to the status, so check for `acquired` before using
 * `secret` or `account`. `locked` and `not_found` are ordinary answers and not errors.
 */
const RefreshLockResult = record({
  status: oneOf('acquired locked not_found'),
  ...maybe({ ...number('lockUntilMs'), secret: Secret, account: Account }),
})

/**
 * Hands the encrypted secret and its key version back from the delete call, for a caller that
 * still needs them once the row is gone. It is optional in that result, because an account may
 * have had no secret.
 */
const DeletedProviderSecret = record(text('accountId providerAccountId secretEnc keyVersion'))

/**
 * An omitted optional field can't say "remove this", and these inputs take no null. That is why
 * `statusDetail` and `resetAtMs` come with `clearStatusDetail` and `clearResetAt`: leaving out
 * `resetAtMs` and setting `clearResetAt` are two different requests. Completing a refresh requires
 * a `status` and a new secret, while releasing the lock takes neither as required. `nowMs` is
 * optional throughout, so a caller may supply the clock.
 */
export const providerAccounts = group('providerAccounts', {
  tables,
  functions: {
    list: query(maybe(text('teamId')), list(Account)),
    get: query(text('providerAccountId'), orNull(Account)),
    disconnect: mutation(text('providerAccountId'), record(flag('disconnected')), ProviderAccountForbiddenError),
    syncLocalDiscovered: mutation(
      { ...text('desktopHostId'), ...maybe(text('hostLabel')), accounts: list(DiscoveredProviderAccount) },
      list(Account),
      InvalidProviderAccountError,
    ),
    listInternal: internalQuery({ ...text('accountId'), ...maybe(text('teamId')) }, list(Account)),
    getAccountInternal: internalQuery(account, orNull(Account)),
    upsertAccountWithSecretInternal: internalMutation(
      {
        ...account,
        ...without(tables.providerAccounts.fields, 'updatedMs'),
        ...text('secretEnc keyVersion'),
        ...maybe(number('expiresAtMs nowMs')),
      },
      Account,
      either(ProviderAccountForbiddenError, InvalidProviderAccountError),
    ),
    upsertLocalDiscoveredInternal: internalMutation(
      {
        ...text('accountId desktopHostId'),
        ...maybe(text('hostLabel')),
        accounts: list(DiscoveredProviderAccount),
        ...maybe(number('nowMs')),
      },
      list(Account),
      InvalidProviderAccountError,
    ),
    getSecretInternal: internalQuery(account, orNull(ProviderAccountWithSecret)),
    /** One worker at a time refreshes a credential. It says until when, and shows that time when it is done. */
    acquireRefreshLockInternal: internalMutation(
      { ...account, ...maybe(number('lockTtlMs nowMs')) },
      RefreshLockResult,
    ),
    completeRefreshInternal: internalMutation(
      {
        ...account,
        ...maybe(number('expectedLockUntilMs')),
        ...text('secretEnc keyVersion'),
        ...maybe(number('expiresAtMs')),
        status: ProviderAccountStatus,
        ...maybe({
          ...details,
          availableModels: list(ProviderModelInfo),
          ...text('identitySummary'),
          ...number('nowMs'),
        }),
      },
      ProviderAccountUpdateResult,
    ),
    releaseRefreshLockInternal: internalMutation(
      {
        ...account,
        ...maybe({ ...number('expectedLockUntilMs'), status: ProviderAccountStatus, ...details, ...number('nowMs') }),
      },
      ProviderAccountUpdateResult,
    ),
    updateAccountMetadataInternal: internalMutation(
      {
        ...account,
        ...maybe({
          status: ProviderAccountStatus,
          ...details,
          availableModels: list(ProviderModelInfo),
          ...text('label identitySummary'),
          ...number('nowMs'),
        }),
      },
      orNull(Account),
      ProviderAccountForbiddenError,
    ),
    deleteAccountInternal: internalMutation(
      account,
      record({
        ...flag('deleted'),
        ...maybe({ deletedSecret: DeletedProviderSecret }),
      }),
      ProviderAccountForbiddenError,
    ),
    savePendingOAuthInternal: internalMutation(
      { ...text('accountId flowId secretEnc keyVersion'), ...number('expiresAtMs'), ...maybe(number('nowMs')) },
      record(flag('saved')),
    ),
    getPendingOAuthInternal: internalQuery(flow, orNull(Secret)),
    consumePendingOAuthInternal: internalMutation(flow, orNull(Secret)),
    cleanupExpiredPendingOAuthInternal: internalMutation(maybe(number('nowMs batchSize')), record(number('deleted'))),
  },
})
