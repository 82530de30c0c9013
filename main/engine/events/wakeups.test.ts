/*
 * Builds one long transcript by hand and checks which stretches of it `buildSessionWakeups` counts
 * as turns that the agent began by itself. The small builders share a clock, so the order in which
 * they are called is the order in time.
 */
import { expect, test } from 'vitest'
import type { AssistantPart, EngineSessionMessage } from '#platform/engine/index.ts'
import { buildSessionWakeups } from './wakeups.ts'

let clock = 0
/**
 * Each message comes one second after the one before it, so a duration can be read off by counting
 * messages.
 */
const time = () => ({ created: ++clock * 1000 })
const user = (): EngineSessionMessage => ({ type: 'user', id: `u${clock}`, text: 'Hi', time: time() })
const report = (): EngineSessionMessage => ({
  type: 'synthetic',
  id: `s${clock}`,
  text: '<background-result kind="shell">',
  time: time(),
})
const idle = (outcome: 'succeeded' | 'failed' | 'interrupted' = 'succeeded'): EngineSessionMessage => ({
  type: 'idle',
  id: `i${clock}`,
  outcome,
  time: time(),
})
const answer = (id: string, ...said: (string | AssistantPart)[]): EngineSessionMessage => ({
  type: 'assistant',
  id,
  agent: 'build',
  model: { providerID: 'test', id: 'small' },
  content: said.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part)),
  parts: [],
  time: time(),
})
/**
 * The tool's name, the completed state and this very text are all needed for a call to count as an
 * acknowledgement.
 */
const note: AssistantPart = {
  type: 'tool',
  id: 'n',
  name: 'ack_notification',
  state: { status: 'completed', input: {}, content: [{ type: 'text', text: 'Acknowledged.' }] },
  time: { created: 1 },
}

test('what an agent did by itself, and nothing else', () => {
  const wakeups = buildSessionWakeups([
    user(),
    answer('own', 'I wait.'),
    report(), // reaches a turn of the person
    answer('own too', 'It has ended.'),
    idle(),
    report(),
    answer('first', 'I see. ', { type: 'reasoning', text: 'And now?' }),
    report(),
    answer('still first', 'Done.'),
    idle(),
    report(),
    answer('quiet', 'Let me see.', note),
    idle(),
    report(),
    answer('talks', note, 'But look:'),
    idle(),
    report(),
    idle('interrupted'),
    report(),
    answer('steered', 'One'),
    user(),
    answer('own again', 'Two'),
    idle(),
    report(),
    answer('still runs', 'Three'),
  ])
  // The seventh message is `first` and the tenth ends its turn, hence 3000. The array's length is
  // compared too, so a turn for the interrupted report without answers, or for `still runs`, would
  // fail here.
  expect(wakeups).toMatchObject([
    {
      id: 'first',
      text: 'Done.',
      ending: 'finished',
      activity: [{ text: 'I see.' }, { kind: 'thought' }],
      durationMs: 3000,
    },
    { id: 'quiet', ending: 'acknowledged', acknowledgedQuietly: true },
    { id: 'talks', ending: 'finished', text: 'But look:', activity: [] },
    { id: 'steered', ending: 'finished', text: 'One' },
  ])
})
