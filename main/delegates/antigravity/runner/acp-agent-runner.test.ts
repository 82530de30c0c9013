/*
 * Runs the runner against small shell scripts that play the agent, and checks that a turn ends
 * when the agent falls silent. One test relies on the idle limit, the others on close, which must
 * settle the pending turn.
 */
import { tmpdir } from 'node:os'
import { expect, test } from 'vitest'
import { AcpAgentRunner } from './acp-agent-runner.ts'
import { AntigravityConfigOptionsCache } from './session-settings.ts'

/**
 * Each `read x` takes one request line before it replies, so the ids must follow the order of the
 * client's requests.
 */
const answer = (id: number, result: object) => `read x; echo '${JSON.stringify({ jsonrpc: '2.0', id, result })}'`
/** Opens a session, and then neither reads nor goes. */
const deaf = [answer(1, { protocolVersion: 1 }), answer(2, { sessionId: 's' }), "trap '' TERM", 'sleep 60'].join('; ')

const start = (script: string, idleMs?: number) =>
  new AcpAgentRunner({
    launch: { binaryPath: '/bin/sh', args: ['-c', script], env: { PATH: '/usr/bin:/bin' }, unsetEnvKeys: [] },
    cwd: tmpdir(),
    authMode: 'oauth_personal',
    configs: new AntigravityConfigOptionsCache(),
    onEvent: () => {},
    idleMs,
  })
/** More than the system keeps for a program that doesn't read. */
const prompt = 'x'.repeat(1_000_000)

// With a limit of 300 ms the runner looks for silence every 75 ms.
test('gives up an agent that hangs', async () => {
  const runner = start(deaf, 300)
  await expect(runner.runTurn({ prompt })).rejects.toThrow('timed out after 300ms of inactivity')
  await runner.close()
})

test.each([
  ['before it is ready', 'sleep 60'],
  ['in the middle of its turn', deaf],
])('ends an agent that hangs %s', async (_, script) => {
  // No idleMs is given, so the 30-minute default applies and only close can end the turn this
  // early.
  const runner = start(script)
  const turn = runner.runTurn({ prompt }).catch(() => 'over')
  await new Promise((resolve) => setTimeout(resolve, 300))
  await runner.close()
  expect(await turn).toBe('over')
})
