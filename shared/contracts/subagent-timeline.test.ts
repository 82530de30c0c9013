/*
 * Folds lists of steps into a running subagent with an empty activity and checks the timeline, the
 * current action and the end time that come out. Because the steps are applied one after another,
 * the expectations also cover their order, and a state built by one fold can be the start of the
 * next.
 */
import { expect, test } from 'vitest'
import type { SubagentActivityDelta, SubagentState } from './agent-work.ts'
import { applySubagentActivityDelta } from './subagent-timeline.ts'

const subagent: SubagentState = {
  id: 'ses_a',
  parentSessionId: 'ses_1',
  agent: 'explore',
  title: 'Look',
  description: 'Look',
  prompt: 'Look around',
  directory: '/p',
  status: 'running',
  startedAtMs: 100,
  endedAtMs: null,
  toolCount: 2,
  currentAction: '',
  waitingPermission: false,
  reply: '',
  errorText: '',
  activity: [],
}

/**
 * Step n of a call arrives at 1000 + n, and a second call counts from 1000 again even when it goes
 * on from an earlier state.
 */
const work = (deltas: readonly SubagentActivityDelta[], from = subagent) =>
  deltas.reduce((state, delta, index) => applySubagentActivityDelta(state, delta, 1000 + index), from)

test('the steps of a subagent become its timeline', () => {
  const command = (word: string): SubagentActivityDelta[] => [{ kind: 'ask', id: '', command: word, filePath: '' }]
  const done = { kind: 'command', id: '', exit: 0, timed_out: false, output: 'ok' } as const
  const after = work([
    { kind: 'thought', text: 'Hm' },
    { kind: 'thought', text: 'm' },
    { kind: 'reply', text: 'Let me see. ' },
    ...command('ls'),
    ...command('pwd'),
    { ...done, command: 'pwd' },
    { ...done, command: 'something else' },
    { kind: 'view', id: 'v', path: 'a.ts', found: true },
  ])
  // The end of `something else` fits no asked command, so it closes the oldest one still running,
  // `ls`, and takes over its text. Two asks and one view raise the count from 2 to 5; ends add
  // nothing.
  expect(after.activity.map(({ id, text, command, running }) => [id, text ?? command, running])).toEqual([
    ['ses_a-th-1', 'Hmm', false],
    ['ses_a-said-2', 'Let me see.', false],
    ['ses_a-cmd-3', 'something else', false],
    ['ses_a-cmd-4', 'pwd', false],
    ['v', undefined, false],
  ])
  expect(after).toMatchObject({ toolCount: 5, reply: '' })

  const oneLeft = work([...command('ls'), ...command('pwd'), { ...done, command: 'pwd' }])
  expect(oneLeft.currentAction).toBe('ls')
  expect(work([{ ...done, command: 'ls' }], oneLeft).currentAction).toBe('Working')

  const printing = work([
    { kind: 'ask', id: 'c', command: 'ls', filePath: '' },
    { kind: 'output', id: 'c', output: 'a.ts' },
  ])
  expect(printing.activity).toMatchObject([{ command: 'ls', output: 'a.ts', running: true }])

  const retried = { kind: 'retried', activity: [], reply: 'I look. ' } as const
  // The retry replaces the reply as a whole, so `3 fi` is gone before `3.` is added.
  expect(work([{ kind: 'reply', text: 'I look. 3 fi' }, retried, { kind: 'reply', text: '3.' }]).reply).toBe(
    'I look. 3.',
  )

  const stopped = work([...command('ls'), { kind: 'status', status: 'stopped' }])
  expect(stopped).toMatchObject({ endedAtMs: 1001, activity: [{ running: false, interrupted: true }] })
  // The old answer becomes an item of its own, so that the next one starts empty.
  const again = work([{ kind: 'status', status: 'running' }], { ...stopped, reply: 'So far.' })
  expect(again).toMatchObject({ endedAtMs: null, reply: '', activity: [{}, { kind: 'said', text: 'So far.' }] })
})
