import { existsSync, statSync } from 'node:fs'
import { setImmediate as letOthersWork } from 'node:timers/promises'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { textLength } from '#platform/engine/store/json-in-pieces.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { runInThread } from '../../base/thread.ts'
import type { ArchivedConversation, ConversationArchive, SavedCloud } from '../host-stores.ts'
import { type MirrorBeginning, mirrorPath, readConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex, resolveSearchDbPath } from './conversation-search-index.ts'
import { mirroredTranscript } from './mirrored-transcript.ts'
import {
  isAnythingSaid,
  type ReadConversation,
  type SavedConversation,
  saveCloudConversations,
  saveConversation,
} from './save-conversation.ts'

const inThread = runInThread<typeof import('./save-conversation.ts')>(
  new URL('./save-conversation.ts', import.meta.url),
  { isKept: true },
)

/** In characters. For every million of them saving takes a tenth of a second, in which no window would be answered. */
const longText = 100_000
/** A thread gets copies, and this process answers nobody while it makes them. */
const messagesAtOnce = 500
/** Of so many conversations it's remembered how far they are kept. Others are written as a whole once more. */
const rememberedConversations = 200

/** Opening and closing the index writes more than a turn does. So it stays open while turns follow each other. */
const indexRestMs = 30_000

/** For others who write to the index. This process answers nobody meanwhile. */
const indexPatienceMs = 20

interface WaitingSave {
  conversation: ArchivedConversation
  readonly saved: Promise<void>
}

/**
 * Keeps a mirror of every conversation and subagent, and indexes the conversations. Of one that goes on only the new turns
 * are read and written. Long texts go to a thread.
 */
class BackgroundArchive implements ConversationArchive {
  readonly #waiting = new Map<string, WaitingSave>()
  readonly #kept = new Map<string, SavedConversation>()
  #last: Promise<void> = Promise.resolve()
  #index: ConversationSearchIndex | undefined
  #indexRest: NodeJS.Timeout | undefined

  /** One after the other: of two states of a conversation the later one must stay. One that still waits is saved as it is then. */
  save(conversation: ArchivedConversation): Promise<void> {
    const key = conversation.subagentId ?? conversation.conversationId
    const waiting = this.#waiting.get(key)
    if (waiting) {
      waiting.conversation = conversation
      return waiting.saved
    }
    const saved = this.#inTurn(() => {
      this.#waiting.delete(key)
      return this.#save(key, save.conversation)
    })
    const save: WaitingSave = { conversation, saved }
    this.#waiting.set(key, save)
    return saved
  }

  isIncomplete(searchDbPath?: string): boolean {
    return this.#openIndex(searchDbPath).lacksOlder
  }

  noteComplete(searchDbPath?: string): void {
    this.#openIndex(searchDbPath).noteOlderAreThere()
  }

  /** When everything that was given until now is kept, or couldn't be. */
  async settled(): Promise<void> {
    await this.#last
    this.#closeIndex()
  }

  /** Makes everything found that was given until now. */
  makeSearchable(searchDbPath?: string): Promise<void> {
    return this.#inTurn(() => this.#indexTails(searchDbPath))
  }

  saveCloud(conversations: readonly CloudConversation[], searchDbPath?: string): Promise<SavedCloud> {
    return this.#inTurn(async () => {
      const index = this.#openIndex(searchDbPath)
      const others = index.withoutOwn(conversations)
      const isShort = others.reduce((length, { text }) => length + text.length, 0) <= longText
      const saved = await hereOrThere(isShort && (() => saveCloudConversations(others, searchDbPath, index)), () =>
        inThread('saveCloudConversations', [others, searchDbPath]),
      )
      return { ...saved, total: conversations.length }
    })
  }

  forgetCloud(searchDbPath?: string, listed?: ListedInCloud): Promise<void> {
    return this.#inTurn(async () => {
      if (listed && !this.#openIndex(searchDbPath).hasCloudBeside(listed)) return
      await inThread('forgetCloudConversations', [searchDbPath, listed])
    })
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#last.then(work)
    this.#last = turn.catch(() => {}).then(() => letOthersWork())
    return turn
  }

  async #indexTails(searchDbPath?: string): Promise<void> {
    const index = this.#openIndex(searchDbPath)
    const isShort = index.waitingLength() <= longText
    await hereOrThere(isShort && (() => index.indexTails()), () => inThread('indexTails', [searchDbPath]))
  }

  #openIndex(dbPath?: string): ConversationSearchIndex {
    if (this.#index?.dbPath !== resolveSearchDbPath(dbPath)) this.#closeIndex()
    clearTimeout(this.#indexRest)
    this.#indexRest = setTimeout(() => this.#closeIndex(), indexRestMs).unref()
    this.#index ??= new ConversationSearchIndex(dbPath, { patienceMs: indexPatienceMs })
    return this.#index
  }

  #closeIndex() {
    clearTimeout(this.#indexRest)
    this.#index?.close()
    this.#index = undefined
  }

  async #save(key: string, conversation: ArchivedConversation): Promise<void> {
    const saved = (await this.#saveRest(key, conversation)) ?? (await this.#saveWhole(conversation))
    this.#kept.delete(key)
    if (!saved) return
    this.#kept.set(key, saved)
    if (this.#kept.size > rememberedConversations) this.#kept.delete(this.#kept.keys().next().value!)
    if (saved.isIndexDue) await this.#indexTails(conversation.searchDbPath)
  }

  /** Null when the beginning isn't what was kept of it: it was taken back, belongs to another session, or the file is gone. */
  async #saveRest(key: string, { read, ...conversation }: ArchivedConversation): Promise<SavedConversation | null> {
    const { beginning, size, transcriptPath } = this.#kept.get(key) ?? {}
    if (!beginning || transcriptPath !== mirrorPath(conversation)) return null
    if (statSync(transcriptPath, { throwIfNoEntry: false })?.size !== size) return null
    const transcript = await read(beginning.lastId).catch(() => null)
    return transcript && this.#write({ ...conversation, transcript }, beginning)
  }

  /** Null for one in which nothing was said yet. What was taken back must not stay here. */
  async #saveWhole({ read, ...conversation }: ArchivedConversation): Promise<SavedConversation | null> {
    const transcript = await read()
    if (!isAnythingSaid(transcript) && !existsSync(mirrorPath(conversation))) return null
    return this.#write({ ...conversation, transcript })
  }

  #write(conversation: ReadConversation, beginning?: MirrorBeginning): Promise<SavedConversation | null> {
    const save = () => saveConversation(conversation, beginning, this.#openIndex(conversation.searchDbPath))
    return hereOrThere(!isLong(conversation.transcript) && save, () => saveInThread(conversation, beginning))
  }
}

async function saveInThread({ transcript, ...conversation }: ReadConversation, beginning?: MirrorBeginning) {
  for (let at = 0; at < transcript.length; at += messagesAtOnce) {
    await inThread('takeMessages', [transcript.slice(at, at + messagesAtOnce)])
  }
  return inThread('saveTaken', [conversation, beginning])
}

/**
 * Does short work in this process. When that fails, mostly somebody else writes to the index just now: a thread can wait
 * for them, and says it when something else is wrong.
 */
async function hereOrThere<Result>(here: false | (() => Result), there: () => Promise<Result>): Promise<Result> {
  try {
    if (here) return here()
  } catch {}
  return there()
}

export const conversationArchive = new BackgroundArchive()

function isLong(transcript: readonly EngineSessionMessage[]): boolean {
  let length = 0
  for (const message of transcript) {
    length += textLength(message)
    if (length > longText) return true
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
