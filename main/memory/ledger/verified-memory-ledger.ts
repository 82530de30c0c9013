import { homedir } from 'node:os'
import path from 'node:path'
import { personal } from '../../base/person.ts'
import { isLocalEnvelope } from '../keys/local-envelope.ts'
import { detectSecretLabel } from '../transcripts/transcript-text.ts'
import {
  chained,
  forgottenValue,
  type MemoryLedgerEvent,
  type MemoryScope,
  type RevisionReason,
  type UnchainedEvent,
} from './ledger-event.ts'
import { LedgerFile, type LoadedLedger } from './ledger-file.ts'
import {
  activeFacts,
  findFacts,
  isVisibleFrom,
  type MemoryPlace,
  normalizeProjectRoot,
  renderFacts,
} from './memory-facts.ts'

export interface MemoryLedgerOptions {
  /** Without it the file of `VX_MEMORY_LOG_PATH`, or the usual one. */
  readonly logPath?: string
  /** Asked at every use; nothing when there is no keyring. */
  readonly key?: () => Uint8Array | undefined
  /** The account of the person at the computer, asked at every use. What others have remembered is neither seen nor changed. */
  readonly whoIsHere?: () => string | undefined
}

export interface NamedFact extends MemoryPlace {
  readonly key: string
  /** `project` if not given. */
  readonly scope?: MemoryScope
}

export type MemoryWrite =
  | {
      readonly ok: true
      readonly op: MemoryLedgerEvent['op']
      readonly key: string
      readonly scope: MemoryScope
      readonly version: number
      readonly hash: string
      /** Another value was known, and this one doesn't settle which is right. */
      readonly conflict: boolean
    }
  | { readonly ok: false; readonly error: string }

const longestKey = 96
const longestValue = 1024

/**
 * Facts that agents remember across sessions, in a file whose lines prove each other. A ledger that doesn't
 * verify is neither read nor written. Each operation is done in one go, without a wait in the
 * middle, so that of two writes none gets lost.
 */
export class VerifiedMemoryLedger {
  /** What it has read is remembered no longer than its person is here. */
  readonly #file: () => LedgerFile
  readonly #whoIsHere: () => string | undefined

  constructor({ logPath, key = () => undefined, whoIsHere = () => undefined }: MemoryLedgerOptions = {}) {
    const file = resolveMemoryLogPath(logPath)
    this.#file = personal(() => new LedgerFile(file, key))
    this.#whoIsHere = whoIsHere
  }

  get logPath(): string {
    return this.#file().path
  }

  async verifyAndLoad(): Promise<LoadedLedger> {
    return this.#file().read()
  }

  async listActiveFacts(place: MemoryPlace = {}) {
    return this.#facts(place)
  }

  /** Those that fit the query best; at most 20, and 10 if not said otherwise. */
  async search(query: string, { limit, ...place }: MemoryPlace & { readonly limit?: number } = {}) {
    const listed = this.#facts(place)
    return listed.ok ? { ok: true as const, matches: findFacts(listed.facts, query, limit) } : listed
  }

  /** What the model is told of them; "" without any, and while the ledger can't be read. */
  async buildActiveMemorySection({ maxBytes, ...place }: MemoryPlace & { readonly maxBytes?: number } = {}) {
    const listed = this.#facts(place)
    return listed.ok ? renderFacts(listed.facts, maxBytes) : ''
  }

  async remember(fact: NamedFact & { readonly value: string }): Promise<MemoryWrite> {
    return this.#keep(
      fact,
      { op: 'remember' },
      (label) =>
        `Refused memory write: secret pattern detected (${label}). Never persist credentials or keys in memory.`,
    )
  }

  async revise(fact: NamedFact & { readonly value: string; readonly reason?: RevisionReason }): Promise<MemoryWrite> {
    return this.#keep(
      fact,
      { op: 'revise', reason: fact.reason ?? 'update' },
      (label) => `Refused memory revise: secret pattern detected (${label}).`,
    )
  }

  /**
   * Overwrites every value of the fact that can be seen from this place, and chains the whole ledger anew. Facts of the same
   * name in other folders and sessions stay.
   */
  async forget(named: NamedFact): Promise<MemoryWrite> {
    const key = normalizeMemoryKey(named.key)
    if (!key) return { ok: false, error: 'Memory key is required.' }
    const loaded = this.#file().read()
    if (!loaded.ok) return loaded
    const scope = named.scope ?? 'project'
    const isVisible = isVisibleFrom(named)
    const isOfOthers = this.#isOfOthers()
    const isMeant = (event: MemoryLedgerEvent) =>
      event.key === key && event.scope === scope && isVisible(event) && !isOfOthers(event)
    const events: MemoryLedgerEvent[] = []
    let version = 0
    for (const event of loaded.events) {
      if (isMeant(event)) version = Math.max(version, event.version)
      events.push(chained(isMeant(event) ? { ...event, value: forgottenValue } : event, events.at(-1)))
    }
    return this.#append(events, {
      op: 'forget',
      ...placed(named, scope),
      key,
      value: forgottenValue,
      version: version + 1,
    })
  }

  #keep(
    named: NamedFact & { readonly value: string },
    op: Pick<UnchainedEvent, 'op' | 'reason'>,
    refusalOf: (label: string) => string,
  ): MemoryWrite {
    const key = normalizeMemoryKey(named.key)
    const text = named.value.trim()
    if (!key || !text) return { ok: false, error: 'Memory key and value are required.' }
    // What looks sealed but isn't could never be read again, and all else with it.
    const label = [key, text].some(isLocalEnvelope) ? 'sealed text' : detectSecretLabel(`${key} ${text}`)
    if (label) return { ok: false, error: refusalOf(label) }
    const loaded = this.#file().read()
    if (!loaded.ok) return loaded
    const scope = named.scope ?? 'project'
    const known = this.#factsOf(loaded.events, named).find((fact) => fact.key === key && fact.scope === scope)
    const value = cut(text, longestValue)
    const conflict = op.op === 'remember' && known !== undefined && known.value !== value
    const version = (known?.version ?? 0) + 1
    return this.#append(loaded.events, { ...op, ...placed(named, scope), key, value, version }, conflict)
  }

  #append(
    events: readonly MemoryLedgerEvent[],
    event: Omit<UnchainedEvent, 'recordedAt'>,
    conflict = false,
  ): MemoryWrite {
    const accountId = this.#whoIsHere()
    const recorded = { ...event, recordedAt: new Date().toISOString(), ...(accountId && { accountId }) }
    const added = chained(recorded, events.at(-1))
    this.#file().write([...events, added])
    const { op, key, scope, version, hash } = added
    return { ok: true, op, key, scope, version, hash, conflict }
  }

  #facts(place: MemoryPlace) {
    const loaded = this.#file().read()
    return loaded.ok ? { ok: true as const, facts: this.#factsOf(loaded.events, place) } : loaded
  }

  #factsOf(events: readonly MemoryLedgerEvent[], place: MemoryPlace) {
    const isOfOthers = this.#isOfOthers()
    return activeFacts(
      events.filter((event) => !isOfOthers(event)),
      place,
    )
  }

  #isOfOthers() {
    const here = this.#whoIsHere()
    return ({ accountId }: MemoryLedgerEvent) => accountId !== undefined && accountId !== here
  }
}

const placed = ({ projectRoot = '', sessionId }: MemoryPlace, scope: MemoryScope) => ({
  scope,
  ...(scope === 'project' && { projectRoot: normalizeProjectRoot(projectRoot) }),
  ...(scope === 'session' && sessionId && { sessionId }),
})

/** "" for a key that can't be one. */
function normalizeMemoryKey(key: string): string {
  const name = cut(key.trim().replace(/\s+/g, '_'), longestKey)
  return /\.\.|[/\\\0]/.test(name) ? '' : name
}

/** Without half a sign at the end: sealed, it would come back as another one, and the chain would break. */
const cut = (text: string, length: number) => text.slice(0, length).toWellFormed()

/** The given file, or that of `VX_MEMORY_LOG_PATH`, or the usual one. */
export function resolveMemoryLogPath(given = '', env: NodeJS.ProcessEnv = process.env): string {
  if (given.trim()) return path.resolve(given.trim())
  const chosen = env.VX_MEMORY_LOG_PATH?.trim() ?? ''
  const isSafe = /^\/[^/]/.test(chosen) && !/[\0\\]/.test(chosen) && !chosen.split('/').includes('..')
  return isSafe ? chosen : path.join(homedir(), '.vantrel', 'memory', 'events.jsonl')
}
