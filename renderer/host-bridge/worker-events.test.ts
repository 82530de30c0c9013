/*
 * Pins down how loosely shaped messages from the host become worker events: which ones come out as
 * null and which are completed with defaults. The tables feed raw values to `decodeWorkerEvent`,
 * while the later tests also call the decoders of subagents and background jobs directly. The
 * cases share no state, so their order doesn't matter.
 */
import { expect, test } from 'vitest'
import { decodeBackgroundJob, decodeSubagentState } from '#shared/contracts/agent-work.ts'
import { decodeWorkerEvent } from './worker-events.ts'

// `toString` checks that a kind is looked up among own properties; a plain lookup would find the
// method that objects inherit.
test.each([
  ['no record', null],
  ['a kind that no object has', { kind: 'toString' }],
  ['a question, which comes as an event of the workspace too', { kind: 'question_asked', id: 'q', fields: [] }],
  ['a status without words', { kind: 'turn_status', phase: ' ' }],
  ['a subagent without an id', { kind: 'subagent_update', subagent: { title: 'A' } }],
  ['an unknown step', { kind: 'subagent_activity', subagentId: 's', delta: { kind: 'jump' } }],
  ['a prompt without text', { kind: 'programmatic_prompt', conversationId: 'c', text: ' ' }],
  ['an unknown theme', { kind: 'colorTheme', colorTheme: 'pink' }],
])('drops %s', (_, value) => {
  expect(decodeWorkerEvent(value)).toBeNull()
})

// Each row holds a raw message and the expected event without its `kind`, which the test puts back
// on both sides. `toEqual` passes over keys that are undefined, so a blank `detail` needs no
// mention.
test.each([
  [
    { kind: 'auth', state: 'here', email: 4 },
    { state: 'signed_out', accountId: '', email: '', label: '' },
  ],
  [{ kind: 'turn_status', phase: ' Starting ', detail: ' ' }, { phase: 'Starting' }],
  [
    { kind: 'reply', text: ' a', conversationId: ' c ' },
    { text: ' a', conversationId: 'c' },
  ],
  [
    { kind: 'command', command: 'ls', timedOut: true },
    { command: 'ls', exit: 0, timed_out: true, output: '' },
  ],
  [
    { kind: 'ended', stats: { ttftMs: 0 } },
    { ending: 'finished', text: '' },
  ],
  [{ kind: 'error', message: ' No. ' }, { message: 'No.' }],
  [
    { kind: 'subagent_activity', subagentId: 's', delta: { kind: 'retried', activity: [{ kind: 'said' }, {}] } },
    { subagentId: 's', delta: { kind: 'retried', activity: [{ id: 'retried-act-1', kind: 'said' }], reply: '' } },
  ],
  [
    { kind: 'programmatic_prompt', conversationId: 'c', text: ` ${'a'.repeat(70)} ` },
    {
      conversationId: 'c',
      text: 'a'.repeat(70),
      title: 'a'.repeat(60),
      cwd: '',
      model: 'agent-tavik/agent-tavik',
      focusConversation: false,
    },
  ],
])('mends what is missing: %j', ({ kind, ...told }, event) => {
  expect(decodeWorkerEvent({ kind, ...told })).toEqual({ kind, ...event })
})

test('an update that this page does not know counts as none', () => {
  // Words are matched exactly, so the capital in `Production` is enough to fall back to `dev`; a
  // build that is NaN becomes 0.
  const update = { kind: 'update', status: 'downloading', channel: 'Production', latestBuild: Number.NaN }
  expect(decodeWorkerEvent(update)).toMatchObject({ status: 'idle', channel: 'dev', latestBuild: 0 })
})

test('outside agents have words of their own for how work stands', () => {
  // `killed` is where the two decoders part: a subagent counts as `running`, a job as `stopped`.
  const words = ['error', 'cancelled', 'killed', 'completed', 'odd']
  const statuses = words.map((status) => [
    decodeSubagentState({ id: 's', status }),
    decodeBackgroundJob({ id: 'j', status }),
  ])
  expect(statuses.map(([subagent, job]) => [subagent?.status, job?.status])).toEqual([
    ['failed', 'failed'],
    ['stopped', 'stopped'],
    ['running', 'stopped'],
    ['completed', 'completed'],
    ['running', 'running'],
  ])
})

test('work always has a name, and its steps an id', () => {
  expect(decodeSubagentState({ id: ' s ', title: 'Look' })).toMatchObject({ id: 's', description: 'Look' })
  expect(decodeBackgroundJob({ id: 'j', command: ' npm test ' })).toMatchObject({
    title: 'npm test',
    command: ' npm test ',
  })
  expect(decodeBackgroundJob({ id: 'j', kind: 'video' })?.title).toBe('Video generation')
  // The number in a made-up id is the place in the raw list, so the dropped second entry leaves a
  // gap between 1 and 3. An empty id counts as missing, but an `exit` of null is kept.
  const activity = [{ kind: 'thought', text: 4 }, { kind: 'odd' }, { kind: 'command', id: '', exit: null }]
  expect(decodeSubagentState({ id: 's', activity })?.activity).toEqual([
    { id: 's-act-1', kind: 'thought' },
    { id: 's-act-3', kind: 'command', exit: null },
  ])
})
