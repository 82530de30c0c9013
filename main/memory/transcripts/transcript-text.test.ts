import { expect, test } from 'vitest'
import { detectSecretLabel, sanitizeTranscriptText } from './transcript-text.ts'

const mixed = 'aB3'.repeat(70)

test.for([
  ['OpenAI/API key', `sk-proj-${mixed.slice(0, 20)}`],
  ['Stripe/secret key', `sk_live_${mixed.slice(0, 16)}`],
  ['AWS access key', 'AKIAABCDEFGHIJKLMNOP'],
  ['GitHub token', `ghs_${mixed.slice(0, 20)}`],
  ['GitHub fine-grained token', `github_pat_${mixed.slice(0, 20)}`],
  ['Slack token', 'xoxb-123456789012'],
  ['Nostr private key', `nsec1${'qpzry9x8gf'.repeat(2)}`],
  ['Vantrel access/agent token', 'vx_at_abcdef.12345'],
  ['Bearer token', 'bearer abcdefgh.12345678=='],
] as const)('a text with a secret of the kind "%s"', ([label, secret]) => {
  const text = `Use ${secret} here.`
  expect(detectSecretLabel(text)).toBe(label)
  expect(sanitizeTranscriptText(text)).toBe('Use [REDACTED_SECRET] here.')
})

test('a private key goes as a whole, also when its end was cut off', () => {
  const lines = `-----BEGIN RSA PRIVATE KEY-----\n${mixed.slice(0, 64)}\n${mixed.slice(0, 64)}\n`
  expect(detectSecretLabel(lines)).toBe('PEM private key')
  expect(sanitizeTranscriptText(`${lines}-----END RSA PRIVATE KEY-----\nDone.`)).toBe('[REDACTED_SECRET]\nDone.')
  expect(sanitizeTranscriptText(`${lines}…`)).toBe('[REDACTED_SECRET]\n…')
  expect(sanitizeTranscriptText(`${JSON.stringify({ key: lines })}`)).toBe('{"key":"[REDACTED_SECRET]\\n"}')
})

test.for([
  [`![](data:image/png;base64,${mixed})`, '![]([omitted-base64-media])'],
  [`blob ${mixed}== end`, 'blob [omitted-base64-blob] end'],
  [`${'a1'.repeat(100)}`, 'a1'.repeat(100)],
  ['A task-runner-for-all-things, and a risk-free plan', 'A task-runner-for-all-things, and a risk-free plan'],
  ['', ''],
] as const)('%.30s…', ([text, kept]) => {
  expect(sanitizeTranscriptText(text)).toBe(kept)
  expect(detectSecretLabel(text)).toBeUndefined()
})
