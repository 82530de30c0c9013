/*
 * Tests the wallet at two heights: through the calls that pages make, and through the service
 * alone over a fake driver whose fees, delays and failures are set by the test. Each test has a
 * home folder of its own, and whatever must outlive a restart is passed on through the files in
 * it. Opening a second wallet or service over the same folder stands for that restart. The amounts
 * are chosen so that a second payment or a wrong fee shows in the balance.
 */
import { appendFile, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { Effect, Layer } from 'effect'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { WalletCalls } from '#shared/ipc/calls/wallet.ts'
import { type FakeDriverOptions, makeFakeSparkDriver } from './drivers/fake-driver.ts'
import { SparkDriver } from './drivers/spark-driver.ts'
import { compiledPolicy } from './policy/policy-file.fixture.ts'
import { WalletPolicy } from './policy/wallet-policy.ts'
import { devWallet } from './wallet.ts'
import { WalletLedger } from './wallet-ledger.ts'
import { WalletService } from './wallet-service.ts'

const policyFile = compiledPolicy()
const friend = 'spark1friend'
let homeDir: string
let folder: string
beforeEach(async () => {
  homeDir = await mkdtemp(path.join(tmpdir(), 'wallet-'))
  folder = path.join(homeDir, '.vantrel/wallet')
  // Hooks of this kind run in reverse order, so the wallets that a test has opened are closed
  // before their folder is removed.
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await rm(homeDir, { recursive: true })
  })
})

/** The wallet as pages know it, anew as after a start of the program. */
function openWallet() {
  // A warning throws here, so what the wallet is expected to get over must also pass without one.
  const { close, invokes } = devWallet({ homeDir, policyFile, warn: (message) => expect.fail(message) })
  onTestFinished(() => close?.())
  return (name: keyof WalletCalls, said = {}) => invokes![name]!(said)
}

test('pages quote and pay, and a day has its limit also after a restart', async () => {
  // The switch isn't set yet. It is looked at on each call, not when the wallet is made.
  expect(await openWallet()('wallet:status')).toMatchObject({ ok: false, status: 'disabled' })
  vi.stubEnv('VX_DEV_WALLET', '1')
  const ask = openWallet()
  const full = { dailyLimitSats: 20_000, dailySpentSats: 0, dailyRemainingSats: 20_000 }
  expect(await ask('wallet:status')).toMatchObject({ ok: true, status: 'ready', balanceSats: 25_000, ...full })
  // The spaces around the destination are meant: the quote must name the recipient without them.
  const order = { destination: ` ${friend} `, amountSats: 15_000, approved: true, idempotencyKey: 'first' }
  expect(await ask('wallet:quote', order)).toMatchObject({ ok: true, rail: 'spark', recipient: friend, feeSats: 0 })
  // Approval must be the value true. Another truthy value counts as a refusal by the user, and the
  // key stays free for the real payment below.
  expect(await ask('wallet:pay', { ...order, approved: 'yes' })).toMatchObject({ ok: false, status: 'refused_by_user' })
  const sent = await ask('wallet:pay', order)
  expect(sent).toMatchObject({ ok: true, status: 'sent', amountSats: 15_000 })
  expect(await ask('wallet:pay', order)).toEqual(sent) // no second payment
  // A key belongs to the payment it was first used for, so it can't be taken for another
  // recipient.
  const someoneElse = { ...order, destination: 'spark1stranger' }
  expect(await ask('wallet:pay', someoneElse)).toMatchObject({ ok: false, status: 'failed' })
  // Amounts and caps of the wrong kind are refused, not rounded or converted.
  for (const wrong of [{ amountSats: 0.5 }, { amountSats: '100' }, { feeCapSats: null }]) {
    expect(await ask('wallet:pay', { ...order, idempotencyKey: '', ...wrong })).toMatchObject({ status: 'failed' })
  }
  expect(await ask('wallet:status')).toMatchObject({ balanceSats: 10_000, dailySpentSats: 15_000 })

  // The fake balance starts again at 25000, but the 15000 spent are read from the folder, which
  // leaves 5000 for the day.
  const later = openWallet()
  expect(await later('wallet:status')).toMatchObject({ balanceSats: 25_000, dailyRemainingSats: 5000 })
  // One satoshi more than the 5000 that are left.
  const more = { ...order, amountSats: 5001, idempotencyKey: '' }
  expect(await later('wallet:pay', more)).toMatchObject({ ok: false, status: 'refused_by_policy' })
  // The list must match in length too: the repeated payment, the reused key and the malformed
  // amounts have left no receipts.
  const history = [
    { outcome: 'refused_by_user', reason: 'needs_approval: desktop-dev-ui' },
    { outcome: 'sent', reason: 'desktop-dev-ui' },
    { outcome: 'refused_by_policy', reason: 'over_daily_limit: desktop-dev-ui' },
  ]
  expect(await later('wallet:history')).toMatchObject({ receipts: history })
})

test('nothing is paid without its record', async () => {
  vi.stubEnv('VX_DEV_WALLET', '1')
  const ask = openWallet()
  // No key is given, so each call is a payment of its own.
  const pay = () => ask('wallet:pay', { destination: friend, amountSats: 100, approved: true })
  expect(await pay()).toMatchObject({ status: 'sent' })

  // A crash has cut the last line short. The next one begins anew.
  const receipts = path.join(folder, 'receipts.jsonl')
  // The mask leaves the permission bits: the owner may read and write, others nothing.
  expect((await stat(receipts)).mode & 0o777).toBe(0o600)
  await appendFile(receipts, '{"timestamp":17')
  expect(await pay()).toMatchObject({ status: 'sent' })
  // Both whole receipts are there and the cut one is left out. Had the second been joined to the
  // broken line, it would be lost as well.
  expect(await ask('wallet:history')).toMatchObject({ receipts: [{ amountSats: 100 }, { amountSats: 100 }] })

  // A receipt that is lost counts by the payment's own entry.
  const [first] = (await readFile(receipts, 'utf8')).split('\n')
  // Only the first receipt stays. The day still counts 100 from it and 100 from the second
  // payment's entry in the other file.
  await writeFile(receipts, `${first}\n`)
  expect(await ask('wallet:status')).toMatchObject({ dailySpentSats: 200 })

  // Each file is damaged in turn and then put back. Meanwhile nothing may be paid, and the damaged
  // content must stay as it is, since writing over it would destroy the record.
  for (const name of ['receipts.jsonl', 'pending-sends.json']) {
    const file = path.join(folder, name)
    const content = await readFile(file)
    await writeFile(file, 'Something else')
    const refusal = expect.stringContaining(`${file} can't be used. It is damaged`)
    expect(await pay()).toMatchObject({ ok: false, status: 'failed', error: refusal })
    expect(await ask('wallet:status')).toMatchObject({ ok: false, status: 'not_ready', balanceSats: 0 })
    expect(await readFile(file, 'utf8')).toBe('Something else')
    await writeFile(file, content)
  }
  // The same open wallet pays again, so the damage isn't remembered once the file is whole.
  expect(await pay()).toMatchObject({ status: 'sent' })
})

test('it claims only what it knows', async () => {
  vi.stubEnv('VX_DEV_WALLET', '1')
  const ask = openWallet()
  const nothing = { hasSeed: false, custodyKind: 'none', hasExitBackup: false }
  expect(await ask('wallet:backup-status')).toMatchObject(nothing)
  expect(await ask('wallet:export-exit')).toMatchObject({ ok: true, byteLength: 4 })
  expect(await ask('wallet:backup-status')).toMatchObject({ hasExitBackup: true, lastExitSyncSec: expect.any(Number) })
  const invoice = await ask('wallet:receive', { kind: 'lightning' })
  expect(invoice).toMatchObject({ paymentRequest: 'lnbc100n1fakeinvoice' })
  // The invoice just handed out gets no quote.
  expect(await ask('wallet:quote', { destination: invoice.paymentRequest })).toMatchObject({ ok: false })
  const destAddress = 'bc1zqqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0sqfj5af'
  // The sweep is admitted, but the message has to say what was not checked.
  expect(await ask('wallet:verify-p2mr-sweep', { destAddress, balanceSat: 25_000, feeSat: 250 })).toMatchObject({
    admitted: true,
    message: expect.stringContaining('Sign-in unchecked'),
  })
})

/** The service alone, over a wallet whose payments go wrong as wished. */
function openService(options: FakeDriverOptions) {
  const { controller, driver } = makeFakeSparkDriver(options)
  const ledger = WalletLedger.layer({ folder, warn: (message) => expect.fail(message) })
  const below = Layer.mergeAll(Layer.succeed(SparkDriver, driver), WalletPolicy.layer(policyFile()), ledger)
  // The lower services stay within reach, so a test can also ask the ledger directly. A send that
  // takes longer than 100 ms ends as unknown.
  const layer = Layer.provideMerge(WalletService.layer({ sendTimeoutMs: 100 }), below)
  const order = { destination: friend, amountSats: 100, approved: true, feeCapSats: 500, dailyLimitSats: 20_000 }
  // Success and failure both become a word, the status or the error's tag, so a failed payment
  // doesn't stop the steps after it.
  const pay = (idempotencyKey: string) =>
    WalletService.use((wallet) => wallet.pay({ ...order, idempotencyKey })).pipe(
      Effect.match({ onSuccess: ({ status }) => status as string, onFailure: ({ _tag }) => _tag as string }),
    )
  // The layer is provided anew for each run, while the controller and the folder stay the same.
  const run = <Value>(work: Effect.Effect<Value, unknown, WalletService | WalletLedger>) =>
    Effect.runPromise(Effect.provide(work, layer))
  return { controller, order, pay, run }
}

test('what is paid is the quote that was shown', async () => {
  const { controller, order, pay, run } = openService({ feeSats: 10 })
  await run(
    Effect.gen(function* () {
      yield* WalletService.use((wallet) => wallet.quote(order))
      // The fee rises after the quote and still lies under the cap of 500, so the cap can't be
      // what decides.
      controller.setFeeSats(400)
      return [yield* pay('one'), yield* pay('two')]
    }),
  )
  // The first payment costs the quoted 100 + 10. The quote is then used up, and the second costs
  // 100 + 400.
  expect(controller.currentBalanceSats()).toBe(100_000 - 110 - 500)
})

test('a day has its limit also when an earlier attempt under the same key left a receipt', async () => {
  const { run } = openService({})
  const now = 1_800_000_000
  // 90000 seconds are more than the 86400 of a day, so this receipt itself no longer counts.
  const old = { timestamp: now - 90_000, idempotencyKey: 'rent', rail: 'spark', amount_sats: 100, fee_sats: 0 }
  const send = { idempotencyUuid: 'rent', rawKey: 'rent', destination: friend, rail: 'spark', amountSats: 100 }
  const spent = await run(
    Effect.gen(function* () {
      const ledger = yield* WalletLedger
      yield* ledger.appendReceipt({ ...old, outcome: 'pending' })
      yield* ledger.recordPendingSend({ ...send, feeSats: 5, state: 'sending', createdAtSec: now, updatedAtSec: now })
      return yield* ledger.spentInLast24hSats(now)
    }),
  )
  // The new attempt counts with its fee, 100 + 5. The old receipt under the same key must not hide
  // it.
  expect(spent).toBe(105)
})

test('a payment whose end nobody has seen is asked for before it is made again', async () => {
  const { controller, pay, run } = openService({ failSendWith: 'unknown', resolveUnknownAs: 'pending' })
  const ends = await run(
    Effect.gen(function* () {
      const first = yield* pay('rent')
      // The driver still calls the first attempt pending, so this call ends as unknown without
      // sending.
      const second = yield* pay('rent')
      controller.setResolveUnknownAs('failed') // it has certainly not left: another one may
      controller.setFailSendWith('none')
      // The third call sends anew, because the first attempt is now known to have failed. The
      // fourth gets the result of the third.
      return [first, second, yield* pay('rent'), yield* pay('rent')]
    }),
  )
  const unknown = 'WalletOutcomeUnknownError'
  expect(ends).toEqual([unknown, unknown, 'completed', 'completed'])
  // Of 100000 only one payment of 100 has gone, although two sends were tried: the first and the
  // third.
  expect(controller.currentBalanceSats()).toBe(99_900)
  expect(controller.sentKeys).toHaveLength(2)
})

test('a payment that has never left can be made after all, and a day counts it once', async () => {
  const broken = openService({ failSendWith: 'unknown', resolveUnknownAs: 'pending' })
  expect(await broken.run(broken.pay('rent'))).toBe('WalletOutcomeUnknownError')
  const later = openService({}) // this wallet knows nothing of it
  // The ledger counts in seconds, so the milliseconds are divided by 1000.
  const spent = WalletLedger.use((ledger) => ledger.spentInLast24hSats(Date.now() / 1000))
  // The two run in order, so the sum is taken after the payment. The unknown attempt and the
  // payment share a key and count as 100, not 200.
  expect(await later.run(Effect.all([later.pay('rent'), spent]))).toEqual(['completed', 100])
})

test('a payment that is still about to leave is not made again', async () => {
  const { controller, pay, run } = openService({ sendDelayMs: 5000 })
  // The first call stops waiting after 100 ms while its send goes on for 5 seconds. The second
  // comes within that time, and a send of its own would raise the count to 2.
  await run(Effect.all([pay('rent'), pay('rent')]))
  expect(controller.maxConcurrentSends()).toBe(1)
})

test('payments go one after the other, and one that takes too long goes on', async () => {
  const { controller, pay, run } = openService({ sendDelayMs: 300 })
  const ends = await run(
    Effect.gen(function* () {
      // Both are asked for at once, but the second gets its turn only when the first has stopped
      // waiting.
      const waited = yield* Effect.all([pay('a'), pay('b')], { concurrency: 'unbounded' })
      // Long enough for both sends of 300 ms to end behind the callers' backs.
      yield* Effect.sleep(500)
      const known = yield* WalletLedger.use((ledger) => ledger.listUnknownSends())
      return { waited, known: known.length, later: yield* pay('a') }
    }),
  )
  // Both are still listed as unknown after they have ended, since nobody has asked. Paying `a`
  // again finds its end and sends nothing, so the balance falls by 200, not 300.
  expect(ends).toEqual({ waited: Array(2).fill('WalletOutcomeUnknownError'), known: 2, later: 'completed' })
  expect(controller.currentBalanceSats()).toBe(99_800)
})
