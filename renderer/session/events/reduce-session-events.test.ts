/*
 * Runs short lists of events through reduceSessionEvents and checks the snapshot that comes out.
 * The helpers spell out only what matters to a case, and reduce fills in the rest, with one event
 * per second from START. Durations and ids in the expectations therefore follow from an event's
 * place in its list. Silence is tested by handing in nowMs, without waiting.
 */
import { expect, test } from 'vitest'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import type { ChatEventV2 } from '../../cloud/contract/events.ts'
import { type ReduceOptions, reduceSessionEvents } from './reduce-session-events.ts'

/**
 * Only the kind is required; reduce supplies a default for every other field that a case leaves
 * out.
 */
type Told = Pick<ChatEventV2, 'kind'> & Partial<ChatEventV2>

/**
 * A fixed time, so that the expected times can be written as sums.
 */
const START = 1_790_000_000_000

/** One event a second, all of one turn unless they name another. */
const reduce = (told: readonly Told[], options?: ReduceOptions) =>
  reduceSessionEvents(
    's1',
    null,
    told.map((event, index) => ({
      eventId: index + 1,
      sequence: index + 1,
      conversation: 's1',
      turn: 't1',
      createdAtMs: START + index * 1000,
      text: '',
      toolId: '',
      toolName: '',
      toolArgs: '',
      diff: '',
      failed: false,
      approvalStatus: '',
      compute: 'cloud',
      model: '',
      costMsat: 0,
      sourceDevice: '',
      workspace: '',
      usage: null,
      stopReason: '',
      ...event,
    })),
    options,
  )

const prompt: Told = { kind: 'user_message', text: 'Why does it fail?' }
const say = (text: string, event: Partial<ChatEventV2> = {}): Told => ({ kind: 'text_delta', text, ...event })
const bash = (toolId: string, toolArgs: string): Told => ({ kind: 'tool_call', toolId, toolName: 'Bash', toolArgs })
/**
 * The tool name stays empty unless a case gives one, so what was asked has to come from the call
 * with the same toolId.
 */
const result = (toolId: string, text = '', event: Partial<ChatEventV2> = {}): Told => ({
  kind: 'tool_result',
  toolId,
  text,
  ...event,
})

test('a session without events is ready', () => {
  expect(reduce([])).toEqual({
    sessionId: 's1',
    seq: 0,
    status: 'ready',
    activeTurn: 0,
    title: '',
    cwd: '',
    model: '',
    messages: [],
    pendingPermit: null,
    todos: [],
    stats: null,
    lastError: null,
    workerPid: null,
    phase: null,
    phaseDetail: null,
  })
})

test('a turn becomes a prompt and a reply with all its work', () => {
  const usage = { input: 9, output: 7, cacheRead: 0, cacheWrite: 0, reasoning: 0, ttftMs: 40 }
  const session = reduce([
    prompt,
    { kind: 'started', model: 'google/neon' },
    { kind: 'thinking_delta', text: 'First ' },
    { kind: 'thinking_delta', text: 'the log.' },
    say('Let me look. '),
    bash('c1', 'cat log'),
    result('c1', 'disk full', { stopReason: '0' }),
    say('The disk '),
    say('is full.'),
    { kind: 'usage', usage },
    { kind: 'completed', text: 'The disk is full.' },
  ])
  // The time to the first token and the output count come from the usage event.
  const stats = { ttftMs: 40, decodeMs: 0, outputTokens: 7 }
  expect(session).toMatchObject({ seq: 11, status: 'ready', activeTurn: 1, model: 'google/neon', stats, phase: null })
  const command = { command: 'cat log', exit: 0, timedOut: false, output: 'disk full' }
  // The times follow from the places: the thought runs from the third event to the fifth, 2000 ms;
  // the command from the sixth to the seventh, 1000 ms; the reply from the second to the eleventh,
  // 9000 ms. What was said before the command moves into the activity, and the reply's text is
  // what came after it.
  expect(session.messages).toEqual([
    { id: 'msg-1', role: 'user', turn: 1, thinking: '', text: prompt.text, tools: [], ending: null, streaming: false },
    {
      id: 'msg-2',
      role: 'assistant',
      turn: 1,
      thinking: 'First the log.',
      text: 'The disk is full.',
      tools: [{ id: 'c1', kind: 'command', path: '', found: true, ...command }],
      activity: [
        {
          id: 'msg-2-thought-1',
          kind: 'thought',
          text: 'First the log.',
          running: false,
          startedAtMs: START + 2000,
          durationMs: 2000,
        },
        { id: 'msg-2-said-2', kind: 'said', text: 'Let me look.', running: false },
        { id: 'c1', kind: 'command', ...command, running: false, startedAtMs: START + 5000, durationMs: 1000 },
      ],
      startedAtMs: START + 1000,
      durationMs: 9000,
      model: 'google/neon',
      stats,
      ending: 'finished',
      streaming: false,
    },
  ])
})

test('each of two answers in one turn stays', () => {
  const later = 'The build has passed, too.'
  // The second answer comes once only in the final event and once also as deltas. Both have to end
  // alike: the earlier answer becomes activity and the later one is the text.
  for (const pieces of [[], [say('The build '), say('has passed, too.')]]) {
    const { messages } = reduce([prompt, say('It is mended.\n\n'), ...pieces, { kind: 'completed', text: later }])
    expect(messages.slice(1)).toMatchObject([{ text: later, activity: [{ kind: 'said', text: 'It is mended.' }] }])
  }
  // Here the streamed text is just the tail of the final one, as when its beginning was missed. It
  // is no answer of its own, so nothing moves into the activity.
  const rest = reduce([prompt, say('has passed, too.'), { kind: 'completed', text: later }])
  expect(rest.messages.slice(1)).toMatchObject([{ text: 'has passed, too.', activity: [] }])
})

/**
 * The activity of the last message, or an empty list when there is none.
 */
const activityOf = (...events: Told[]): readonly ActivityItem[] => reduce(events).messages.at(-1)?.activity ?? []

test('a result belongs to its call, and need not repeat what was asked', () => {
  const calls = [bash('a', 'sleep 1'), bash('b', 'sleep 1'), { ...bash('v', 'notes.md'), toolName: 'Read' }]
  const progress: Told = { kind: 'tool_progress', toolId: 'a', toolName: 'Bash', text: '50 %' }
  // The results come in another order than the calls, and the items keep the order of the calls. A
  // failed command without a code gets exit 1; a failed read without a text gets a sentence of its
  // own.
  const results = [result('b', 'second'), result('v', '', { failed: true }), result('a', 'first', { failed: true })]
  expect(activityOf(...calls, progress, ...results)).toMatchObject([
    { id: 'a', command: 'sleep 1', output: 'first', exit: 1, running: false },
    { id: 'b', command: 'sleep 1', output: 'second', exit: 0, running: false },
    { id: 'v', path: 'notes.md', output: 'No such file.', found: false, running: false },
  ])
})

// The stop reason carries the exit code: 'timeout' gives -1 and sets timedOut, '-9' gives -9.
// Without a text the diff serves as output.
test.each([
  [{ stopReason: 'timeout' }, { exit: -1, timedOut: true }],
  [
    { stopReason: '-9', failed: true },
    { exit: -9, timedOut: false },
  ],
  [{ diff: '+1' }, { exit: 0, output: '+1' }],
])('a command that ended with %j shows %j', (event, shown) => {
  // There is no call before this result, so the command is put together from the result's own tool
  // name and arguments, and an id is made up for it.
  expect(activityOf(result('', '', { toolName: 'make', toolArgs: 'all', ...event }))).toMatchObject([
    { id: 'tool-1', command: 'make all', ...shown },
  ])
})

// Neither the call nor its result may start a reply, so the prompt stays the only message and the
// phase is still that of the prompt.
test('the images of a prompt join it, and are no work of the agent', () => {
  const image = { id: 'i', name: 'a.png', mimeType: 'image/png', data: 'AAAA' }
  const call = { ...bash('att', JSON.stringify({ attachments: [image] })), toolName: 'attachments' }
  const { messages, phase } = reduce([prompt, call, result('att')])
  expect(messages).toMatchObject([{ role: 'user', attachments: [image] }])
  expect(phase).toBe('Starting sandbox…')
})

const steer: Told = { kind: 'approval', approvalStatus: 'steered', text: 'Be brief.' }

// The steer closes the reply in which the command runs, yet the result still lands there and not
// in a new reply. The call is the second event and the result the fifth, hence 3000 ms.
test('a result finds its call, whatever the person has said since', () => {
  const { messages } = reduce([say('Look: '), bash('c', 'make'), say('Wait.'), steer, result('c', 'built')])
  expect(messages).toMatchObject([
    { text: 'Wait.', activity: [{ text: 'Look:' }, { id: 'c', output: 'built', exit: 0, durationMs: 3000 }] },
    { text: 'Be brief.' },
  ])
})

test('what a person says meanwhile ends a reply, and nothing is said twice', () => {
  const next: Told = { kind: 'user_message', text: 'And now?', turn: 't2' }
  const end: Told = { kind: 'completed', text: 'Yes.' }
  // The same steer comes twice and shows once. The end belongs to t1 although t2 has begun, so it
  // finishes 'Yes.' and leaves the new turn alone; its text equals what was streamed and isn't
  // added again.
  const events = [prompt, say('Well, '), steer, steer, say('Yes.'), next, end, say('Later.', { turn: 't2' })]
  const { messages, activeTurn } = reduce(events)
  expect(activeTurn).toBe(2)
  // Of the two replies in the first turn only the last gets the ending. 'Well, ' is merely closed,
  // with null.
  expect(messages.map(({ text, turn, ending, streaming }) => [text, turn, ending, streaming])).toEqual([
    [prompt.text, 1, null, false],
    ['Well, ', 1, null, false],
    ['Be brief.', 1, null, false],
    ['Yes.', 1, 'finished', false],
    ['And now?', 2, null, false],
    ['Later.', 2, null, true],
  ])
})

// Each row holds the end event, what the reply shows and what the session shows. A failure also
// marks the running work as interrupted, and its text serves as the reply's text when nothing was
// said.
test.each<[Told, object, object]>([
  [{ kind: 'completed' }, { ending: 'finished' }, { lastError: null }],
  [{ kind: 'cancelled' }, { ending: 'cancelled', activity: [{ running: false }] }, { lastError: null }],
  [
    { kind: 'failed', text: 'No credit' },
    { ending: 'failed', text: 'No credit', activity: [{ running: false, interrupted: true }] },
    { lastError: 'No credit' },
  ],
])('the end %j', (end, reply, session) => {
  const { messages, ...rest } = reduce([prompt, bash('c', 'make'), end])
  expect(messages).toHaveLength(2)
  expect(messages[1]).toMatchObject(reply)
  expect(rest).toMatchObject({ status: 'ready', ...session })
  // Without any work before it, an end creates a reply only if it has something to tell, as the
  // failure does.
  expect(reduce([prompt, end]).messages).toHaveLength(end.text ? 2 : 1)
})

const asked: Told = { kind: 'approval', approvalStatus: 'requested', toolArgs: 'rm -r build', ticket: 4 }

test('an approval waits for its answer', () => {
  // The title is left to the fallback, because the request has no text.
  const pendingPermit = { ticket: 4, kind: 'permit', question: false, command: 'rm -r build', options: [] }
  expect(reduce([prompt, asked])).toMatchObject({
    status: 'waiting_approval',
    phase: null,
    pendingPermit: { ...pendingPermit, title: 'Permission required' },
  })
  // A refusal doesn't end the turn: the agent goes on without the permission.
  const answered = reduce([prompt, asked, { kind: 'approval', approvalStatus: 'denied' }])
  expect(answered).toMatchObject({ status: 'running', pendingPermit: null })
})

// Without news a turn counts as interrupted somewhere between 14 and 16 minutes. One that waits
// for a person gets longer, between 29 and 31.
test.each([
  [[say('Hm')], 14, 'running', null],
  [[say('Hm')], 16, 'ready', 'interrupted'],
  [[say('Hm'), asked], 29, 'waiting_approval', null],
  [[say('Hm'), asked], 31, 'ready', 'interrupted'],
])('%j, then %i minutes of silence: %s', (events, minutes, status, ending) => {
  const session = reduce(events, { nowMs: START + minutes * 60_000 })
  // There is no prompt in these lists, so the first message is the reply.
  expect([session.status, session.messages[0]?.ending]).toEqual([status, ending])
})

// The silence counts from the touch at minute 10 and not from the events of the first seconds.
// Minute 20 is thus 10 minutes of silence and still running, and minute 26 is 16 and over. In
// state 2 the longer patience holds, so minute 40 still waits and minute 50 doesn't. A completed
// event wins over a turn that was touched a minute ago.
test.each([
  [1, [say('Hm')], 20, 'running'],
  [1, [], 20, 'running'],
  [2, [say('Hm')], 40, 'waiting_approval'],
  [2, [say('Hm')], 50, 'ready'],
  [3, [say('Hm')], 26, 'ready'],
  [1, [say('Hm'), { kind: 'completed' }], 11, 'ready'],
] as const)(
  'a turn in state %i that was touched after 10 minutes: %j, %i minutes: %s',
  (state, events, minutes, status) => {
    const latestTurn = { turnId: 't1', state, updatedMs: START + 10 * 60_000 }
    expect(reduce(events, { latestTurn, nowMs: START + minutes * 60_000 }).status).toBe(status)
  },
)

// Only the first way shows a detail, the model without its provider. Blanks around a computer's
// name are cut, and an empty name gives the general wording.
test.each([
  ['chat_only', 'Waiting for model…', 'neon'],
  ['route:prior_conversation', 'Recalling recent chats…', null],
  ['route:connected_device: Attic ', 'Delegating to Attic…', null],
  ['route:connected_device:', 'Delegating to connected computer…', null],
  ['route:hybrid:Attic', 'Starting sandbox & Attic…', null],
  ['desktop_only', 'Checking connected computers…', null],
  ['', 'Starting sandbox…', null],
])('a prompt on the way %j shows "%s"', (stopReason, phase, phaseDetail) => {
  const route = { ...prompt, stopReason, model: 'google/neon' }
  expect(reduce([route])).toMatchObject({ status: 'running', phase, phaseDetail })
})

// The arguments ' repo ' become a detail only when the start tells a phase that is news. In the
// other rows they are ignored, and the detail is either that of the prompt or null.
test.each([
  ['chat_only', 'phase:starting_worker', 'Waiting for model…', 'neon'],
  ['chat_only', 'phase:cloning', 'Preparing sandbox…', 'repo'],
  ['chat_only', '', 'Waiting for model…', 'neon'],
  ['', '', 'Preparing sandbox…', null],
  ['', 'resumed', 'Resuming interrupted turn…', null],
])('a turn on the way %j that starts with %j shows "%s"', (route, stopReason, phase, phaseDetail) => {
  const events: Told[] = [
    { ...prompt, stopReason: route, model: 'google/neon' },
    { kind: 'started', stopReason, toolArgs: ' repo ' },
  ]
  expect(reduce(events)).toMatchObject({ phase, phaseDetail })
})

/**
 * A string goes in as it is, so that a case can pass broken JSON.
 */
const mark = (toolName: string, args: unknown): Told => ({
  kind: 'unknown',
  toolName,
  toolArgs: typeof args === 'string' ? args : JSON.stringify(args),
})

test('the last readable mark tells which prompts wait', () => {
  const waiting = { id: 'q', text: 'Then test it', createdAtMs: 1, updatedAtMs: 1 }
  // The second entry lacks its text and times and is left out, without costing the first its
  // place.
  const queue = mark('__vx_queued_turns__', { queuedTurns: [waiting, { id: 'odd' }] })
  // Broken arguments keep the queue, whereas a readable record without prompts clears it.
  expect(reduce([queue, mark('__vx_queued_turns__', '{')]).queuedTurns).toEqual([waiting])
  expect(reduce([queue, mark('__vx_queued_turns__', {})]).queuedTurns).toBeUndefined()
})

test('a handoff moves the session', () => {
  const to = { toModel: 'm2', toRuntimeId: 'r2', toRuntimeKind: 'abacus', toTarget: 'cloud', toDesktopHostId: null }
  // Holds three values that don't survive as they are: the blank fromModel vanishes, wasCompacted
  // turns into false, and the unknown runtime kind reaches lastHandoff but not the session.
  const handoff = { kind: 'target_handoff', ...to, fromModel: ' ', wasCompacted: 1 }
  // The second handoff has an unknown kind and is ignored, so the time expected below is that of
  // the first event.
  const session = reduce([mark('context_handoff', handoff), mark('context_handoff', { kind: 'other' })])
  expect(session).toMatchObject({ model: 'm2', runtimeId: 'r2', executionTarget: 'cloud', desktopHostId: null })
  expect(session.runtimeKind).toBeUndefined()
  expect(session.lastHandoff).toEqual({
    kind: 'target_handoff',
    ...to,
    estimatedTokens: 0,
    tokenBudget: 16_000,
    omittedTurnsCount: 0,
    wasCompacted: false,
    createdAtMs: START,
  })
})

test('a verified goal shows its receipt on the reply', () => {
  const stageA = { passed: true, checks: [], failureChecklist: [], durationMs: 1, checkedAt: 1 }
  const receipt = {
    kind: 'goal_verification_receipt',
    goalId: 'g',
    iteration: 1,
    maxIterations: 3,
    status: 'complete',
    stageA,
    failureChecklist: [],
    verifiedAt: 1,
  }
  const tell = (text: string): Told => ({ kind: 'unknown', stopReason: 'goal_verification_receipt', text })
  // The receipt is read from the event's text, where a leading blank does no harm. The two marks
  // after it can't be read as receipts and must not take it away again.
  const { messages } = reduce([say('Done.'), tell(` ${JSON.stringify(receipt)}`), tell('{"kind":"other"}'), tell('no')])
  expect(messages).toMatchObject([{ verification: receipt }])
})
