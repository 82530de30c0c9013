import { Effect } from 'effect'
import { type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { maybeFlag, maybeText, recordReader } from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { cloudRequest } from '../http-json.ts'
import { isPassingFailure } from '../offline-errors.ts'
import type { LocalCache } from './local-cache.ts'
import type { TurnWrites } from './turn-writes.ts'

/** What a person has set about a conversation on their list. */
export interface EntryChange {
  readonly title?: string
  readonly pinned?: boolean
  readonly archived?: boolean
  readonly projectId?: string
}

/**
 * Changes of entries on the list that the cloud has neither taken nor refused. Lists that arrive meanwhile show them all the
 * same. They lie in the browser, so that the next sign-in can send what was done without the cloud.
 */
export class LeftChanges {
  readonly #cache: LocalCache
  readonly #writes: TurnWrites
  readonly #refusalListeners = new Set<(change: EntryChange) => void>()
  /** Of the account that the page is in, by conversation. */
  readonly #left = new Map<string, EntryChange>()
  /** By this page. The cloud may have heard of it before it got the last words. */
  readonly #archived = new Set<string>()

  constructor(cache: LocalCache, writes: TurnWrites) {
    this.#cache = cache
    this.#writes = writes
    // The cloud knows a conversation once it has what was said first.
    writes.onFree((id) => void this.#send(id))
    writes.onLate((id) => void this.#bringBack(id))
  }

  /** The page has entered another account, or left one. */
  begin(): void {
    this.#left.clear()
    this.#archived.clear()
  }

  /** Also what other windows have changed. */
  async #takeUp() {
    const { accountId } = this.#writes
    for (const { id, change } of listOf(await this.#cache.list(accountId, 'entryChange'), readLeft)) {
      if (accountId === this.#writes.accountId) this.#left.set(id, { ...change, ...this.#left.get(id) })
    }
  }

  /** Keeps a change for the account whose conversation it is. It goes out with `sendAll`. */
  async keep(accountId: string, id: string, change: EntryChange): Promise<void> {
    if (accountId === this.#writes.accountId) this.#left.set(id, { ...this.#left.get(id), ...change })
    if (change.archived) this.#archived.add(id)
    else if (change.archived === false) this.#archived.delete(id)
    await alone(id, async () => {
      const known = readLeft(await this.#cache.get(accountId, 'entryChange', id))
      await this.#cache.set(accountId, 'entryChange', { id, ...known?.change, ...change }, id)
    })
  }

  /** Another device may have archived it before the cloud knew what was said here. Nobody would find that again. */
  async #bringBack(id: string): Promise<void> {
    const { accountId } = this.#writes
    await alone(id, async () => {
      const known = readLeft(await this.#cache.get(accountId, 'entryChange', id))?.change
      if (known?.archived !== undefined || this.#archived.has(id)) return
      await this.#cache.set(accountId, 'entryChange', { id, ...known, archived: false }, id)
      if (accountId === this.#writes.accountId) this.#left.set(id, { archived: false, ...this.#left.get(id) })
    })
    await this.#send(id)
  }

  /** Conversations as the backend tells them, with what was changed here since. */
  showIn(rows: readonly JsonRecord[]): readonly JsonRecord[] {
    return rows.map((row) => ({ ...row, ...this.#left.get(trimmedTextOf(row.externalId) ?? '') }))
  }

  async sendAll(): Promise<void> {
    await Promise.all([this.#takeUp(), this.#writes.whenKnown()])
    await Promise.all([...this.#left.keys()].map((id) => this.#send(id)))
  }

  /** Hears what the cloud has refused. Call the result to end it. */
  onRefused(hear: (change: EntryChange) => void): () => void {
    this.#refusalListeners.add(hear)
    return () => this.#refusalListeners.delete(hear)
  }

  async #send(id: string): Promise<void> {
    const { accountId } = this.#writes
    if (!this.#left.has(id) || this.#writes.isBusy(id)) return
    await alone(id, async () => {
      const shown = this.#left.get(id)
      const change = readLeft(await this.#cache.get(accountId, 'entryChange', id))?.change
      // Nothing goes out in the name of somebody else, and another window may have sent it.
      if (accountId !== this.#writes.accountId) return
      const outcome = change ? await tell(id, change) : 'taken'
      // Without what was said in it, the cloud may know nothing of the conversation, which stays on the list here.
      if (outcome === 'waits' || (outcome === 'refused' && this.#writes.waitingIn(id).length > 0)) return
      await this.#cache.delete(accountId, 'entryChange', id)
      // What has been changed meanwhile is kept next.
      if (this.#left.get(id) === shown) this.#left.delete(id)
      if (change && outcome === 'refused') for (const hear of this.#refusalListeners) hear(change)
    })
  }
}

/** Windows change and send an entry one after the other. */
const alone = (id: string, work: () => Promise<void>) => navigator.locks.request(`vantrel/entry-change:${id}`, work)

const tell = (id: string, change: EntryChange): Promise<'taken' | 'refused' | 'waits'> =>
  Effect.runPromise(
    Effect.match(cloudRequest('PATCH', `/api/v1/conversations/${encodeURIComponent(id)}/meta`, change), {
      onSuccess: () => 'taken',
      onFailure(error) {
        logNonFatalError('page/cloud', error, 'entry-change')
        return isPassingFailure(error) ? 'waits' : 'refused'
      },
    }),
  )

const readChange = recordReader<EntryChange>({
  title: maybeText,
  pinned: maybeFlag,
  archived: maybeFlag,
  projectId: maybeText,
})

function readLeft(value: unknown): { id: string; change: EntryChange } | null {
  const id = textOf(recordOf(value)?.id)
  return id ? { id, change: readChange(value) } : null
}
