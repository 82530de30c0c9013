/*
 * Declares the tables and internal functions for sharing rewards as schemas, with no logic of its
 * own. Identity links tie a seeder key to an account, verified awards record the points that such
 * a key earned, and one epoch row per month holds the budget and what has been paid from it. The
 * argument schemas are derived from the table fields, so a new column in links or awards becomes
 * an argument too unless it is left out by name.
 */
import { XpClass } from '#shared/contracts/swarm-xp.ts'
import { docOf, group, internalMutation, internalQuery, table } from './define.ts'
import { flag, list, maybe, number, oneOf, orNull, record, text, texts, without } from './fields.ts'

/** Points for sharing model files: whose keys earn them, what was awarded, and the money that a month has for it. */

const RewardEpochStatus = oneOf('open settled paused')

/**
 * The revocation fields are optional and sit on the award row itself, so an award without
 * `revokedAtMs` is one that still counts as unrevoked. `receiptId` is optional as well: an award
 * stored without it gives `by_receiptId` nothing to match and has to be reached by its event, key
 * or account. Compound indexes list the account first, so a lookup by `xpClass` needs the account
 * too.
 */
const tables = {
  swarmRewardEpochs: table(
    {
      ...text('monthKey'),
      ...number('budgetMicros disbursedMicros grantCount'),
      status: RewardEpochStatus,
      ...number('updatedMs'),
    },
    { by_monthKey: 'monthKey' },
  ),
  xpIdentityLinks: table(
    {
      ...text('accountId seederPubkey'),
      ...maybe(text('githubUserId')),
      ...text('linkEventId linkEventJson'),
      ...number('linkedAtMs'),
    },
    { by_seederPubkey: 'seederPubkey', by_accountId: 'accountId', by_githubUserId: 'githubUserId' },
  ),
  xpVerifiedAwards: table(
    {
      ...text('awardEventId refereePubkey questId questCoordinate uniquenessKey seederPubkey accountId btmh epoch'),
      ...number('xp acceptedAtSec'),
      ...text('awardEventJson'),
      ...maybe({
        ...number('revokedAtMs'),
        ...text('revocationEventId revocationReason'),
        xpClass: XpClass,
        ...text('rule atLevel receiptId verdictId productId'),
      }),
      ...number('createdAtMs'),
    },
    {
      by_awardEventId: 'awardEventId',
      by_uniquenessKey: 'uniquenessKey',
      by_accountId: 'accountId',
      by_accountId_xpClass: 'accountId xpClass',
      by_receiptId: 'receiptId',
      by_seederPubkey: 'seederPubkey',
      by_epoch: 'epoch',
    },
  ),
}

/**
 * Required here although optional in the table: whoever revokes must give the event, the reason
 * and the time together.
 */
const revocation = { ...text('revocationEventId revocationReason'), ...number('revokedAtMs') }
const IdentityLinkResult = record({ ...flag('ok'), ...maybe(text('code')), ...flag('alreadyLinked') })
const AwardRecordResult = record(flag('ok alreadyRecorded'))
const AwardRevokeResult = record({ ...flag('ok'), ...maybe(text('accountId')) })
/**
 * One receipt may stand behind several awards, so the ids come back as a list, where a single
 * revocation names just the account.
 */
const ReceiptRevokeResult = record({ ...flag('ok'), ...texts('revokedAwardIds'), ...maybe(text('accountId')) })
/**
 * The three amounts are required even when `ok` is false, so a refusal still has to report the
 * figures, with `code` for the cause.
 */
const EpochBudgetReservation = record({
  ...flag('ok'),
  ...maybe(text('code')),
  ...number('budgetMicros disbursedMicros remainingMicros'),
})

/**
 * Recording an award leaves out the three revocation fields, so a new award cannot arrive already
 * revoked. `maxKeysPerAccount`, `defaultBudgetMicros` and `nowMs` are arguments because the caller
 * sets the limits and the clock. A month without a row reads as null.
 */
export const swarmXp = group('swarmXp', {
  tables,
  functions: {
    upsertIdentityLinkInternal: internalMutation(
      { ...tables.xpIdentityLinks.fields, ...number('maxKeysPerAccount') },
      IdentityLinkResult,
    ),
    listIdentityLinksByAccountInternal: internalQuery(text('accountId'), list(docOf(tables.xpIdentityLinks))),
    recordVerifiedAwardInternal: internalMutation(
      without(tables.xpVerifiedAwards.fields, 'revokedAtMs revocationEventId revocationReason'),
      AwardRecordResult,
    ),
    listVerifiedAwardsByAccountInternal: internalQuery(text('accountId'), list(docOf(tables.xpVerifiedAwards))),
    revokeVerifiedAwardInternal: internalMutation({ ...text('awardEventId'), ...revocation }, AwardRevokeResult),
    revokeVerifiedAwardsByReceiptInternal: internalMutation(
      { ...text('receiptId'), ...revocation },
      ReceiptRevokeResult,
    ),
    getRewardEpochInternal: internalQuery(text('monthKey'), orNull(docOf(tables.swarmRewardEpochs))),
    reserveEpochBudgetInternal: internalMutation(
      { ...text('monthKey'), ...number('defaultBudgetMicros deltaMicros nowMs') },
      EpochBudgetReservation,
    ),
  },
})
