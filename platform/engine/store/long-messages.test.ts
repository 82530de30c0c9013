/*
 * Stores long messages in a real database in a temporary folder and reads them back. Closing and
 * opening the store anew empties its memory, so later reads show what is on disk. The second test
 * keeps one store open, where an outdated copy in memory would show.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { joinWaiting } from './recovery.ts'
import { openStore } from './store.ts'

test('a long message lies in a file beside the database for as long as it is in a session', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-long-'))
  const database = join(folder, 'engine.db')
  const files = () => readdir(`${database}-messages`)
  const reopen = () => {
    store.close()
    store = openStore(database)
  }
  let store = openStore(database)
  const time = { created: 1, updated: 1 }
  store.sessions.add({ id: 'ses_1', title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })
  const file = {
    name: 'a.png',
    source: { type: 'inline' },
    uri: `data:image/png;base64,${'a'.repeat(300_000)}`,
  } as const
  // The text has 600,001 characters and is written in pieces of 200,000. The leading quote shifts
  // the birds, two code units each, so that the first cut splits one: its halves are escaped apart
  // and join again in parsing.
  const message = { type: 'user', id: 'msg_1', text: `"${'🐦\n'.repeat(200_000)}`, files: [file], time } as const
  await Effect.runPromise(store.longMessages.prepare(message))
  store.inbox.add('ses_1', { message, resume: false })

  reopen()
  expect(store.inbox.waiting('ses_1')).toEqual([{ message, resume: false }])
  joinWaiting(store, 'ses_1')
  reopen()
  expect(store.transcript.read('ses_1')).toEqual([message])
  expect(await files()).toEqual(['msg_1'])

  store.transcript.deleteFrom('ses_1', 'msg_1')
  // It has the same id but is another object, so the long one in memory must give way to it.
  const changed = { ...message, text: 'Short.', files: [] }
  store.transcript.append('ses_1', changed)
  expect(store.transcript.read('ses_1')).toEqual([changed])

  store.transcript.deleteFrom('ses_1', 'msg_1')
  reopen()
  // Opening the store starts to delete files that no row names, but doesn't wait for it.
  await expect.poll(files).toEqual([])
  store.close()
  await rm(folder, { recursive: true })
})

test('a long answer is read as it was stored last', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-long-'))
  const store = openStore(join(folder, 'engine.db'))
  const time = { created: 1, updated: 1 }
  store.sessions.add({ id: 'ses_1', title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })
  // This makes the row longer than 100,000 characters, at which other messages would stay in
  // memory once read.
  const providerMetadata = { reasoning_details: 'a'.repeat(200_000) }
  const model = { providerID: 'p', id: 'm' }
  const answer = { type: 'assistant', id: 'msg_1', agent: 'build', model, content: [], time, providerMetadata } as const
  store.transcript.append('ses_1', { ...answer, content: [] })
  store.transcript.read('ses_1')
  store.transcript.saveAnswer({ ...answer, content: [], finish: 'interrupted' })
  expect(store.transcript.read('ses_1')).toMatchObject([{ finish: 'interrupted' }])
  store.close()
  await rm(folder, { recursive: true })
})
