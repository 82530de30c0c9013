/*
 * Pins down which requests of pages are let through to the cloud. An accepted one comes back as an
 * object with the method in capitals and the path trimmed, a refused one as a sentence.
 */
import { expect, test } from 'vitest'
import { proxiedRequest } from './cloud-proxy.ts'

const ask = (method: string, path: string, body?: Record<string, unknown>) =>
  proxiedRequest('https://cloud.example', method, path, body)

test.each([
  ['get', ' /api/credits?teamId=1 '],
  ['GET', '/api/teams'],
  ['DELETE', '/api/teams/1/members/2'],
  ['GET', '/api/v1/credits/ledger?limit=5'],
  ['POST', '/api/web/fetch'],
  ['POST', '/api/v1/invoke', { action: 'vantrel.agent_session.fork' }],
])('pages may ask %s %s', (method, path, body?) => {
  expect(ask(method, path, body)).toMatchObject({ method: method.toUpperCase(), path: path.trim() })
})

// A similar beginning isn't enough: after `teams` only a slash, a question mark or the end may
// follow, so `teamsters` fails. The backslashes pass the pattern for `//`, but resolve to another
// origin.
test.each([
  ['TRACE', '/api/teams'],
  ['GET', '/api/auth/account'],
  ['GET', '/api/teamsters'],
  ['GET', '/api/teams/../auth/logout'],
  ['POST', '/api/teams/%2e%2e/auth/logout'],
  ['POST', '/api/teams/%2E%2e%2fauth/logout'],
  ['GET', 'https://elsewhere.example/api/teams'],
  ['GET', '\\\\elsewhere.example/api/teams'],
  ['GET', '/api/teams/a b'],
  ['GET', '/api/v1/credits/ledger/1'],
  ['GET', '/api/desktop/token?for=1'],
  ['GET', '/api/web/fetch'],
  ['POST', '/api/v1/invoke', { action: 'vantrel.account.delete' }],
  ['POST', '/api/v1/invoke'],
])('pages may not ask %s %s', (method, path, body?) => {
  expect(ask(method, path, body)).toMatch(/^(Disallowed API path|Unsupported HTTP method)\.$/)
})
