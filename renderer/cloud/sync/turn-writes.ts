import { type JsonRecord, numberOf, recordOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { ConvexAccess } from '../convex-browser-client.ts'
import { ConvexSyncError, callBackend, mayPass } from './call-backend.ts'
import type { LocalCache, TurnWrite } from './local-cache.ts'
import { WriteQueue } from './write-queue.ts'

/** Without a network nothing else says that the cloud may be reached again. */
const TRY_AGAIN_MS = 15_000
/** What the backend takes later than that, another device may have decided without. */
const LATE_MS = 5000
/** Of those that were refused, so many stay. */
const MOST_REFUSED = 200

/** Ends when the person signs out. */
interface Session {
  readonly accountId: string
  readonly end: AbortController
}

/**
 * Brings what was said to the realtime backend, each conversation in its order. Until the backend has taken it, it also lies
 * in the browser: it outlives the page, and the next one goes on with it. What was refused stays there for good, since
 * nobody else has it.
 */
export class TurnWrites {
  readonly #access: ConvexAccess
  readonly #cache: LocalCache
  readonly #queue = new WriteQueue()
  readonly #waiting = new Map<string, TurnWrite>()
  /** The last event that the backend has confirmed of this page's writes, by conversation. */
  readonly #committedSeqs = new Map<string, number>()
  readonly #refusalListeners = new Set<() => void>()
  readonly #lateListeners = new Set<(conversationId: string) => void>()
  #session: Session = { accountId: '', end: new AbortController() }
  #leftOvers: Promise<void> = Promise.resolve()
  #lastMs = 0

  constructor(access: ConvexAccess, cache: LocalCache) {
    this.#access = access
    this.#cache = cache
  }

  get accountId(): string {
    return this.#session.accountId
  }

  /** Ends when its person leaves. */
  get signal(): AbortSignal {
    return this.#session.end.signal
  }

  /** From now on things are said in this account, and what it has left unsent is sent. */
  enter(accountId: string): void {
    if (!accountId || accountId === this.#session.accountId) return
    if (this.#session.accountId) this.leave()
    this.#session = { accountId, end: new AbortController() }
    this.#leftOvers = this.takeUp()
  }

  /** Nothing that waits may get into the account of the next person. */
  leave(): void {
    this.#session.end.abort()
    this.#session = { accountId: '', end: new AbortController() }
    this.#waiting.clear()
  }

  /** Also of windows that have been closed. */
  async takeUp(): Promise<void> {
    const session = this.#session
    const writes = await this.#cache.listTurnWrites(session.accountId)
    const outdated = new Set(writes.filter(({ isRefused }) => isRefused).slice(0, -MOST_REFUSED))
    for (const { operation } of outdated) await this.#cache.deleteTurnWrite(session.accountId, operation)
    for (const write of writes) {
      if (session.end.signal.aborted || this.#waiting.has(write.operation) || outdated.has(write)) continue
      this.#waiting.set(write.operation, write)
      if (!write.isRefused) void this.#run(session, write.conversationId, Promise.resolve(write))
    }
  }

  /** When this page knows what earlier ones have left. */
  whenKnown(): Promise<void> {
    return this.#leftOvers
  }

  /** Whether the backend has taken it. `make` is called at once, `onStored` when the write outlives the page. */
  add(
    conversationId: string,
    make: () => Promise<Omit<TurnWrite, 'createdAtMs'>>,
    onStored = () => {},
  ): Promise<boolean> {
    const session = this.#session
    // Two of the same moment would lose their order.
    this.#lastMs = Math.max(Date.now(), this.#lastMs + 1)
    const createdAtMs = this.#lastMs
    const stored = make().then(async (made) => {
      const write = { ...made, createdAtMs }
      if (!session.end.signal.aborted) this.#waiting.set(write.operation, write)
      await this.#cache.putTurnWrite(session.accountId, write)
      onStored()
      return write
    })
    return this.#run(session, conversationId, stored)
  }

  /** What the backend doesn't have, in its order. */
  waitingIn(conversationId: string): readonly TurnWrite[] {
    return this.all.filter((write) => write.conversationId === conversationId)
  }

  get all(): readonly TurnWrite[] {
    return [...this.#waiting.values()]
  }

  isBusy(conversationId: string): boolean {
    return this.#queue.isBusy(conversationId)
  }

  whenFree(conversationId: string): Promise<void> {
    return this.#queue.whenFree(conversationId)
  }

  /** Hears of a conversation when nothing of it waits any more. Call the result to end it. */
  onFree(hear: (conversationId: string) => void): () => void {
    return this.#queue.onFree(hear)
  }

  /** Hears when the backend won't keep something. Call the result to end it. */
  onRefused(hear: () => void): () => void {
    this.#refusalListeners.add(hear)
    return () => this.#refusalListeners.delete(hear)
  }

  /** Hears of a conversation when the backend has taken something long after it was said. Call the result to end it. */
  onLate(hear: (conversationId: string) => void): () => void {
    this.#lateListeners.add(hear)
    return () => this.#lateListeners.delete(hear)
  }

  committedSeq(conversationId: string): number {
    return this.#committedSeqs.get(conversationId) ?? 0
  }

  #run(session: Session, conversationId: string, stored: Promise<TurnWrite>): Promise<boolean> {
    return this.#queue.run(conversationId, async () => {
      const write = await stored
      const isTaken = await this.#sendOnce(session, write)
      if (isTaken && this.#waiting.get(write.operation) === write) this.#waiting.delete(write.operation)
      return isTaken
    })
  }

  /** Windows wait for each other: one after the other finds that the write is gone. */
  async #sendOnce({ accountId, end: { signal } }: Session, write: TurnWrite): Promise<boolean> {
    if (signal.aborted) return false
    const send = async () => {
      if (accountId && !(await this.#cache.hasTurnWrite(accountId, write.operation))) return true
      const isTaken = await this.#send(write, signal)
      if (signal.aborted) return false
      if (isTaken && Date.now() - write.createdAtMs > LATE_MS)
        for (const hear of this.#lateListeners) hear(write.conversationId)
      if (isTaken) await this.#cache.deleteTurnWrite(accountId, write.operation)
      else await this.#keepRefused(accountId, write)
      return isTaken
    }
    return navigator.locks.request(`vantrel/turn-write:${write.conversationId}`, { signal }, send).catch((error) => {
      if (!signal.aborted) report(error)
      return false
    })
  }

  async #keepRefused(accountId: string, write: TurnWrite) {
    const refused = { ...write, isRefused: true }
    this.#waiting.set(write.operation, refused)
    await this.#cache.putTurnWrite(accountId, refused)
    for (const hear of this.#refusalListeners) hear()
  }

  async #send({ conversationId, writes }: TurnWrite, signal: AbortSignal): Promise<boolean> {
    for (const args of writes) {
      if (await this.#apply(conversationId, args, signal)) return true
    }
    return false
  }

  /** Tries until the backend has taken or refused it. */
  async #apply(conversationId: string, args: JsonRecord, signal: AbortSignal): Promise<boolean> {
    while (!signal.aborted) {
      try {
        const result = await callBackend(this.#access, { kind: 'mutation', path: 'sync:applySync', args }, { signal })
        const seq = numberOf(recordOf(result)?.lastEventSeq) ?? 0
        this.#committedSeqs.set(conversationId, Math.max(seq, this.committedSeq(conversationId)))
        return true
      } catch (error) {
        if (signal.aborted) return false
        report(error)
        if (isTakenBefore(error)) return true
        if (!(error instanceof ConvexSyncError && mayPass(error))) return false
        await networkReturns(signal)
      }
    }
    return false
  }
}

/** The turn is stored already, though in other words: a shorter write would add a second reply. */
const isTakenBefore = (error: unknown) =>
  error instanceof ConvexSyncError && error.errorData?._tag === 'SyncConflictError'

const report = (error: unknown) =>
  logNonFatalError('page/cloud', error, error instanceof ConvexSyncError ? error.path : undefined)

function networkReturns(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const done = new AbortController()
    const end = () => {
      done.abort()
      clearTimeout(timer)
      resolve()
    }
    const timer = setTimeout(end, TRY_AGAIN_MS)
    addEventListener('online', end, { signal: done.signal })
    signal.addEventListener('abort', end, { signal: done.signal })
  })
}
