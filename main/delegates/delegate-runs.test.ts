/*
 * Checks the life of delegate runs against a recording host: which events they send, how turns
 * queue and stop, when cards close and what remains once the person has left. `startRuns` begins a
 * run without a turn, so each test decides itself when work starts. `tick` lets waiting promises
 * go on before the test looks or interferes.
 */
import { setImmediate as tick } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { personLeaves } from '../base/person.ts'
import { delegateHostFixture } from './delegate-host.fixture.ts'
import { createDelegateRuns } from './delegate-runs.ts'
import type { RunEnd } from './runs.ts'

const names = { idPrefix: 'ext_a_', requestPrefix: 'extperm_a_', agent: 'A', runtime: 'a' }
const kind = { ...names, starting: 'Starting…', resuming: 'Resuming…' }
const task = { description: 'Tidy up', prompt: 'Tidy up the tests', directory: '/p' }

function startRuns(parentSessionId = 'ses_shown', options = {}) {
  const host = delegateHostFixture('/p', options)
  const runs = createDelegateRuns(kind, host.host)
  // The adapter is the side that the program uses to list, stop and answer; `runs` is the side of
  // the agent.
  const adapter = runs.adapter(async () => ({ ok: true }))
  return { ...host, runs, adapter, run: runs.begin({ ...task, parentSessionId }) }
}

test('a run belongs to the conversation of its session, and tells its steps', async () => {
  const { adapter, kinds, last, run, runs } = startRuns()
  expect(last('subagent_spawned')).toMatchObject({ id: run.id, conversationId: 'shown', status: 'running' })
  runs.step(run, { kind: 'reply', text: 'I look.' })
  runs.step(run, { kind: 'view', id: '1', path: 'a.ts', found: true })
  // The first two events come from `begin`. A reply is told as activity alone, whereas a view also
  // changes the record and brings an update.
  expect(kinds().slice(2)).toEqual(['subagent_activity', 'subagent_activity', 'subagent_update'])

  expect(last('subagent_update')).toMatchObject({ conversationId: 'shown', subagent: { id: run.id, toolCount: 1 } })
  expect(await adapter.listForConversation('shown')).toMatchObject([{ id: run.id }])
  expect(await adapter.listForConversation('other')).toEqual([])

  // A new row would begin a reply that nobody ends.
  expect(startRuns('ses_shown', { isTurnActive: false }).kinds()).toEqual(['subagent_update'])
})

test('turns wait for each other, and what was stopped stays so', async () => {
  const { adapter, run, runs } = startRuns()
  const order: string[] = []
  // Holds the first turn open until the test lets it end.
  const first = Promise.withResolvers<RunEnd>()
  const turns = [
    runs.turn(run, async () => {
      order.push('first')
      return first.promise
    }),
    runs.turn(run, async () => {
      order.push('second')
      throw new Error('No tokens left')
    }),
  ]
  await tick()
  expect(order).toEqual(['first'])
  first.resolve({ status: 'completed' })
  await Promise.all(turns)
  // The failure of the second turn is kept on the record, and `turn` itself doesn't reject.
  expect([order, run.record.status, run.record.errorText]).toEqual([['first', 'second'], 'failed', 'No tokens left'])

  let signal: AbortSignal | undefined
  const caller = new AbortController()
  const stopped = runs.turn(
    run,
    async (given) => {
      signal = given
      await new Promise((resolve) => given.addEventListener('abort', resolve))
      return { status: 'completed' }
    },
    caller.signal,
  )
  // The work has to have begun before the abort; otherwise it would be skipped and `signal` would
  // stay undefined.
  await tick()
  // The error of the failed turn is gone as soon as the run goes on.
  expect(run.record).toMatchObject({ status: 'running', errorText: '' })
  runs.step(run, { kind: 'thought', text: 'Now' })
  caller.abort()
  await Promise.all([stopped, adapter.awaitIdle?.(run.id)])
  // The work answers `completed` after its abort, but that result is dropped and the run stays
  // stopped.
  expect(run.record).toMatchObject({ status: 'stopped', activity: [{ text: 'Now [incomplete]', running: false }] })
  expect(signal?.aborted).toBe(true)

  // After closing, a new turn is stopped before its work is called.
  await adapter.close?.()
  await runs.turn(run, async () => ({ status: 'completed' }))
  expect(run.record.status).toBe('stopped')
})

test('a card goes when it is answered, when the agent no longer asks and when the run ends', async () => {
  const { adapter, events, last, run, runs } = startRuns()
  const card = { action: 'shell', resources: ['rm a'], message: 'May I?' }
  const idOf = (kind: 'permission_asked' | 'question_asked') => last(kind)?.id ?? ''

  const answered = runs.askPermission(run, card)
  const withdrawal = new AbortController()
  const withdrawn = runs.askPermission(run, card, withdrawal.signal)
  withdrawal.abort()
  expect(await withdrawn).toBeUndefined()
  // The first card is still open, so the run still waits although the second was withdrawn.
  expect(run.record).toMatchObject({ waitingPermission: true, currentAction: 'Waiting for approval' })
  // `idOf` would give the withdrawn card, as that was asked last, so the first event is looked up
  // here.
  const [{ id = '' } = {}] = events.filter((event) => event.kind === 'permission_asked')
  // Permissions and questions are kept apart: the id of a permission finds no question.
  expect(await adapter.replyQuestion?.(id, {})).toBe(false)
  expect(await adapter.replyPermission?.(id, 'reject', undefined, 'Use git rm')).toBe(true)
  // A second answer finds no card any more and changes nothing.
  expect(await adapter.replyPermission?.(id, 'once')).toBe(false)
  expect(await answered).toEqual({ reply: 'reject', message: 'Use git rm' })
  expect(run.record.waitingPermission).toBe(false)

  const question = { title: 'Which?', fields: [{ key: 'a', type: 'string' } as const] }
  const cancelled = runs.askQuestion(run, question)
  expect(run.record).toMatchObject({ waitingPermission: false, currentAction: 'Waiting for an answer' })
  await adapter.cancelQuestion?.(idOf('question_asked'))
  const open = runs.askQuestion(run, question)
  // Stopping closes the open question without an answer, just as cancelling did with the one
  // before.
  await adapter.stop(run.id)
  expect(await Promise.all([cancelled, open])).toEqual([undefined, undefined])
  expect(last('question_resolved')).toEqual({
    kind: 'question_resolved',
    id: idOf('question_asked'),
    sessionId: 'ses_shown',
    conversationId: 'shown',
    status: 'cancelled',
  })
  // A run that has ended can't ask: the answer is undefined at once.
  expect(await runs.askPermission(run, card)).toBeUndefined()
})

test('whoever leaves takes their runs along', async () => {
  const { adapter, events, kinds, last, run, runs } = startRuns()
  // Settles only after the person has left, to show that late results go unheard.
  const work = Promise.withResolvers<RunEnd>()
  const turn = runs.turn(run, () => work.promise)
  await tick()
  const asked = runs.askPermission(run, { action: 'shell', resources: ['rm a'], message: 'May I?' })
  personLeaves()
  expect(await asked).toBeUndefined()
  // The run still counts as present while it is being stopped, so the closed card and the stopped
  // record are told.
  expect(kinds()).toContain('permission_replied')
  expect(last('subagent_update')?.subagent.status).toBe('stopped')

  const told = events.length
  // Work that goes on may still report steps; they need neither fail nor reach the host.
  runs.step(run, { kind: 'reply', text: 'Done after all.' })
  work.resolve({ status: 'completed' })
  await turn
  await runs.turn(run, async () => ({ status: 'completed' }))
  expect([run.record.status, events.length]).toEqual(['stopped', told])
  // An empty conversation asks for the runs of all conversations, and even so none is left.
  expect(await adapter.listForConversation('')).toEqual([])
})
