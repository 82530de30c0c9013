/*
 * Describes the tables of followed sources and found items, the records that callers get, and the
 * calls that read and change them. Records and most arguments are cut out of the table fields, so
 * a change to a table passes into both. Public calls take no account id. Their twins, with the
 * suffix `Internal`, stand beside them for the backend, which names the account itself.
 */
import { group, internalMutation, mutation, query, refusal, table, twinsOf } from './define.ts'
import {
  either,
  flag,
  list,
  maybe,
  nullable,
  number,
  oneOf,
  only,
  orNull,
  record,
  text,
  texts,
  without,
} from './fields.ts'

/** News that the account follows: its sources, and what was found there. */

const BriefingItemStatus = oneOf('unread read saved muted')
const BriefingSourceKind = oneOf('rss atom arxiv hn web email_digest')

const tables = {
  briefingItems: table(
    {
      ...text('itemId accountId subscriptionId canonicalUrl dedupeKey title sourceLabel summary'),
      ...number('signalScore'),
      ...texts('topics'),
      status: BriefingItemStatus,
      ...number('publishedAtMs ingestedAtMs updatedAtMs'),
    },
    {
      by_itemId: 'itemId',
      by_accountId: 'accountId ingestedAtMs',
      by_account_status: 'accountId status ingestedAtMs',
      by_account_dedupeKey: 'accountId dedupeKey',
    },
  ),
  briefingSources: table(
    {
      ...text('subscriptionId accountId'),
      kind: BriefingSourceKind,
      ...text('label url'),
      ...texts('topics mutedTopics'),
      ...number('minSignalScore'),
      ...flag('enabled'),
      ...maybe(number('lastRunAtMs')),
      ...number('createdAtMs updatedAtMs'),
    },
    { by_subscriptionId: 'subscriptionId', by_accountId: 'accountId createdAtMs', by_account_url: 'accountId url' },
  ),
}

/**
 * The later spread wins: `lastRunAtMs` may be missing in the table, but here its nullable form
 * takes the place of the optional one. A source that has not run yet can thus be given with null.
 */
const BriefingSource = record({
  ...without(tables.briefingSources.fields, 'updatedAtMs'),
  ...nullable(number('lastRunAtMs')),
})
const BriefingItem = record(without(tables.briefingItems.fields, 'updatedAtMs'))

const BriefingForbiddenError = refusal('BriefingForbiddenError', text('reason'))
/**
 * Calls that carry content may also refuse it as invalid. `removeSource` and `updateItemStatus`
 * name just the forbidden case, so their callers have no second one to handle.
 */
const BriefingError = either(BriefingForbiddenError, refusal('InvalidBriefingError', text('reason')))
const BriefingItemUpsert = record({ item: BriefingItem, ...flag('inserted') })
const TopicMuteResult = record({ ...text('topic'), ...number('updatedSources mutedItems') })

/**
 * `upsertItemByDedupeKey` spreads the table fields first and then `status` and `ingestedAtMs` as
 * optional, which replaces their required forms. In the other order they would stay required.
 */
const functions = {
  listSources: query({}, list(BriefingSource)),
  upsertSource: mutation(
    {
      ...maybe(text('subscriptionId')),
      ...only(tables.briefingSources.fields, 'kind label url topics mutedTopics minSignalScore enabled'),
      ...maybe(number('nowMs')),
    },
    BriefingSource,
    BriefingError,
  ),
  removeSource: mutation(text('subscriptionId'), record(flag('removed')), BriefingForbiddenError),
  muteTopic: mutation(
    { ...text('topic'), ...maybe({ ...text('subscriptionId'), ...number('nowMs') }) },
    TopicMuteResult,
    BriefingError,
  ),
  listItems: query(
    maybe({ status: BriefingItemStatus, ...flag('includeMuted'), ...number('limit') }),
    list(BriefingItem),
  ),
  upsertItemByDedupeKey: mutation(
    {
      ...without(tables.briefingItems.fields, 'accountId updatedAtMs'),
      ...maybe({ status: BriefingItemStatus, ...number('ingestedAtMs') }),
    },
    BriefingItemUpsert,
    BriefingError,
  ),
  updateItemStatus: mutation(
    { ...text('itemId'), status: BriefingItemStatus, ...maybe(number('nowMs')) },
    orNull(BriefingItem),
    BriefingForbiddenError,
  ),
}
/**
 * Three item twins are taken out by name, which lets `touchSourceLastRunInternal` stand between
 * them and the source twins in the group. The rest falls into `sourceTwins`, so the twin of a
 * function added above joins the group without a further line.
 */
const { listItemsInternal, upsertItemByDedupeKeyInternal, updateItemStatusInternal, ...sourceTwins } =
  twinsOf(functions)

export const briefings = group('briefings', {
  tables,
  functions: {
    ...functions,
    ...sourceTwins,
    touchSourceLastRunInternal: internalMutation(
      { ...text('accountId subscriptionId'), ...number('lastRunAtMs') },
      orNull(BriefingSource),
      BriefingForbiddenError,
    ),
    listItemsInternal,
    upsertItemByDedupeKeyInternal,
    updateItemStatusInternal,
  },
})
