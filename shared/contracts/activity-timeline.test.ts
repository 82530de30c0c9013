/*
 * Checks how a streamed answer moves through a message's timeline: a delta closes the running
 * thought and gathers in `text`, and a flush turns that text into an item. It also covers the
 * cases without a change and the labels of tool calls.
 */
import { expect, test } from 'vitest'
import { appendTextDelta, closeRunningThoughts, flushSaidText, mergeCommandLabel } from './activity-timeline.ts'
import type { ActivityItem, ChatMessage } from './chat-session.ts'

const message: ChatMessage = {
  id: 'm1',
  role: 'assistant',
  turn: 1,
  thinking: '',
  text: '',
  tools: [],
  ending: null,
  streaming: true,
}
const thought: ActivityItem = { id: 't', kind: 'thought', running: true, startedAtMs: 100 }

test('an answer ends the thought before it and becomes part of the timeline when work follows', () => {
  const answered = appendTextDelta({ ...message, activity: [thought] }, ' Look:\n', 150)
  expect(answered).toMatchObject({ text: ' Look:\n', startedAtMs: 150 })
  expect(answered.activity).toEqual([{ ...thought, running: false, durationMs: 50 }])

  // The list already holds one item, so the new id ends in 2.
  const said = flushSaidText(answered, answered.activity ?? [])
  expect(said.text).toBe('')
  expect(said.items.at(-1)).toEqual({ id: 'm1-said-2', kind: 'said', text: 'Look:', running: false })
  // The shared `thought` must stay untouched, since later tests use it again.
  expect(thought.running).toBe(true)
})

test('what changes nothing gives back the same list', () => {
  const items: ActivityItem[] = [{ id: 'c', kind: 'command', running: true }]
  // `toBe` compares identity: an equal copy would fail.
  expect(closeRunningThoughts(items, 200)).toBe(items)
  expect(flushSaidText({ id: 'm1', text: '\n' }, items).items).toBe(items)
})

test('a thought from the future has no duration', () => {
  // 50 lies before the start at 100, so `durationMs` is left out rather than negative.
  expect(closeRunningThoughts([thought], 50)).toEqual([{ ...thought, running: false }])
})

// Shell names match in any case and return the command untrimmed.
test.each([
  ['Read', 'read file.txt', 'read file.txt'],
  ['grep', '-n foo', 'grep -n foo'],
  ['BASH', ' ls ', ' ls '],
  ['glob', ' ', 'glob'],
  ['', ' ls ', 'ls'],
])('%j called with %j is shown as %j', (tool, command, label) => {
  expect(mergeCommandLabel(tool, command)).toBe(label)
})
