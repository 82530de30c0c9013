/*
 * Checks against a simulated tailnet with one host that the `auto` target finds the host, and
 * gives null once it is gone.
 */
import { expect, onTestFinished, test } from 'vitest'
import { defaultDesktopPrefs } from '#shared/contracts/prefs.ts'
import { startTailnetPeer } from '#test/peers/tailnet.ts'
import { AgentTavikSplitRouter } from './split-router.ts'

test('where any computer would do, this one takes over from one that has gone', async () => {
  const lab = await startTailnetPeer()
  onTestFinished(() => lab.close())
  const router = new AgentTavikSplitRouter({
    getPrefs: () => ({ ...defaultDesktopPrefs, agentTavikInferenceTarget: 'auto' }),
    getExecution: () => ({ executionHostId: 'local', executionCwd: '/' }),
    runTailscaleStatusJson: lab.tailnetStatus,
  })
  expect(await router.resolveInferenceRoute('c1')).toMatchObject({ hostLabel: 'lab' })
  lab.switchOff()
  // The router still has the host in its list, so this passes only if it asks the host again
  // before relying on it.
  expect(await router.resolveInferenceRoute('c1')).toBeNull()
  expect(await router.resolveFallbackRemoteRoute('c1')).toBeNull()
})
