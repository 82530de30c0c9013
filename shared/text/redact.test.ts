import { expect, test } from 'vitest'
import { isSecretFieldName, redactPayload, redactSecrets, redactTokens, sanitizeNoticeText } from './redact.ts'

const jwt = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0NTY3ODkwIn0.c2lnbmF0dXJlLW9mLXRva2Vu'

test.each([
  ['Authorization: Bearer abcdef, next', 'Authorization: [REDACTED], next'],
  ['set-cookie: sid=1; path=/\r\nhost: a', 'set-cookie: [REDACTED]\r\nhost: a'],
  ["'x-vx-session': 'abc'", "'x-vx-session': 'abc'"],
  ['x-api-key: "abc" x-vx-session: def', 'x-api-key: "[REDACTED]" x-vx-session: [REDACTED]'],
  ['GET /v1?key=abc&n=1', 'GET /v1?key=[REDACTED]&n=1'],
  ['https://me:pass@host:1/v1', 'https://me:[REDACTED]@host:1/v1'],
  ['bearer abc, bearer abcd', 'bearer abc, bearer [REDACTED]'],
  [
    'Add a --token option. Use bearer auth, not Bearer auth.abc',
    'Add a --token option. Use bearer auth, not Bearer [REDACTED]',
  ],
  ['use sk-proj-abcdef, AKIAABCDEFGHIJKLMNOP or vx_rt_abcdef', 'use [REDACTED], [REDACTED] or [REDACTED]'],
  ['keys fw_abcdef123 hf_abcdef123 tvly-abcdef123', 'keys [REDACTED] [REDACTED] [REDACTED]'],
  ['serve --api-key abc --port 1', 'serve --api-key [REDACTED] --port 1'],
  [`token ${jwt} sent`, 'token [REDACTED] sent'],
  ['MY_API_KEY=abc DB_PASSWORD = "two words" n=1', 'MY_API_KEY=[REDACTED] DB_PASSWORD = "[REDACTED]" n=1'],
  [
    'AWS_SECRET_ACCESS_KEY=abc aws s3 ls --client-secret "a b"',
    'AWS_SECRET_ACCESS_KEY=[REDACTED] aws s3 ls --client-secret "[REDACTED]"',
  ],
  ['curl -H "PRIVATE-TOKEN: abc" http://me:a@b@host', 'curl -H "PRIVATE-TOKEN: [REDACTED]" http://me:[REDACTED]@host'],
  ['{"env":{"GITHUB_TOKEN":"abc","tokens":"3"}}', '{"env":{"GITHUB_TOKEN":"[REDACTED]","tokens":"3"}}'],
  ['{"password":"a\\"b","count":3,"token":7}', '{"password":"[REDACTED]","count":3,"token":7}'],
  ['"{\\"apiKey\\":\\"a\\\\\\"b\\",\\"n\\":1}"', '"{\\"apiKey\\":\\"[REDACTED]\\",\\"n\\":1}"'],
  ['cut off: {"secret":"abc', 'cut off: {"secret":"[REDACTED]'],
  [
    'a -----BEGIN RSA PRIVATE KEY-----\nMII\n-----END RSA PRIVATE KEY----- b -----BEGIN PRIVATE KEY-----\nMII',
    'a [REDACTED_PEM_KEY] b [REDACTED_PEM_KEY]',
  ],
  ['', ''],
])('redactSecrets hides values and keeps names: %s', (text, redacted) => {
  expect(redactSecrets(text)).toBe(redacted)
  expect(redactSecrets(redacted)).toBe(redacted)
})

test('a large text without secrets is read in one go', () => {
  const text = `${'token '.repeat(20_000)}${'x-vx-'.repeat(100_000)} eyJ${'A'.repeat(10_000_000)}${'-eyJaaaa'.repeat(500_000)}`
  const start = performance.now()
  expect(redactSecrets(text)).toBe(text)
  expect(redactTokens(text)).toBe(text)
  expect(performance.now() - start).toBeLessThan(10_000)
})

test('a notice is one line of limited length', () => {
  expect(sanitizeNoticeText(' Limit\r\n\0reached for Bearer abcdef until noon ', 40)).toBe(
    'Limit reached for Bearer [REDACTED] unti',
  )
})

test.each([
  ['Bearer abcdefghijk and Bearer abcdefghijkl', 'Bearer abcdefghijk and [REDACTED]'],
  [`${jwt} ghp_${'a'.repeat(20)} ya29.${'b'.repeat(20)}`, '[REDACTED] [REDACTED] [REDACTED]'],
  ['/back?code=1&access_token=abc&x=1', '/back?code=1&access_token=[REDACTED]&x=1'],
  ['password=abc', 'password=abc'],
])('redactTokens hides only what is surely a key: %s', (text, redacted) => {
  expect(redactTokens(text)).toBe(redacted)
})

test('a payload loses its secret fields at any depth and keeps the rest', () => {
  const nested = (depth: number, value: unknown): unknown => (depth === 0 ? value : { in: [nested(depth - 1, value)] })
  const payload = { client_secret: 'a', token_type: 'b', count: 2, none: null, secretName: 'Bearer abcdefghijklmn' }
  expect(redactPayload(nested(20, payload))).toEqual(nested(20, { count: 2, none: null, secretName: '[REDACTED]' }))
  expect(payload.client_secret).toBe('a')
  expect(['x-Cookie', 'refreshToken', 'webhookSecretId'].every(isSecretFieldName)).toBe(true)
  expect(['tokens', 'seedling', 'keyboard'].some(isSecretFieldName)).toBe(false)
})
