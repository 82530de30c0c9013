/*
 * Declares what the backend stores about accounts and which functions read or change it; nothing
 * is carried out here. The records of the tables are reused as results, and smaller records such
 * as the credit status are shared by several answers. The public functions take no account id as
 * an argument, while many of the internal ones name the account they act on. Times and amounts
 * carry their unit at the end of their name.
 */
import { Schema } from 'effect'
import { PushPreferences } from '../records/push.ts'
import { docOf, group, internalMutation, internalQuery, mutation, query, refusal, table } from './define.ts'
import { flag, list, maybe, nullable, number, oneOf, orNull, record, text, textMap } from './fields.ts'

/** Accounts: their profile, devices, sign-ins, credits and referrals. */

const AccountPreferences = record({
  ...maybe(text('defaultModel defaultEnvironmentId theme')),
  ...maybe({ notifications: PushPreferences }),
  ...maybe({ activityLogMode: oneOf('show_all hide_successful hide_all zen') }),
  ...maybe(number('autoSettleInactiveDays')),
  ...maybe({ keybindings: textMap }),
})

const AccountPlan = oneOf('local pro enterprise')
const OfflineSyncPreference = oneOf('local_only selective all')

/**
 * Each index lists its fields in order, and Convex matches them from the left: `by_account_device`
 * finds one device of an account, but can't look up a device id alone. In the balances, `paidMsat`
 * and `promoMicros` have different units, so they can't be added as they are.
 */
const tables = {
  accountBalances: table(
    {
      ...text('accountId'),
      ...number('paidMsat promoMicros'),
      ...nullable(number('promoNearestExpiryMs')),
      ...number('updatedMs'),
    },
    { by_accountId: 'accountId' },
  ),
  accounts: table(
    {
      ...text('accountId'),
      ...maybe(text('email displayName avatarUrl workosOrgId')),
      ...maybe({ plan: AccountPlan }),
      ...maybe({ offlineSyncPreference: OfflineSyncPreference }),
      ...maybe({ preferences: AccountPreferences }),
      ...number('updatedMs'),
    },
    { by_accountId: 'accountId', by_email: 'email' },
  ),
  /** The keys are those that the device encrypts and signs with. */
  devices: table(
    {
      ...text('accountId deviceId name platform'),
      ...maybe(text('kemPublicKeyB64 sigPublicKeyB64')),
      ...maybe({ status: oneOf('pending active revoked') }),
      ...maybe(text('approvedByDeviceId approvalSig')),
      ...maybe(number('lastCommittedDeviceOpSeq revokedAtMs')),
      ...number('lastSyncMs createdMs'),
    },
    { by_account: 'accountId', by_account_device: 'accountId deviceId', by_account_status: 'accountId status' },
  ),
  referralStats: table(
    {
      ...text('accountId code'),
      ...maybe(text('vanityHandle')),
      ...number('pendingCount activatedCount earnedMicros kickbackMicros updatedMs'),
    },
    { by_accountId: 'accountId' },
  ),
}
/**
 * These records follow from the tables, so a field added to a table also changes the results of
 * the functions that return its rows.
 */
const Profile = docOf(tables.accounts)
const Balance = docOf(tables.accountBalances)
const ReferralStats = docOf(tables.referralStats)
export const DeviceDoc = docOf(tables.devices)

const SessionRevocation = record({ ...text('sid'), ...number('revokedAtMs') })

/**
 * `expired` and `exhausted` are told apart, since a grant can run out of time with an amount
 * remaining.
 */
const StarterGrant = record({
  ...text('grantId githubUserId githubLogin'),
  ...number('initialMicros remainingMicros activeMicros grantedAtMs expiresAtMs'),
  ...flag('expired exhausted'),
})

/**
 * `starterGrant` and `nearestExpiryMs` are null when there is none, not left out.
 * `starterClaimsUsed` and `starterClaimsCap` are counts of claims, not amounts of money.
 */
const CreditStatus = record({
  ...text('accountId'),
  ...number('balanceUsdMicros'),
  ...flag('starterClaimed'),
  starterGrant: orNull(StarterGrant),
  ...number('starterClaimsUsed starterClaimsCap'),
  ...flag('starterCapReached'),
  ...nullable(number('nearestExpiryMs')),
  ...number('updatedMs'),
})

/** `debit` is what a turn has cost. */
const CreditLedgerEntry = record({
  ...text('entryId accountId'),
  ...maybe(nullable(text('teamId actorAccountId'))),
  kind: oneOf('grant debit'),
  ...number('deltaMicros amountMicros balanceAfterMicros'),
  ...text('reason'),
  ...nullable(text('model conversationId turnId grantId stopReason')),
  ...number('inputTokens outputTokens cachedTokens reasoningTokens createdAtMs'),
})

/**
 * Plain fields rather than a record, so that the results for an account and for a team can both
 * spread them. The status is required even when `ok` is false; only `code` and `message` may be
 * missing.
 */
const grantOutcome = {
  ...text('grantId'),
  ...number('amountMicros expiresAtMs'),
  ...maybe(text('code message')),
  status: CreditStatus,
}

const GitHubClaimCheck = record({ ...flag('claimed'), ...nullable(text('claimedByAccountId githubLogin')) })
/**
 * `alreadyClaimedBySelf` lets a caller tell a repeated claim by the same account from other
 * refusals.
 */
const StarterClaimResult = record({
  ...flag('ok alreadyClaimedBySelf'),
  ...maybe(text('code message')),
  status: CreditStatus,
})

const StarterUpgradeEntry = record({
  ...text('accountId githubLogin'),
  ...number('previousInitialMicros newInitialMicros previousRemainingMicros newRemainingMicros deltaMicros'),
})

/**
 * A trial and a real upgrade give the same report, so `dryRun` has to be read before the counts
 * are taken for changes that were made.
 */
const StarterUpgradeReport = record({
  ...flag('dryRun'),
  ...number('totalStarterGrants upgradedCount alreadyAtTargetCount totalDeltaMicros'),
  upgradedAccounts: list(StarterUpgradeEntry),
})

/**
 * The caller chooses the `grantId`, and `alreadyGranted` tells a repeated grant from a first one.
 */
const CreditGrantResult = record({ ...flag('ok alreadyGranted'), ...grantOutcome })
const TeamCreditGrantResult = record({
  ...flag('ok alreadyGranted'),
  ...text('teamId'),
  ...nullable(text('teamName')),
  ...grantOutcome,
})
/**
 * The deducted amount is reported apart from the amount that was asked for, so a caller should
 * read it and not assume that the two are equal.
 */
const CreditDeduction = record({
  ...flag('ok'),
  ...number('deductedMicros balanceUsdMicros'),
  ...nullable(number('nearestExpiryMs')),
})

/**
 * For the next page, `nextBeforeMs` is passed as `beforeMs` to `listCreditLedgerInternal`. It is
 * null when there is no such point to go on from.
 */
const CreditLedgerPage = record({
  ...text('accountId'),
  entries: list(CreditLedgerEntry),
  ...flag('hasMore'),
  ...nullable(number('nextBeforeMs')),
})

/**
 * These six totals have the same names as in the `UsageSummary` of the client, which adds credits,
 * runs and providers.
 */
const UsageTotals = record({
  ...number('todayTokens todayInputTokens todayOutputTokens todayCachedTokens'),
  ...number('todayUsdMicros monthUsdMicros'),
})

/**
 * The order of the spreads matters in `upsertBalanceInternal` and `upsertReferralStatsInternal`:
 * the table's fields come first, and the optional `updatedMs` then replaces the required one. The
 * other way round, every caller would have to give a time. `checkSessionRevoked` answers with a
 * number or null, not with a flag, so compare it with null. Of the public functions only
 * `revokeSession` declares a refusal; where a `teamId` can be given, it is optional.
 */
export const accounts = group('accounts', {
  tables,
  functions: {
    me: query({}, record({ ...text('accountId sid trust'), ...maybe(text('email orgId')), profile: orNull(Profile) })),
    upsertProfile: mutation(
      { ...maybe(text('email displayName avatarUrl workosOrgId')), ...maybe({ preferences: AccountPreferences }) },
      Profile,
    ),
    registerDevice: mutation(text('deviceId name platform'), DeviceDoc),
    listDevices: query({}, list(DeviceDoc)),
    revokeSession: mutation(
      { ...maybe(text('sid reason')), ...maybe(number('expiresAtMs')) },
      SessionRevocation,
      refusal('InvalidSessionRevocationError', text('reason')),
    ),
    getBalance: query(maybe(text('teamId')), orNull(Balance)),
    getCreditStatus: query(maybe(text('teamId')), CreditStatus),
    getReferralStats: query({}, orNull(ReferralStats)),
    getCreditStatusInternal: internalQuery({ ...text('accountId'), ...maybe(number('nowMs maxClaims')) }, CreditStatus),
    checkGitHubClaimedInternal: internalQuery(text('githubUserId'), GitHubClaimCheck),
    claimGitHubStarterCreditsInternal: internalMutation(
      {
        ...text('accountId githubUserId githubLogin'),
        ...number('githubCreatedAtMs'),
        ...maybe(number('nowMs maxClaims')),
      },
      StarterClaimResult,
    ),
    bumpStarterCreditsTo100Internal: internalMutation(
      { ...maybe(flag('dryRun')), ...maybe(number('nowMs')) },
      StarterUpgradeReport,
    ),
    grantCreditsInternal: internalMutation(
      {
        ...text('accountId grantId'),
        ...number('amountMicros expiresAtMs'),
        ...maybe(text('teamId actorAccountId grantType reason')),
        ...maybe(number('nowMs')),
      },
      CreditGrantResult,
    ),
    grantTeamCreditsInternal: internalMutation(
      {
        ...text('teamId grantId'),
        ...number('amountMicros expiresAtMs'),
        ...maybe(text('grantType reason actorAccountId')),
        ...maybe(number('nowMs')),
      },
      TeamCreditGrantResult,
    ),
    deductCreditsInternal: internalMutation(
      {
        ...text('accountId'),
        ...number('amountMicros'),
        ...text('reason'),
        ...maybe(text('teamId actorAccountId')),
        ...maybe(number('nowMs')),
        ...maybe(text('model conversationId turnId stopReason')),
        ...maybe(number('inputTokens outputTokens cachedTokens reasoningTokens')),
      },
      CreditDeduction,
    ),
    listCreditLedgerInternal: internalQuery(
      { ...text('accountId'), ...maybe(number('limit beforeMs')) },
      CreditLedgerPage,
    ),
    getUsageSummaryInternal: internalQuery({ ...text('accountId'), ...maybe(number('nowMs')) }, UsageTotals),
    checkSessionRevoked: internalQuery(text('sid'), orNull(Schema.Number)),
    revokeSessionInternal: internalMutation(
      { ...text('accountId sid'), ...maybe(text('reason')), ...maybe(number('expiresAtMs')) },
      SessionRevocation,
    ),
    upsertBalanceInternal: internalMutation(
      { ...tables.accountBalances.fields, ...maybe(number('updatedMs')) },
      Balance,
    ),
    upsertReferralStatsInternal: internalMutation(
      { ...tables.referralStats.fields, ...maybe(number('updatedMs')) },
      ReferralStats,
    ),
  },
})
