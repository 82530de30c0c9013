/*
 * Makes a `PaymentDriver` out of the Spark SDK. `makeSdkDriver` loads the seed, imports the SDK,
 * creates the storage directory and connects; closing the scope disconnects, so the driver is of
 * use only within it. `prepareSend` keeps the SDK's prepared response under a quote id, and
 * `sendPrepared` takes it out to send it under the caller's uuid. Errors are sorted by whether
 * money may have left: `WalletNotSentError` if not, `WalletOutcomeUnknownError` if nobody can
 * tell, in which case the lookup by uuid is the way to find out.
 */
import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import type { WalletNetwork, WalletRail } from '#shared/contracts/wallet.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { withKeyEnv } from '../../base/env/key-env.ts'
import {
  type PaymentLookup,
  type QuoteRequest,
  type ReceiveRequest,
  WalletNotSentError,
  WalletOutcomeUnknownError,
  type WalletPayment,
} from '../wallet-records.ts'
import { SeedCustody } from './seed-custody.ts'
import { nowSec, type PaymentDriver, PreparedQuotes, QUOTE_HOLDS_SEC } from './spark-driver.ts'
import {
  feeOf,
  importSparkSdk,
  numberFrom,
  type SdkConfig,
  type SdkPayment,
  type SdkPrepared,
  type SdkReceiveMethod,
  type SdkWallet,
  SPARK_SDK,
  type SparkSdk,
} from './spark-sdk.ts'

export interface SdkDriverOptions {
  readonly network: WalletNetwork
  readonly apiKey?: string
  readonly storageDir?: string
  readonly serverMode?: boolean
  readonly preferSparkOverLightning?: boolean
  readonly lnurlDomain?: string
  readonly importSdk?: () => Promise<SparkSdk>
}

/** The wallet of the seed, by way of the SDK. The connection holds as long as the scope. */
export const makeSdkDriver = Effect.fnUntraced(function* (options: SdkDriverOptions) {
  const mnemonic = yield* (yield* SeedCustody).loadMnemonic()
  const { importSdk = importSparkSdk, network } = options
  // The network is part of the path, so the files of one network stay apart from those of another.
  const { storageDir = path.join(homedir(), '.vantrel', 'spark', network) } = options
  // A failed import is final, whereas a failure to make the directory or to connect below is
  // marked as retryable.
  const sdk = yield* attempt('sdk_import_failed', importSdk, { before: `Failed to import ${SPARK_SDK}`, isFinal: true })
  const before = `Failed to create Spark storage directory ${storageDir}`
  yield* attempt('sdk_storage_dir_failed', () => mkdir(storageDir, { recursive: true, mode: 0o700 }), { before })
  const request = { config: configOf(sdk, options), seed: { type: 'mnemonic', mnemonic }, storageDir } as const
  // The release is tied to a successful connect, so a failed one leaves nothing to disconnect.
  const wallet = yield* Effect.acquireRelease(
    attempt('sdk_connect_failed', () => sdk.connect(request), { before: 'Breez Spark SDK connect failed' }),
    disconnect,
  )
  return new SdkDriver(wallet, network)
})

function configOf(sdk: SparkSdk, options: SdkDriverOptions): SdkConfig {
  const { apiKey, lnurlDomain, network, preferSparkOverLightning = false } = options
  const { BREEZ_API_KEY, SPARK_API_KEY } = withKeyEnv(process.env)
  // Without server defaults in the SDK, `serverMode` falls back to the ordinary ones and raises no
  // error.
  const defaults = (options.serverMode && sdk.defaultServerConfig) || sdk.defaultConfig
  // Any network but 'bitcoin' runs as the SDK's 'regtest', signet included.
  const config = defaults(network === 'bitcoin' ? 'mainnet' : 'regtest')
  delete config.crossChainConfig
  delete config.stableBalanceConfig
  delete config.realTimeSyncServerUrl
  // The first key that is not blank wins: with '  ' in the options and 'k' in BREEZ_API_KEY, the
  // result is 'k'. `??` would have stopped at the blank one.
  const key = [apiKey, BREEZ_API_KEY, SPARK_API_KEY].map((given) => given?.trim()).find(Boolean)
  if (key) config.apiKey = key
  if (lnurlDomain) config.lnurlDomain = lnurlDomain
  config.preferSparkOverLightning = preferSparkOverLightning
  return config
}

/**
 * `Effect.promise` treats a rejection as a defect, so the error is caught and logged here, and
 * closing the scope does not fail because of it.
 */
const disconnect = (wallet: SdkWallet) =>
  Effect.promise(() => wallet.disconnect().catch((error) => note('disconnect best-effort failed', error)))

/** Words by which the SDK says that a payment never left. After any other failure it may have. */
const REJECTIONS = ['insufficient', 'invalid', 'expired', 'unsupported', 'not found', 'bad amount']

/**
 * The methods are arrow properties, so they keep their `this` when passed on by themselves. Quotes
 * and sent payments live in the instance alone; after a restart, a lookup depends on what the SDK
 * knows.
 */
class SdkDriver implements PaymentDriver {
  readonly network: WalletNetwork
  readonly #wallet: SdkWallet
  readonly #quotes = new PreparedQuotes<SdkPrepared>()
  /** Sent since the program has started, by their ids. */
  readonly #sent = new Map<string, WalletPayment>()

  constructor(wallet: SdkWallet, network: WalletNetwork) {
    this.#wallet = wallet
    this.network = network
  }

  getBalance = () =>
    attempt('get_balance_failed', async () => {
      const { balanceSats } = await this.#wallet.getInfo({})
      // A missing address does not cost the caller the balance: the error is logged, and
      // `sparkAddress` stays undefined.
      const address = await this.#wallet
        .receivePayment({ paymentMethod: { type: 'sparkAddress' } })
        .catch((error) => note('sparkAddress lookup deferred while warming', error))
      const { network } = this
      return {
        status: 'ok' as const,
        balanceSats: numberFrom(balanceSats),
        sparkAddress: address?.paymentRequest,
        network,
      }
    })

  sync = () => Effect.asVoid(attempt('sync_failed', () => this.#wallet.syncWallet({})))

  receive = (request: ReceiveRequest) =>
    attempt('receive_failed', async () => {
      const { fee, feeSats, paymentRequest } = await this.#wallet.receivePayment({ paymentMethod: methodFor(request) })
      return { kind: request.kind, paymentRequest, feeSats: numberFrom(feeSats ?? fee) }
    })

  prepareSend = ({ amountSats, destination }: QuoteRequest) =>
    attempt(
      'prepare_send_failed',
      async () => {
        // An amount of 1000 goes out as 1000n. Without one the field is left out altogether, and
        // the amount is read from the SDK's answer.
        const prepared = await this.#wallet.prepareSendPayment({
          paymentRequest: { type: 'input', input: destination },
          ...(amountSats !== undefined && { amount: BigInt(amountSats) }),
        })
        // Has to come before the quote is kept, because the amount of a token would otherwise be
        // read as satoshis.
        if (prepared.tokenIdentifier) throw new Error('This asks for a token, and the wallet pays in bitcoin alone.')
        const terms = {
          destination,
          rail: railOf(prepared),
          expiresAtSec: nowSec() + QUOTE_HOLDS_SEC,
          amountSats: numberFrom(prepared.amount, amountSats),
          feeSats: feeOf(prepared),
        }
        return this.#quotes.keep(terms, prepared)
      },
      { isFinal: true },
    )

  sendPrepared = (quoteId: string, uuid: string) =>
    Effect.suspend(() => {
      // The quote is used up before the SDK is called, so it is sent at most once; another try
      // needs a new quote, even after a failure.
      const entry = this.#quotes.take(quoteId)
      if (!entry) return notSent('quote_missing', `Prepared quote not found: ${quoteId}`)
      const { prepared, quote } = entry
      return Effect.tryPromise({
        try: async () => {
          const { payment } = await this.#wallet.sendPayment({ prepareResponse: prepared, idempotencyKey: uuid })
          // A failed payment leaves as `undefined` and becomes an error in the `flatMap` below.
          // Thrown here, it would go through `catch` and be judged by its wording.
          return payment.status === 'failed' ? undefined : paymentFrom(payment, uuid, quote)
        },
        catch: (error) => {
          const message = messageOf(error)
          const words = message.toLowerCase()
          // 'INSUFFICIENT funds' contains 'insufficient' and counts as not sent; 'Connection
          // reset' matches nothing, so its outcome stays unknown.
          if (REJECTIONS.some((rejection) => words.includes(rejection))) {
            return notSent('sdk_rejected_before_send', message)
          }
          return new WalletOutcomeUnknownError({
            idempotencyUuid: uuid,
            message: `Ambiguous send outcome (resolve via getPayment under same UUID): ${message}`,
          })
        },
      }).pipe(
        Effect.flatMap((sent) => {
          if (!sent) return notSent('payment_failed', 'The payment has failed.')
          // Failed payments do not get this far, so the map holds pending and completed ones
          // alone.
          this.#sent.set(uuid, sent)
          return Effect.succeed(sent)
        }),
      )
    })

  getPaymentByIdempotencyKey = (uuid: string) => attempt('payment_lookup_failed', () => this.#find(uuid))

  exportExitState = () => Effect.succeed(new Uint8Array())

  async #find(uuid: string): Promise<PaymentLookup> {
    const sent = this.#sent.get(uuid)
    // One that was still under way may have ended since.
    if (sent?.status === 'completed') return { found: true, status: 'completed', payment: sent }
    // What left just before a crash or a broken connection is heard of only then.
    await this.#wallet.syncWallet({})
    // `getPayment` is optional in the SDK and may reject; either way the search goes on in the
    // list.
    const found = await this.#wallet
      .getPayment?.({ paymentId: uuid })
      .catch((error) => note('getPayment fell back to listPayments scan', error))
    if (found?.payment) return lookupOf(found.payment, uuid)
    // Covers the 50 newest payments. An older one is known only from `#sent`.
    const { payments } = await this.#wallet.listPayments({ limit: 50, sortAscending: false })
    // The SDK may list the payment under an id of its own, which is at hand only if this instance
    // sent it.
    const ids = [uuid, sent?.paymentId]
    const listed = payments.find(({ id }) => ids.includes(id))
    if (listed) return lookupOf(listed, uuid)
    // Falls back on what was seen at the time of sending, which may still say pending.
    return sent ? { found: true, status: sent.status, payment: sent } : { found: false, status: 'none' }
  }
}

function lookupOf(payment: SdkPayment, uuid: string): PaymentLookup {
  if (payment.status === 'failed') return { found: true, status: 'failed' }
  // There is no quote to hand here, so the zeros serve where the SDK's payment names no amount or
  // fee.
  const found = paymentFrom(payment, uuid, { rail: 'spark', amountSats: 0, feeSats: 0 })
  return { found: true, status: found.status, payment: found }
}

/**
 * Any status but 'completed' turns into 'pending', so a caller has to deal with 'failed'
 * beforehand, as `sendPrepared` and `lookupOf` do.
 */
function paymentFrom(
  { amount, details, fees, id, status, timestamp }: SdkPayment,
  uuid: string,
  quoted: Pick<WalletPayment, 'rail' | 'amountSats' | 'feeSats'>,
): WalletPayment {
  return {
    paymentId: id || uuid,
    paymentHash: details?.htlcDetails?.paymentHash,
    preimage: details?.htlcDetails?.preimage,
    idempotencyUuid: uuid,
    rail: quoted.rail,
    amountSats: numberFrom(amount, quoted.amountSats),
    feeSats: numberFrom(fees, quoted.feeSats),
    timestampSec: numberFrom(timestamp, nowSec()),
    status: status === 'completed' ? 'completed' : 'pending',
  }
}

/**
 * Only a Lightning invoice carries the amount, and an amount of 0 is left out as if none had been
 * given.
 */
function methodFor({ amountSats, description = 'Vantrel', kind }: ReceiveRequest): SdkReceiveMethod {
  if (kind === 'lightning') return { type: 'bolt11Invoice', description, ...(amountSats && { amountSats }) }
  return { type: kind === 'spark' ? 'sparkAddress' : 'bitcoinAddress' }
}

/**
 * Spark is tested first, so a type naming both counts as spark; a missing or unfamiliar type
 * counts as Lightning.
 */
function railOf({ paymentMethod }: SdkPrepared): WalletRail {
  const type = paymentMethod?.type?.toLowerCase() ?? ''
  if (type.includes('spark')) return 'spark'
  return type.includes('bitcoin') ? 'bitcoin' : 'lightning'
}

const note = (what: string, error: unknown) => logNonFatalError('wallet.sparkDriver', error, what)

/**
 * Final unless told otherwise, while `attempt` passes on its own default, which leaves an error
 * retryable.
 */
const notSent = (code: string, message: string, isFinal = true) =>
  new WalletNotSentError({ code, message, retryable: !isFinal })

/** `before` stands in front of what the SDK says. */
const attempt = <Value>(
  code: string,
  work: () => Promise<Value>,
  { before, isFinal = false }: { readonly before?: string; readonly isFinal?: boolean } = {},
) =>
  Effect.tryPromise({
    try: work,
    // Every failure here is reported as not sent, which is why `sendPrepared` sorts the errors of
    // the actual send itself and does not use `attempt`.
    catch: (error) => notSent(code, before ? `${before}: ${messageOf(error)}` : messageOf(error), isFinal),
  })
