/*
 * Checks, with a peer program that plays the agent, that a runner without a listener turns down a
 * permission request by itself.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeAcpPeer } from '#test/peers/acp-agent.ts'
import { AntigravityConfigOptionsCache } from './runner/session-settings.ts'
import { WarmRunners } from './warm-runners.ts'

test('an agent that asks while nobody hears it goes on without', async () => {
  const cwd = mkdtempSync(path.join(tmpdir(), 'vantrel-warm-'))
  const runners = new WarmRunners()
  onTestFinished(async () => {
    // The agent works in this folder, so it is closed before the folder goes.
    await runners.close()
    rmSync(cwd, { recursive: true })
  })
  const { program: binaryPath, received } = makeAcpPeer(cwd)
  const launch = { binaryPath, args: ['acp'], env: {}, unsetEnvKeys: [] }
  const options = { launch, cwd, authMode: 'oauth_personal', configs: new AntigravityConfigOptionsCache() } as const
  // The work never calls its second argument, so no listener is set, and `isFit: true` keeps the
  // agent instead of closing it.
  await runners.use(options, async (runner) => {
    await runner.runTurn({ prompt: 'later make clean' })
    return { result: undefined, isFit: true }
  })
  const refusal = { outcome: { outcome: 'selected', optionId: 'no' } }
  await expect.poll(() => received('answer')).toMatchObject([{ result: refusal }])
})
