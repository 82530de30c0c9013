import { hash } from 'node:crypto'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { ChatEnding } from '#shared/contracts/chat-state.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { typedPrompt } from '#shared/text/prompt-context.ts'
import type { ArchivedConversation, SavedCloud } from '../host-stores.ts'
import { type MirrorBeginning, writeConversationMirror } from './conversation-mirror.ts'
import type { ConversationSearchIndex } from './conversation-search-index.ts'
import { withSearchIndex } from './with-search-index.ts'

/** A conversation as a thread can take it: read already. */
export interface ReadConversation extends Omit<ArchivedConversation, 'read'> {
  /** Of its mirror. */
  readonly transcriptPath: string
  /** All of it, or what follows the beginning. */
  readonly transcript: readonly EngineSessionMessage[]
}

/** `due`: so much of the text waits to be searched that `indexTails` should be called. */
export type Saved = ReturnType<ConversationSearchIndex['continueConversation']>

const longestTitle = 96

/** Under this name the index knows a mirror, and whose it is. */
export const keptId = ({ conversationId, subagentId }: Pick<ReadConversation, 'conversationId' | 'subagentId'>) =>
  subagentId ?? conversationId

/** Tells keys apart, and nothing else of them. */
export const sealingKeyOf = ({ localEncryptionKey: key }: Pick<ReadConversation, 'localEncryptionKey'>): string =>
  key ? hash('sha256', key).slice(0, 16) : ''

/**
 * Writes the mirror of a conversation or subagent, and takes the conversation into the search. Of one whose beginning
 * stands already only the rest; `unknown` when the search doesn't know it any more.
 */
export function saveConversation(
  index: ConversationSearchIndex,
  conversation: ReadConversation,
  beginning?: MirrorBeginning,
): Saved {
  const { accountId, conversationId, subagentId, transcriptPath, updatedAt } = conversation
  const id = keptId(conversation)
  const mirror = writeConversationMirror(conversation, beginning)
  let saved: Saved = 'noted'
  if (accountId) index.notes.keepAccount(id, accountId)
  if (subagentId !== undefined) {
    // Only what people say is searched.
  } else if (beginning) {
    const tail = { body: mirror.bodyText, row: beginning.rows, updatedAt }
    saved = index.continueConversation(conversationId, tail)
  } else if (isAnythingSaid(conversation.transcript)) {
    index.upsertConversation({
      id,
      source: 'local',
      workspaceRoot: conversation.workspaceRoot,
      title: titleOf(conversation),
      body: mirror.bodyText,
      transcriptPath,
      accountId,
      updatedAt,
    })
  } else {
    // All of it was taken back.
    index.forgetConversation(conversationId)
  }
  const { beginning: lasting, size } = mirror
  const kept = lasting && { path: transcriptPath, size, sealingKey: sealingKeyOf(conversation), beginning: lasting }
  index.notes.keepMirror(id, saved === 'unknown' ? undefined : kept)
  return saved
}

const taken: EngineSessionMessage[] = []

/** For a thread, which gets a long transcript in pieces. */
export function takeMessages(messages: readonly EngineSessionMessage[]): void {
  taken.push(...messages)
}

export const saveTaken = (conversation: Omit<ReadConversation, 'transcript'>, beginning?: MirrorBeginning): Saved => {
  const whole = { ...conversation, transcript: taken.splice(0) }
  return withSearchIndex(conversation.searchDbPath, (index) => saveConversation(index, whole, beginning))
}

/** A transcript also has notes. */
export const isAnythingSaid = (transcript: readonly EngineSessionMessage[]): boolean =>
  transcript.some(({ type }) => type === 'user' || type === 'assistant')

const titleOf = ({ conversationId, transcript }: ReadConversation): string =>
  titleBy(transcript.find((message) => message.type === 'user')?.text) || conversationId

/** A conversation is called after its first prompt. */
export const titleBy = (prompt = ''): string => (typedPrompt(prompt) || prompt.trim()).slice(0, longestTitle).trim()

/** Makes everything found that was said until now. */
export const indexTails = (searchDbPath?: string): void => withSearchIndex(searchDbPath, (index) => index.indexTails())

export const keepEnding = (conversationId: string, ending: ChatEnding | null, searchDbPath?: string): void =>
  withSearchIndex(searchDbPath, (index) => index.notes.keepEnding(conversationId, ending))

/** Takes in what other devices have. `listed` are also those of this computer that stand on the account's list. */
export function saveCloudConversations(
  index: ConversationSearchIndex,
  conversations: readonly CloudConversation[],
  listed: readonly string[],
): SavedCloud {
  index.bringBack(listed)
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

/** The same for a thread. */
export const saveLongCloud = (
  conversations: readonly CloudConversation[],
  listed: readonly string[],
  searchDbPath?: string,
): SavedCloud => withSearchIndex(searchDbPath, (index) => saveCloudConversations(index, conversations, listed))

export const forgetCloudConversations = (searchDbPath?: string, listed?: ListedInCloud): void =>
  withSearchIndex(searchDbPath, (index) => index.forgetCloudConversations(listed))
