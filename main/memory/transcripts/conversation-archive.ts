import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { runInThread } from '../../support/thread.ts'
import type { ArchivedConversation, ConversationArchive } from '../host-stores.ts'
import { readConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex } from './conversation-search-index.ts'
import { mirroredTranscript } from './mirrored-transcript.ts'
import { saveConversation } from './save-conversation.ts'

const saving = runInThread<typeof import('./save-conversation.ts')>(new URL('./save-conversation.ts', import.meta.url))

/** In characters. For every million of them saving takes a tenth of a second, in which no window would be answered. */
const longTranscript = 100_000

/** Keeps a mirror of every conversation and subagent, and indexes the conversations. Long ones go to a thread. */
class BackgroundArchive implements ConversationArchive {
  #saving: Promise<void> | undefined

  async save(conversation: ArchivedConversation): Promise<void> {
    if (!this.#saving && !isLong(conversation.transcript)) {
      saveConversation(conversation)
      return
    }
    // One after the other: of two states of a conversation the later one must stay.
    const saved = this.settled().then(() => saving('saveConversation', [conversation]))
    const settled = saved
      .catch(() => {})
      .then(() => {
        if (this.#saving === settled) this.#saving = undefined
      })
    this.#saving = settled
    await saved
  }

  /** When everything that was given until now is kept, or couldn't be. */
  settled(): Promise<void> {
    return this.#saving ?? Promise.resolve()
  }
}

export const conversationArchive = new BackgroundArchive()

function isLong(transcript: readonly EngineSessionMessage[]): boolean {
  let length = 0
  for (const message of transcript) {
    length += JSON.stringify(message).length
    if (length > longTranscript) return true
  }
  return false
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
