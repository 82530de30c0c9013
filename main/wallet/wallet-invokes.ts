/*
 * Answers what pages ask about the wallet. A handler checks and converts the loose input, puts one
 * question to the wallet, the driver or the policy through the host, and shapes the result into a
 * plain object. Expected failures become part of the answer, mostly as an error text, so a page
 * needs no exception handling for them. Amounts are checked before they are converted, because
 * conversion turns a bad amount into a missing one. The backup status asks no service and looks at
 * the seed and the exported file directly.
 */
import { createHash } from 'node:crypto'
import { stat } from 'node:fs/promises'
import type { Effect } from 'effect'
import { DAILY_LIMIT_SATS, type PaymentReceipt, walletRails } from '#shared/contracts/wallet.ts'
import type { WalletCalls } from '#shared/ipc/calls/wallet.ts'
import { type JsonRecord, numberOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { writeFileAtomic } from '../base/files/atomic-file.ts'
import { invokeFamily } from '../host/ipc/invoke-family.ts'
import { EnvSeedCustody } from './drivers/seed-custody.ts'
import { nowSec, SparkDriver } from './drivers/spark-driver.ts'
import { recipientOf } from './payments.ts'
import { WalletPolicy } from './policy/wallet-policy.ts'
import type { WalletReceipt } from './wallet-ledger.ts'
import type { PayError } from './wallet-records.ts'
import { WalletService } from './wallet-service.ts'

export interface WalletHost {
  /** Fails when the wallet can't be opened. */
  readonly ask: <Value, Failure>(
    question: Effect.Effect<Value, Failure, WalletService | WalletPolicy | SparkDriver>,
  ) => Promise<Told<Value, Failure>>
  /** Where an export lies. */
  readonly exitFile: string
}

/**
 * One side is always undefined by type, so after a check of failure the value can be used without
 * another check.
 */
type Told<Value, Failure> =
  { readonly value: Value; readonly failure?: undefined } | { readonly value?: undefined; readonly failure: Failure }

/**
 * Holds when the page names no cap of its own.
 */
const FEE_CAP_SATS = 500
const SWEEP_FEE_BPS = 500

/** What pages may ask of the wallet. */
export const walletInvokes = invokeFamily<WalletCalls, WalletHost>({
  async 'wallet:status'({ ask }) {
    const { failure, value } = await ask(WalletService.use((wallet) => wallet.status()))
    const transport = 'desktop-ipc'
    if (failure) {
      // The page gets a complete answer even when the status is not known. The zeros and the full
      // limit are fillers then, not a claim that nothing was spent.
      const daily = { dailyLimitSats: DAILY_LIMIT_SATS, dailySpentSats: 0, dailyRemainingSats: DAILY_LIMIT_SATS }
      const empty = { status: 'not_ready', network: 'regtest', balanceSats: 0, ...daily, transport } as const
      return { ok: false, ...empty, error: failure.message }
    }
    const { observation, ...daily } = value
    const status = observation.status === 'ok' ? 'ready' : 'not_ready'
    // The status comes after the observation on purpose: it replaces the finer custody status,
    // which pages see only as ready or not ready.
    return { ...observation, status, ...daily, transport }
  },

  async 'wallet:receive'({ ask }, said) {
    // An unknown kind falls back to spark. Taking the entry from the list also gives it the right
    // type.
    const kind = walletRails.find((rail) => rail === said.kind) ?? 'spark'
    const description = textOf(said.description) ?? 'Vantrel Dev'
    const request = { kind, amountSats: wholeOf(said.amountSats), description }
    const { failure, value } = await ask(WalletService.use((wallet) => wallet.receive(request)))
    return value ?? { ok: false, kind, paymentRequest: '', feeSats: 0, error: failure.message }
  },

  async 'wallet:quote'({ ask }, said) {
    const destination = trimmedTextOf(said.destination)
    if (!destination) return NO_DESTINATION
    // Has to come before wholeOf, which would turn an amount like 1.5 into undefined, as if none
    // had been given.
    if (hasWrongAmount(said)) return WRONG_AMOUNT
    const request = { destination, amountSats: wholeOf(said.amountSats) }
    const { failure, value } = await ask(WalletService.use((wallet) => wallet.quote(request)))
    if (failure) return { ok: false, error: failure.message }
    const { amountSats, expiresAtSec, feeSats, highFeeWarning, rail } = value
    return { rail, recipient: recipientOf(destination), amountSats, feeSats, expiresAtSec, highFeeWarning }
  },

  async 'wallet:pay'({ ask }, said) {
    const destination = trimmedTextOf(said.destination)
    // Nothing has been asked of the wallet at this point, so failed is certain here.
    if (!destination) return { ...NO_DESTINATION, status: 'failed' }
    if (hasWrongAmount(said)) return { ...WRONG_AMOUNT, status: 'failed' }
    // Approval counts only as a real true; a text or a 1 is not enough. The daily limit is set
    // here and can't be changed by the page.
    const request = {
      destination,
      amountSats: wholeOf(said.amountSats),
      approved: said.approved === true,
      feeCapSats: wholeOf(said.feeCapSats) ?? FEE_CAP_SATS,
      dailyLimitSats: DAILY_LIMIT_SATS,
      idempotencyKey: trimmedTextOf(said.idempotencyKey) ?? '',
      reason: trimmedTextOf(said.reason) ?? 'desktop-dev-ui',
    }
    const { failure, value } = await ask(WalletService.use((wallet) => wallet.pay(request)))
    // A failure doesn't always mean that no money moved, so the status depends on its kind.
    if (failure) return { ok: false, status: statusAfter(failure), error: failure.message }
    const { amountSats, feeSats, idempotencyUuid, paymentId, status } = value
    // Anything short of completed is shown as pending, so a page doesn't take an open payment for
    // a finished one.
    return { status: status === 'completed' ? 'sent' : 'pending', paymentId, idempotencyUuid, amountSats, feeSats }
  },

  async 'wallet:history'({ ask }) {
    // A failure is not told here: the list is then empty, just as it is for a wallet without
    // payments.
    const { value = [] } = await ask(WalletService.use((wallet) => wallet.listReceipts()))
    return { receipts: value.map(shownReceipt) }
  },

  async 'wallet:backup-status'({ exitFile }) {
    const hasSeed = new EnvSeedCustody().checkStatus() === 'ok'
    // Any error counts as no backup, also a folder that may not be read.
    const exit = await stat(exitFile).catch(() => undefined)
    // File times are in milliseconds: 1,500 becomes second 1. Without a file this stays undefined.
    const lastExitSyncSec = exit && Math.floor(exit.mtimeMs / 1000)
    return { hasSeed, custodyKind: hasSeed ? 'env' : 'none', hasExitBackup: exit !== undefined, lastExitSyncSec }
  },

  async 'wallet:export-exit'({ ask, exitFile }) {
    const exportedAtSec = nowSec()
    const { failure, value } = await ask(SparkDriver.use((driver) => driver.exportExitState()))
    // Covers a failure as well as an empty export. Returning here keeps an earlier export from
    // being overwritten with nothing.
    if (!value?.length) {
      const error = failure?.message ?? 'This wallet has nothing to export.'
      return { ok: false, byteLength: 0, sha256Hex: '', exportedAtSec, error }
    }
    // The answer follows only after the file is written; if writing fails, the call is rejected
    // instead of reporting a hash. Size and hash are those of the bytes handed over, not read back
    // from the disk.
    await writeFileAtomic(exitFile, value)
    return { byteLength: value.length, sha256Hex: createHash('sha256').update(value).digest('hex'), exportedAtSec }
  },

  async 'wallet:verify-p2mr-sweep'({ ask }, said) {
    // Missing sums count as 0 and a missing cap as 5 percent. Fractions are cut off, so a fee of
    // 250.9 is judged as 250.
    const sweep = {
      destAddress: trimmedTextOf(said.destAddress) ?? '',
      balanceSat: truncated(said.balanceSat, 0),
      feeSat: truncated(said.feeSat, 0),
      maxFeeBps: truncated(said.maxFeeBps, SWEEP_FEE_BPS),
      // Nobody knows how the person has signed in, which the answer says.
      l2AgeMs: 0,
      limited: false,
    }
    // This only gives a judgement; no sweep is started by it.
    const { failure } = await ask(WalletPolicy.use((policy) => policy.verifyP2mrSweep(sweep)))
    if (failure) return { admitted: false, verdict: failure.verdict, message: failure.message }
    return { admitted: true, verdict: 'wp_ok', message: 'Address and fee pass. Sign-in unchecked.' }
  },
})

const NO_DESTINATION = { ok: false, error: 'destination is required' } as const
const WRONG_AMOUNT = { ok: false, error: 'Amounts have to be whole satoshis.' } as const

/** What is no amount must never count as none: something else would be paid than was asked for. */
const hasWrongAmount = ({ amountSats, feeCapSats }: JsonRecord) =>
  [amountSats, feeCapSats].some((sats) => sats !== undefined && wholeOf(sats) === undefined)

/**
 * Accepts real whole numbers up to 2^53 - 1 and no texts. Zero and negative numbers pass, as
 * judging them is left to the policy.
 */
const wholeOf = (value: unknown) => (Number.isSafeInteger(value) ? numberOf(value) : undefined)
const truncated = (value: unknown, otherwise: number) => Math.trunc(numberOf(value) ?? otherwise)

function statusAfter(failure: PayError) {
  // The money may already be on its way, so failed would invite a second payment.
  if (failure._tag === 'WalletOutcomeUnknownError') return 'pending'
  if (failure._tag === 'WalletNotSentError') return 'failed'
  // What remains is a refusal by the policy. Missing approval is put down to the user, all other
  // verdicts to the policy.
  return failure.verdict === 'needs_approval' ? 'refused_by_user' : 'refused_by_policy'
}

/**
 * Takes the idempotency key out before a receipt reaches a page, and renames the two sums from the
 * spelling used on the disk.
 */
const shownReceipt = ({ amount_sats, fee_sats, idempotencyKey: _, ...receipt }: WalletReceipt): PaymentReceipt => ({
  ...receipt,
  amountSats: amount_sats,
  feeSats: fee_sats,
})
