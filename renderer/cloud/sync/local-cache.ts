import { Context } from 'effect'
import { type JsonRecord, listOf, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { SealedStore } from './sealed-store.ts'

/** What a browser keeps of an account. */
export type CacheKind =
  | CopyKind
  | 'outbox'
  | 'draft'
  | 'unsent'
  | 'unsentFiles'
  | 'lastChat'
  | 'lastWordsKey'
  | 'composerDispatchMode'
  | 'turnWrite'
  | 'entryChange'
  | KindOfOlderPrograms

type KindOfOlderPrograms = 'leftDrafts' | 'promptStash'

/** Under this name lies what was written without an account. */
export const NOBODY = 'local'

/** `id` where there are several of a kind. */
export interface CachePlace {
  readonly accountId: string
  readonly kind: CacheKind
  readonly id?: string
}

/** Copies of what the cloud has told. */
type CopyKind = 'conversations' | 'snapshot' | 'environments' | 'desktopHosts'
const copyKinds: readonly CopyKind[] = ['conversations', 'snapshot', 'environments', 'desktopHosts']

/** Something said that the realtime backend doesn't have yet. */
export interface TurnWrite {
  /** The backend does it once, however often it hears of it. */
  readonly operation: string
  readonly conversationId: string
  /** Arguments of `sync:applySync`: the whole turn, and what is sent in its place when that is refused. */
  readonly writes: readonly JsonRecord[]
  /** The backend won't have it. */
  readonly isRefused?: boolean
  readonly createdAtMs: number
}

/**
 * What this browser keeps of each account, so that people can go on without a network and nothing that they say is lost.
 * Values are given back as they were stored, perhaps by an older program: whoever asks reads them with care. Nothing is kept
 * without an account.
 */
export class LocalCache {
  readonly #store = new SealedStore()

  /** `id` where there are several of a kind. Undefined when there is none. */
  async get(accountId: string, kind: CacheKind, id?: string): Promise<unknown> {
    return accountId ? this.#store.get(keyOf(accountId, kind, id)) : undefined
  }

  async set(accountId: string, kind: CacheKind, value: unknown, id?: string): Promise<void> {
    if (!accountId) return
    const record = { key: keyOf(accountId, kind, id), accountId, kind, value, updatedAtMs: Date.now() }
    await this.#store.put(record, kind === 'snapshot' ? { mostUnstored: 64 } : {})
  }

  /** Several at once, also of different accounts: on the disk is all of it or nothing. */
  change(come: readonly (CachePlace & { readonly value: unknown })[], gone: readonly CachePlace[]): Promise<void> {
    const keyAt = ({ accountId, kind, id }: CachePlace) => keyOf(accountId, kind, id)
    const updatedAtMs = Date.now()
    return this.#store.change(
      come.map(({ id, ...record }) => ({ ...record, key: keyAt({ ...record, id }), updatedAtMs })),
      gone.map(keyAt),
    )
  }

  /** The ids of a kind that begin so. */
  async ids(accountId: string, kind: CacheKind, prefix: string): Promise<readonly string[]> {
    const before = `${keyOf(accountId, kind)}:`
    return (await this.#store.keys(before + prefix)).map((key) => key.slice(before.length))
  }

  async delete(accountId: string, kind: CacheKind, id?: string): Promise<void> {
    if (accountId) await this.#store.delete(keyOf(accountId, kind, id))
  }

  /** Of a kind with ids. */
  async list(accountId: string, kind: CacheKind): Promise<readonly unknown[]> {
    return accountId ? this.#store.list(`${keyOf(accountId, kind)}:`) : []
  }

  /** Somebody signs out. What they have said and not sent stays for their next sign-in. */
  forgetCopies(accountId: string): Promise<void> {
    const prefixes = copyKinds.map((kind) => keyOf(accountId, kind))
    return accountId ? this.#store.deleteAll(accountId, prefixes) : Promise.resolve()
  }

  /** In the order in which they were said. */
  async listTurnWrites(accountId: string): Promise<readonly TurnWrite[]> {
    const writes = listOf(await this.list(accountId, 'turnWrite'), readTurnWrite)
    return writes.sort((a, b) => a.createdAtMs - b.createdAtMs)
  }

  putTurnWrite(accountId: string, write: TurnWrite): Promise<void> {
    return this.set(accountId, 'turnWrite', write, write.operation)
  }

  /** False once any window has sent it. */
  hasTurnWrite(accountId: string, operation: string): Promise<boolean> {
    return this.#store.has(keyOf(accountId, 'turnWrite', operation))
  }

  deleteTurnWrite(accountId: string, operation: string): Promise<void> {
    return this.delete(accountId, 'turnWrite', operation)
  }
}

/** For reads that show a copy first. */
export class CloudCopies extends Context.Service<CloudCopies, LocalCache>()('vantrel/LocalCache') {}

const keyOf = (accountId: string, kind: CacheKind, id = '') => [accountId, kind, ...(id ? [id] : [])].join(':')

function readTurnWrite(value: unknown): TurnWrite | null {
  const told = recordOf(value)
  const [operation, conversationId] = [textOf(told?.operation), textOf(told?.conversationId)]
  const writes = listOf(told?.writes, recordOf)
  if (!operation || !conversationId || writes.length === 0) return null
  return {
    operation,
    conversationId,
    writes,
    ...(told?.isRefused === true && { isRefused: true }),
    createdAtMs: numberOf(told?.createdAtMs) ?? 0,
  }
}
