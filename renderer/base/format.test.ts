/*
 * Pins the written forms and the address check at the edges where a rule changes.
 */
import { expect, test } from 'vitest'
import { formatBytes, formatBytesPerSec, formatEtaSeconds, formatUsdMicros } from './format.ts'
import { isValidLoginEmail } from './login-email.ts'

test('sizes, rates, durations and money', () => {
  const sizes = [0, 999, 1000, 999_999, 1_000_000, 1_500_000_000]
  // The unit is chosen before rounding, so 999_999 bytes are 999.999 KB and print as `1000 KB`.
  expect(sizes.map(formatBytes)).toEqual(['0 B', '999 B', '1 KB', '1000 KB', '1.0 MB', '1.50 GB'])
  expect([Number.NaN, 400_000, 2_340_000].map(formatBytesPerSec)).toEqual(['0 MB/s', '400 KB/s', '2.3 MB/s'])
  // 59.2 is rounded up to 60 before it is split, hence `1m 0s`; 1e10 exceeds the limit of thirty
  // days.
  expect([null, 0, 1e10, 59, 59.2, 250, 3600, 7500].map(formatEtaSeconds)).toEqual([
    '',
    '',
    '',
    '59s',
    '1m 0s',
    '4m 10s',
    '1h 0m',
    '2h 5m',
  ])
  expect([-3, 5000, 1_234_567].map(formatUsdMicros)).toEqual(['$0.00', '<$0.01', '$1.23'])
})

test('addresses to sign in with', () => {
  expect(['a@b.c', ' ann.b@mail.example.org '].map(isValidLoginEmail)).toEqual([true, true])
  // A dot at either end of the domain fails; `a@bc` is one character too short.
  const wrong = ['a@.bc', 'ann@mail.', '@mail.org', 'a@b@c.org', 'a b@c.org', 'a.b@corg', 'a@bc']
  expect(wrong.filter(isValidLoginEmail)).toEqual([])
})
