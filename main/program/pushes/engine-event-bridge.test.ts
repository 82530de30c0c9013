import { expect, onTestFinished, test, vi } from 'vitest'
import { personLeaves } from '../../base/person.ts'
import { desktopShell } from '../../base/shell.ts'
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

test('a click on news of a chat leads there, but not for the next person', async () => {
  const { page, runtime } = await startTestRuntime()
  const clicks: (() => void)[] = []
  vi.spyOn(desktopShell.notifications, 'isSupported').mockReturnValue(true)
  vi.spyOn(desktopShell.notifications, 'show').mockImplementation(({ onClick }) => clicks.push(onClick!) > 0)
  onTestFinished(() => void vi.restoreAllMocks())
  Object.assign(page.window, { isFocused: () => false, isMinimized: () => false, focus: () => {} })
  runtime.engine.emitEngineEvent({ kind: 'ended', ending: 'finished', text: '', conversationId: 'c1' })
  const led = () => page.told.filter((event) => 'kind' in event && event.kind === 'programmatic_ui_sync')
  clicks[0]!()
  expect(led()).toEqual([{ kind: 'programmatic_ui_sync', conversationId: 'c1' }])
  personLeaves()
  clicks[0]!()
  expect(led()).toHaveLength(1)
})
