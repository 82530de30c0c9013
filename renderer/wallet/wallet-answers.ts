/*
 * Builds the readers that turn an untyped answer of a wallet host into a typed record. A reader is
 * a table with one field reader per field, and most of these bring a fallback, so that an answer
 * with gaps still gives a record the pages can show. Three readers are functions, because one of
 * their fallbacks comes from the question or from the host. Apart from the history, the records
 * also carry the shared `ok` and `error`.
 */
import {
  DAILY_LIMIT_SATS,
  type ExitExport,
  type PaymentAnswer,
  type PaymentQuote,
  type PaymentReceipt,
  type PaymentRequest,
  receiptOutcomes,
  type SweepCheck,
  type WalletBackup,
  type WalletRail,
  type WalletStatus,
  type WalletTransport,
  walletNetworks,
  walletRails,
  walletStates,
  walletTransports,
} from '#shared/contracts/wallet.ts'
import { numberOf } from '#shared/json/fields.ts'
import { flag, list, maybeNumber, maybeText, oneOf, type Reader, recordReader, text } from '#shared/json/readers.ts'

/** What every answer of a wallet says. A part of it may be there also when it isn't `ok`. */
interface Outcome {
  readonly ok: boolean
  readonly error?: string
}

export type WalletAnswer<Told> = Told & Outcome

/**
 * An answer that doesn't say `ok` counts as not ok: null from a host reads as `ok: false`.
 */
const outcome = { ok: flag(), error: maybeText }

/** Zero is an amount too. */
const amount =
  (fallback = 0): Reader<number> =>
  (value) =>
    numberOf(value) ?? fallback

/**
 * The fallbacks fit together: an empty answer reads as a limit of 20,000, nothing spent and 20,000
 * remaining. A remaining 0 that the host did send stays 0.
 */
export const readStatus = (transport: WalletTransport) =>
  recordReader<WalletAnswer<WalletStatus>>({
    ...outcome,
    status: oneOf(walletStates, 'not_ready'),
    network: oneOf(walletNetworks, 'regtest'),
    balanceSats: amount(),
    sparkAddress: maybeText,
    dailyLimitSats: amount(DAILY_LIMIT_SATS),
    dailySpentSats: amount(),
    dailyRemainingSats: amount(DAILY_LIMIT_SATS),
    transport: oneOf(walletTransports, transport),
  })

export const readPaymentRequest = (kind: WalletRail) =>
  recordReader<WalletAnswer<PaymentRequest>>({
    ...outcome,
    kind: oneOf(walletRails, kind),
    paymentRequest: text(),
    feeSats: amount(),
  })

export const readQuote = (destination: string) =>
  recordReader<WalletAnswer<PaymentQuote>>({
    ...outcome,
    rail: oneOf(walletRails, 'spark'),
    recipient: text(destination),
    amountSats: amount(),
    feeSats: amount(),
    expiresAtSec: amount(),
    highFeeWarning: flag(),
  })

/**
 * A status outside the known outcomes reads as 'failed'. The sums have no fallback here, so a fee
 * that wasn't told isn't mistaken for a fee of 0.
 */
export const readPayment = recordReader<WalletAnswer<PaymentAnswer>>({
  ...outcome,
  status: oneOf(receiptOutcomes, 'failed'),
  paymentId: maybeText,
  idempotencyUuid: maybeText,
  amountSats: maybeNumber,
  feeSats: maybeNumber,
})

/**
 * An entry that is no record at all still becomes a row: 7 reads as a receipt of 0 sats at time 0
 * with the outcome 'unknown'.
 */
export const readHistory = recordReader<{ readonly receipts: readonly PaymentReceipt[] }>({
  receipts: list(
    recordReader<PaymentReceipt>({
      timestamp: amount(),
      id: maybeText,
      rail: text('spark'),
      recipient: maybeText,
      amountSats: amount(),
      feeSats: amount(),
      outcome: text('unknown'),
      reason: maybeText,
    }),
  ),
})

export const readBackup = recordReader<WalletAnswer<WalletBackup>>({
  ...outcome,
  hasSeed: flag(),
  custodyKind: text('unknown'),
  hasExitBackup: flag(),
  lastExitSyncSec: maybeNumber,
})

export const readExport = recordReader<WalletAnswer<ExitExport>>({
  ...outcome,
  byteLength: amount(),
  sha256Hex: text(),
  exportedAtSec: amount(),
})

export const readSweepCheck = recordReader<WalletAnswer<SweepCheck>>({
  ...outcome,
  admitted: flag(),
  verdict: text('unknown'),
  message: text(),
})
