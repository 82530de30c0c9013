/*
 * Reads and writes the ledger as one JSON object per line, and checks the hash chain on the way
 * in. `read` parses a line, opens its sealed fields and then compares position and hashes, since
 * the hash covers the plain values. `write` turns the events back into lines, sealed when there is
 * a key, and replaces the whole file. Both leave the text and its events in `#verified`, which
 * lets the next `read` skip the work.
 */
import { existsSync, readFileSync } from 'node:fs'
import { type JsonRecord, numberOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { isLocalEnvelope, openLocalEnvelope, sealLocalEnvelope } from '../keys/local-envelope.ts'
import { entryHash, genesisHash, type MemoryLedgerEvent } from './ledger-event.ts'

export type LoadedLedger =
  | { readonly ok: true; readonly events: readonly MemoryLedgerEvent[] }
  | { readonly ok: false; readonly error: string; readonly tamperedAtSeq?: number }

/**
 * The file behind a ledger. A single line that doesn't fit closes all of it, since nobody can tell what else was changed.
 * What was verified or sealed once isn't again, as long as the same text stands in the file: a ledger grows with the years,
 * and is read for every request of a model.
 */
export class LedgerFile {
  readonly path: string
  readonly #key: () => Uint8Array | undefined
  /**
   * Starts with the empty text, so a missing or empty file is answered without asking for the key.
   */
  #verified: { readonly text: string; readonly events: readonly MemoryLedgerEvent[] } = { text: '', events: [] }
  /** How sealed events stand in the file. */
  readonly #sealedLines = new WeakMap<MemoryLedgerEvent, string>()

  constructor(path: string, key: () => Uint8Array | undefined) {
    this.path = path
    this.#key = key
  }

  /** No file is an empty ledger. */
  read(): LoadedLedger {
    let text: string
    try {
      text = existsSync(this.path) ? readFileSync(this.path, 'utf8') : ''
    } catch (error) {
      return { ok: false, error: `Unable to read memory log: ${messageOf(error)}` }
    }
    if (text === this.#verified.text) return { ok: true, events: this.#verified.events }
    const key = this.#key()
    const events: MemoryLedgerEvent[] = []
    for (const line of text.split('\n')) {
      // Blank lines aren't counted, so the number in an error is a place in the chain and not a
      // line of the file.
      if (!line.trim()) continue
      try {
        const event = readLine(line, events.at(-1), key)
        // A plain line isn't kept here, so the next `write` with a key seals it.
        if (isSealed(line)) this.#sealedLines.set(event, line.trim())
        events.push(event)
      } catch (error) {
        return { ok: false, error: messageOf(error), tamperedAtSeq: events.length + 1 }
      }
    }
    this.#verified = { text, events }
    return { ok: true, events }
  }

  /** Replaces it. With a key all that tells of the person is sealed, also what was written before there was one. */
  write(events: readonly MemoryLedgerEvent[]): void {
    const key = this.#key()
    const lines = events.map((event) => {
      if (!key) return JSON.stringify(event)
      // Lines are found by the event object itself: a copy would be sealed anew, with a fresh
      // nonce and so another text.
      const line = this.#sealedLines.get(event) ?? JSON.stringify(sealed(event, key))
      this.#sealedLines.set(event, line)
      return line
    })
    const text = lines.map((line) => `${line}\n`).join('')
    writeFileAtomicSync(this.path, text, { flush: true })
    // Comes after the file is written: if that throws, the old text stays the verified one.
    this.#verified = { text, events }
  }
}

function readLine(line: string, before: MemoryLedgerEvent | undefined, key: Uint8Array | undefined): MemoryLedgerEvent {
  const seq = (before?.seq ?? 0) + 1
  const event = eventOf(parseLine(line, seq), seq, key)
  const isNext = event.seq === seq && event.prevHash === (before?.hash ?? genesisHash)
  if (isNext && event.hash === entryHash(event)) return event
  throw new Error(`Hash-chain verification failed at seq ${seq}; failing closed.`)
}

function parseLine(line: string, number: number): JsonRecord {
  let parsed: unknown
  try {
    parsed = JSON.parse(line)
  } catch {
    throw new Error(`Corrupted JSON at memory ledger line ${number}; failing closed.`)
  }
  const stored = recordOf(parsed)
  if (stored) return stored
  throw new Error(`Invalid entry object at memory ledger line ${number}; failing closed.`)
}

function eventOf(stored: JsonRecord, number: number, key: Uint8Array | undefined): MemoryLedgerEvent {
  const seq = numberOf(stored.seq) ?? 0
  const hash = textOf(stored.hash) ?? ''
  const opened = (value: unknown) => {
    const text = textOf(value) ?? ''
    try {
      if (isLocalEnvelope(text) && !key) throw new Error('Encrypted memory ledger requires localEncryptionKey')
      // Plain text comes back as it is, so plain and sealed lines can stand in one file.
      return openLocalEnvelope(key, placeOf({ seq, hash }), text)
    } catch (error) {
      throw new Error(`Decryption failed at memory ledger seq ${number}: ${messageOf(error)}`)
    }
  }
  // Unknown names fall back to a default and the hash decides: an `op` of `drop` is read as
  // `remember`, which no longer gives a hash made over `drop`. Empty folders and sessions become
  // undefined, which `entryHash` takes as empty text again.
  return {
    seq,
    prevHash: textOf(stored.prevHash) ?? '',
    op: oneOf(['revise', 'forget'], stored.op) ?? 'remember',
    scope: oneOf(['project', 'session'], stored.scope) ?? 'user',
    key: opened(stored.key),
    value: opened(stored.value),
    version: numberOf(stored.version) ?? 0,
    reason: oneOf(['correction', 'update', 'resolve'], stored.reason),
    projectRoot: opened(stored.projectRoot) || undefined,
    sessionId: opened(stored.sessionId) || undefined,
    accountId: opened(stored.accountId) || undefined,
    recordedAt: textOf(stored.recordedAt) ?? '',
    hash,
  }
}

function sealed(event: MemoryLedgerEvent, key: Uint8Array): MemoryLedgerEvent {
  const seal = (text: string) => sealLocalEnvelope(key, placeOf(event), text)
  const { projectRoot, sessionId, accountId } = event
  // `seq` and `hash` stay readable, because opening needs them to name the place. The hash remains
  // that of the plain values.
  return {
    ...event,
    key: seal(event.key),
    value: seal(event.value),
    projectRoot: projectRoot && seal(projectRoot),
    sessionId: sessionId && seal(sessionId),
    accountId: accountId && seal(accountId),
  }
}

/**
 * Looks at `value`, which `sealed` seals without a condition. Quotes inside a JSON text are
 * escaped, so a value that merely quotes such a line doesn't match.
 */
const isSealed = (line: string) => /"value":\s*"vx_loc1:/.test(line)

/** Sealed fields open only in their own event. */
const placeOf = ({ seq, hash }: Pick<MemoryLedgerEvent, 'seq' | 'hash'>) => `memory/events.jsonl\0${seq}\0${hash}`

const oneOf = <const Known extends string>(known: readonly Known[], value: unknown): Known | undefined =>
  known.find((name) => name === value)
