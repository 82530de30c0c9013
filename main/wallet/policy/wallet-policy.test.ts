/*
 * Runs the compiled policy module through PolicyRules and pins its verdicts at the edges of its
 * limits. One set of rules is loaded before the tests and shared by all of them. A test takes a
 * case that passes, changes a field or two and compares the verdict, so a failure points at one
 * rule. Questions that are effects go through a helper that turns success and refusal alike into a
 * plain value, while the others return their answer directly.
 */
import { Effect } from 'effect'
import { beforeAll, expect, test } from 'vitest'
import type { WalletPolicyRefusedError } from '../wallet-records.ts'
import { compiledPolicy } from './policy-file.fixture.ts'
import { type ExecutorLeg, type PayFlow, type PayFlowEvent, type PolicyRules, WalletPolicy } from './wallet-policy.ts'

const policyFile = compiledPolicy()
/**
 * Filled in before the first test runs, so it may be used inside tests but not while the file is
 * being set up.
 */
let rules: PolicyRules
beforeAll(async () => {
  rules = await Effect.runPromise(Effect.provide(Effect.service(WalletPolicy), WalletPolicy.layer(policyFile())))
})

/** The answer, or what was against it. */
const ask = <Value>(question: Effect.Effect<Value, { readonly verdict: string }>) =>
  Effect.runSync(Effect.match(question, { onSuccess: (value) => value ?? 'yes', onFailure: ({ verdict }) => verdict }))

/**
 * Sits exactly on its limits: the fee equals its cap, 1000 + 5 equals the 1005 left for the day,
 * and the clock is one second short of expiry. A step of one in a single field is therefore enough
 * to tip one rule.
 */
const spending = {
  amountSats: 1000,
  feeSats: 5,
  feeCapSats: 5,
  dailyRemainingSats: 1005,
  nowSec: 99,
  expiresAtSec: 100,
}

test('money moves only within its limits', () => {
  // Next to the change stand the verdicts of admitRpcSpend and then of maySend. Both judge the
  // same numbers but name some refusals differently, such as over_fee_cap and over_cap.
  const cases = [
    [{}, 'yes', 'yes'],
    [{ amountSats: 0 }, 'bad_amount', 'bad_amount'],
    [{ amountSats: 2 ** 53 - 1 }, 'bad_amount', 'bad_amount'],
    [{ feeCapSats: 4 }, 'over_fee_cap', 'over_cap'],
    [{ dailyRemainingSats: 1004 }, 'over_daily_limit', 'over_limit'],
    [{ nowSec: 100 }, 'expired', 'expired'],
  ] as const
  for (const [change, asSpending, asSending] of cases) {
    const changed = { ...spending, ...change }
    expect(ask(rules.admitRpcSpend(true, true, changed)), JSON.stringify(change)).toBe(asSpending)
    expect(ask(rules.maySend('quoted', changed)), JSON.stringify(change)).toBe(asSending)
  }
  expect(ask(rules.admitRpcSpend(true, false, spending))).toBe('needs_approval')
  expect(ask(rules.maySend('sending', spending))).toBe('busy')
  // A negative balance counts as 0, and a locked wallet shows 0 whatever sum was reported with it.
  expect(rules.admitBalanceObservation('ok', -5)).toEqual({ status: 'ok', sats: 0 })
  expect(rules.admitBalanceObservation('locked', 500)).toEqual({ status: 'locked', sats: 0 })
})

test('a payment is sent once, and stays unknown until somebody learns how it went', () => {
  const step = (flow: Effect.Effect<PayFlow, WalletPolicyRefusedError>, event: PayFlowEvent) =>
    Effect.flatMap(flow, (now) => rules.stepFlow(now, event))
  const idle = Effect.succeed<PayFlow>({ state: 'idle', quote: 0, sends: 0 })
  // Feeds the events in one after another from idle. The first refused step ends the chain, so the
  // verdict seen is that of the earliest bad event.
  const after = (...events: PayFlowEvent[]) => ask(events.reduce<ReturnType<typeof step>>(step, idle))
  // The second quote replaces the first and raises the counter to 2; the confirm then counts one
  // send.
  expect(after('quote', 'quote', 'confirm')).toEqual({ state: 'sending', quote: 2, sends: 1 })
  // A timeout leaves the outcome open, so news that comes later can still settle it. A new quote
  // in that state is refused below, since it could lead to paying twice.
  expect(after('quote', 'confirm', 'timed_out', 'failed')).toMatchObject({ state: 'not_sent' })
  expect(after('quote', 'confirm', 'confirm')).toBe('bad_flow_transition')
  expect(after('quote', 'confirm', 'timed_out', 'quote')).toBe('bad_flow_transition')
})

// The first ones are the published examples of such invoices.
test('an invoice is read as it was written, or not at all', () => {
  const donation =
    'lnbc1pvjluezsp5zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zygspp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdpl2pkx2ctnv5sxxmmwwd5kgetjypeh2ursdae8g6twvus8g6rfwvs8qun0dfjkxaq9qrsgq357wnc5r2ueh7ck6q93dj32dlqnls087fxdwk8qakdyafkq3yap9us6v52vjjsrvywa6rt52cm9r9zqt8r2t7mlcwspyetp5h2tztugp9lfyql'
  const coffee =
    'lnbc2500u1pvjluezsp5zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zygspp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqdq5xysxxatsyp3k7enxv4jsxqzpu9qrsgquk0rl77nj30yxdy8j9vdx85fkpmdla2087ne0xh8nhedh8w27kyke0lp53ut353s06fv3qfegext0eh0ymjpf39tuven09sam30g4vgpfna3rh'
  const onTestnet =
    'lntb20m1pvjluezsp5zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zyg3zygshp58yjmdan79s6qqdhdzgynm4zwqd5d7xmw5fk98klysy043l2ahrqspp5qqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqqqsyqcyq5rqwzqfqypqfpp3x9et2e20v6pu37c5d9vax37wxq72un989qrsgqdj545axuxtnfemtpwkc45hx9d2ft7x04mt8q7y6t0k2dge9e7h8kpy9p34ytyslj3yu569aalz2xdk8xkd7ltxqld94u8h2esmsmacgpghe9k8'
  // Without an amount in the invoice hasAmount is false and amountMsat is 0. The end is the sum of
  // the other two times: 1,496,314,658 + 3600 = 1,496,318,258.
  expect(ask(rules.verifyBolt11(donation))).toEqual({
    network: 'bitcoin',
    hasAmount: false,
    amountMsat: 0,
    timestampSec: 1_496_314_658,
    expirySec: 3600,
    expiresAtSec: 1_496_318_258,
    paymentHashHex: '0001020304050607080900010203040506070809000102030405060708090102',
  })
  // 2500u means 2500 millionths of a bitcoin, which is 250,000 sats or 250,000,000 msat. Capitals
  // throughout and blanks around the invoice change nothing.
  const amounts = { amountMsat: 250_000_000, expirySec: 60 }
  for (const invoice of [coffee, ` ${coffee.toUpperCase()}\n`]) {
    expect(ask(rules.verifyBolt11(invoice))).toMatchObject(amounts)
  }
  expect(ask(rules.verifyBolt11(onTestnet))).toMatchObject({ network: 'testnet', amountMsat: 2_000_000_000 })

  // A changed amount no longer fits the checksum, and a mix of capitals and small letters isn't
  // allowed in this encoding.
  const refused = [coffee.replace('2500u', '2501u'), coffee.replace('lnbc', 'LNBC'), 'lnbc100n1fakeinvoice', '', '1']
  for (const invoice of refused) expect(ask(rules.verifyBolt11(invoice)), invoice).toBe('bolt11_invalid_1')
  // 4096 bytes still fit into the module's buffer, so the module itself refuses them. One byte
  // more is turned away before the module is asked.
  expect(ask(rules.verifyBolt11('x'.repeat(4096)))).toBe('bolt11_invalid_1')
  expect(ask(rules.verifyBolt11('x'.repeat(4097)))).toBe('bolt11_too_long')
})

test('all money goes only to an address of the safest kind, and most of it arrives', () => {
  const destAddress = 'bc1zqqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0sqfj5af'
  // 500 basis points of 5000 sats are 250, exactly the fee. With 4999 sats the cap falls to
  // 249.95, and the same fee is too high.
  const sweep = { destAddress, balanceSat: 5000, feeSat: 250, maxFeeBps: 500, l2AgeMs: 0, limited: false }
  // The case with 700 sats lifts the fee cap to 100 percent, so that the dust floor is what
  // refuses it: 700 - 250 leaves 450, below 546.
  const cases = [
    [{}, 'yes'],
    [{ destAddress: 'tb1zqqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0shpym8x' }, 'wp_21'],
    [{ destAddress: 'bc1zw508d6qejxtdg4y5r3zarvaryvaxxpcs' }, 'wp_21'],
    [{ destAddress: 'bc1qw508d6qejxtdg4y5r3zarvary0c5xw7kv8f3t4' }, 'wp_21'],
    [{ balanceSat: 4999 }, 'wp_20'],
    [{ balanceSat: 700, maxFeeBps: 10_000 }, 'wp_19'],
    [{ feeSat: -1 }, 'wp_3'],
    [{ limited: true }, 'wp_2'],
    [{ l2AgeMs: 600_000 }, 'wp_1'],
  ] as const
  for (const [change, verdict] of cases) {
    expect(ask(rules.verifyP2mrSweep({ ...sweep, ...change })), JSON.stringify(change)).toBe(verdict)
  }
})

test('a share is paid once, to who has earned it', () => {
  // The request is from day 6 and the sums from day 5, so the 250 already spent don't count any
  // more. On day 5 they would: 250 + 100 is above 300, and the owner has to decide.
  const leg: ExecutorLeg = {
    ownerArmed: true,
    perPayoutCapSat: 100,
    perPubkeyDailyCapSat: 200,
    globalDailyCapSat: 300,
    stateUtcDay: 5,
    globalSpentSat: 250,
    pubkeySpentSat: 0,
    amountSat: 100,
    reqUtcDay: 6,
    alreadyPaidLeg: false,
    leg: 'worker',
    verdict: 'exact_replay',
  }
  const cases = [
    [{}, 'release'],
    [{ reqUtcDay: 5 }, 'hold_owner'],
    [{ verdict: 'failed' }, 'withhold_failed'],
    [{ alreadyPaidLeg: true }, 'refuse_duplicate'],
    [{ reqUtcDay: 4 }, 'refuse_bad_input'],
  ] as const
  for (const [change, decision] of cases) expect(rules.admitExecutorLeg({ ...leg, ...change })).toBe(decision)
})
