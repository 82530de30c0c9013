import type { ArchivedConversation } from '../host-stores.ts'
import { writeConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex } from './conversation-search-index.ts'

/** Writes the mirror of a conversation or subagent, and takes the conversation into the search. */
export function saveConversation(conversation: ArchivedConversation): void {
  const { transcriptPath, bodyText } = writeConversationMirror(conversation)
  if (conversation.subagentId !== undefined) return
  using index = new ConversationSearchIndex(conversation.searchDbPath)
  index.upsertConversation({
    id: conversation.conversationId,
    source: 'local',
    workspaceRoot: conversation.workspaceRoot,
    title: conversation.title,
    body: bodyText,
    transcriptPath,
    accountId: conversation.accountId,
  })
}
