/*
 * Tests how an agent's answer to `initialize` is read: which generation it speaks, what it
 * supports and how to sign in.
 */
import { expect, test } from 'vitest'
import { normalizeInitializeResult } from './initialize.ts'

// A version outweighs the field names, as the first row shows, and 3 counts as generation 2.
// Without a version, `capabilities` points to 2; no answer at all means 1.
test.each([
  [{ protocolVersion: 1, info: {} }, 1],
  [{ protocolVersion: 3 }, 2],
  [{ capabilities: {} }, 2],
  [undefined, 1],
])('an agent that answers %j speaks generation %d', (answer, generation) => {
  expect(normalizeInitializeResult(answer).generation).toBe(generation)
})

test('reads what an agent can do, and how one signs in to it', () => {
  const first = normalizeInitializeResult({
    agentCapabilities: { loadSession: true, sessionCapabilities: { fork: {}, list: null }, mcpCapabilities: {} },
    authMethods: [
      { type: 'terminal', id: 'cli', name: 'By hand', args: ['login'], env: { A: '1' } },
      { id: 'key' },
      {},
    ],
  })
  // `fork: {}` says yes, `list: null` says no, and an empty `mcpCapabilities` lacks `http`.
  expect((['loadSession', 'session.fork', 'session.list', 'mcp.http'] as const).map(first.supports)).toEqual([
    ...[true, true, false, false],
  ])
  const second = normalizeInitializeResult({
    capabilities: { session: { prompt: { image: {} } } },
    authMethods: [{ type: 'terminal', methodId: 'cli', name: 'By hand', env: [{ name: 'A', value: '1' }] }],
  })
  // In this generation a `session` record alone implies `session.close`, and a list of
  // `authMethods` implies `auth.logout`.
  expect((['prompt.image', 'session.close', 'session.fork', 'auth.logout'] as const).map(second.supports)).toEqual([
    ...[true, true, false, true],
  ])
  const cli = { id: 'cli', name: 'By hand', type: 'terminal', env: { A: '1' } }
  // The entry without an id is dropped; the one with only an id takes it as its name.
  expect(first.authMethods).toMatchObject([
    { ...cli, args: ['login'] },
    { id: 'key', name: 'key', type: 'agent' },
  ])
  expect(second.authMethods).toMatchObject([{ ...cli, args: [] }])
})
