import type { EngineSessionMessage } from '#platform/engine/index.ts'
import type {
  CloudConversation,
  ConversationCalls,
  LocalConversation,
  LocalConversationPlace,
} from '#shared/ipc/calls/conversations.ts'
import { booleanOf, listOf, numberOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { runInThread } from '../../base/thread.ts'
import type { TranscriptEnd } from '../../engine/events/transcript.ts'
import { promptFiles } from '../../engine/turns/attachments.ts'
import { invokeFamily } from '../../host/ipc/invoke-family.ts'
import { conversationArchive, readArchivedTranscript } from '../../memory/transcripts/conversation-archive.ts'
import { titleBy } from '../../memory/transcripts/save-conversation.ts'
import { withSearchIndex } from '../../memory/transcripts/with-search-index.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import type { StoredPrompt } from '../prompts/prompt-intake.ts'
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
  async ideListLocalConversations({ engine, prompts, whoIsHere }, params) {
    await engine.allListed().catch(report('list-all'))
    const after = placeOf(params.after)
    const begun = after ? [] : await listBegun({ engine, prompts })
    return withSearchIndex(undefined, (index) => {
      const page = index.listLocalConversations(whoIsHere(), { after, withCloud: params.withCloud === true })
      const isOnPage = (id: string) => page.conversations.some((listed) => listed.id === id)
      const unlisted = begun.filter(({ id }) => !isOnPage(id) && !index.isListed(id))
      return {
        conversations: [...unlisted, ...page.conversations],
        hasMore: page.hasMore || index.lacksOlder,
      }
    })
  },
  async ideSearchLocalConversations({ whoIsHere }, { query }) {
    await conversationArchive.makeSearchable().catch(report('make-searchable'))
    return { conversations: await inThread('findLocalConversations', [textOf(query) ?? '', whoIsHere()]) }
  },
  async ideLoadLocalConversation({ engine, prompts, transcriptKey }, params) {
    const id = trimmedTextOf(params.id)
    if (!id) return noId
    const before = trimmedTextOf(params.before)
    const { stored, waiting } = await readWithWaiting({ engine, prompts }, id, before)
    const isKnown = stored && (stored.messages.length > 0 || stored.canPutBack)
    const transcript = isKnown ? stored.messages : readArchivedTranscript(id, { localEncryptionKey: transcriptKey })
    const isRunning = !before && (waiting.some(({ isDropped }) => !isDropped) || engine.isTurnActive(id))
    const messages = conversationMessages([...transcript, ...waiting.map(messageOf)], { isEnd: !before, isRunning })
    return isKnown ? { ...stored, messages } : { messages }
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

/** New chats whose first prompt no agent has yet. */
function listBegun({ engine, prompts }: Pick<Host, 'engine' | 'prompts'>): Promise<LocalConversation[]> {
  const latestFirst = prompts.waiting().toReversed()
  const first = new Map(latestFirst.map((waiting) => [waiting.prompt.conversationId, waiting]))
  return Promise.all(
    [...first].map(async ([id, { prompt, saidAt }]) => {
      const { folder } = await engine.findPlace(id)
      const accountId = engine.accountOf(id)
      return { id, title: titleBy(prompt.text), workspace: folder, updatedMs: saidAt, ...(accountId && { accountId }) }
    }),
  )
}

/** What the engine knows of a conversation, and what was said in it and is still on its way there. */
async function readWithWaiting(
  { engine, prompts }: Pick<Host, 'engine' | 'prompts'>,
  id: string,
  before?: string,
): Promise<{ stored: TranscriptEnd | null; waiting: readonly StoredPrompt[] }> {
  const [first] = prompts.waiting(id)
  const stored = await engine.readConversation(id, before).catch(report('engine-transcript'))
  const waiting = prompts.waiting(id)
  // It may have arrived just behind what was read.
  if (first && first.id !== waiting[0]?.id) return readWithWaiting({ engine, prompts }, id, before)
  return { stored, waiting: before ? [] : waiting }
}

/** As it will stand in the transcript, but for the texts of documents. */
function messageOf({ id, prompt, saidAt }: StoredPrompt): EngineSessionMessage {
  const { files, images, text } = prompt
  const documents = files.map(({ dataBase64 = '', mimeType, name }) => ({ data: dataBase64, mimeType, name }))
  return { type: 'user', id, text, files: promptFiles([...images, ...documents]), time: { created: saidAt } }
}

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
