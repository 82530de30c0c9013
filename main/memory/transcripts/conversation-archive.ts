import { existsSync, statSync } from 'node:fs'
import { realpath, rm } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as letOthersWork } from 'node:timers/promises'
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { textLength } from '#platform/engine/store/json-in-pieces.ts'
import type { ChatEnding } from '#shared/contracts/chat-state.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { hearFrom } from '../../base/files/resolve-directory.ts'
import { runInThread } from '../../base/thread.ts'
import type {
  ArchivedConversation,
  ConversationArchive,
  ConversationHost,
  ConversationHosts,
  Place,
  SavedCloud,
} from '../host-stores.ts'
import { type MirrorBeginning, mirrorPath, readConversationMirror } from './conversation-mirror.ts'
import { ConversationSearchIndex, resolveSearchDbPath } from './conversation-search-index.ts'
import { mirroredTranscript } from './mirrored-transcript.ts'
import {
  isAnythingSaid,
  keptId,
  type ReadConversation,
  type Saved,
  saveCloudConversations,
  saveConversation,
  sealingKeyOf,
} from './save-conversation.ts'
import { withSearchIndex } from './with-search-index.ts'

const inThread = runInThread<typeof import('./save-conversation.ts')>(
  new URL('./save-conversation.ts', import.meta.url),
  { isKept: true },
)

/** In characters. For every million of them saving takes a tenth of a second, in which no window would be answered. */
const longText = 100_000
/** Without a text a conversation takes as long as so much of it. */
const headingLength = 500
/** A thread gets copies, and this process answers nobody while it makes them. */
const messagesAtOnce = 50

/** Opening and closing the index writes more than a turn does. So it stays open while turns follow each other. */
const indexRestMs = 30_000

/** For others who write to the index. This process answers nobody meanwhile. */
const indexPatienceMs = 20

type WithMirror = ArchivedConversation & { readonly transcriptPath: string }

interface WaitingSave {
  conversation: ArchivedConversation
  readonly saved: Promise<void>
}

/**
 * Keeps a mirror of every conversation and subagent, and indexes the conversations. Of one that goes on only the new turns
 * are read and written. Long texts go to a thread.
 */
class BackgroundArchive implements ConversationArchive, ConversationHosts {
  readonly #waiting = new Map<string, WaitingSave>()
  #last: Promise<void> = Promise.resolve()
  #index: ConversationSearchIndex | undefined
  #indexRest: NodeJS.Timeout | undefined

  /** One after the other: of two states of a conversation the later one must stay. One that still waits is saved as it is then. */
  save(conversation: ArchivedConversation): Promise<void> {
    const key = keptId(conversation)
    const waiting = this.#waiting.get(key)
    if (waiting) {
      waiting.conversation = conversation
      return waiting.saved
    }
    const saved = this.#inTurn(() => {
      this.#waiting.delete(key)
      return this.#save(save.conversation)
    })
    const save: WaitingSave = { conversation, saved }
    this.#waiting.set(key, save)
    return saved
  }

  isIncomplete(searchDbPath?: string): boolean {
    return this.#withIndex(searchDbPath, (index) => index.lacksOlder)
  }

  isListed(conversationId: string, searchDbPath?: string): boolean {
    return this.#withIndex(searchDbPath, (index) => index.isListed(conversationId))
  }

  isArchived(conversationId: string): boolean {
    return this.#withIndex(undefined, (index) => index.isArchived(conversationId))
  }

  placeOf(conversationId: string, searchDbPath?: string): Place | undefined {
    return this.#withIndex(searchDbPath, (index) => index.placeOf(conversationId))
  }

  hostOf(conversationId: string): ConversationHost | undefined {
    return this.#withIndex(undefined, (index) => index.notes.hostOf(conversationId))
  }

  keepHost(conversationId: string, place: ConversationHost | null): Promise<void> {
    return this.#inTurn(async () => this.#withIndex(undefined, (index) => index.notes.keepHost(conversationId, place)))
  }

  copyHost(original: string, copy: string): Promise<void> {
    const place = this.hostOf(original)
    return place ? this.keepHost(copy, place) : Promise.resolve()
  }

  forgetHost(host: string): Promise<void> {
    return this.#inTurn(async () => this.#withIndex(undefined, (index) => index.notes.forgetHost(host)))
  }

  noteComplete(searchDbPath?: string): void {
    this.#withIndex(searchDbPath, (index) => index.noteOlderAreThere())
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
      const ids = conversations.map(({ id }) => id)
      const others = this.#withIndex(searchDbPath, (index) => index.withoutOwn(conversations))
      const isShort = others.reduce((length, { text }) => length + headingLength + text.length, 0) <= longText
      const saved = await this.#hereOrThere(
        searchDbPath,
        isShort && ((index) => saveCloudConversations(index, others, ids)),
        () => inThread('saveLongCloud', [others, ids, searchDbPath]),
      )
      return { ...saved, total: conversations.length }
    })
  }

  /** Of these such as other devices have, and whose text isn't known as it is there now. */
  withoutText(conversationIds: readonly string[]): Promise<readonly string[]> {
    return this.#inTurn(async () => this.#withIndex(undefined, (index) => index.withoutText(conversationIds)))
  }

  forgetCloud(searchDbPath?: string, listed?: ListedInCloud): Promise<void> {
    return this.#inTurn(async () => {
      if (listed && !this.#withIndex(searchDbPath, (index) => index.hasCloudBeside(listed))) return
      await inThread('forgetCloudConversations', [searchDbPath, listed])
    })
  }

  endings(accountId?: string): Promise<Map<string, ChatEnding>> {
    return this.#inTurn(async () => this.#withIndex(undefined, (index) => index.notes.endings(accountId)))
  }

  keepEnding(conversationId: string, ending: ChatEnding | null, searchDbPath?: string): Promise<void> {
    const keep = (index: ConversationSearchIndex) => index.notes.keepEnding(conversationId, ending)
    const there = () => inThread('keepEnding', [conversationId, ending, searchDbPath])
    return this.#inTurn(() => this.#hereOrThere(searchDbPath, keep, there))
  }

  #inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#last.then(work)
    this.#last = turn.catch(() => {}).then(() => letOthersWork())
    return turn
  }

  async #indexTails(searchDbPath?: string): Promise<void> {
    const isShort = this.#withIndex(searchDbPath, (index) => index.waitingLength()) <= longText
    await this.#hereOrThere(searchDbPath, isShort && ((index) => index.indexTails()), () =>
      inThread('indexTails', [searchDbPath]),
    )
  }

  /** As `withSearchIndex` does, and the index stays open. */
  #withIndex<Result>(dbPath: string | undefined, work: (index: ConversationSearchIndex) => Result): Result {
    clearTimeout(this.#indexRest)
    this.#indexRest = setTimeout(() => this.#closeIndex(), indexRestMs).unref()
    if (this.#index?.dbPath !== resolveSearchDbPath(dbPath) || !this.#index.isInPlace) this.#closeIndex()
    this.#index ??= new ConversationSearchIndex(dbPath, { patienceMs: indexPatienceMs })
    try {
      return work(this.#index)
    } catch (error) {
      const failed = this.#index
      this.#index = undefined
      this.#index = failed.reopen(error)
      return work(this.#index)
    }
  }

  #closeIndex() {
    this.#index?.close()
    this.#index = undefined
  }

  /**
   * Does short work in this process. When that fails, mostly somebody else writes to the index just now: a thread can wait
   * for them, and says it when something else is wrong.
   */
  async #hereOrThere<Result>(
    searchDbPath: string | undefined,
    here: false | ((index: ConversationSearchIndex) => Result),
    there: () => Promise<Result>,
  ): Promise<Result> {
    try {
      if (here) return this.#withIndex(searchDbPath, here)
    } catch {}
    return there()
  }

  async #save(archived: ArchivedConversation): Promise<void> {
    await hearFrom(archived.workspaceRoot)
    const conversation = { ...archived, transcriptPath: mirrorPath(archived) }
    const rest = await this.#saveRest(conversation)
    if (rest === 'unknown') await this.#saveWhole(conversation)
    if (rest !== 'due') return
    await this.#indexTails(conversation.searchDbPath)
    // Damage that was met there has taken it from the list.
    if (!this.isListed(conversation.conversationId, conversation.searchDbPath)) await this.#saveWhole(conversation)
  }

  /** `unknown` when the beginning isn't what was kept of it: it was taken back, belongs to another session, or the file is gone. */
  async #saveRest({ read, ...conversation }: WithMirror): Promise<Saved> {
    const kept = this.#withIndex(conversation.searchDbPath, (index) => index.notes.mirrorOf(keptId(conversation)))
    if (kept?.path !== conversation.transcriptPath || kept.sealingKey !== sealingKeyOf(conversation)) return 'unknown'
    if (statSync(kept.path, { throwIfNoEntry: false })?.size !== kept.size) return 'unknown'
    const transcript = await read(kept.beginning.lastId).catch(() => null)
    return transcript ? this.#write({ ...conversation, transcript }, kept.beginning) : 'unknown'
  }

  /** Nothing for one in which nothing was said yet. What was taken back must not stay here. */
  async #saveWhole({ read, ...conversation }: WithMirror): Promise<void> {
    const { searchDbPath, transcriptPath } = conversation
    const id = keptId(conversation)
    const transcript = await read()
    const former = this.#withIndex(
      searchDbPath,
      (index) => index.notes.mirrorOf(id)?.path ?? index.transcriptPathOf(id),
    )
    if (!isAnythingSaid(transcript) && ![former, transcriptPath].some(existsSync)) return
    await this.#write({ ...conversation, transcript })
    await removeFormer(former, transcriptPath)
  }

  #write(conversation: ReadConversation, beginning?: MirrorBeginning): Promise<Saved> {
    const save = (index: ConversationSearchIndex) => saveConversation(index, conversation, beginning)
    return this.#hereOrThere(conversation.searchDbPath, !isLong(conversation.transcript) && save, () =>
      saveInThread(conversation, beginning),
    )
  }
}

/** Of a conversation that works in another folder now. What is taken back there would stay here. */
async function removeFormer(former: string, mirror: string): Promise<void> {
  if (path.basename(former) !== path.basename(mirror)) return // there was none
  const [place, newPlace] = await Promise.all([former, mirror].map((file) => realpath(file).catch(() => file)))
  if (place !== newPlace) await rm(former, { force: true })
}

async function saveInThread({ transcript, ...conversation }: ReadConversation, beginning?: MirrorBeginning) {
  for (let at = 0; at < transcript.length; at += messagesAtOnce) {
    await inThread('takeMessages', [transcript.slice(at, at + messagesAtOnce)])
  }
  return inThread('saveTaken', [conversation, beginning])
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
  const transcriptPath = withSearchIndex(searchDbPath, (index) => index.transcriptPathOf(conversationId))
  return transcriptPath ? mirroredTranscript(readConversationMirror(transcriptPath, localEncryptionKey)) : []
}
