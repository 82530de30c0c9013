/*
 * Runs the web transport against a scripted cloud, to see what it makes of incomplete answers. A
 * path without an entry in `cloud.answers` fails with HTTP 503.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { openCloud } from '../app/commands/cloud.fixture.ts'
import { webChatTransport as transport } from './web-transport.ts'

const cloud = openCloud()

test('threads are listed, also while the projects are out of order', async () => {
  // The entry without an id must be left out, and waiting for approval counts as running.
  const sessions = [{ sessionId: 'a', status: 'waiting_approval', updatedMs: 5 }, { title: 'No id' }]
  cloud.answers = { '/api/sessions': { sessions } }
  expect(await Effect.runPromise(transport.listSidebar)).toEqual({
    conversations: [{ id: 'a', title: 'New chat', projectId: null, updatedMs: 5, pinned: false, running: true }],
    projects: [],
  })
})

test('a thread is read from what the cloud still has of it', async () => {
  const load = () => Effect.runPromise(transport.loadConversation('a b'))
  await expect(load()).rejects.toThrow('Request failed (HTTP 503).')
  // Only the plain session path has an answer, so this passes through the fallback after the
  // snapshot has failed.
  cloud.answers = { '/api/sessions/a%20b': { title: 'T', messages: [{ content: 'Hi', createdAtMs: 3 }] } }
  expect(await load()).toMatchObject({
    conversationId: 'a b',
    title: 'T',
    running: false,
    messages: [{ id: 'm-0', role: 'assistant', text: 'Hi', createdMs: 3 }],
  })
})
