/*
 * Checks which failures count as usage limits, how long a wait is read from them, and how two
 * parsers read durations and clock times. Everything is measured from one fixed moment, so waits
 * come out as exact numbers of milliseconds.
 */
import { expect, test } from 'vitest'
import { parseDurationMs, parseRetryClockTime } from './usage-limit/retry-times.ts'
import { classifyUsageLimitFailure, type ProviderFailure } from './usage-limit.ts'

/**
 * Noon UTC on 1 March 2026, as months count from 0.
 */
const nowMs = Date.UTC(2026, 2, 1, 12)
const seconds = 1000
const minutes = 60 * seconds
const hours = 60 * minutes

/**
 * The failure is spread last, so one with its own nowMs would override the fixed one.
 */
const classify = (failure: ProviderFailure) => classifyUsageLimitFailure({ nowMs, ...failure })

test('a failure is a usage limit when its status, a code, or the words say so', () => {
  const scopeOf = (failure: ProviderFailure) => classify(failure)?.scope ?? null
  // Some cases differ in one point only. 'spoken' and 'ended' both finished normally, but the
  // second has status 429; 'http' and 'line' both contain 429, but only the first as an HTTP
  // status.
  expect({
    status: scopeOf({ status: 429 }),
    overloaded: scopeOf({ status: 529, text: 'Try later' }),
    code: scopeOf({ body: { error: { code: 'insufficient_quota', message: 'Buy more' } } }),
    upstream: scopeOf({ status: 500, body: { codexErrorInfo: { httpStatusCode: 429 } } }),
    nested: scopeOf({ body: JSON.stringify({ error: { details: [{ reason: 'MODEL_CAPACITY_EXHAUSTED' }] } }) }),
    words: scopeOf({ text: "You've hit your weekly limit" }),
    http: scopeOf({ text: 'HTTP/1.1 429' }),
    line: scopeOf({ text: 'Error in a.ts, line 429: 429 bytes left' }),
    other: scopeOf({ status: 500, text: 'Retry after 5s' }),
    spoken: scopeOf({ ending: 'end_turn', text: 'The rate limit of this API is 5 a minute' }),
    ended: scopeOf({ ending: 'end_turn', status: 429 }),
  }).toEqual({
    status: 'rate_limit',
    overloaded: 'overloaded',
    code: 'quota_exhausted',
    upstream: 'rate_limit',
    nested: 'capacity',
    words: 'quota_exhausted',
    http: 'rate_limit',
    line: null,
    other: null,
    spoken: null,
    ended: 'rate_limit',
  })
})

test('the wait is found wherever the provider tells it', () => {
  // The status makes every case a limit, so only the source of the wait varies.
  const waitOf = (failure: ProviderFailure) => classify({ status: 429, ...failure })?.retryAfterMs
  // In seconds since the epoch, not milliseconds.
  const inAnHour = (nowMs + hours) / 1000
  // A date in the past gives 0, not a negative wait. Of two reset headers, one second and one hour
  // ahead, the later counts.
  const sources: readonly (readonly [ProviderFailure, number | undefined])[] = [
    [{ headers: { 'Retry-After': '120' } }, 2 * minutes],
    [{ headers: new Headers({ 'retry-after': 'Sun, 01 Feb 2026 00:00:00 GMT' }) }, 0],
    [
      {
        headers: {
          'anthropic-ratelimit-tokens-reset': `${inAnHour}`,
          'anthropic-ratelimit-requests-reset': '2026-03-01T12:00:01Z',
        },
      },
      hours,
    ],
    [{ headers: { 'x-ratelimit-reset-requests': '6m0s' } }, 6 * minutes],
    [{ body: { rate_limit_info: { resetsAt: inAnHour } } }, hours],
    [{ body: { error: { details: [{ '@type': 'RetryInfo', retryDelay: '30s' }] } } }, 30 * seconds],
    [{ text: 'Please try again in 20s.' }, 20 * seconds],
    [{ text: 'resets in 2 hours 30 minutes' }, 2.5 * hours],
    [{ text: 'retry after 500ms' }, 500],
    [{ text: 'try again at 1:00 PM' }, hours],
    [{ cachedResetAtMs: nowMs + 5 }, 5],
    [{}, undefined],
  ]
  expect(sources.map(([failure]) => waitOf(failure))).toEqual(sources.map(([, wait]) => wait))
})

test('a quota without a known end is not worth another try', () => {
  const text = 'Quota exceeded for key sk-abcdefghijklmnop1234'
  // toEqual passes over members that are undefined, so this doesn't show whether retryAfterMs is
  // absent or undefined.
  expect(classify({ text, provider: 'openai', providerAccountId: ' a ' })).toEqual({
    code: 'usage_limit',
    provider: 'openai',
    scope: 'quota_exhausted',
    retryable: false,
    providerAccountId: 'a',
    message: 'Quota exceeded for key [REDACTED]',
  })
  // A reset that falls on this very moment is still a known end.
  expect(classify({ text, cachedResetAtMs: nowMs })?.retryable).toBe(true)
})

test('a notice in place of a reply counts; a reply that speaks of quotas does not', () => {
  const notice = '⚠️ Individual quota reached.\n\nResets in 1h30m'
  // The provider is 'google' although none was given, and the blank line in the notice becomes a
  // single space.
  expect(classify({ ending: 'end_turn', text: notice })).toMatchObject({
    provider: 'google',
    scope: 'quota_exhausted',
    retryable: true,
    windowKind: 'session',
    message: '⚠️ Individual quota reached. Resets in 1h30m',
    retryAfterMs: 1.5 * hours,
  })
  // One more line makes the text a reply, and a turn that ended normally without a limit status is
  // then no failure.
  expect(classify({ ending: 'end_turn', text: `${notice}\nHere is what I changed.` })).toBe(null)
})

test('times as people write them', () => {
  // A bare 90 is read as seconds, and half a millisecond becomes 1. Negative values and unknown
  // units give undefined.
  expect(['1h30m', '0.5ms', '0s', '90', '-5s', '5 parsecs'].map(parseDurationMs)).toEqual([
    ...[1.5 * hours, 1, 0, 90 * seconds],
    ...[undefined, undefined],
  ])
  const clock = (text: string) => parseRetryClockTime(`try again at ${text}`, nowMs)
  expect(clock('Mar 2nd, 2026 4:10 PM')).toBe(Date.UTC(2026, 2, 2, 16, 10))
  // At noon 11:30 am has passed, so the next day's is meant.
  expect(clock('11:30 am')).toBe(Date.UTC(2026, 2, 2, 11, 30))
  expect(clock('25:00')).toBe(undefined)
})
