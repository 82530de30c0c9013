/*
 * Runs sample session updates through the schemas of both generations and compares the two
 * verdicts with the expected pair, so each row shows where the generations agree or part.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import * as v1 from './v1.ts'
import * as v2 from './v2.ts'

const text = { type: 'text', text: 'Hi.' }
const diff = (changes: object[]) => ({
  sessionUpdate: 'tool_call_content_chunk',
  toolCallId: 't',
  content: { type: 'diff', changes },
})

// A known kind must fit its own record, so a chunk without `messageId` fails the second
// generation, while a `tool_call` without a title passes there as a kind it doesn't know.
test.each<[object, boolean, boolean]>([
  [{ sessionUpdate: 'agent_message_chunk', content: text }, true, false],
  [{ sessionUpdate: 'agent_message_chunk', content: { type: '_own' }, messageId: 'm' }, false, true],
  [{ sessionUpdate: 'tool_call', toolCallId: 't', title: 'Look', _meta: { more: 1 } }, true, true],
  [{ sessionUpdate: 'tool_call', toolCallId: 't' }, false, true],
  [{ sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'cancelled' }, false, true],
  [{ sessionUpdate: 'tool_call_update' }, false, false],
  [{ sessionUpdate: 'state_update', state: 'idle' }, false, true],
  [diff([{ operation: 'modify', path: '/a' }]), false, true],
  [diff([]), false, false],
  [{ sessionUpdate: 'usage_update', used: -1, size: 10 }, false, false],
])('%j is an update of the first generation: %s, of the second: %s', (update, isFirst, isSecond) => {
  expect([Schema.is(v1.AcpSessionUpdate)(update), Schema.is(v2.AcpSessionUpdate)(update)]).toEqual([isFirst, isSecond])
})
