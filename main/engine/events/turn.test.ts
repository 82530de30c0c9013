/*
 * Sends made-up engine events through routeEngineEvent and compares what a listener hears. The
 * helper `turn` makes a new context for each call and puts `started` before the given events, so
 * each list begins with an autonomous `turn_started`. The constants below are the building blocks
 * from which the tests put their turns together.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { EngineEvent, EngineEventData } from '#platform/engine/index.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import { createEngineHostContext } from '../create-context.ts'
import { sessionOf } from '../sessions.ts'
import { routeEngineEvent } from './route-engine-event.ts'

const sessionID = 'ses_1'

/** What the program hears of a turn that the agent begins by itself. */
function turn(...events: EngineEvent[]): EngineHostEvent[] {
  const heard: EngineHostEvent[] = []
  const ctx = createEngineHostContext({ cwd: '.', apiOrigin: '', plugins: () => [] }, routeEngineEvent)
  ctx.listeners.add((event) => heard.push(event))
  sessionOf(ctx, sessionID).managed = true
  for (const event of [started, ...events]) routeEngineEvent(ctx, event)
  return heard
}

const started: EngineEvent = { type: 'session.execution.started', data: { sessionID } }
const succeeded: EngineEvent = { type: 'session.execution.succeeded', data: { sessionID } }
const interrupted: EngineEvent = { type: 'session.execution.interrupted', data: { sessionID } }
const cutOff: EngineEvent = {
  type: 'session.execution.failed',
  data: { sessionID, error: { message: 'Failed: steer_preempted_idle_sample' } },
}
const says = (delta: string): EngineEvent => ({
  type: 'session.text.delta',
  data: { sessionID, messageID: 'msg_1', delta },
})
/**
 * Serves as the call and as its success; the shared id is what ties the two together.
 */
const note: EngineEventData['session.tool.success'] = {
  sessionID,
  messageID: 'msg_1',
  id: 'call',
  name: 'ack_notification',
  content: [{ type: 'text', text: 'Acknowledged.\n' }],
  metadata: {},
}
const takesNote: EngineEvent[] = [
  { type: 'session.tool.called', data: { ...note, input: {} } },
  { type: 'session.tool.success', data: note },
]

test('an agent that only takes note ends its turn without a word', () => {
  const quiet = { kind: 'ended', ending: 'acknowledged' }
  // Matching an array also checks its length, so the note itself must cause no event between the
  // start and the end.
  expect(turn(...takesNote, succeeded)).toMatchObject([{ kind: 'turn_started', autonomous: true }, quiet])
  // A bare line break trims to nothing and leaves the acknowledgement standing, whereas `But` in
  // the next line takes it back.
  expect(turn(...takesNote, says('\n'), succeeded).at(-1)).toMatchObject(quiet)
  expect(turn(...takesNote, says('But'), succeeded).at(-1)).toMatchObject({ ending: 'finished' })
})

test('a page hears when what was said no longer counts', () => {
  const asked = (again: boolean): EngineEvent => ({
    type: 'session.answer.started',
    data: { sessionID, messageID: 'msg_1', again },
  })
  // The first entry, `turn_started`, is left out. `Half` has already been told, so `again: true`
  // is the only sign that it no longer counts.
  expect(turn(asked(false), says('Half'), asked(true), says('Whole')).slice(1)).toEqual([
    { kind: 'answer_started', again: false },
    { kind: 'reply', text: 'Half' },
    { kind: 'answer_started', again: true },
    { kind: 'reply', text: 'Whole' },
  ])
})

test('a model that falls silent in an answer is told of; one that reads the next prompt is not', () => {
  vi.useFakeTimers()
  // Done by a hook, so that a failed expectation doesn't leave fake timers to the tests that
  // follow.
  onTestFinished(() => void vi.useRealTimers())
  const call = { type: 'session.tool.called', data: { ...note, input: {} } } as const
  // All three start at the same fake moment. Only the first has words as its last event; a tool
  // call and the end of the turn stop the wait in the others.
  const [silent, reading, ended] = [turn(says('One ')), turn(says('One.'), call), turn(says('One.'), succeeded)]
  vi.advanceTimersByTime(119_000)
  // One second short of two minutes there are just `turn_started` and the reply.
  expect(silent).toHaveLength(2)
  vi.advanceTimersByTime(1000)
  expect(silent.at(-1)).toMatchObject({ kind: 'turn_status', phase: 'Nothing heard for 2 minutes' })
  expect([...reading, ...ended].filter(({ kind }) => kind === 'turn_status')).toEqual([])
})

test('each turn ends once', () => {
  // After the first end the session has no turn, so late words are dropped and the second end
  // tells nothing.
  expect(turn(interrupted, says('late'), succeeded).map(({ kind }) => kind)).toEqual(['turn_started', 'ended'])
  // A steer goes on with the turn that it cuts short.
  expect(turn(cutOff, started, succeeded).map(({ kind }) => kind)).toEqual(['turn_started', 'ended'])
})
