/*
 * Checks how a session snapshot becomes chat messages while a reply still streams, and how
 * conversation rows become the sidebar's list. The streaming test sends one base snapshot through
 * readSessionSnapshot and snapshotToChatMessages and changes just the clock or the events.
 * Vitest's toMatchObject ignores fields that aren't named but compares the length of arrays, so a
 * surplus message or row fails.
 */
import { expect, test } from 'vitest'
import { toConversationSummaries } from './conversation-summaries.ts'
import { readSessionSnapshot } from './session-snapshot.ts'
import { snapshotToChatMessages } from './synced-conversation.ts'

const minute = 60_000
const image = { id: 'i', name: 'a.png', mimeType: 'image/png', data: 'AAAA' }
/**
 * The deltas lie out of order and one belongs to another turn: joined as they stand, the text
 * would be 'seeI x'.
 */
const told = {
  conversation: { externalId: 'c', lastEventSeq: 2, updatedMs: 1 },
  events: [
    { sequence: 1, turnId: 'a', kind: 'user_message', text: 'Look', createdMs: 5 },
    {
      sequence: 2,
      turnId: 'a',
      kind: 'tool_call',
      toolId: 'att',
      toolName: 'attachments',
      toolArgs: JSON.stringify({ attachments: [image] }),
    },
  ],
  streamDeltas: [
    { turnId: 'a', kind: 'text_delta', text: 'see', deltaSeq: 3, createdMs: 9 },
    { turnId: 'a', kind: 'thinking_delta', text: 'Hm', deltaSeq: 1, createdMs: 7 },
    { turnId: 'a', kind: 'text_delta', text: 'I ', deltaSeq: 2, createdMs: 8 },
    { turnId: 'old', kind: 'text_delta', text: 'x', deltaSeq: 1, createdMs: 2 },
  ],
  latestTurn: { turnId: 'a', state: 1, createdMs: 5, updatedMs: 6 },
}
const read = (changes: object, nowMs: number) =>
  snapshotToChatMessages(readSessionSnapshot({ ...told, ...changes }), { nowMs })

test('a reply that grows on another device is shown as it grows, until it falls silent', () => {
  const snapshot = read({}, 14 * minute)
  expect(snapshot).toMatchObject({ conversationId: 'c', lastEventSeq: 2, updatedMs: 9, remoteStreaming: true })
  expect(snapshot.messages).toMatchObject([
    { id: 'convex-u-a', text: 'Look', attachments: [image] },
    { id: 'convex-a-a', text: 'I see', streaming: true, activity: [{ kind: 'thought', text: 'Hm', running: false }] },
  ])
  // The newest delta is from 9, so the silence is 959,991 ms, beyond the limit of 900,000. At 14
  // minutes it was 839,991.
  expect(read({}, 16 * minute)).toMatchObject({ remoteStreaming: false, messages: [{ role: 'user' }] })
  const failed = { sequence: 3, turnId: 'a', kind: 'failed' }
  // At 9 ms nothing is stale: the stored ending alone stops the stream, though the state is still
  // 1.
  expect(read({ events: [...told.events, failed] }, 9)).toMatchObject({
    remoteStreaming: false,
    messages: [{ role: 'user' }, { errorText: 'Turn failed' }],
  })
})

test('the sidebar lists conversations in which something was said, newest first', () => {
  const row = { externalId: ' a ', title: 'Old', lastEventSeq: 1, updatedMs: 1 }
  const summaries = toConversationSummaries([
    row,
    { ...row, title: ' New ', pinned: true },
    { ...row, externalId: 'b', updatedMs: 0, createdMs: 2 },
    { ...row, externalId: 'silent', lastEventSeq: 0 },
    { ...row, externalId: 'gone', archived: true },
    null,
  ])
  // 'b' has 0 as its update time and takes 2 from createdMs, which puts it above 'a'. The two rows
  // of ' a ' share a trimmed id and leave one entry, with the later title.
  expect(summaries).toMatchObject([
    { id: 'b', updatedMs: 2 },
    { id: 'a', title: 'New', pinned: true },
  ])
})
