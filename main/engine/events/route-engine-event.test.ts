/*
 * Drives real turns through the engine with scripted answers and checks what the program hears of
 * them: order, command output, requests to a person, and failures. A test starts its own host,
 * then listens, then sends a prompt; the listeners come first because events aren't replayed.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterEach, expect, test } from 'vitest'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import { heard, startTestHost } from '../engine-host.fixture.ts'
import { cancelQuestion, replyPermission, replyQuestion } from '../operations/answer-requests.ts'
import { askSideQuestion } from '../operations/side-question.ts'

/**
 * Set anew by each test, and closed after it.
 */
let host: Awaited<ReturnType<typeof startTestHost>>
afterEach(() => host.close())

const { runPromise } = Effect

/**
 * Needs a started host, and holds what is emitted from this call on.
 */
function record(): EngineHostEvent[] {
  const events: EngineHostEvent[] = []
  host.ctx.listeners.add((event) => events.push(event))
  return events
}

test('a turn is told in the order in which it happens', async () => {
  // Twenty characters after the second dot satisfy the sixteen that `isSignature` asks for, so of
  // the two thoughts just "Which?" may turn up below.
  const signature = `rt1.2.${'a'.repeat(20)}`
  host = await startTestHost({
    answers: [
      [{ think: 'Which?' }, { think: signature }, 'Let me see.', { call: 'read', input: { path: 'a.txt' } }],
      [
        { call: 'shell', input: { command: 'echo hi; exit 3' } },
        { call: 'shell', input: 'nonsense' },
      ],
      ['Done.'],
    ],
  })
  const events = record()
  await writeFile(join(host.folder, 'a.txt'), 'A')
  await host.ask('Look', { conversationId: 'one' })

  // These kinds tell of no step in the turn, so they are left out of the comparison.
  const turn = events.filter(({ kind }) => !['ready', 'usage', 'answer_started'].includes(kind))
  // The two commands are matched by kind alone here; their contents are compared further down,
  // without regard to order.
  expect(turn).toMatchObject([
    { kind: 'thought', text: 'Which?' },
    { kind: 'reply', text: 'Let me see.' },
    { kind: 'view', path: 'a.txt', found: true },
    { kind: 'ask', command: 'echo hi; exit 3' },
    ...[{}, {}].map(() => ({ kind: 'command' })),
    { kind: 'reply', text: 'Done.' },
    { kind: 'ended', ending: 'finished', stats: { outputTokens: 15 } },
  ])
  expect(turn.every((event) => 'conversationId' in event && event.conversationId === 'one')).toBe(true)
  // The input "nonsense" holds no command, so that call goes by the name of its tool and fails
  // with 1.
  expect(turn.filter(({ kind }) => kind === 'command')).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ command: 'echo hi; exit 3', exit: 3, output: expect.stringContaining('hi') }),
      expect.objectContaining({ command: 'shell', exit: 1 }),
    ]),
  )
  expect(host.ctx.usage).toMatchObject({ inputTokens: 60, outputTokens: 15, model: 'test/small' })
  // The read stands last in this list, although the shell calls come after it in the script.
  expect(host.ctx.recentTools.at(-1)).toMatchObject({ name: 'read', command: 'Read a.txt', ok: true })
})

test('a command shows what it prints, and an answer that was cut off says so', async () => {
  // The sleep keeps the command running after its first line, so output can be heard before it
  // ends. The first answer is cut off too, but its call carries the turn on; the ending comes from
  // the second.
  host = await startTestHost({
    answers: [
      [{ call: 'shell', input: { command: 'echo one; sleep 2' } }, { end: 'length' }],
      ['And so', { end: 'length' }],
    ],
  })
  const printed = heard(host.ctx, 'command_output')
  // Not awaited yet, or the output would be checked after the turn was over.
  const ended = host.ask('Count', { conversationId: 'one' })
  expect(await printed).toMatchObject({ command: 'echo one; sleep 2', output: 'one', conversationId: 'one' })
  expect(await ended).toMatchObject({ ending: 'length' })
})

test('a person answers what the agent asks', async () => {
  // Asked twice by the script: the first is answered, the second cancelled.
  const question = { questions: [{ question: 'Blue?', options: ['Yes', 'No'] }] }
  host = await startTestHost({
    answers: [
      [{ call: 'read', input: { path: '/etc/hostname' } }],
      [{ call: 'question', input: question }],
      [{ call: 'question', input: question }],
      ['Thanks.'],
    ],
  })
  // Left pending, since the turn can't end before the requests below are answered.
  const ended = host.ask('Look', { conversationId: 'one' })
  const permission = await heard(host.ctx, 'permission_asked')
  // The path lies outside the host's folder, hence this action.
  expect(permission).toMatchObject({ action: 'external_directory', conversationId: 'one' })
  const replied = heard(host.ctx, 'permission_replied')
  expect(await runPromise(replyPermission(host.ctx, permission.id, 'reject'))).toBe(true)
  expect(await replied).toMatchObject({ id: permission.id, reply: 'reject' })

  const { id, sessionId } = await heard(host.ctx, 'question_asked')
  // Listens before the first question is answered, because that answer is what lets the agent ask
  // again.
  const next = heard(host.ctx, 'question_asked')
  expect(await runPromise(replyQuestion(host.ctx, id, { q1: 'Yes' }, sessionId))).toBe(true)
  expect(await runPromise(cancelQuestion(host.ctx, (await next).id, sessionId))).toBe(true)
  await ended
  // A request that was answered before can't be answered again, and the reply says so with false.
  expect(await runPromise(replyPermission(host.ctx, permission.id, 'once'))).toBe(false)
})

test('nobody is asked where nobody can see it', async () => {
  host = await startTestHost({
    answers: [
      [
        { call: 'read', input: { path: '/etc/hostname' } },
        { call: 'question', input: { questions: [{ question: 'Blue?', options: ['Yes'] }] } },
      ],
      ['I cannot tell.'],
    ],
  })
  const events = record()
  // The session of a side question isn't attended, so both the read and the question are refused.
  // The model still gets its second answer out, instead of waiting.
  expect(await runPromise(askSideQuestion(host.ctx, 'What is this?'))).toEqual({ ok: true, answer: 'I cannot tell.' })
  // Neither a request nor its refusal reaches the listeners.
  expect(events).toEqual([{ kind: 'ready' }])
})

// Both providers get the same 401, so the difference in the endings comes from the provider alone.
test('a cloud that refuses the account asks to log in again; other failures say what is wrong', async () => {
  const refused = { status: 401, error: 'Token expired.' }
  host = await startTestHost({ answers: [refused, refused], providers: ['vantrel', 'test'] })
  const events = record()
  const expired = { ending: 'auth_required', text: 'Your session expired. Log in again.' }
  expect(await host.ask('Hi', { model: 'vantrel/small' })).toMatchObject(expired)
  expect(await host.ask('Hi', { model: 'test/small' })).toMatchObject({ ending: 'error', text: 'Token expired.' })
  // The array must match in length too: the failure of `test` adds no second event.
  expect(events.filter(({ kind }) => kind === 'auth_lost')).toMatchObject([{ reason: 'session_failed_401' }])
})
