import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { typedPrompt } from '#shared/text/prompt-context.ts'
import type { ArchivedConversation, SavedCloud } from '../host-stores.ts'
import { type MirrorBeginning, type WrittenMirror, writeConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex } from './conversation-search-index.ts'

/** A conversation as a thread can take it: read already. */
export interface ReadConversation extends Omit<ArchivedConversation, 'read'> {
  /** All of it, or what follows the beginning. */
  readonly transcript: readonly EngineSessionMessage[]
}

export interface SavedConversation extends Pick<WrittenMirror, 'transcriptPath' | 'size' | 'beginning'> {
  /** So much of the text waits to be searched that `indexTails` should be called. */
  readonly isIndexDue: boolean
}

const longestTitle = 96

/**
 * Writes the mirror of a conversation or subagent, and takes the conversation into the search. Of one whose beginning
 * stands already only the rest; null when the search doesn't know it any more. Without an open index it opens one.
 */
export function saveConversation(
  conversation: ReadConversation,
  beginning?: MirrorBeginning,
  openIndex?: ConversationSearchIndex,
): SavedConversation | null {
  const { bodyText, ...mirror } = writeConversationMirror(conversation, beginning)
  if (conversation.subagentId !== undefined) return { ...mirror, isIndexDue: false }
  using ownIndex = openIndex ? null : new ConversationSearchIndex(conversation.searchDbPath)
  const index = openIndex ?? ownIndex!
  if (beginning) {
    const state = index.continueConversation(conversation.conversationId, { body: bodyText, row: beginning.rows })
    return state === 'unknown' ? null : { ...mirror, isIndexDue: state === 'due' }
  }
  // All of it was taken back.
  if (!isAnythingSaid(conversation.transcript)) {
    index.forgetConversation(conversation.conversationId)
    return { ...mirror, isIndexDue: false }
  }
  index.upsertConversation({
    id: conversation.conversationId,
    source: 'local',
    workspaceRoot: conversation.workspaceRoot,
    title: titleOf(conversation),
    body: bodyText,
    transcriptPath: mirror.transcriptPath,
    accountId: conversation.accountId,
    updatedAt: conversation.updatedAt,
  })
  return { ...mirror, isIndexDue: false }
}

const taken: EngineSessionMessage[] = []

/** For a thread, which gets a long transcript in pieces. */
export function takeMessages(messages: readonly EngineSessionMessage[]): void {
  taken.push(...messages)
}

export const saveTaken = (
  conversation: Omit<ReadConversation, 'transcript'>,
  beginning?: MirrorBeginning,
): SavedConversation | null => saveConversation({ ...conversation, transcript: taken.splice(0) }, beginning)

/** A transcript also has notes. */
export const isAnythingSaid = (transcript: readonly EngineSessionMessage[]): boolean =>
  transcript.some(({ type }) => type === 'user' || type === 'assistant')

function titleOf({ conversationId, transcript }: ReadConversation): string {
  const prompt = transcript.find((message) => message.type === 'user')?.text.trim() ?? ''
  return (typedPrompt(prompt) || prompt).slice(0, longestTitle).trim() || conversationId
}

/** Makes everything found that was said until now. */
export function indexTails(searchDbPath?: string): void {
  using index = new ConversationSearchIndex(searchDbPath)
  index.indexTails()
}

/** Takes in what other devices have. */
export function saveCloudConversations(
  conversations: readonly CloudConversation[],
  searchDbPath?: string,
  openIndex?: ConversationSearchIndex,
): SavedCloud {
  using ownIndex = openIndex ? null : new ConversationSearchIndex(searchDbPath)
  const index = openIndex ?? ownIndex!
  return index.upsertBatch(
    conversations.map(({ id, title, workspace, updatedMs, text }) => ({
      id,
      source: 'cloud',
      workspaceRoot: workspace,
      title,
      body: text,
      updatedAt: updatedMs,
    })),
  )
}

export function forgetCloudConversations(searchDbPath?: string, listed?: ListedInCloud): void {
  using index = new ConversationSearchIndex(searchDbPath)
  index.forgetCloudConversations(listed)
}
