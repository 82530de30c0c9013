import { expect, onTestFinished, test } from 'vitest'
import { startTestEngine } from '#platform/engine/test-engine.ts'
import { swarmAgentToolsPlugin } from './swarm-agent-tools.ts'

test('an agent reads the outcome, or why its call was refused', async () => {
  const called: unknown[] = []
  const plugin = swarmAgentToolsPlugin({
    async callHostTool(name, input, folder) {
      called.push([name, input, folder])
      if (name === 'SwarmControl') throw new Error('SwarmControl action "pause" requires torrentId or filePath')
      return { ok: true }
    },
    getCwd: () => '/project',
  })
  const engine = await startTestEngine({
    answers: [
      [{ call: 'swarm_swarm_status', input: { includePeers: false } }],
      [{ call: 'swarm_swarm_control', input: { action: 'pause' } }],
      ['Done.'],
    ],
    plugin: plugin.effect,
  })
  onTestFinished(engine.close)
  await engine.ask('What do you share?')
  expect(called).toEqual([
    ['SwarmStatus', { includePeers: false }, '/project'],
    ['SwarmControl', { action: 'pause' }, '/project'],
  ])
  expect(JSON.stringify(await engine.event('session.tool.success'))).toContain('\\"ok\\": true')
  expect(JSON.stringify(await engine.event('session.tool.failed'))).toContain('requires torrentId or filePath')
})
