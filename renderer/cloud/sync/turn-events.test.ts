/*
 * Checks that the events made of an ended turn give the same messages when they are read back.
 * Most tests go the whole way: buildAssistantTurnEvents makes the events, readTurnEvent reads them
 * as numbered rows, and eventsToChatMessages puts the messages together. Others write rows by
 * hand, for orders and pieces that the builder doesn't make, or look at the events themselves for
 * how a turn ended and how large it may get.
 */
import { expect, test } from 'vitest'
import type { ActivityItem } from '#shared/contracts/chat-session.ts'
import { eventsToChatMessages } from './event-messages.ts'
import { readTurnEvent } from './session-snapshot.ts'
import { buildAssistantTurnEvents, type EndedTurn, eventSizeEstimate, turnEndingEvent } from './turn-events.ts'

const ended = { text: 'Done.', errorText: '', ending: 'finished', createdMs: 1000 }

/** The messages that other devices make of a turn. */
function readBack(turn: Partial<EndedTurn>) {
  const events = buildAssistantTurnEvents({ ...ended, activity: [], ...turn })
  const rows = events.map((event, index) => readTurnEvent({ ...event, turnId: 'a', sequence: index + 1 }))
  // Reversed, so that the order has to come from the sequence and not from the place in the list.
  return eventsToChatMessages(rows.toReversed())
}

test('a stored turn reads like it was', () => {
  const activity: ActivityItem[] = [
    { id: 't', kind: 'thought', text: 'Let me look.' },
    { id: 'w', kind: 'said', text: 'I look.' },
    { id: 'c', kind: 'command', command: 'ls', output: 'a.txt', exit: 1 },
    { id: 'v', kind: 'view', path: '/a.txt', found: true },
    { id: 's', kind: 'subagent', agent: 'scout', description: 'Find it', status: 'completed', output: 'Here.' },
  ]
  // Thoughts and said texts are stored without their ids, so the reader makes new ones; tools keep
  // theirs. The 3 in 'cx-said-3' is the sequence of the command's call, which follows the said
  // text. The message has the time of its first event, 1000 + 1.
  expect(readBack({ activity })).toEqual([
    {
      id: 'convex-a-a',
      role: 'assistant',
      text: 'Done.',
      errorText: '',
      createdMs: 1001,
      activity: activity.with(0, { ...activity[0]!, id: 'cx-thought-1' }).with(1, { ...activity[1]!, id: 'cx-said-3' }),
    },
  ])
})

test('nothing of a reply is lost when it is long, or when it broke off', () => {
  // Each 'A €' takes 5 bytes, so this is 400,000 bytes where one event holds 112,640. It is stored
  // as four text deltas, followed by an ending with empty text.
  const text = 'A €'.repeat(80_000)
  expect(readBack({ text })).toMatchObject([{ text }])
  const failed = { text: 'Half of', errorText: 'The connection was lost.', ending: 'error' }
  // The failed event holds the error, so the words of the reply go before it as a delta.
  expect(readBack(failed)).toMatchObject([{ text: 'Half of', errorText: 'The connection was lost.' }])
  expect(readBack({ text, ending: 'interrupted' })).toMatchObject([{ text, stopped: true }])
})

test('an answer stays when another one follows in its turn', () => {
  const activity: ActivityItem[] = [{ id: 'w', kind: 'said', text: 'I wait for the build.' }]
  const text = 'It has passed.'
  const said = { kind: 'said', text: 'I wait for the build.' }
  expect(readBack({ activity, text })).toMatchObject([{ text, activity: [said] }])
  expect(readBack({ activity, text, ending: 'interrupted' })).toMatchObject([{ text, activity: [said], stopped: true }])
  // Three deltas and an ending that repeats just the last two. What was streamed before those is
  // an earlier answer and has to stay as activity.
  const rows = ['I wait for the build.', 'It has ', 'passed.', text].map((text, index) =>
    readTurnEvent({ turnId: 'a', kind: index < 3 ? 'text_delta' : 'completed', text, sequence: index + 1 }),
  )
  expect(eventsToChatMessages(rows)).toMatchObject([{ text, activity: [said] }])
  // Without the first delta the streamed text equals the ending's, so nothing is left over for the
  // activity.
  expect(eventsToChatMessages(rows.slice(1))).toMatchObject([{ text, activity: [] }])
})

test('a reply stands below its own prompt, also when another device was quicker', () => {
  const said = ([turnId, kind, text]: string[], index: number) =>
    readTurnEvent({ turnId, kind, text, sequence: index + 1, createdMs: 1 })
  // Both prompts come before both answers, all at the same time, so only the turn can tell which
  // answer belongs where.
  const rows = [
    ['a', 'user_message', 'Sweep the yard'],
    ['b', 'user_message', 'What time is it?'],
    ['b', 'completed', 'Noon.'],
    ['a', 'completed', 'All is swept.'],
  ]
  const texts = eventsToChatMessages(rows.map(said)).map(({ text }) => text)
  expect(texts).toEqual(['Sweep the yard', 'All is swept.', 'What time is it?', 'Noon.'])
})

// The cases show what goes first: a cancelled ending beats an error text, and an error text beats
// 'finished'. Case and outer spaces don't matter, an empty ending counts as finished, and a
// failure without any words gets a default text.
test.each([
  [
    { ending: ' STOPPED ', errorText: 'x' },
    { kind: 'cancelled', text: 'Done.', stopReason: 'cancelled' },
  ],
  [{ errorText: 'No model.' }, { kind: 'failed', text: 'No model.', stopReason: 'failed' }],
  [
    { ending: 'usage_limit', text: '' },
    { kind: 'failed', text: 'Turn failed', stopReason: 'usage_limit' },
  ],
  [{ ending: '' }, { kind: 'completed', text: 'Done.', stopReason: 'finished' }],
])('a turn that ended with %o', (how, event) => {
  expect(turnEndingEvent({ ...ended, ...how })).toMatchObject(event)
})

test('a long turn is cut to what one write can hold, and keeps its end', () => {
  const output = '€'.repeat(40_000)
  const activity = Array.from({ length: 300 }, (_, n): ActivityItem => {
    return { id: `${n}`, kind: 'command', command: 'make', output }
  })
  const events = buildAssistantTurnEvents({ ...ended, activity })
  expect(events.reduce((sum, event) => sum + eventSizeEstimate(event), 0)).toBeLessThan(524_288)
  // Of 300 items the last 250 stay, so the first is number 50. Times count from what is kept: 1001
  // for the first item, 1251 for the ending.
  expect(events[0]).toMatchObject({ toolId: '50', createdMs: 1001 })
  expect(events.at(-1)).toMatchObject({ kind: 'completed', createdMs: 1251 })
  const results = events.filter(({ kind }) => kind === 'tool_result')
  expect(results).toHaveLength(250)
  // The budget of 515,963 bytes gives each item 2063, and an output may take half of that, 1031.
  // No item comes near the end of the budget, so all are cut alike.
  expect(new Set(results.map(({ text }) => text!.length)).size).toBe(1)
})
