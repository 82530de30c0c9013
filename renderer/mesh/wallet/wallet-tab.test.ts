/*
 * Checks the wallet's payment command and its text helpers without drawing the tab. The first test
 * runs `Pay` against a fake client that records each order, and compares the keys it was given;
 * the others feed the helpers inputs at the edges of their rules.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { PaymentOrder } from '#shared/ipc/calls/wallet.ts'
import { DevWalletClient } from '../../wallet/wallet-client.ts'
import { firstWords } from '../labels.ts'
import { Pay } from './commands.ts'
import {
  bitcoinText,
  custodyName,
  describeReceipt,
  parseSats,
  receiptTime,
  refusalText,
  satsText,
  shortened,
} from './wallet-texts.ts'

test('who tries again after "pending" asks for the same payment, not for another one', async () => {
  const orders: PaymentOrder[] = []
  const answers = ['pending', 'failed', 'sent', 'sent'] as const
  const wallet = {
    ...DevWalletClient.defaultValue(),
    // `push` returns the new length, so the first order gets the first answer, the second the
    // next, and so on.
    pay: (order: PaymentOrder) => Effect.sync(() => ({ ok: true, status: answers[orders.push(order) - 1]! })),
  }
  const pay = (destination: string) =>
    Effect.runPromise(
      Pay({ destination, amountSats: 100 }).work.pipe(
        Effect.provideService(DevWalletClient, wallet),
      ) as Effect.Effect<unknown>,
    )
  // The answers run pending, failed, sent, sent. The first three orders must share one key, since
  // neither of the first two answers settles the payment. The third is told 'sent', so the fourth
  // is a new payment with a new key.
  for (const destination of ['spark1a', 'spark1a', 'spark1a', 'spark1a']) await pay(destination)
  const [first, second, third, fourth] = orders.map(({ idempotencyKey }) => idempotencyKey)
  expect([second, third]).toEqual([first, first])
  expect(fourth).not.toBe(first)
  // Another destination is another payment, whatever came before.
  await pay('spark1b')
  expect(orders.at(-1)?.idempotencyKey).not.toBe(fourth)
})

test('amounts, addresses and times read as people write them', () => {
  expect([satsText(25_000.9), satsText(-1), satsText(Number.NaN)]).toEqual(['25,000', '0', '0'])
  expect([bitcoinText(100_000), bitcoinText(250_000_001)]).toEqual(['0.00100000 BTC', '2.50000001 BTC'])
  expect([' 1,000 ', '25,000,000', '20 sats'].map(parseSats)).toEqual([1000, 25_000_000, 20])
  // In `1,5` the comma isn't followed by exactly three digits, so it stays, and the number fails
  // instead of turning into 15.
  for (const typed of ['0', '-5', 'all', '1.5', '1,5', '2e3', '']) expect(parseSats(typed)).toBeUndefined()
  // With 18 and 10 to keep, 29 characters are left whole, because cutting one and adding the
  // ellipsis would save nothing.
  expect([shortened('x'.repeat(29), 18, 10), shortened('x'.repeat(30), 18, 10)]).toEqual([
    'x'.repeat(29),
    `${'x'.repeat(18)}…${'x'.repeat(10)}`,
  ])
  expect(firstWords(' one · two  three', 3)).toBe('one - two…')
  expect([receiptTime(1_700_000_000), receiptTime(1_700_000_000_000), receiptTime(0)]).toEqual([
    '2023-11-14 22:13',
    '2023-11-14 22:13',
    '—',
  ])
  expect(['desktop-safe-storage-hkdf', 'env', 'none', ''].map(custodyName)).toEqual([
    ...['Safe storage', 'Dev seed', 'No seed', 'Custody'],
  ])
})

test('a refusal says which limit it was', () => {
  expect(refusalText('Vesk wallet-rpc.vesk refused spend (over_daily_limit)')).toBe('Over the daily limit.')
  // A word in brackets that is no known verdict leaves the message untouched.
  expect(refusalText('No route (timeout)')).toBe('No route (timeout)')
})

test('a receipt says what became of the payment', () => {
  const receipt = { timestamp: 1, rail: 'lightning', amountSats: 1, feeSats: 0 }
  // Each case overrides the plain receipt above. Together they cover capitals, an unknown rail, an
  // unknown outcome, and a reason that replaces the title.
  const cases = [
    [{ outcome: 'refused_by_policy' }, 'Lightning blocked', 'failed'],
    [{ outcome: 'SENT', rail: 'BITCOIN' }, 'Bitcoin sent', 'done'],
    [{ outcome: 'pending', rail: 'other' }, 'Spark pending', 'waiting'],
    [{ outcome: 'settled' }, 'Lightning received', 'done'],
    [{ outcome: 'odd' }, 'Lightning failed', 'failed'],
    [{ outcome: 'sent', reason: 'Three-leg split' }, 'Stoba payout', 'done'],
  ] as const
  for (const [told, title, state] of cases) expect(describeReceipt({ ...receipt, ...told })).toEqual({ title, state })
})
