/*
 * Drives the session tools as an outside agent would, through `call` of a test host. Behind it
 * works either the program's own engine with scripted answers or a small hand-made delegate. Both
 * tests hold a run open with a promise, so that waits, messages and cancels meet it while it is
 * still unfinished.
 */
import { expect, test } from 'vitest'
import { startTestRuntime } from '../../program/runtime.fixture.ts'
import { engineTurns } from './engine-turns.ts'
import { startTestHost } from './host-backend.fixture.ts'
import type { DelegateRunner } from './session-runner.ts'

const textsOf = ({ messages }: { messages: readonly { role: string; text: string }[] }) =>
  messages.map(({ role, text }) => `${role}: ${text}`)

test('an agent from outside lets one of ours work, and reads its answers', async () => {
  // Holds back the answer `Empty.`, so the first prompt is still open during the short wait and
  // when the second message arrives.
  const first = Promise.withResolvers<void>()
  const { runtime } = await startTestRuntime({
    answers: [
      ['Let me look.', { call: 'glob', input: { pattern: '*' } }],
      [{ until: first.promise }, 'Empty.'],
      ['Yes.'],
    ],
  })
  const { call } = await startTestHost({ turns: engineTurns(runtime.engine) })
  const session = await call('CreateSession', { harness: 'agent-tavik', prompt: 'What is here?' })
  expect(session).toMatchObject({ status: 'running', title: 'agent-tavik session' })
  const ids = [session.id]
  expect(await call('WaitForSessions', { sessionIds: ids, timeoutMs: 100 })).toMatchObject({ timedOut: true })

  // Without a mode the message is queued. It is recorded at once but asked only after the first
  // run, which is why `Sure?` stands before `Empty.` below.
  await call('SendSessionMessage', { sessionId: session.id, message: 'Sure?' })
  first.resolve()
  const waited = await call('WaitForSessions', { sessionIds: ids })
  expect(waited).toMatchObject({ timedOut: false, sessions: [{ status: 'completed' }] })
  const page = await call('ListSessionMessages', { sessionId: session.id, limit: 3 })
  expect(textsOf(page)).toEqual(['user: What is here?', 'user: Sure?', 'assistant: Empty.'])
  // Three of four messages were on the first page, so it continued after index 2, and this one
  // ends with null.
  const rest = await call('ListSessionMessages', { sessionId: session.id, afterIndex: page.nextAfterIndex })
  expect([textsOf(rest), rest.nextAfterIndex]).toEqual([['assistant: Yes.'], null])
})

test('a delegate is stopped also when it has just begun, and goes on with its own run', async () => {
  const tasks: Parameters<DelegateRunner['runTask']>[0][] = []
  const stopped: string[] = []
  let begin = Promise.withResolvers<void>()
  const claude: DelegateRunner = {
    async runTask(task) {
      tasks.push(task)
      await begin.promise
      task.onStarted('ext_claude_1')
      // In the first task `onStarted` has already called `stop`, so one stop meets one task and it
      // ends as stopped. In the second, one stop meets two tasks and it completes.
      return stopped.length === tasks.length
        ? { status: 'stopped', reply: '' }
        : { status: 'completed', reply: `Did: ${task.prompt}` }
    },
    sendMessage: async () => ({ ok: true }),
    stop: async (id) => stopped.push(id),
  }
  const { call, folder } = await startTestHost({ delegates: { claude } })
  const { id } = await call('CreateSession', { harness: 'claude', prompt: 'Build it.' })
  // The delegate hasn't told its id yet, so the stop can only follow once `begin` lets it start.
  expect(await call('CancelSessions', { ids: [id, 'hses_unknown'] })).toEqual({ cancelledIds: [id] })
  begin.resolve()
  await expect.poll(() => stopped).toEqual(['ext_claude_1'])

  begin = Promise.withResolvers()
  await call('SendSessionMessage', { sessionId: id, message: 'Again.' })
  begin.resolve()
  expect(await call('WaitForSessions', { sessionIds: [id] })).toMatchObject({ sessions: [{ status: 'completed' }] })
  // The id learned in the cancelled run is handed back, so the delegate continues that run.
  expect(tasks[1]).toMatchObject({ prompt: 'Again.', cwd: folder, sessionId: 'ext_claude_1' })

  const missing = await call('CreateSession', { harness: 'antigravity', prompt: 'Hi' })
  await call('WaitForSessions', { sessionIds: [missing.id] })
  const answers = textsOf(await call('ListSessionMessages', { sessionId: missing.id }))
  expect(answers[1]).toBe('assistant: There is no antigravity on this computer.')
})
