import type { CloudConversation, ConversationCalls, LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import { booleanOf, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../base/thread.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { conversationArchive, readArchivedTranscript } from '../../memory/transcripts/conversation-archive.ts'
import { withSearchIndex } from '../../memory/transcripts/with-search-index.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { stopWork } from '../stop-work.ts'
import { conversationMessages } from './conversation-messages.ts'

const inThread = runInThread<typeof import('../../memory/transcripts/past-conversations.ts')>(
  new URL('../../memory/transcripts/past-conversations.ts', import.meta.url),
)

type Host = Pick<
  DesktopRuntime,
  'chatStates' | 'engine' | 'prompts' | 'typedCommands' | 'transcriptKey' | 'whoIsHere' | 'windowBus'
>

/**
 * The conversations that this computer keeps. They are there without an account, but for those that began in one: whoever
 * signs out leaves nothing of them to the next person.
 */
export const conversationInvokes = invokeFamily<ConversationCalls, Host>({
  async ideListLocalConversations({ engine, whoIsHere }, params) {
    await engine.allListed().catch(report('list-all'))
    return withSearchIndex(undefined, (index) => {
      const listing = { after: placeOf(params.after), withCloud: params.withCloud === true }
      const page = index.listLocalConversations(whoIsHere(), listing)
      return { ...page, hasMore: page.hasMore || index.lacksOlder }
    })
  },
  async ideSearchLocalConversations({ whoIsHere }, { query }) {
    await conversationArchive.makeSearchable().catch(report('make-searchable'))
    return { conversations: await inThread('findLocalConversations', [textOf(query) ?? '', whoIsHere()]) }
  },
  async ideLoadLocalConversation({ engine, transcriptKey }, params) {
    const id = trimmedTextOf(params.id)
    if (!id) return noId
    const before = trimmedTextOf(params.before)
    const stored = await engine.readConversation(id, before).catch(report('engine-transcript'))
    if (!stored?.messages.length && !stored?.canPutBack) {
      const transcript = readArchivedTranscript(id, { localEncryptionKey: transcriptKey })
      return { messages: conversationMessages(transcript) }
    }
    const isRunning = !before && engine.isTurnActive(id)
    return { ...stored, messages: conversationMessages(stored.messages, { isEnd: !before, isRunning }) }
  },
  async ideUpdateLocalConversation(host, params) {
    const id = trimmedTextOf(params.id)
    if (!id) return noId
    const choice = {
      title: textOf(params.title),
      pinned: booleanOf(params.pinned),
      archived: booleanOf(params.archived),
    }
    const keep = async () => {
      await conversationArchive.settled() // the index has one writer at a time, for which this process would stand still
      withSearchIndex(undefined, (index) => index.choose(id, choice))
      host.windowBus.pushIdeEventToWeb({ kind: 'conversation_changed', id, ...choice })
    }
    // Commands may take long to end. The choice holds at once, also when the program is cut off meanwhile.
    await Promise.all([choice.archived && stopWork(host, id), keep()])
    return { ok: true }
  },
  async ideSyncCloudConversations({ engine, whoIsHere }, params) {
    const isSignedIn = () => whoIsHere() === textOf(params.accountId)
    const listed = recordOf(params.listed)
    if (isSignedIn() && listed)
      await engine.forgetCloudConversations({
        ids: listOf(listed.ids, textOf),
        since: numberOf(listed.since) ?? Infinity,
      })
    const conversations = listOf(params.conversations, readCloudConversation)
    if (isSignedIn()) await engine.syncCloudConversationsToSearchIndex(conversations)
    if (!isSignedIn()) await engine.forgetCloudConversations()
    return { withoutText: await conversationArchive.withoutText(conversations.map(({ id }) => id)) }
  },
})

function readCloudConversation(value: unknown): CloudConversation | null {
  const told = recordOf(value)
  const id = trimmedTextOf(told?.id)
  if (!told || !id) return null
  return {
    id,
    title: textOf(told.title) ?? '',
    workspace: textOf(told.workspace) ?? '',
    updatedMs: numberOf(told.updatedMs) ?? Date.now(),
    text: textOf(told.text) ?? '',
  }
}

const noId = { ok: false, error: 'A conversation id is required.' }

function placeOf(value: unknown): LocalConversationPlace | undefined {
  const place = recordOf(value)
  const [id, updatedMs] = [textOf(place?.id), numberOf(place?.updatedMs)]
  return id === undefined || updatedMs === undefined ? undefined : { id, updatedMs }
}

const report = (context: string) => (error: unknown) => {
  logNonFatalError('desktop/ipc-session', error, context)
  return null
}
