import { setImmediate } from 'node:timers/promises'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { ConversationArchive } from '../../engine/operations/host-stores.ts'
import { readConversationMirror, writeConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex } from './conversation-search-index.ts'
import { mirroredTranscript } from './mirrored-transcript.ts'

/** Keeps a mirror of every conversation and subagent, and indexes the conversations. */
export const conversationArchive: ConversationArchive = {
  async save(conversation) {
    const { transcriptPath, bodyText } = writeConversationMirror(conversation)
    if (conversation.subagentId !== undefined) return
    // Indexing takes as long again. Whoever waits for this process meanwhile goes first.
    await setImmediate()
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
  },
}

/** What was said in a conversation that the engine no longer knows; empty when nothing was kept. */
export function readArchivedTranscript(
  conversationId: string,
  { searchDbPath, localEncryptionKey }: { searchDbPath?: string; localEncryptionKey?: Uint8Array } = {},
): EngineSessionMessage[] {
  using index = new ConversationSearchIndex(searchDbPath)
  const transcriptPath = index.transcriptPathOf(conversationId)
  return transcriptPath ? mirroredTranscript(readConversationMirror(transcriptPath, localEncryptionKey)) : []
}
