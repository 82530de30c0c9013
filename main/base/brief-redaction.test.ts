import { expect, test } from 'vitest'
import { redactBriefSecrets } from './brief-redaction.ts'

const id = `AKIA${'A1'.repeat(8)}`
const pem = `-----BEGIN EC PRIVATE KEY-----\nabc\n-----END EC PRIVATE KEY-----`

test.each([
  ['Fix the login.', 'Fix the login.', 0],
  [`${id}, ${id} and ${id}A`, `[REDACTED_SECRET], [REDACTED_SECRET] and ${id}A`, 2],
  [`bearer ${'a'.repeat(20)}==; Bearer ${'a'.repeat(19)}`, `[REDACTED_SECRET]; Bearer ${'a'.repeat(19)}`, 1],
  [`Bearer ghp_${'a'.repeat(36)}`, 'Bearer [REDACTED_SECRET]', 1],
  [`Key:\n${pem}\nEnd.`, 'Key:\n[REDACTED_SECRET]\nEnd.', 1],
])('%j', (brief, text, redactedCount) => {
  expect(redactBriefSecrets(brief)).toEqual({ text, redactedCount })
})
