/*
 * Runs the bridge inside a whole test runtime with scripted answers, and checks what reaches the
 * page, the open requests and the notifications. Events that a script can't easily cause are
 * emitted at the engine directly.
 */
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
  // Only the first id has a prefix of the engine's own requests. Both belong to the same session,
  // so the prefix alone decides.
  for (const id of ['per_1', 'ext_claude_1']) {
    engine.emitEngineEvent({ kind: 'permission_asked', id, sessionId, action: 'read', resources: ['a'], message: '' })
  }
  // The turn is already over, so its session's requests are closed. No answer is given, which
  // counts as `reject`.
  engine.emitEngineEvent({ kind: 'ended', ending: 'error', text: '', conversationId: 'c1' })
  expect(page.told).toContainEqual({ kind: 'permission_replied', id: 'per_1', reply: 'reject' })
  expect(openRequests.list().permissions.map(({ id }) => id)).toEqual(['ext_claude_1'])
})

test('a click on news of a chat leads there, but not for the next person', async () => {
  const answers = [
    ['I look first.', { call: 'read', input: { path: 'a.txt' } }],
    ['It is [Zürich (1).zip](Zürich (1).zip).'],
  ]
  const { page, say } = await startTestRuntime({ answers })
  const news: { body: string; onClick?: () => void }[] = []
  vi.spyOn(desktopShell.notifications, 'isSupported').mockReturnValue(true)
  vi.spyOn(desktopShell.notifications, 'show').mockImplementation((shown) => news.push(shown) > 0)
  onTestFinished(() => void vi.restoreAllMocks())
  // The person has to seem to be elsewhere, with a window that a click could bring forward.
  Object.assign(page.window, { isFocused: () => false, isMinimized: () => false, focus: () => {} })
  say({ method: 'submit', conversationId: 'c1', text: 'What is in it?' })
  await vi.waitFor(() => expect(news).toMatchObject([{ body: 'I look first. It is Zürich (1).zip.' }]))
  const led = () => page.told.filter((event) => 'kind' in event && event.kind === 'programmatic_ui_sync')
  news[0]?.onClick?.()
  expect(led()).toEqual([{ kind: 'programmatic_ui_sync', conversationId: 'c1' }])
  // The same notification is clicked again, but it belongs to the person who has left, so the
  // count stays at one.
  personLeaves()
  news[0]?.onClick?.()
  expect(led()).toHaveLength(1)
})
