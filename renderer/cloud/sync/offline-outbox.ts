import { Context, Effect } from 'effect'
import { listOf, recordOf } from '#shared/json/fields.ts'
import { number, recordReader, text } from '#shared/json/readers.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { hasMobileBridge, subscribeMobileEvents } from '../../host-bridge/phone-bridge.ts'
import { type CloudRequestOptions, cloudRequest } from '../http-json.ts'
import { isBrowserOffline, isPassingFailure } from '../offline-errors.ts'
import { type LocalCache, NOBODY } from './local-cache.ts'
import { type OutboxEntry, placeEntry, readOutboxEntry } from './outbox-entry.ts'
import type { OutboxRequest } from './outbox-requests.ts'

const backoffMs = [1000, 2000, 4000, 8000, 16_000, 30_000]
/** An approval names only a number. Later, that may belong to another command. */
const APPROVAL_GOOD_FOR_MS = 600_000
const TOO_LATE = 'It waited too long for a network and was not sent. Answer again if it is still asked.'

export interface OutboxSnapshot {
  readonly accountId: string
  readonly online: boolean
  readonly syncing: boolean
  /** In the order in which they are sent. */
  readonly entries: readonly OutboxEntry[]
}

export interface OutboxFlushResult {
  readonly flushed: number
  readonly remaining: number
  readonly failed: number
  /** There is no network or no account, so nothing was tried. */
  readonly skipped: boolean
}

/** What was typed in a conversation and not sent. */
export interface Draft {
  readonly sessionId: string
  readonly text: string
  readonly attachments: readonly unknown[]
  readonly updatedAtMs: number
}

const readDraft = recordReader<Draft>({
  sessionId: text(),
  text: text(),
  attachments: (value) => (Array.isArray(value) ? value : []),
  updatedAtMs: number(),
})

/** For the commands that send such requests. */
export class Outbox extends Context.Service<Outbox, OfflineOutbox>()('vantrel/OfflineOutbox') {}

/**
 * Requests that could not be sent wait here and go out when the network is back, each with the key of its first attempt. They
 * lie in the browser, where all windows of the account share them.
 */
export class OfflineOutbox {
  readonly #cache: LocalCache
  readonly #listeners = new Set<(snapshot: OutboxSnapshot) => void>()
  readonly #failureListeners = new Set<(entry: OutboxEntry) => void>()
  #accountId = ''
  #lastSequence = 0
  #entries: readonly OutboxEntry[] = []
  #isForcedOffline = false
  #pass: Promise<OutboxFlushResult> | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(cache: LocalCache) {
    this.#cache = cache
  }

  get snapshot(): OutboxSnapshot {
    const [accountId, entries] = [this.#accountId, this.#entries]
    return { accountId, online: this.#isOnline, syncing: this.#pass !== null, entries }
  }

  get #isOnline(): boolean {
    return !this.#isForcedOffline && !isBrowserOffline()
  }

  /** Call the result to end it. */
  subscribe(hear: (snapshot: OutboxSnapshot) => void): () => void {
    this.#listeners.add(hear)
    return () => this.#listeners.delete(hear)
  }

  /** Hears of requests that the cloud has refused. Call the result to end it. */
  onFailure(hear: (entry: OutboxEntry) => void): () => void {
    this.#failureListeners.add(hear)
    return () => this.#failureListeners.delete(hear)
  }

  /** Empty when nobody is signed in; then nothing is taken or sent. */
  async setAccountId(accountId: string): Promise<void> {
    if (accountId === this.#accountId) return
    this.#accountId = accountId
    this.#entries = []
    clearTimeout(this.#timer)
    await this.#change(async () => {})
    void this.flush()
  }

  setOfflineForced(isForced: boolean): void {
    this.#isForcedOffline = isForced
    this.#publish()
    if (!isForced) void this.flush()
  }

  /** What waits for it now: the request, an older one that says the same, or null when both cancel each other out. */
  async enqueue(
    request: OutboxRequest,
    { idempotencyKey = crypto.randomUUID() }: CloudRequestOptions = {},
  ): Promise<OutboxEntry | null> {
    if (!this.#accountId) throw new Error('Sign in first.')
    const placed = await this.#change(async (waiting, accountId) => {
      this.#lastSequence = Math.max(this.#lastSequence, waiting.at(-1)?.sequence ?? 0) + 1
      const made: OutboxEntry = {
        ...request,
        id: `ob_${crypto.randomUUID()}`,
        idempotencyKey,
        status: 'pending',
        attempts: 0,
        lastError: null,
        sequence: this.#lastSequence,
        createdAtMs: Date.now(),
        nextRetryAtMs: null,
      }
      const { entry, removed } = placeEntry(made, waiting, this.#isOnline)
      for (const { id } of removed) await this.#cache.delete(accountId, 'outbox', id)
      if (entry) await this.#cache.set(accountId, 'outbox', entry, entry.id)
      return entry
    })
    this.#wakeLater()
    return placed
  }

  async retryEntry(id: string): Promise<void> {
    await this.#amend(id, { status: 'pending', nextRetryAtMs: null, lastError: null })
    await this.flush({ forceRetry: true })
  }

  async discardEntry(id: string): Promise<void> {
    await this.#change((_, accountId) => this.#cache.delete(accountId, 'outbox', id))
  }

  /** One pass over what waits; those that must still wait, and refused ones, only when forced. */
  flush({ forceRetry = false } = {}): Promise<OutboxFlushResult> {
    this.#pass ??= this.#runPass(forceRetry)
      .catch((error) => {
        logNonFatalError('page/cloud', error, 'outbox')
        return this.#resultOf(0)
      })
      .finally(() => {
        this.#pass = null
        this.#publish()
        this.#wakeLater()
      })
    return this.#pass
  }

  // What isn't sent yet because the person hasn't sent it: of the account, or of the one that is named

  /** A blank text without attachments deletes the draft. */
  async saveDraft(
    sessionId: string,
    { text, attachments = [] }: Pick<Draft, 'text'> & Partial<Draft>,
    accountId = this.#accountId,
  ): Promise<void> {
    const id = sessionId.trim()
    if (!id) return
    if (!text.trim() && attachments.length === 0) return this.clearDraft(id, accountId)
    const draft: Draft = { sessionId: id, text, attachments, updatedAtMs: Date.now() }
    await this.#cache.set(accountId || NOBODY, 'draft', draft, id)
  }

  /** Without an id the last one that was saved. */
  async loadDraft(sessionId = '', accountId = this.#accountId): Promise<Draft | null> {
    const drafts = listOf(await this.#cache.list(accountId || NOBODY, 'draft'), readDraft)
    const id = sessionId.trim()
    const found = id ? drafts.filter((draft) => draft.sessionId === id) : drafts
    return found.toSorted((a, b) => b.updatedAtMs - a.updatedAtMs)[0] ?? null
  }

  async clearDraft(sessionId: string, accountId = this.#accountId): Promise<void> {
    await this.#cache.delete(accountId || NOBODY, 'draft', sessionId.trim())
  }

  /** Sends when the network or the person comes back. Call the result to end it. */
  installLifecycleListeners(): () => void {
    const listening = new AbortController()
    const { signal } = listening
    const flush = () => void this.flush()
    addEventListener('online', flush, { signal })
    addEventListener('offline', () => this.#publish(), { signal })
    document.addEventListener('visibilitychange', () => document.hidden || flush(), { signal })
    const stopPhone = hasMobileBridge()
      ? subscribeMobileEvents(({ topic, payload }) => {
          if (topic === 'mobile.networkStatus') this.setOfflineForced(recordOf(payload)?.online === false)
          if (topic === 'mobile.appForeground') flush()
        })
      : () => {}
    flush()
    return () => {
      listening.abort()
      stopPhone()
      clearTimeout(this.#timer)
    }
  }

  #resultOf(flushed: number, skipped = false): OutboxFlushResult {
    const failed = this.#entries.filter(({ status }) => status === 'failed').length
    return { flushed, remaining: this.#entries.length, failed, skipped }
  }

  async #runPass(isForced: boolean): Promise<OutboxFlushResult> {
    const accountId = this.#accountId
    if (!accountId || !this.#isOnline) return this.#resultOf(0, true)
    return navigator.locks.request(`vantrel/outbox-pass:${accountId}`, async () => {
      const [tried, heldBack] = [new Set<string>(), new Set<string>()]
      let flushed = 0
      while (accountId === this.#accountId) {
        const entry = await this.#takeNext(isForced, tried, heldBack)
        // Nothing goes out in the name of somebody else.
        if (!entry || accountId !== this.#accountId) break
        tried.add(entry.id)
        const failure = await send(entry)
        if (!failure) {
          flushed++
          await this.#removeFrom(accountId, entry.id)
        } else if (failure.mayPass) {
          heldBack.add(entry.scopeKey)
          const delay = backoffMs[Math.min(entry.attempts, backoffMs.length - 1)]!
          await this.#fail(entry, { status: 'pending', nextRetryAtMs: Date.now() + delay }, failure.message)
        } else await this.#fail(entry, { status: 'failed', nextRetryAtMs: null }, failure.message)
      }
      return this.#resultOf(flushed)
    })
  }

  /** The first that may be sent now, marked as such. One that must wait holds back those behind it in its scope. */
  #takeNext(isForced: boolean, tried: ReadonlySet<string>, heldBack: Set<string>): Promise<OutboxEntry | null> {
    return this.#change(async (waiting, accountId) => {
      for (const entry of waiting) {
        const { id, nextRetryAtMs, scopeKey, status } = entry
        if (tried.has(id) || heldBack.has(scopeKey) || (status === 'failed' && !isForced)) continue
        if (!isForced && nextRetryAtMs !== null && nextRetryAtMs > Date.now()) heldBack.add(scopeKey)
        else {
          const taken: OutboxEntry = { ...entry, status: 'syncing' }
          await this.#cache.set(accountId, 'outbox', taken, id)
          return taken
        }
      }
      return null
    })
  }

  async #fail(entry: OutboxEntry, state: Pick<OutboxEntry, 'status' | 'nextRetryAtMs'>, lastError: string) {
    const failed = await this.#amend(entry.id, { ...state, lastError, attempts: entry.attempts + 1 })
    if (failed?.status === 'failed') for (const hear of this.#failureListeners) hear(failed)
  }

  /** Null when it has gone meanwhile. */
  #amend(id: string, changes: Partial<OutboxEntry>): Promise<OutboxEntry | null> {
    return this.#change(async (waiting, accountId) => {
      const entry = waiting.find((known) => known.id === id)
      if (!entry) return null
      const amended = { ...entry, ...changes }
      await this.#cache.set(accountId, 'outbox', amended, id)
      return amended
    })
  }

  /** Also when somebody else has signed in meanwhile. */
  async #removeFrom(accountId: string, id: string) {
    await this.#cache.delete(accountId, 'outbox', id)
    await this.#change(async () => {})
  }

  /** Windows change the entries one after the other, each as the last one has left them. */
  #change<Result>(work: (waiting: readonly OutboxEntry[], accountId: string) => Promise<Result>): Promise<Result> {
    const accountId = this.#accountId
    return navigator.locks.request(`vantrel/outbox:${accountId}`, async () => {
      const result = await work(await this.#read(accountId), accountId)
      const entries = await this.#read(accountId)
      if (accountId === this.#accountId) this.#entries = entries
      this.#publish()
      return result
    })
  }

  async #read(accountId: string): Promise<readonly OutboxEntry[]> {
    const entries = listOf(await this.#cache.list(accountId, 'outbox'), readOutboxEntry)
    return entries.sort((a, b) => a.sequence - b.sequence || a.createdAtMs - b.createdAtMs)
  }

  #publish() {
    const { snapshot } = this
    for (const hear of this.#listeners) hear(snapshot)
  }

  /** While the browser takes itself for online, no event says when to try again. */
  #wakeLater() {
    clearTimeout(this.#timer)
    const times = this.#entries
      .filter(({ status }) => status !== 'failed')
      .map(({ createdAtMs, nextRetryAtMs }) => nextRetryAtMs ?? createdAtMs + backoffMs[0]!)
    if (times.length === 0 || !this.#isOnline) return
    this.#timer = setTimeout(() => void this.flush(), Math.max(backoffMs[0]!, Math.min(...times) - Date.now()))
  }
}

/** Null when the cloud has it, perhaps since an earlier attempt. */
async function send(entry: OutboxEntry): Promise<{ message: string; mayPass: boolean } | null> {
  const { body, createdAtMs, idempotencyKey, kind, method, path } = entry
  const isTooLate = kind === 'approval_reply' && body.answer === true && Date.now() - createdAtMs > APPROVAL_GOOD_FOR_MS
  if (isTooLate) return { message: TOO_LATE, mayPass: false }
  return Effect.runPromise(
    Effect.match(cloudRequest(method, path, body, { idempotencyKey }), {
      onSuccess: () => null,
      onFailure: (failure) =>
        failure.status === 409 ? null : { message: failure.message, mayPass: isPassingFailure(failure) },
    }),
  )
}
