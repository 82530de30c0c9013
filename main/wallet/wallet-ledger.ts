import { mkdir, open, readFile } from 'node:fs/promises'
import path from 'node:path'
import { Context, Effect, Layer, Schema } from 'effect'
import { receiptOutcomes } from '#shared/contracts/wallet.ts'
import { parseRecord, recordOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomic } from '../base/files/atomic-file.ts'
import { payFlowStates } from './policy/wallet-policy.ts'
import { WalletNotSentError } from './wallet-records.ts'

/** A line of `receipts.jsonl`: what became of an attempt to pay. */
const Receipt = Schema.Struct({
  timestamp: Schema.Finite,
  /** The driver's name for the payment. */
  id: Schema.optional(Schema.String),
  idempotencyKey: Schema.optional(Schema.String),
  rail: Schema.String,
  recipient: Schema.optional(Schema.String),
  amount_sats: Schema.Finite,
  fee_sats: Schema.Finite,
  outcome: Schema.Literals(receiptOutcomes),
  reason: Schema.optional(Schema.String),
})
export interface WalletReceipt extends Schema.Schema.Type<typeof Receipt> {}

/** An entry of `pending-sends.json`, under its id. It stays there when the payment has ended. */
const Send = Schema.Struct({
  idempotencyUuid: Schema.String,
  /** As the caller gave it. */
  rawKey: Schema.String,
  destination: Schema.String,
  rail: Schema.String,
  amountSats: Schema.Finite,
  feeSats: Schema.Finite,
  state: Schema.Literals(payFlowStates),
  createdAtSec: Schema.Finite,
  updatedAtSec: Schema.Finite,
})
export interface PendingSend extends Schema.Schema.Type<typeof Send> {}

const readReceipt = Schema.decodeUnknownSync(Schema.fromJsonString(Receipt))
const readSends = Schema.decodeUnknownSync(Schema.fromJsonString(Schema.Record(Schema.String, Send)))

const DAY_SEC = 86_400
const DAMAGED = 'It is damaged: repair it, or move it away.'

export interface LedgerOptions {
  readonly folder: string
  readonly warn: (message: string) => void
}

/**
 * Remembers payments on the disk. Both files are read anew each time, so what one step has written the next one sees, also
 * after a crash. What decides about money fails when a file can't be read: an empty one would open the daily limit anew.
 */
export class LedgerFiles {
  readonly #receipts: string
  readonly #sends: string
  readonly #warn: LedgerOptions['warn']

  constructor({ folder, warn }: LedgerOptions) {
    this.#receipts = path.join(folder, 'receipts.jsonl')
    this.#sends = path.join(folder, 'pending-sends.json')
    this.#warn = warn
  }

  /** The payment has ended by now, so a receipt that can't be written is only told. */
  appendReceipt = (receipt: WalletReceipt): Effect.Effect<void> =>
    this.#told('appendReceipt', () => appendLine(this.#receipts, JSON.stringify(receipt)))

  listReceipts = (): Effect.Effect<readonly WalletReceipt[]> =>
    Effect.promise(() => readReceipts(this.#receipts)).pipe(
      Effect.map(({ receipts }) => receipts),
      Effect.catchDefect((error) => {
        note('readReceipts fell back to empty list', error)
        return Effect.succeed([])
      }),
    )

  /** Nothing may be sent that isn't written here first. */
  recordPendingSend = (send: PendingSend) =>
    this.#needed(this.#sends, async () => {
      const sends = { ...(await this.#readSends()), [send.idempotencyUuid]: send }
      await writeFileAtomic(this.#sends, `${JSON.stringify(sends, null, 2)}\n`, { flush: true })
    })

  /** The same for a payment that is over. */
  updatePendingSend = (send: PendingSend): Effect.Effect<void> =>
    Effect.catch(this.recordPendingSend(send), ({ message }) => Effect.sync(() => this.#warn(message)))

  getPendingSend = (uuid: string) => this.#needed(this.#sends, async () => (await this.#readSends())[uuid])

  listUnknownSends = () =>
    this.#needed(this.#sends, async () =>
      Object.values(await this.#readSends()).filter(({ state }) => state === 'unknown' || state === 'sending'),
    )

  /** Amounts and fees. A key pays only once, however many attempts have left a receipt under it. */
  spentInLast24hSats = (nowSec: number) =>
    this.#needed(this.#receipts, async () => {
      const { isDamaged, receipts } = await readReceipts(this.#receipts)
      if (isDamaged) throw new Error(DAMAGED)
      const since = nowSec - DAY_SEC
      const spendings = new Map<string, number>()
      for (const [index, { amount_sats, fee_sats, idempotencyKey, outcome, timestamp }] of receipts.entries()) {
        const isPaid = outcome === 'sent' || outcome === 'pending'
        if (isPaid && timestamp >= since) spendings.set(idempotencyKey ?? `${index}`, amount_sats + fee_sats)
      }
      for (const [key, { amountSats, createdAtSec, feeSats, state }] of Object.entries(await this.#readSends())) {
        const hasLostReceipt = createdAtSec >= since && !spendings.has(key)
        if (state === 'not_sent')
          spendings.delete(key) // it was pending for a while
        else if (hasLostReceipt) spendings.set(key, amountSats + feeSats)
      }
      return [...spendings.values()].reduce((sum, sats) => sum + sats, 0)
    })

  async #readSends(): Promise<Readonly<Record<string, PendingSend>>> {
    const json = await readIfThere(this.#sends)
    if (json === undefined) return {}
    try {
      return readSends(json)
    } catch (cause) {
      throw new Error(DAMAGED, { cause })
    }
  }

  #needed<Value>(file: string, work: () => Promise<Value>): Effect.Effect<Value, WalletNotSentError> {
    return Effect.tryPromise({
      try: work,
      catch: (error) => {
        const message = `No payment without its record: ${file} can't be used. ${messageOf(error)}`
        return new WalletNotSentError({ code: 'ledger_failed', message, retryable: true })
      },
    })
  }

  #told(what: string, work: () => Promise<void>): Effect.Effect<void> {
    return Effect.promise(() =>
      work().catch((error) => this.#warn(`wallet.ledger.${what} failed: ${messageOf(error)}`)),
    )
  }
}

const note = (what: string, error: unknown) => logNonFatalError('wallet.ledger', error, what)

/** A line that a crash has cut short is no damage. */
async function readReceipts(file: string): Promise<{ receipts: WalletReceipt[]; isDamaged: boolean }> {
  const lines = ((await readIfThere(file)) ?? '').split('\n').filter((line) => line.trim())
  let isDamaged = false
  const receipts = lines.flatMap((line) => {
    try {
      return [readReceipt(line)]
    } catch (error) {
      note('readReceipts skipped torn receipt line', error)
      isDamaged ||= !isTorn(line)
      return []
    }
  })
  return { receipts, isDamaged }
}

const BEGINNING = '{"timestamp":'
const isTorn = (line: string) =>
  (line.startsWith(BEGINNING) || BEGINNING.startsWith(line)) && parseRecord(line) === undefined

async function readIfThere(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8')
  } catch (error) {
    if (recordOf(error)?.code === 'ENOENT') return
    throw error
  }
}

/** Ends a torn last line first, or else the new one would be lost with it. */
async function appendLine(file: string, line: string): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  const handle = await open(file, 'a+', 0o600)
  try {
    const { size } = await handle.stat()
    const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
    const isWhole = size === 0 || buffer[0] === '\n'.charCodeAt(0)
    await handle.appendFile(`${isWhole ? '' : '\n'}${line}\n`)
  } finally {
    await handle.close()
  }
}

export class WalletLedger extends Context.Service<WalletLedger, LedgerFiles>()('@vantrelinc/wallet/WalletLedger') {
  static readonly layer = (options: LedgerOptions) => Layer.sync(this, () => new LedgerFiles(options))
}
