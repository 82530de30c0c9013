/*
 * Lists conversations from the backend's live rows, from one HTTP request or from a copy kept in
 * this browser, and brings all three to a `ConversationList`. `isListable` filters each source, so
 * an empty conversation is hidden wherever it came from. The two queries share `ask` and `live`
 * and differ in `archived`: the stream query takes a missing one as false before asking, while the
 * other passes none on.
 */
import { Effect, Schema } from 'effect'
import { recordOf } from '#shared/json/fields.ts'
import { conversations } from '../../contract/conversations.ts'
import { CloudConversation } from '../../contract/events.ts'
import { list } from '../../contract/fields.ts'
import { ConversationsAnswer } from '../../records/command-answers.ts'
import { isTurnStale } from '../../sync/turn-stale.ts'
import { askFor, withSearch } from '../ask-for.ts'
import { failedAs, WorkspaceQueryError } from './cloud-query.ts'
import { liveQuery } from './live-query.ts'

export interface ConversationList {
  readonly conversations: readonly CloudConversation[]
  /** False while it is only what this browser remembers. */
  readonly confirmed: boolean
}

interface Chosen {
  readonly refresh?: number
  readonly teamId?: string | null
  readonly projectId?: string | null
  /** Without it, both are listed where the cloud is asked once. */
  readonly archived?: boolean
}

const noConversations: ConversationList = { conversations: [], confirmed: false }

const ask = ({ archived, projectId, teamId }: Chosen): Effect.Effect<ConversationList, WorkspaceQueryError> => {
  // Only a true `archived` changes the request. False sends nothing, so the filter on the answer
  // makes the final choice.
  const path = withSearch('/api/v1/conversations', {
    nonEmpty: 'true',
    ...(archived && { archived: 'true', includeArchived: '1' }),
    teamId,
    projectId,
  })
  return askFor(ConversationsAnswer, 'GET', path).pipe(
    Effect.map((answer) => ({
      conversations: (answer.conversations ?? [])
        .filter(isListable)
        .filter((conversation) => archived === undefined || conversation.archived === archived),
      confirmed: true,
    })),
    Effect.mapError(failedAs(WorkspaceQueryError)),
  )
}

/**
 * Checks the list as a whole: one malformed entry makes the entire copy unusable.
 */
const areConversations = Schema.is(list(CloudConversation))

const live = ({ archived = false, projectId, teamId }: Chosen) => {
  const place = {
    ...(teamId?.trim() && { teamId: teamId.trim() }),
    ...(projectId?.trim() && { projectId: projectId.trim() }),
  }
  // The copy has one fixed id, so only the unfiltered, unarchived list may use it. A team's or
  // project's list would overwrite it.
  const isDefault = !archived && Object.keys(place).length === 0
  return {
    query: conversations.functions.list,
    args: { archived, ...place },
    hasTitles: true,
    // Rows are renamed before they are filtered, because `isListable` reads `lastEventId` and
    // `updatedAtMs`, which the rows call otherwise.
    show: (rows: readonly ConversationRow[]) => ({
      conversations: rows.map(toCloudConversation).filter(isListable),
      confirmed: true,
    }),
    ...(isDefault && { copy: { kind: 'conversations' as const, id: 'page', read: readCopy } }),
  }
}

/**
 * Gives undefined for a missing, malformed or empty copy. The filter runs again because a turn
 * that was running when the copy was kept may have gone stale since.
 */
function readCopy(stored: unknown): ConversationList | undefined {
  const known = recordOf(stored)?.conversations
  return areConversations(known) && known.length > 0
    ? { conversations: known.filter(isListable), confirmed: false }
    : undefined
}

export const conversationQueries = {
  ConversationsQuery: liveQuery('vantrel/ConversationsQuery', {
    ask: (chosen: Omit<Chosen, 'archived'>) => ask(chosen),
    live: (chosen) => live(chosen),
    noop: () => noConversations,
  }),
  ConversationsStreamQuery: liveQuery('vantrel/ConversationsStreamQuery', {
    ask: ({ archived = false, ...chosen }: Chosen) => ask({ archived, ...chosen }),
    live,
    noop: () => noConversations,
  }),
}

type ConversationRow = (typeof conversations.functions.list.result.Type)[number]

/**
 * Fields not named here pass through unchanged. An empty branch name or turn id is left out
 * instead of being kept as ''.
 */
function toCloudConversation(row: ConversationRow): CloudConversation {
  const { accountId, activeTurnId, branchName, createdMs, externalId, lastEventSeq, updatedMs, ...same } = row
  return {
    ...same,
    id: externalId,
    account: accountId,
    lastEventId: lastEventSeq,
    createdAtMs: createdMs,
    updatedAtMs: updatedMs,
    ...(branchName && { branchName }),
    ...(activeTurnId && { activeTurnId }),
  }
}

/** Something was said in it, or is just being said. */
function isListable({ activeTurnId, lastEventId, running, updatedAtMs }: CloudConversation): boolean {
  // Either sign is enough, as a turn id may be there without the `running` flag. A blank id
  // doesn't count.
  const isRunning = running === true || Boolean(activeTurnId?.trim())
  // With a `lastEventId` of 3 it is listed even when idle. With 0 it is listed only while a turn
  // runs, and drops out once that turn is stale.
  return lastEventId > 0 || (isRunning && !isTurnStale(updatedAtMs))
}
