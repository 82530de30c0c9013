import { Context, Effect, Layer, Option } from 'effect'
import { same } from '#platform/page/same.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { CloudCopies, type LocalCache, NOBODY } from '../../cloud/sync/local-cache.ts'
import { joinOpenDrafts } from '../../session/drafts.ts'
import { fieldsOf, openDraftOf, readUnsent, type Unsent } from '../model/unsent.ts'
import { LastWords } from './last-words.ts'
import { readOlderUnsent } from './older-unsent.ts'
import { takeInHand } from './take-in-hand.ts'
import {
  chatKey,
  type EntriesChange,
  type Entry,
  entriesOf,
  filesEntry,
  hasSameFiles,
  hasSameText,
  isSamePlace,
  lastChatEntry,
  placesOf,
  textEntry,
  toKeep,
} from './unsent-entries.ts'

/** What the page shall know of a conversation: its texts at once, all else when it is read. */
export interface Found {
  readonly unsent: readonly Unsent[]
  readonly isAll: boolean
}

interface Change {
  readonly come: Entry[]
  readonly gone: EntriesChange['gone'][number][]
}

/** All that stands unsent in a window, and in which of the conversations that it has shown. */
interface State {
  readonly chat: string
  unsent: readonly Unsent[]
}

interface Held {
  /** As it lies in the store; null until it does. */
  stored: Unsent | null
  /** The page has had it. When it is missing there now, somebody has deleted it. */
  isShown: boolean
  /** The page knows its files, too. */
  hasFiles: boolean
  readonly letGo: () => void
}

/**
 * What is unsent in the browser's store. Of each record a window holds the lock as long as it has it in hand. Records change one
 * after the other, in the order in which that was asked for.
 */
export class UnsentRecords {
  readonly #cache: LocalCache
  readonly #lastWords: LastWords
  readonly #held = new Map<string, Held>()
  /** Those whose changes nobody has worked out yet, one state for each conversation that the page has shown. */
  readonly #waiting: State[] = []
  #next: State | undefined
  /** Worked out, but perhaps not on the disk yet. */
  readonly #unstored = new Set<EntriesChange>()
  readonly #taken = new Set<string>()
  #chat = ''
  #last: Entry | undefined
  #work: Promise<unknown> = Promise.resolve()

  constructor(cache: LocalCache) {
    this.#cache = cache
    this.#lastWords = new LastWords(cache)
  }

  /**
   * Stores all that stands unsent in this window. What is missing since the last time is deleted, unless another `chat` is shown
   * since: then it was left where it is, for whoever opens that next.
   */
  keep(chat: string, unsent: readonly Unsent[]): Promise<unknown> {
    const last = this.#waiting.at(-1)
    if (last?.chat !== chat) {
      this.#waiting.push({ chat, unsent })
      return this.#inTurn(() => this.#store(this.#waiting.shift()!))
    }
    last.unsent = unsent
    return this.#work
  }

  /** Tells what was written in a conversation and no other window has in hand. */
  take(
    owners: readonly string[],
    conversationId: string,
    tell: (found: Found) => void,
    signal: AbortSignal,
  ): Promise<unknown> {
    return this.#inTurn(async () => {
      await this.#takeUp()
      for (const owner of owners) await this.#takeOver(owner)
      const found = await this.#claim(owners, conversationId, () => true)
      const drafts = found.filter(({ state }) => state === 'draft')
      const draft = drafts.length > 1 ? await this.#join(drafts) : drafts[0]
      const isKnown = draft && this.#held.get(draft.id)?.isShown
      if (signal.aborted) return
      if (draft && !isKnown) tell({ unsent: [draft], isAll: false })

      const others = found.filter(({ state }) => state !== 'draft')
      const read = await Promise.all([...(draft ? [draft] : []), ...others].map((unsent) => this.#withFiles(unsent)))
      if (signal.aborted) return
      this.#know(read)
      const unsent = read.map((unsent) => (unsent.id === draft?.id ? { ...unsent, text: '', chips: [] } : unsent))
      tell({ unsent, isAll: true })
    })
  }

  /** What has waited for a turn's end and no window has in hand any more. */
  async takeFollowUps(owners: readonly string[], conversationId: string): Promise<readonly Unsent[]> {
    const followUps = await this.#inTurn(async () => {
      await this.#takeUp()
      const found = await this.#claim(owners, conversationId, ({ state }) => state === 'waiting')
      const read = await Promise.all(found.map((unsent) => this.#withFiles(unsent)))
      this.#know(read)
      return read
    })
    return followUps ?? []
  }

  /** Adds something to a conversation that isn't shown. */
  put(unsent: Unsent): Promise<unknown> {
    const change = { come: entriesOf(unsent), gone: [] }
    this.#unstored.add(change)
    return this.#inTurn(() => this.#bringIn(change))
  }

  /** The page ends. Whoever looks next finds what isn't on the disk yet. */
  leave(): void {
    const states = [this.#next, ...this.#waiting].filter((state) => state !== undefined)
    // Nobody else knows of what was begun a moment ago.
    for (const { id } of states.flatMap(({ unsent }) => unsent)) if (!this.#held.has(id)) this.#held.set(id, begun())
    const last = states.map((state) => this.#follow(state).change)
    this.#lastWords.leave([...this.#unstored, ...last].filter(changesSomething))
    // Some pages come back.
    void this.#inTurn(() => this.#takeUp())
  }

  /** Where something was written last and isn't sent: the first of these that is there. None when all was sent. */
  async lastChat(accountId: string): Promise<readonly string[]> {
    const chats = await this.#inTurn(async () => {
      await this.#takeUp()
      await this.#takeOver(accountId)
      const last = recordOf(await this.#cache.get(accountId || NOBODY, 'lastChat'))
      const id = textOf(last?.id) ?? ''
      // Another window may have it in hand.
      if (!id || this.#held.has(id) || !(await this.#hold(id))) return []
      this.#letGo(id)
      return listOf(last?.chats, (chat) => textOf(chat) ?? null)
    })
    return chats ?? []
  }

  /** Undefined when it fails. */
  #inTurn<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    const done = this.#work.then(work).catch((error) => {
      logNonFatalError('page/unsent', error, 'store')
      return undefined
    })
    this.#work = done
    return done
  }

  async #store(state: State) {
    this.#next = state
    for (const { id } of state.unsent.flatMap(toKeep)) if (!this.#held.has(id)) await this.#hold(id)
    this.#next = undefined
    const { change, missing } = this.#follow(state)
    await this.#bringIn(change)
    for (const { letGo } of missing) letGo()
  }

  /** What changes in the store, and what this window has no longer. */
  #follow({ chat, unsent }: State): { readonly change: EntriesChange; readonly missing: readonly Held[] } {
    const hasLeft = chat !== this.#chat
    this.#chat = chat
    // What is still on its way to the page isn't there yet.
    const isExpected = ({ isShown }: Held) => isShown || hasLeft
    const missing = [...this.#held].filter(
      ([id, held]) => isExpected(held) && !unsent.some((written) => written.id === id),
    )
    const deleted = hasLeft ? [] : missing.flatMap(([, { stored }]) => stored ?? [])
    const change: Change = { come: [], gone: deleted.flatMap(placesOf) }
    for (const [id] of missing) this.#held.delete(id)
    for (const written of unsent.flatMap(toKeep)) {
      const held = this.#held.get(written.id)
      if (held) write(held, written, change)
    }
    const lastChat = this.#noteLast(unsent, hasLeft, change)
    return { change: { ...change, lastChat }, missing: missing.map(([, held]) => held) }
  }

  /** The next start of the program begins where something was written last and isn't sent. Gives what goes when all is. */
  #noteLast(unsent: readonly Unsent[], hasLeft: boolean, { come }: Change): Entry | undefined {
    const before = this.#last
    const written = unsent.find(({ state }) => state !== 'waiting')
    const last = written && lastChatEntry(written)
    if (same(last, before)) return undefined
    this.#last = last
    if (last) come.push(last)
    return last || hasLeft ? undefined : before
  }

  async #bringIn(change: EntriesChange) {
    this.#unstored.add(change)
    const { come, gone, lastChat } = change
    const isLast = lastChat && same(lastChat.value, await this.#cache.get(lastChat.accountId, 'lastChat'))
    const leaving = isLast ? [...gone, lastChat] : gone
    if (come.length + leaving.length > 0) await this.#cache.change(come, leaving)
    this.#unstored.delete(change)
  }

  #takeUp(): Promise<void> {
    return this.#lastWords.takeUp((change) => this.#bringIn(change))
  }

  /** Takes into this window's hand what is in no other's, the oldest first. */
  async #claim(owners: readonly string[], conversationId: string, isWanted: (unsent: Unsent) => boolean) {
    const claimOne = async (owner: string, id: string): Promise<Unsent | null> => {
      const read = async () => readUnsent(await this.#cache.get(owner, 'unsent', id))
      const unsent = await read()
      const known = unsent && this.#held.get(unsent.id)
      if (!unsent || !isWanted(unsent) || known?.hasFiles) return null
      const held = known ?? (await this.#hold(unsent.id))
      if (!held) return null
      // The other window may have sent it, or written on.
      const now = known?.stored ?? (await read())
      held.stored = now
      if (now && isWanted(now)) return now
      this.#letGo(unsent.id)
      return null
    }
    const found = owners.map(async (accountId) => {
      const owner = accountId || NOBODY
      const ids = await this.#cache.ids(owner, 'unsent', chatKey(conversationId))
      return Promise.all(ids.map((id) => claimOne(owner, id)))
    })
    const claimed = (await Promise.all(found)).flat().filter((unsent) => unsent !== null)
    return claimed.sort((a, b) => a.createdAtMs - b.createdAtMs)
  }

  async #hold(id: string): Promise<Held | null> {
    const letGo = await takeInHand(id)
    if (!letGo) return null
    const held = begun(letGo)
    this.#held.set(id, held)
    return held
  }

  #letGo(id: string) {
    this.#held.get(id)?.letGo()
    this.#held.delete(id)
  }

  /** Several windows were at one conversation: what they have left becomes one draft. */
  async #join(drafts: readonly Unsent[]): Promise<Unsent> {
    const [first, ...others] = await Promise.all(drafts.map((draft) => this.#withFiles(draft)))
    const whole = others.reduce((joined, draft) => joinOpenDrafts(joined, openDraftOf(draft)), openDraftOf(first!))
    const joined = { ...first!, ...fieldsOf(whole) }
    await this.#cache.change(entriesOf(joined), others.flatMap(entriesOf))
    for (const { id } of others) this.#letGo(id)
    this.#held.get(joined.id)!.stored = joined
    return joined
  }

  async #withFiles(unsent: Unsent): Promise<Unsent> {
    const { accountId, id } = filesEntry(unsent)
    const files = recordOf(await this.#cache.get(accountId, 'unsentFiles', id))
    return readUnsent({ ...unsent, ...files }) ?? unsent
  }

  #know(read: readonly Unsent[]) {
    for (const unsent of read) {
      const held = this.#held.get(unsent.id)
      if (held) Object.assign(held, { stored: unsent, hasFiles: true })
    }
  }

  /** What an older program has stored is brought into this form, once. */
  async #takeOver(accountId: string) {
    const owner = accountId || NOBODY
    if (this.#taken.has(owner)) return
    this.#taken.add(owner)
    await navigator.locks.request(`vantrel/older-unsent:${owner}`, async () => {
      const { unsent, last, places } = await readOlderUnsent(this.#cache, accountId)
      if (places.length === 0) return
      await this.#cache.change([...unsent.flatMap(entriesOf), ...(last ? [lastChatEntry(last)] : [])], places)
    })
  }
}

const begun = (letGo = () => {}): Held => ({ stored: null, isShown: false, hasFiles: false, letGo })

const changesSomething = ({ come, gone, lastChat }: EntriesChange) => come.length + gone.length > 0 || lastChat

/** Brings what is stored of a record to what is written. */
function write(held: Held, written: Unsent, { come, gone }: Change) {
  const { stored } = held
  if (!stored) held.hasFiles = true
  held.isShown = true
  const isMoved = stored !== null && !isSamePlace(stored, written)
  // Its files come along once they are known.
  if (isMoved && !held.hasFiles) return
  if (isMoved) gone.push(...placesOf(stored))
  if (!stored || isMoved) come.push(...entriesOf(written))
  else {
    if (!hasSameText(stored, written)) come.push(textEntry(written))
    if (held.hasFiles && !hasSameFiles(stored, written)) come.push(filesEntry(written))
  }
  held.stored = written
}

export class UnsentStore extends Context.Service<UnsentStore, UnsentRecords>()('vantrel/UnsentStore') {
  static readonly layer = Layer.effect(
    UnsentStore,
    Effect.map(CloudCopies, (cache) => {
      const records = new UnsentRecords(cache)
      addEventListener('pagehide', () => records.leave())
      return records
    }),
  )
}

/** Pages that show no conversations have no such store. */
export const withUnsent = <Result>(
  otherwise: Result,
  work: (store: UnsentRecords, signal: AbortSignal) => Promise<Result>,
) =>
  Effect.flatMap(Effect.serviceOption(UnsentStore), (store) =>
    Option.isNone(store) ? Effect.succeed(otherwise) : Effect.promise((signal) => work(store.value, signal)),
  )
