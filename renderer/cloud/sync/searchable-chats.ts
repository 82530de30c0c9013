import { Effect } from 'effect'
import { subscription } from '#platform/page/index.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { type JsonRecord, listOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { askHost } from '../../host-bridge/ask-host.ts'
import { hasDesktopBridge } from '../../host-bridge/host-kind.ts'
import {
  CONVERSATION_LIST,
  type ConversationSummary,
  toConversationSummaries,
  toldSince,
} from './conversation-summaries.ts'
import { isSealedText } from './sealed-texts.ts'
import type { SyncedConversationSnapshot } from './synced-conversation.ts'

export const ALL_CONVERSATIONS = { archived: false, limit: 1000 }

const TOLD_WITHIN_MS = 5000
/** A chat that goes on just now changes all the time. */
const READ_AFTER_MS = 5000
/** Then the cloud is away, and the rest is read when it tells its list again. */
const MOST_FAILURES = 3
/** A search that is sent again for each text would never be answered. */
const READ_AT_A_TIME = 25

let allTold: Promise<unknown> = Promise.resolve()
let inCloud: ReadonlyMap<string, ConversationSummary> = new Map()

/**
 * When the host knows all chats of the account. Gives them as the cloud tells them, with their projects, of which the host
 * knows nothing. It doesn't wait for a cloud that is slow.
 */
export async function whenAllTold(): Promise<ReadonlyMap<string, ConversationSummary>> {
  await Promise.race([allTold, afterwards(TOLD_WITHIN_MS)])
  return inCloud
}

const searches = new Set<() => void>()

/** Heard when the host has learnt what was said in further chats. A search that came before has to be sent again. */
export const textsTold = subscription<void>('vantrel/TextsTold', (hear) => {
  searches.add(hear)
  return () => searches.delete(hear)
})

const tellSearches = () => {
  for (const hear of searches) hear()
}

/** What the account has in the cloud. */
interface Account {
  /** All conversations, as `ALL_CONVERSATIONS` asks for them. Null when the cloud doesn't tell. */
  listAll(): Promise<readonly JsonRecord[] | null>
  /** One that nobody looks at. Null when the cloud doesn't tell. */
  read(conversationId: string): Promise<SyncedConversationSnapshot | null>
}

/**
 * Tells the host what the cloud has: where chats of the person's other devices work, and what people and agents here find in
 * them.
 */
export class SearchableChats {
  readonly #account: Account
  readonly #listed = new Map<string, ConversationSummary>()
  /** How far the text of each is told. */
  readonly #textsUntil = new Map<string, number>()
  /** The host doesn't know their texts, or not as they are now. */
  readonly #withoutText = new Set<string>()
  #accountId = ''
  #hasAskedForAll = false
  #isReading = false
  #lastIds = ''

  constructor(account: Account) {
    this.#account = account
  }

  /** The pinned and the newest ones. Once it has come, the others are asked for. */
  takeList(accountId: string, rows: readonly JsonRecord[]): void {
    if (!hasDesktopBridge()) return
    this.#accountId = accountId
    inCloud = this.#listed
    void this.#take(rows, CONVERSATION_LIST.limit)
    if (this.#hasAskedForAll) return
    this.#hasAskedForAll = true
    if (rows.length >= CONVERSATION_LIST.limit) allTold = this.#takeAll().catch(report)
  }

  async #takeAll() {
    const accountId = this.#accountId
    const rows = await this.#account.listAll()
    if (accountId !== this.#accountId) return
    if (rows) await this.#take(rows, ALL_CONVERSATIONS.limit)
    else this.#hasAskedForAll = false
  }

  /** What has gone from the list was archived or deleted, perhaps while this page wasn't there. */
  async #take(rows: readonly JsonRecord[], limit: number): Promise<void> {
    const all = toConversationSummaries(rows)
    const ids = new Set(all.map(({ id }) => id))
    const since = toldSince(all, rows.length, limit)
    for (const { id, updatedMs } of [...this.#listed.values()]) {
      if (updatedMs < since || ids.has(id)) continue
      this.#listed.delete(id)
      this.#textsUntil.delete(id)
    }
    // Also where one works whose name can't be read here.
    const chats = all.map((chat) => (isSealedText(chat.title) ? { ...chat, title: '' } : chat))
    const news = chats.filter(({ id, title, updatedMs, workspace }) => {
      const known = this.#listed.get(id)
      return !known || known.title !== title || known.workspace !== workspace || known.updatedMs < updatedMs
    })
    for (const chat of chats) this.#listed.set(chat.id, chat)
    const idsInOrder = [...ids].toSorted().join()
    if (news.length > 0 || idsInOrder !== this.#lastIds) {
      this.#lastIds = idsInOrder
      for (const id of await this.#tell(news.map(textless), { ids: [...ids], since })) this.#withoutText.add(id)
    }
    void this.#readTexts().catch(report)
  }

  /** One after the other, and in one window. The others find them told. */
  async #readTexts(): Promise<void> {
    if (this.#isReading || this.#withoutText.size === 0) return
    this.#isReading = true
    try {
      await afterwards(READ_AFTER_MS)
      await navigator.locks.request('vantrel/searchable-chats', async () => {
        let failures = 0
        let read = 0
        for (const id of this.#withoutText) {
          this.#withoutText.delete(id)
          failures = (await this.#readText(id)) ? 0 : failures + 1
          if (failures === MOST_FAILURES) return
          if (++read % READ_AT_A_TIME === 0) tellSearches()
        }
      })
      tellSearches()
    } finally {
      this.#isReading = false
    }
  }

  /** False when the cloud hasn't told it. */
  async #readText(id: string): Promise<boolean> {
    const [accountId, chat] = [this.#accountId, this.#listed.get(id)]
    if (!chat || !(await this.#tell([textless(chat)])).includes(id)) return true
    const read = await this.#account.read(id)
    // Whoever writes just now lets the list change once more.
    if (read && !read.remoteStreaming && accountId === this.#accountId) await this.#tell([withText(chat, read)])
    return read !== null
  }

  /** Of one that isn't on the list nobody knows the name and the folder. */
  takeTranscript(snapshot: SyncedConversationSnapshot): void {
    const { conversationId, lastEventSeq } = snapshot
    const chat = this.#listed.get(conversationId)
    if (!chat || this.#textsUntil.get(conversationId) === lastEventSeq) return
    this.#textsUntil.set(conversationId, lastEventSeq)
    void this.#tell([withText(chat, snapshot)])
  }

  forget(): void {
    this.#accountId = ''
    this.#hasAskedForAll = false
    this.#listed.clear()
    this.#textsUntil.clear()
    this.#withoutText.clear()
    this.#lastIds = ''
    void this.#tell([])
  }

  /** Only on this computer somebody searches, and nobody else has to be given what was said. Gives those whose text is missing. */
  async #tell(conversations: readonly CloudConversation[], listed?: ListedInCloud): Promise<readonly string[]> {
    if (!hasDesktopBridge()) return []
    const said = { accountId: this.#accountId, conversations, listed }
    const { withoutText } = await Effect.runPromise(askHost('ideSyncCloudConversations', said))
    return listOf(withoutText, textOf)
  }
}

const afterwards = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

const textless = ({ id, title, workspace, updatedMs }: ConversationSummary): CloudConversation => ({
  id,
  title,
  workspace,
  updatedMs,
  text: '',
})

const withText = (chat: ConversationSummary, { messages }: SyncedConversationSnapshot): CloudConversation => ({
  ...textless(chat),
  text: messages.map(({ text }) => text).join('\n'),
})

const report = (error: unknown) => logNonFatalError('page/cloud', error, 'searchable-chats')
