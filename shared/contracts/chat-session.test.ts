/*
 * Checks what the snapshot schema accepts by changing one part at a time of a snapshot that
 * passes.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { ChatSessionSnapshot } from './chat-session.ts'

const message = { id: 'm', role: 'user', turn: 1, thinking: '', text: 'Hi', tools: [], ending: null, streaming: false }
const snapshot = {
  sessionId: 's',
  seq: 1,
  status: 'ready',
  activeTurn: 1,
  title: '',
  cwd: '',
  model: '',
  messages: [message],
  pendingPermit: null,
  todos: [],
  stats: null,
  lastError: null,
  workerPid: null,
}
const decodes = Schema.is(ChatSessionSnapshot)

test('a snapshot needs every key that has no default, also where the value is null', () => {
  expect(decodes(snapshot)).toBe(true)
  // `harness` may be left out, as in the base snapshot, or be null.
  expect(decodes({ ...snapshot, harness: null })).toBe(true)
  // `pendingPermit` is nullable but not optional: null passes above, undefined doesn't.
  expect(decodes({ ...snapshot, pendingPermit: undefined })).toBe(false)
  expect(decodes({ ...snapshot, messages: [{ ...message, tools: undefined }] })).toBe(false)
})

test('only images that a model can read are attachments', () => {
  const withImage = (mimeType: string) => {
    const attachments = [{ id: 'i', name: 'a', mimeType, data: '' }]
    return decodes({ ...snapshot, messages: [{ ...message, attachments }] })
  }
  // HEIC isn't among the four listed image types, and one such attachment makes the whole snapshot
  // fail.
  expect([withImage('image/png'), withImage('image/heic')]).toEqual([true, false])
})
