/*
 * Runs subagents against a test host whose chat model gives scripted answers, and checks the
 * events, the records and what can be read back later. Each test scripts the conversation and its
 * subagent separately, then collects the events the host emits. Waiting for an event is set up
 * before the step that causes it, since it could otherwise pass unheard. The last test needs no
 * scripted answers, as an adapter made of plain functions stands for the outside agent.
 */
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { Answer } from '#test/peers/chat-model.ts'
import type { ExternalSubagentAdapter } from '../../delegates/subagent-adapter.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { setConversation } from '../selection.ts'
import { releaseSubagent } from './leave-memory.ts'
import { registerExternalSubagentAdapter } from './subagent-adapters.ts'
import { getSubagentDetail } from './subagent-detail.ts'
import { hydrateSubagentsForConversation, sendSubagentMessage, stopSubagent } from './subagent-operations.ts'

let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const { runPromise } = Effect
const task = { agent: 'general', description: 'Count files', prompt: 'How many?' }
const spawn = { call: 'subagent', input: task }

/** Answers of the conversation and of its subagent, each in their order. */
async function start(answers: readonly Answer[], ofSubagent: readonly Answer[]) {
  let asked = 0
  host = await startTestHost({
    answers,
    // The second message tells whose request it is. The counter moves only for a subagent's
    // request, so requests of the conversation do not use up its answers.
    aside: ({ body }) => (body.messages[1].content.startsWith('You are a subagent') ? ofSubagent[asked++] : undefined),
  })
  const events: EngineHostEvent[] = []
  host.ctx.listeners.add((event) => events.push(event))
  // Filters at the time of the call, so the same function sees more events later in a test.
  return <Kind extends EngineHostEvent['kind']>(kind: Kind) =>
    events.filter((event): event is Extract<EngineHostEvent, { kind: Kind }> => event.kind === kind)
}

const childId = () => [...host.ctx.subagents.keys()][0]!

test('a subagent is followed from the call that starts it to the turn that it wakes up', async () => {
  // Holds back the subagent's first answer until the conversation's own turn is over. Its end must
  // then start a new turn instead of falling into the one under way.
  const parentIsIdle = Promise.withResolvers<void>()
  const told = await start(
    [[spawn], ['I wait.'], ['There are 3.']],
    [
      [
        { until: parentIsIdle.promise },
        { think: 'Hm' },
        { think: 'm.' },
        'I look.',
        { call: 'shell', input: { command: 'ls' } },
      ],
      ['3 files.'],
    ],
  )
  await host.ask('How many files?', { conversationId: 'one' })
  const wokenUp = heard(host.ctx, 'ended')
  parentIsIdle.resolve()
  expect(await wokenUp).toMatchObject({ ending: 'finished', conversationId: 'one' })
  // The match is on the whole list: the turn that was asked for gives no such event, only the one
  // that the subagent wakes up.
  expect(told('turn_started')).toMatchObject([{ autonomous: true, conversationId: 'one' }])

  const id = childId()
  const spawned = told('subagent_spawned')
  // The call is announced before its session exists, under a pending id, and then twice under the
  // real one. The shared ticket is what ties the three together.
  expect(spawned.map((event) => event.id)).toEqual([expect.stringMatching(/^pending:/), id, id])
  expect(new Set(spawned.map(({ ticket }) => ticket)).size).toBe(1)
  expect(told('subagent_activity').map(({ delta }) => delta)).toMatchObject([
    { kind: 'status', status: 'running' },
    { kind: 'thought', text: 'Hm' },
    { kind: 'thought', text: 'm.' },
    { kind: 'reply', text: 'I look.' },
    { kind: 'ask', command: 'ls' },
    { kind: 'command', command: 'ls', exit: 0 },
    { kind: 'reply', text: '3 files.' },
    { kind: 'status', status: 'completed' },
  ])
  const activity = [{ text: 'Hmm.' }, { kind: 'said', text: 'I look.' }, { kind: 'command', command: 'ls', exit: 0 }]
  const record = { id, ...task, status: 'completed', toolCount: 1, reply: '3 files.' }
  expect(host.ctx.subagents.get(id)).toMatchObject({ ...record, activity })
  expect(told('subagent_update').at(-1)?.subagent).toMatchObject({ ...record, currentAction: '' })

  // After the restart the host has no record in memory, so the same steps and reply must now come
  // out of the transcript.
  await host.restart()
  // The listing below is given no conversation and falls back to the active one.
  setConversation(host.ctx, 'one')
  const wakeups = heard(host.ctx, 'session_wakeups_sync')
  expect(await runPromise(hydrateSubagentsForConversation(host.ctx))).toMatchObject([{ ...record, activity }])
  expect(await wakeups).toMatchObject({ conversationId: 'one', notify: false, wakeups: [{ text: 'There are 3.' }] })
})

test('a subagent can be stopped and goes on when it is spoken to', async () => {
  // The first answer of the subagent waits for a promise that never resolves, so nothing but the
  // stop can end it.
  const told = await start([[spawn], ['I wait.'], ['So be it.']], [[{ until: new Promise(() => {}) }], ['3 files.']])
  await host.ask('How many files?', { conversationId: 'one' })
  const id = childId()
  expect(await runPromise(stopSubagent(host.ctx, id))).toEqual({ ok: true })
  // Polled, so the test does not depend on the record changing before the stop has answered.
  await expect.poll(() => host.ctx.subagents.get(id)?.status).toBe('stopped')

  const wokenUp = heard(host.ctx, 'ended')
  expect(await runPromise(sendSubagentMessage(host.ctx, id, 'Go on.'))).toEqual({ ok: true })
  await wokenUp
  // The later end counts, not the interrupted one before it. The stopped answer left no step, so
  // the message of the user is the only one.
  expect(await runPromise(getSubagentDetail(host.ctx, id))).toMatchObject({
    status: 'completed',
    reply: '3 files.',
    activity: [{ text: 'Go on.', agent: 'user' }],
  })
  expect(told('subagent_update').map(({ subagent }) => subagent.status)).toContain('stopped')
})

test('the former steps of a subagent come back when it is spoken to', async () => {
  const look = { call: 'shell', input: { command: 'ls' } }
  await start([[spawn], ['I wait.'], ['Fine.'], ['So be it.']], [['I look.', look], ['3 files.'], ['4 files.']])
  // Two ends are awaited, that of the turn asked for and that of the turn the subagent wakes up;
  // only then is the subagent surely done.
  const wokenUp = heard(host.ctx, 'ended', 2)
  await host.ask('How many files?', { conversationId: 'one' })
  await wokenUp
  const subagent = host.ctx.subagents.get(childId())!
  // Empties the record in place, as happens to those that have rested longest. The test keeps the
  // same object and sees it filled again.
  releaseSubagent(subagent)
  expect(subagent.activity).toEqual([])

  const again = heard(host.ctx, 'ended')
  await runPromise(sendSubagentMessage(host.ctx, subagent.id, 'Look again.'))
  await again
  // The former reply, 3 files., has become a step ahead of the new message, and 4 files. takes its
  // place as the reply.
  expect(subagent).toMatchObject({
    activity: [{ text: 'I look.' }, { command: 'ls' }, { text: '3 files.' }, { text: 'Look again.', agent: 'user' }],
    reply: '4 files.',
  })
})

test('of an answer that a subagent has to begin anew nothing stays', async () => {
  const told = await start(
    [[spawn], ['I wait.'], ['There are 3.']],
    [
      ['I look.', { call: 'shell', input: { command: 'ls' } }],
      [{ think: 'Hm' }, '3 fi', { end: 'lost' }],
      ['3 files.'],
    ],
  )
  const wokenUp = heard(host.ctx, 'turn_started')
  await host.ask('How many files?', { conversationId: 'one' })
  await wokenUp
  const activity = [{ kind: 'said', text: 'I look.' }, { kind: 'command' }]
  // The retry carries the state from before the broken answer: the two steps of the first answer
  // and an empty reply. Hm and 3 fi are in neither.
  const retried = told('subagent_activity').find(({ delta }) => delta.kind === 'retried')
  expect(retried?.delta).toMatchObject({ activity, reply: '' })
  expect(host.ctx.subagents.get(childId())).toMatchObject({ reply: '3 files.', activity })
})

test('a session that is no subagent never becomes one by a wrong word', async () => {
  // Kept in a variable because the host reads from this same array: the later answers need the
  // session id, which exists only after the first turn.
  const answers: Answer[] = []
  await start(answers, [])
  answers.push(['Hello.'])
  await host.ask('Hi', { conversationId: 'one' })
  const sessionID = host.ctx.activeSessionId!
  // The call names the conversation's own session as the one to continue, which has no parent.
  answers.push([{ ...spawn, input: { ...task, sessionID } }], ['Sorry.'])
  const failed = heard(host.ctx, 'subagent_spawned', 2)
  expect(await host.ask('Count', { conversationId: 'one' })).toMatchObject({ ending: 'finished' })
  // The second event is the failure, still under the pending id, so the wrong session never got a
  // record by it.
  expect(await failed).toMatchObject({ id: expect.stringMatching(/^pending:/), status: 'failed' })
  expect(await runPromise(getSubagentDetail(host.ctx, sessionID))).toBeNull()
  expect(await runPromise(stopSubagent(host.ctx, sessionID))).toMatchObject({ ok: false })
})

test('subagents of outside agents are listed and reached through their adapter', async () => {
  await start([], [])
  const said: string[] = []
  const adapter = {
    idPrefix: 'ext_x_',
    // Gives the conversation id back as title, which shows below what the adapter was asked for.
    listForConversation: async (conversationId: string) => [{ id: 'ext_x_1', title: conversationId, startedAtMs: 1 }],
    getDetail: async (id: string) => ({ id, startedAtMs: 2 }),
    stop: async () => ({ ok: false, error: 'It is busy.' }),
    sendMessage: async (id: string, text: string) => {
      said.push(`${id}: ${text}`)
      return { ok: true }
    },
  } as unknown as ExternalSubagentAdapter
  // Registered first under the same prefix, with a listing that fails. The second registration
  // must take its place, or the list would lack ext_x_1 with its title.
  registerExternalSubagentAdapter(host.ctx, {
    ...adapter,
    listForConversation: () => Promise.reject(new Error('Old.')),
  })
  const unregister = registerExternalSubagentAdapter(host.ctx, adapter)

  const sync = heard(host.ctx, 'subagents_sync')
  // Only ext_x_2 is read through getDetail: ext_x_1 is listed already, and pending:3 belongs to no
  // adapter and names no session. By start times 1 and 2 the listed one comes first.
  await runPromise(hydrateSubagentsForConversation(host.ctx, 'one', ['ext_x_2', 'ext_x_1', 'pending:3']))
  expect(await sync).toMatchObject({ conversationId: 'one', subagents: [{ title: 'one' }, { id: 'ext_x_2' }] })
  expect(await runPromise(stopSubagent(host.ctx, 'ext_x_1'))).toEqual({ ok: false, error: 'It is busy.' })
  await runPromise(sendSubagentMessage(host.ctx, 'ext_x_1', ' Hi '))
  expect(said).toEqual(['ext_x_1: Hi'])

  // Without the adapter the prefix means nothing any more, so the same id is checked as one of the
  // engine's and refused.
  unregister()
  expect(await runPromise(stopSubagent(host.ctx, 'ext_x_1'))).toEqual({
    ok: false,
    error: 'Invalid subagent session ID.',
  })
})
