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

const ItemStatus = oneOf('unread read saved muted')

const tables = {
  briefingItems: table(
    {
      ...text('itemId accountId subscriptionId canonicalUrl dedupeKey title sourceLabel summary'),
      ...number('signalScore'),
      ...texts('topics'),
      status: ItemStatus,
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
      kind: oneOf('rss atom arxiv hn web email_digest'),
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

const Source = record({ ...without(tables.briefingSources.fields, 'updatedAtMs'), ...nullable(number('lastRunAtMs')) })
const Item = record(without(tables.briefingItems.fields, 'updatedAtMs'))

const BriefingForbiddenError = refusal('BriefingForbiddenError', text('reason'))
const BriefingError = either(BriefingForbiddenError, refusal('InvalidBriefingError', text('reason')))

const functions = {
  listSources: query({}, list(Source)),
  upsertSource: mutation(
    {
      ...maybe(text('subscriptionId')),
      ...only(tables.briefingSources.fields, 'kind label url topics mutedTopics minSignalScore enabled'),
      ...maybe(number('nowMs')),
    },
    Source,
    BriefingError,
  ),
  removeSource: mutation(text('subscriptionId'), record(flag('removed')), BriefingForbiddenError),
  muteTopic: mutation(
    { ...text('topic'), ...maybe({ ...text('subscriptionId'), ...number('nowMs') }) },
    record({ ...text('topic'), ...number('updatedSources mutedItems') }),
    BriefingError,
  ),
  listItems: query(maybe({ status: ItemStatus, ...flag('includeMuted'), ...number('limit') }), list(Item)),
  upsertItemByDedupeKey: mutation(
    {
      ...without(tables.briefingItems.fields, 'accountId updatedAtMs'),
      ...maybe({ status: ItemStatus, ...number('ingestedAtMs') }),
    },
    record({ item: Item, ...flag('inserted') }),
    BriefingError,
  ),
  updateItemStatus: mutation(
    { ...text('itemId'), status: ItemStatus, ...maybe(number('nowMs')) },
    orNull(Item),
    BriefingForbiddenError,
  ),
}
const { listItemsInternal, upsertItemByDedupeKeyInternal, updateItemStatusInternal, ...sourceTwins } =
  twinsOf(functions)

export const briefings = group('briefings', {
  tables,
  functions: {
    ...functions,
    ...sourceTwins,
    touchSourceLastRunInternal: internalMutation(
      { ...text('accountId subscriptionId'), ...number('lastRunAtMs') },
      orNull(Source),
      BriefingForbiddenError,
    ),
    listItemsInternal,
    upsertItemByDedupeKeyInternal,
    updateItemStatusInternal,
  },
})
