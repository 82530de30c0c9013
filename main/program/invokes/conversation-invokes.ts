import { Effect } from 'effect'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type { ConversationCalls } from '#shared/ipc/calls/conversations.ts'
import { booleanOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { conversationMetadataKey } from '../../engine/sessions.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { conversationArchive, readArchivedTranscript } from '../../memory/transcripts/conversation-archive.ts'
import { ConversationSearchIndex } from '../../memory/transcripts/conversation-search-index.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { conversationMessages } from './conversation-messages.ts'

/**
 * The conversations that this computer keeps. They are there without an account, but for those that began in one: whoever
 * signs out leaves nothing of them to the next person.
 */
export const conversationInvokes = invokeFamily<
  ConversationCalls,
  Pick<DesktopRuntime, 'engine' | 'transcriptKey' | 'authManager'>
>({
  ideListLocalConversations({ authManager }) {
    using index = new ConversationSearchIndex()
    return { ok: true, conversations: index.listLocalConversations(authManager.currentSession?.accountId) }
  },
  async ideLoadLocalConversation({ engine, transcriptKey }, params) {
    const id = trimmedTextOf(params.id)
    if (!id) return noId
    const stored = await engineTranscript(engine, id).catch(withoutEngine)
    const transcript = stored.length > 0 ? stored : readArchivedTranscript(id, { localEncryptionKey: transcriptKey })
    return { ok: true, messages: conversationMessages(transcript, { isRunning: engine.isTurnActive(id) }) }
  },
  async ideUpdateLocalConversation(_, params) {
    const id = trimmedTextOf(params.id)
    if (!id) return noId
    await conversationArchive.settled() // the index has one writer at a time, for which this process would stand still
    using index = new ConversationSearchIndex()
    index.choose(id, {
      title: textOf(params.title),
      pinned: booleanOf(params.pinned),
      archived: booleanOf(params.archived),
    })
    return { ok: true }
  },
})

const noId = { ok: false, error: 'A conversation id is required.' }

/** Empty for a conversation that the engine doesn't know. */
async function engineTranscript(engine: VantrelEngine, id: string): Promise<readonly EngineSessionMessage[]> {
  const { sessions } = await engine.start()
  const found = await Effect.runPromise(sessions.list({ metadata: { [conversationMetadataKey]: id }, limit: 1 }))
  const [session] = found.data
  return session ? engine.getSessionContext(session.id) : []
}

function withoutEngine(error: unknown): [] {
  logNonFatalError('desktop/ipc-session', error, 'engine-transcript')
  return []
}
