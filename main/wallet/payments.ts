import { Effect, Fiber } from 'effect'
import { nowSec, type PaymentDriver } from './drivers/spark-driver.ts'
import { normalizeIdempotencyKey } from './idempotency-key.ts'
import type { PayFlow, PayFlowEvent, PolicyRules } from './policy/wallet-policy.ts'
import type { LedgerFiles, PendingSend, WalletReceipt } from './wallet-ledger.ts'
import {
  type PayError,
  type QuoteRequest,
  WalletNotSentError,
  WalletOutcomeUnknownError,
  type WalletPayment,
  WalletPolicyRefusedError,
  type WalletQuote,
} from './wallet-records.ts'

export interface PayRequest extends QuoteRequest {
  readonly feeCapSats: number
  readonly dailyLimitSats: number
  /** The same key never pays twice. Without one it is a payment of its own. */
  readonly idempotencyKey: string
  readonly reason?: string
  /** A person has agreed. */
  readonly approved: boolean
  /** When left out, it is so for a wallet with real money. */
  readonly requireMainnetBolt11?: boolean
  readonly sendTimeoutMs: number
}

/** What pays out. Each step writes down what the next one needs to know after a crash. */
export class Payments {
  readonly #driver: PaymentDriver
  readonly #policy: PolicyRules
  readonly #ledger: LedgerFiles
  /** What a person has seen last. */
  #shown: { readonly request: QuoteRequest; readonly quote: WalletQuote } | undefined
  /** The ids of payments that the driver is still about to send. */
  readonly #leaving = new Set<string>()

  constructor(driver: PaymentDriver, policy: PolicyRules, ledger: LedgerFiles) {
    this.#driver = driver
    this.#policy = policy
    this.#ledger = ledger
  }

  /** What a payment would cost. Nothing is written. */
  quote = (request: QuoteRequest) =>
    Effect.andThen(this.#checkInvoice(request.destination), this.#driver.prepareSend(request)).pipe(
      Effect.tap((quote) => Effect.sync(() => (this.#shown = { request, quote }))),
    )

  pay = (request: PayRequest): Effect.Effect<WalletPayment, PayError> =>
    Effect.gen({ self: this }, function* () {
      const uuid = normalizeIdempotencyKey(request.idempotencyKey)
      const earlier = yield* this.#findEarlier(request.destination, uuid)
      if (earlier) return earlier
      const quote = yield* this.#admit(request, uuid)
      return yield* this.#send(request, quote, uuid)
    })

  /** A Lightning invoice has to be whole and of the wallet's network. Any other destination is the driver's business. */
  #checkInvoice = (destination: string, mainnetOnly = this.#driver.network === 'bitcoin') =>
    Effect.gen({ self: this }, function* () {
      const invoice = destination.trim().replace(/^lightning:/i, '')
      if (!/^ln(bc|tb)/i.test(invoice)) return
      const { network } = yield* this.#policy.verifyBolt11(invoice)
      if (!mainnetOnly || network === 'bitcoin') return
      return yield* new WalletPolicyRefusedError({
        verdict: 'bolt11_wrong_network',
        httpStatus: 400,
        writesReceipt: true,
        message: `Refused non-mainnet BOLT11 invoice (${network})`,
      })
    })

  /** The payment that was made under this id. Nothing when there was none, or when it has certainly not left. */
  #findEarlier = (destination: string, uuid: string) =>
    Effect.gen({ self: this }, function* () {
      const send = yield* this.#ledger.getPendingSend(uuid)
      if (!send || send.state === 'not_sent') return
      if (recipientOf(destination) !== send.destination) {
        const message = 'Somebody else has been paid under this idempotency key.'
        return yield* new WalletNotSentError({ code: 'key_in_use', message, retryable: false })
      }
      const unknown = (message: string) => new WalletOutcomeUnknownError({ idempotencyUuid: uuid, message })
      const { payment, status } = yield* this.#driver
        .getPaymentByIdempotencyKey(uuid)
        .pipe(Effect.mapError(({ message }) => unknown(message)))
      const isPaid = status === 'completed' && payment !== undefined
      // The connection broke before the wallet heard of it. If it left all the same, the driver doesn't send it twice.
      const isUnheardOf = status === 'none' && send.state !== 'succeeded' && !this.#leaving.has(uuid)
      if (!isPaid && status !== 'failed' && !isUnheardOf) {
        return yield* unknown(
          'Previous send under this idempotency key is still pending/unknown; refusing duplicate send.',
        )
      }
      const state = isPaid ? 'succeeded' : 'not_sent'
      yield* this.#ledger.updatePendingSend({ ...send, state, updatedAtSec: nowSec() })
      return isPaid ? payment : undefined
    })

  /** Gives the quote that may be paid now. What the rules refuse leaves a receipt, unless they say otherwise. */
  #admit = (request: PayRequest, uuid: string) =>
    Effect.gen({ self: this }, function* () {
      const now = nowSec()
      const { amountSats = 0, approved, dailyLimitSats, destination, feeCapSats, reason } = request
      yield* this.#checkInvoice(destination, request.requireMainnetBolt11).pipe(
        this.#withReceipt(({ verdict }) => ({
          timestamp: now,
          idempotencyKey: uuid,
          rail: 'lightning',
          recipient: recipientOf(destination),
          amount_sats: amountSats,
          fee_sats: 0,
          outcome: 'refused_by_policy',
          reason: verdict,
        })),
      )
      const quote = this.#takeShown(request) ?? (yield* this.#driver.prepareSend(request))
      const spending = {
        ...quote,
        feeCapSats,
        nowSec: now,
        dailyRemainingSats: Math.max(0, dailyLimitSats - (yield* this.#ledger.spentInLast24hSats(now))),
      }
      yield* this.#policy.admitRpcSpend(true, approved, spending).pipe(
        Effect.andThen(this.#policy.maySend('quoted', spending)),
        this.#withReceipt(({ verdict }) => ({
          timestamp: now,
          ...receiptOf(quote, uuid),
          outcome: verdict === 'needs_approval' ? 'refused_by_user' : 'refused_by_policy',
          reason: reason ? `${verdict}: ${reason}` : verdict,
        })),
      )
      return quote
    })

  /** Fees change. Who has seen a quote pays that one, or learns that it has expired. */
  #takeShown({ amountSats, destination }: QuoteRequest): WalletQuote | undefined {
    const shown = this.#shown
    if (shown?.request.destination !== destination || shown.request.amountSats !== amountSats) return
    this.#shown = undefined
    return shown.quote
  }

  #withReceipt =
    (write: (refusal: WalletPolicyRefusedError) => WalletReceipt) =>
    <Value>(admission: Effect.Effect<Value, WalletPolicyRefusedError>) =>
      Effect.tapError(admission, (refusal) =>
        refusal.writesReceipt ? this.#ledger.appendReceipt(write(refusal)) : Effect.void,
      )

  #send = ({ idempotencyKey, reason, sendTimeoutMs }: PayRequest, quote: WalletQuote, uuid: string) =>
    Effect.gen({ self: this }, function* () {
      const quoted = yield* this.#policy.stepFlow({ state: 'idle', quote: 0, sends: 0 }, 'quote')
      const flow = yield* this.#policy.stepFlow(quoted, 'confirm')
      const receipt = receiptOf(quote, uuid)
      const { amountSats, destination, feeSats, rail } = quote
      const now = nowSec()
      const entry: PendingSend = {
        idempotencyUuid: uuid,
        rawKey: idempotencyKey,
        destination: recipientOf(destination),
        rail,
        amountSats,
        feeSats,
        state: flow.state,
        createdAtSec: now,
        updatedAtSec: now,
      }
      yield* this.#ledger.recordPendingSend(entry)
      return yield* this.#sendWithin(sendTimeoutMs, quote.quoteId, uuid).pipe(
        Effect.tapError((error) => {
          const isNotSent = error._tag === 'WalletNotSentError'
          return this.#settle(flow, isNotSent ? 'failed' : 'timed_out', entry, {
            timestamp: nowSec(),
            ...receipt,
            outcome: isNotSent ? 'failed' : 'pending',
            reason: isNotSent ? error.code : 'outcome_unknown',
          })
        }),
        Effect.tap(({ amountSats, feeSats, paymentId, rail, status, timestampSec }) => {
          const paid: WalletReceipt = {
            timestamp: timestampSec,
            id: paymentId,
            ...receipt,
            rail,
            amount_sats: amountSats,
            fee_sats: feeSats,
            outcome: status === 'completed' ? 'sent' : 'pending',
            reason,
          }
          return this.#settle(flow, 'sent', { ...entry, rail, amountSats, feeSats }, paid)
        }),
      )
    })

  /** A payment that takes too long goes on: only the waiting for it ends. */
  #sendWithin = (limitMs: number, quoteId: string, uuid: string) =>
    Effect.gen({ self: this }, function* () {
      this.#leaving.add(uuid)
      const left = Effect.sync(() => this.#leaving.delete(uuid))
      const sending = yield* Effect.forkDetach(Effect.ensuring(this.#driver.sendPrepared(quoteId, uuid), left))
      const message = `sendPayment timed out after ${limitMs}ms (state transitioned to Pay.unknown)`
      return yield* Effect.timeoutOrElse(Fiber.join(sending), {
        duration: limitMs,
        orElse: () => new WalletOutcomeUnknownError({ idempotencyUuid: uuid, message }),
      })
    })

  /** The money has gone its way by now, so nothing here may fail. */
  #settle = (flow: PayFlow, event: PayFlowEvent, entry: PendingSend, receipt: WalletReceipt) =>
    Effect.gen({ self: this }, function* () {
      const { state } = yield* Effect.orElseSucceed(this.#policy.stepFlow(flow, event), () => flow)
      yield* this.#ledger.updatePendingSend({ ...entry, state, updatedAtSec: receipt.timestamp })
      yield* this.#ledger.appendReceipt(receipt)
    })
}

/** Enough to recognise a destination by. */
export const recipientOf = (destination: string) => destination.slice(0, 64)

const receiptOf = ({ amountSats, destination, feeSats, rail }: WalletQuote, uuid: string) => ({
  idempotencyKey: uuid,
  rail,
  recipient: recipientOf(destination),
  amount_sats: amountSats,
  fee_sats: feeSats,
})
