import { Context, Effect, Layer, Option } from 'effect'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type CachePlace, CloudCopies, type LocalCache, NOBODY } from '../../cloud/sync/local-cache.ts'
import { joinOpenDrafts } from '../../session/drafts.ts'
import { fieldsOf, openDraftOf, readUnsent, type Unsent } from '../model/unsent.ts'
import { readOlderUnsent } from './older-unsent.ts'

/** A window that is closed or loaded again lets go of its records a moment later. */
const MOST_TRIES = 5
const PAUSE_MS = 50

/** What the page shall know of a conversation: its texts at once, all else when it is read. */
export interface Found {
  readonly unsent: readonly Unsent[]
  readonly isAll: boolean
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
 * after the other, in the order in which that was asked for. Files lie beside the text, which changes with each letter.
 */
export class UnsentRecords {
  readonly #cache: LocalCache
  readonly #held = new Map<string, Held>()
  /** Those of the page that aren't stored yet, one state for each conversation that it has shown. */
  readonly #waiting: { readonly chat: string; unsent: readonly Unsent[] }[] = []
  readonly #taken = new Set<string>()
  #chat = ''
  /** The record in which something was written last. */
  #last = ''
  #work: Promise<unknown> = Promise.resolve()

  constructor(cache: LocalCache) {
    this.#cache = cache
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
  ): Promise<void> {
    return this.#inTurn(async () => {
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
    let followUps: readonly Unsent[] = []
    await this.#inTurn(async () => {
      const found = await this.#claim(owners, conversationId, ({ state }) => state === 'waiting')
      followUps = await Promise.all(found.map((unsent) => this.#withFiles(unsent)))
      this.#know(followUps)
    })
    return followUps
  }

  /** Adds something to a conversation that isn't shown. */
  put(unsent: Unsent): Promise<void> {
    return this.#inTurn(() => this.#cache.change([textRecord(unsent), filesRecord(unsent)], []))
  }

  /** Where something was written last and isn't sent: the first of these that is there. None when all was sent. */
  async lastChat(accountId: string): Promise<readonly string[]> {
    let chats: readonly string[] = []
    await this.#inTurn(async () => {
      await this.#takeOver(accountId)
      const last = recordOf(await this.#cache.get(accountId || NOBODY, 'lastChat'))
      const id = textOf(last?.id) ?? ''
      // Another window may have it in hand.
      if (!id || this.#held.has(id) || !(await this.#hold(id))) return
      this.#letGo(id)
      chats = listOf(last?.chats, (chat) => textOf(chat) ?? null)
    })
    return chats
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    const done = this.#work.then(work).catch((error) => logNonFatalError('page/unsent', error, 'store'))
    this.#work = done
    return done
  }

  async #store({ chat, unsent }: { readonly chat: string; readonly unsent: readonly Unsent[] }) {
    const hasLeft = chat !== this.#chat
    this.#chat = chat
    const [come, gone]: [Entry[], CachePlace[]] = [[], []]
    const left: Held[] = []
    for (const [id, held] of this.#held) {
      const isOnItsWay = !held.isShown && !hasLeft
      if (isOnItsWay || unsent.some((written) => written.id === id)) continue
      if (held.stored && !hasLeft) gone.push(...placesOf(held.stored))
      this.#held.delete(id)
      left.push(held)
    }
    for (const written of unsent.flatMap(toKeep)) {
      const held = this.#held.get(written.id) ?? (await this.#hold(written.id))
      if (!held) continue
      if (!held.stored) held.hasFiles = true
      held.isShown = true
      const { stored } = held
      const isMoved = stored !== null && keyOf(stored) !== keyOf(written)
      // Its files come along once they are known.
      if (isMoved && !held.hasFiles) continue
      if (isMoved) gone.push(...placesOf(stored))
      if (!stored || isMoved || !hasSameText(stored, written)) come.push(textRecord(written))
      if (held.hasFiles && (isMoved || !hasSameFiles(stored, written))) {
        if (hasFiles(written)) come.push(filesRecord(written))
        else if (stored && !isMoved) gone.push(filesRecord(written))
      }
      held.stored = written
    }
    await this.#noteLast(unsent, hasLeft, come, gone)
    if (come.length + gone.length > 0) await this.#cache.change(come, gone)
    for (const { letGo } of left) letGo()
  }

  /** The next start of the program begins there. */
  async #noteLast(unsent: readonly Unsent[], hasLeft: boolean, come: Entry[], gone: CachePlace[]) {
    const written = unsent.find(({ state }) => state !== 'waiting')
    const accountId = (written ?? unsent[0])?.accountId || NOBODY
    const note = written ? `${accountId} ${written.id} ${written.state}` : ''
    if (note === this.#last) return
    const [owner = '', id] = this.#last.split(' ')
    this.#last = note
    if (written) {
      const chats = written.begins ? [written.begins, ''] : [written.conversationId]
      come.push({ accountId, kind: 'lastChat', value: { id: written.id, chats } })
    } else if (!hasLeft && recordOf(await this.#cache.get(owner, 'lastChat'))?.id === id) {
      gone.push({ accountId: owner, kind: 'lastChat' })
    }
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
    for (let tries = 1; ; tries++) {
      const held = await this.#tryToHold(id)
      if (held || tries === MOST_TRIES) return held
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    }
  }

  #tryToHold(id: string): Promise<Held | null> {
    return new Promise((resolve, reject) => {
      const hold = (lock: Lock | null) => {
        if (!lock) return resolve(null)
        return new Promise<void>((letGo) => {
          const held = { stored: null, isShown: false, hasFiles: false, letGo }
          this.#held.set(id, held)
          resolve(held)
        })
      }
      navigator.locks.request(`vantrel/unsent:${id}`, { ifAvailable: true }, hold).catch(reject)
    })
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
    await this.#cache.change([textRecord(joined), filesRecord(joined)], others.flatMap(placesOf))
    for (const { id } of others) this.#letGo(id)
    this.#held.get(joined.id)!.stored = joined
    return joined
  }

  async #withFiles(unsent: Unsent): Promise<Unsent> {
    const { accountId, id } = filesRecord(unsent)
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
      const note = last && {
        accountId: owner,
        kind: 'lastChat' as const,
        value: { id: last.id, chats: [last.conversationId] },
      }
      await this.#cache.change(
        [...unsent.flatMap((one) => [textRecord(one), filesRecord(one)]), ...(note ? [note] : [])],
        places,
      )
    })
  }
}

export class UnsentStore extends Context.Service<UnsentStore, UnsentRecords>()('vantrel/UnsentStore') {
  static readonly layer = Layer.effect(
    UnsentStore,
    Effect.map(CloudCopies, (cache) => new UnsentRecords(cache)),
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

type Entry = CachePlace & { readonly value: unknown }

const chatKey = (conversationId: string) => `${encodeURIComponent(conversationId)}:`

const placeOf = ({ accountId, conversationId, id }: Unsent) => ({
  accountId: accountId || NOBODY,
  id: chatKey(conversationId) + id,
})
const keyOf = (unsent: Unsent) => Object.values(placeOf(unsent)).join(' ')

function textRecord({ attachments: _, fileAttachments: __, editing: ___, ...text }: Unsent): Entry {
  return { ...placeOf(text), kind: 'unsent', value: text }
}

function filesRecord(unsent: Unsent): Entry {
  const { attachments, fileAttachments, editing } = unsent
  return { ...placeOf(unsent), kind: 'unsentFiles', value: { attachments, fileAttachments, editing } }
}

const placesOf = (unsent: Unsent): readonly CachePlace[] => [textRecord(unsent), filesRecord(unsent)]

/** Invites to other computers aren't kept. A follow-up that lacks one would do something else than it says. */
function toKeep(unsent: Unsent): readonly Unsent[] {
  const text = redactCloudTunnelInvites(unsent.text)
  if (text === unsent.text) return [unsent]
  return unsent.state === 'waiting' ? [] : [{ ...unsent, text }]
}

const hasSameText = (a: Unsent, b: Unsent) =>
  a.text === b.text && a.state === b.state && a.begins === b.begins && hasSame(a.chips, b.chips)

const hasFiles = ({ attachments = [], fileAttachments = [], editing }: Unsent) =>
  editing !== undefined || attachments.length + fileAttachments.length > 0

const hasSameFiles = (a: Unsent | null, b: Unsent) =>
  hasSame(a?.attachments, b.attachments) && hasSame(a?.fileAttachments, b.fileAttachments) && a?.editing === b.editing

/** Files are never changed, only replaced. */
const hasSame = (a: readonly object[] = [], b: readonly object[] = []) =>
  a.length === b.length && a.every((entry, index) => entry === b[index])
