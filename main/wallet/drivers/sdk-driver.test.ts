/*
 * Runs the SDK driver against a hand-made wallet that notes what it is asked, with no network.
 * `withDriver` builds that wallet, runs the given steps in one scope with the seed provided, and
 * returns the noted calls together with the outcome. Failures come back as values to compare, and
 * the scope has closed by then, so the disconnect is already among the calls. The last test leaves
 * the driver aside and checks how the seed is taken and judged.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test } from 'vitest'
import { makeSdkDriver } from './sdk-driver.ts'
import { EnvSeedCustody, SeedCustody } from './seed-custody.ts'
import { takeSeedEnv } from './seed-env.ts'
import type { PaymentDriver } from './spark-driver.ts'
import type { SdkConfig, SdkPayment, SdkWallet, SparkSdk } from './spark-sdk.ts'

const seed = 'a b c d e f g h i j k l'

/** Speaks as the real SDK does, down to the fee as text. */
async function withDriver(
  use: (driver: PaymentDriver) => Effect.Effect<unknown, unknown>,
  {
    failure,
    status = 'pending',
    tokenIdentifier,
  }: { failure?: string; status?: string; tokenIdentifier?: string } = {},
) {
  const storageDir = await mkdtemp(path.join(tmpdir(), 'spark-'))
  onTestFinished(() => rm(storageDir, { recursive: true }))
  // `calls` keeps connecting, preparing and disconnecting in their order; `sent` is what
  // `listPayments` shows later.
  const calls: object[] = []
  const sent: SdkPayment[] = []
  const wallet: SdkWallet = {
    disconnect: async () => void calls.push({ disconnected: true }),
    getInfo: async () => ({ balanceSats: 5000 }),
    // Refuses the address, so `getBalance` has to return the balance without one.
    receivePayment: async () => Promise.reject(new Error('Not synced yet')),
    async prepareSendPayment(request) {
      calls.push(request)
      return { amount: request.amount, tokenIdentifier, paymentMethod: { type: 'sparkAddress', fee: '60' } }
    },
    async sendPayment({ idempotencyKey: id, prepareResponse: { amount } }) {
      // Noted as completed, and before any failure is thrown, whatever status the call itself
      // returns. A lookup can thus find that a payment reported as pending has ended since.
      sent.push({ id, amount, fees: 60n, timestamp: 1_800_000_000, status: 'completed' })
      if (failure) throw new Error(failure)
      return { payment: { ...sent[0]!, status } }
    },
    // Its rejection makes the lookup go on to `listPayments`.
    getPayment: async () => Promise.reject(new Error('No such payment')),
    listPayments: async () => ({ payments: sent }),
    syncWallet: async () => ({}),
  }
  const sdk: SparkSdk = {
    defaultConfig: (network) => ({ network, crossChainConfig: {} }) as SdkConfig,
    connect: async ({ config, seed }) => {
      // The storage directory is left out, because its name differs on each run and would spoil
      // the exact comparison.
      calls.push({ config, seed })
      return wallet
    },
  }
  const options = { network: 'signet', apiKey: ' key ', storageDir, importSdk: async () => sdk } as const
  // `scoped` closes the connection once `use` is done, and `result` stands last so that a failure
  // to connect also becomes a value.
  const work = makeSdkDriver(options).pipe(Effect.flatMap(use), Effect.scoped, Effect.result)
  const custody = new EnvSeedCustody(seed)
  const result = await Effect.runPromise(Effect.provideService(work, SeedCustody, custody))
  return { calls, result }
}

const uuid = '0d9fc4ef-705d-4978-b09a-76c20691f793'
const pay = (driver: PaymentDriver) =>
  Effect.flatMap(driver.prepareSend({ destination: 'spark1x', amountSats: 1000 }), ({ quoteId }) =>
    driver.sendPrepared(quoteId, uuid),
  )

test('a payment costs what the SDK says, in whatever form', async () => {
  const { calls, result } = await withDriver((driver) =>
    Effect.gen(function* () {
      const balance = yield* driver.getBalance()
      const quote = yield* driver.prepareSend({ destination: 'spark1x', amountSats: 1000 })
      const payment = yield* driver.sendPrepared(quote.quoteId, uuid)
      // `flip` makes the expected failure a value. If the used quote could be sent again, the
      // whole run would fail here.
      const again = yield* Effect.flip(driver.sendPrepared(quote.quoteId, uuid))
      return { balance, quote, payment, again, later: yield* driver.getPaymentByIdempotencyKey(uuid) }
    }),
  )
  // The fee '60' comes out as the number 60, which on 1000 satoshis is 6 percent and raises the
  // warning.
  expect(result).toMatchObject({
    success: {
      balance: { status: 'ok', balanceSats: 5000, sparkAddress: undefined, network: 'signet' },
      quote: { rail: 'spark', amountSats: 1000, feeSats: 60, highFeeWarning: true },
      payment: { amountSats: 1000, feeSats: 60, status: 'pending' },
      again: { code: 'quote_missing' },
      later: { found: true, status: 'completed', payment: { amountSats: 1000 } },
    },
  })
  // The list is exact: the `crossChainConfig` of the defaults has to be gone, the key trimmed, and
  // signet turned into 'regtest'.
  expect(calls).toEqual([
    {
      config: { network: 'regtest', apiKey: 'key', preferSparkOverLightning: false },
      seed: { type: 'mnemonic', mnemonic: seed },
    },
    { paymentRequest: { type: 'input', input: 'spark1x' }, amount: 1000n },
    { disconnected: true },
  ])
})

test('only what the SDK has refused has certainly not left', async () => {
  // The capitals show that case is ignored. 'Connection reset' holds none of the words of refusal,
  // so that payment may have left.
  const cases = { 'INSUFFICIENT funds': 'WalletNotSentError', 'Connection reset': 'WalletOutcomeUnknownError' }
  for (const [failure, _tag] of Object.entries(cases)) {
    expect((await withDriver(pay, { failure })).result).toMatchObject({ failure: { _tag } })
  }
  // Here nothing is thrown: the SDK answers, and the status in its answer says that the payment
  // failed.
  expect((await withDriver(pay, { status: 'failed' })).result).toMatchObject({ failure: { code: 'payment_failed' } })
})

test('tokens are no satoshis', async () => {
  const { result } = await withDriver(pay, { tokenIdentifier: 'btkn1x' })
  expect(result).toMatchObject({ failure: { code: 'prepare_send_failed' } })
})

test('the seed leaves the environment, and has to be whole', () => {
  const env = { VX_SPARK_MNEMONIC: ` ${seed}\n`, HOME: '/' }
  expect(takeSeedEnv(env)).toBe(seed)
  expect(env).toEqual({ HOME: '/' })
  // Twelve single letters pass as 'ok', so this check does not look the words up in a list; two
  // words are too few.
  const statuses = [seed, 'a b', ''].map((words) => new EnvSeedCustody(words).checkStatus())
  expect(statuses).toEqual(['ok', 'unreadable', 'missing'])
})
