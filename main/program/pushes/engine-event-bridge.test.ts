import { expect, test } from 'vitest'
import { startTestRuntime } from '../runtime.fixture.ts'

test('a turn that ends takes its own requests along, but not those of outside agents', async () => {
  const { page, runtime, say } = await startTestRuntime({ answers: [['Hello.']] })
  say({ method: 'submit', conversationId: 'c1', text: 'Plant a tree.' })
  await page.hears({ kind: 'ended' })
  const { engine, openRequests } = runtime
  const sessionId = engine.getActiveSessionId()!
  for (const id of ['per_1', 'ext_claude_1']) {
    engine.emitEngineEvent({ kind: 'permission_asked', id, sessionId, action: 'read', resources: ['a'], message: '' })
  }
  engine.emitEngineEvent({ kind: 'ended', ending: 'error', text: '', conversationId: 'c1' })
  expect(page.told).toContainEqual({ kind: 'permission_replied', id: 'per_1', reply: 'reject' })
  expect(openRequests.list().permissions.map(({ id }) => id)).toEqual(['ext_claude_1'])
})
