/*
 * Checks that sessions outlast a killed process, a damaged file or page, a copy made beside
 * another open connection, and an older schema. Some tests start the whole engine, others open the
 * store directly, and the one with the damaged page does both: the store prepares the file, the
 * engine recovers it, and a second store reads what was left. Each test works in its own temporary
 * folder and removes it last, so a failed one leaves its files behind.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFile, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { EngineSessionMessage } from '../index.ts'
import { startTestEngine } from '../test-engine.ts'
import { migrations } from './migrations.ts'
import { openStore } from './store.ts'

/**
 * Up to 30 ms of chance are added to each, so 60 means a kill between 60 and 90 ms after the first
 * output.
 */
const livesMs = [0, 30, 60, 100]

test.concurrent.each(livesMs)('an engine killed about %i ms after its first prompt', async (lifeMs) => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-crash-'))
  const database = join(folder, 'engine.db')
  const victim = spawn(process.execPath, [join(import.meta.dirname, 'crash-victim.ts'), database], {
    stdio: ['ignore', 'pipe', 'inherit'],
    env: { ...process.env, TMPDIR: folder },
    timeout: 100_000,
  })
  let reported = ''
  victim.stdout.on('data', (chunk) => {
    reported += chunk
  })
  // The clock starts at the first output, so the time the process takes to start doesn't count.
  await once(victim.stdout, 'data')
  await pause(lifeMs + Math.random() * 30)
  // SIGKILL can't be caught, so the process gets no chance to close its database or finish a
  // message.
  victim.kill('SIGKILL')
  // Unlike "exit", "close" waits for the output streams to end, so all reported ids have arrived
  // before they are compared.
  await once(victim, 'close')

  const { engine, close } = await startTestEngine({ database, answers: [['Welcome back.']] })
  const { sessions } = engine
  expect((await stat(database)).mode & 0o777).toBe(0o600)
  const sessionID = (await Effect.runPromise(sessions.list())).data[1]!.id
  const transcript = await Effect.runPromise(sessions.context({ sessionID }))
  expect(transcript.at(-1)).toMatchObject({ type: 'idle' })
  expect(transcript.filter(isOpen)).toEqual([])
  const kept = JSON.stringify(transcript)
  // Whatever id the process had printed before it died must be found in the transcript after the
  // restart.
  for (const id of reported.trim().split('\n')) expect(kept).toContain(id)

  // Being at rest isn't enough: the recovered session must also take a new prompt and finish its
  // turn.
  await Effect.runPromise(sessions.prompt({ sessionID, text: 'Hello?' }))
  await Effect.runPromise(sessions.wait({ sessionID }))
  expect((await Effect.runPromise(sessions.context({ sessionID }))).at(-1)).toMatchObject({ outcome: 'succeeded' })
  await close()
  await rm(folder, { recursive: true })
})

test('a damaged database is put aside, so that the next start works', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-damage-'))
  const file = join(folder, 'engine.db')
  await writeFile(file, 'Not SQLite. '.repeat(100))
  const store = openStore(file)
  expect(store.sessions.list()).toEqual([])
  store.close()
  const [kept] = (await readdir(folder)).filter((name) => name.startsWith('engine.db.damaged-'))
  expect(await readFile(join(folder, kept!), 'utf8')).toMatch('Not SQLite.')
  await rm(folder, { recursive: true })
})

test('a chat with a damaged page keeps nobody else from being brought to rest', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-page-'))
  const file = join(folder, 'engine.db')
  const first = openStore(file)
  const time = { created: 1, updated: 1 }
  for (const id of ['ses_1', 'ses_2']) {
    first.sessions.add({ id, title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })
    // Enough for many pages.
    for (let number = 10; number < 60; number++) {
      // Each text has 750 characters (15 times 50), so the 50 messages of a session come to
      // 37,500.
      const text = `${id} says ${number}. `.repeat(50)
      first.transcript.append(id, { type: 'user', id: `msg_${id}_${number}`, text, time })
    }
    first.sessions.setRunning(id, true)
  }
  first.close()
  const data = await readFile(file)
  // SQLite's file header holds the page size at byte 16, as a big-endian number.
  const pageSize = data.readUInt16BE(16)
  // Rounds down to the start of the page that holds the text: with pages of 4096 bytes, a match at
  // 10,000 gives 8192.
  const start = Math.floor(data.indexOf('ses_1 says 30.') / pageSize) * pageSize
  await writeFile(file, data.fill(0xff, start, start + pageSize))

  await (await startTestEngine({ database: file })).close()
  const { close, sessions, transcript } = openStore(file)
  // The damage remains, yet ses_1 no longer counts as running: recovery clears that state even
  // where it can't write an ending. ses_2 gets its proper one.
  expect(() => transcript.read('ses_1')).toThrow('malformed')
  expect([sessions.running(), transcript.lastOutcome('ses_2')]).toEqual([[], 'interrupted'])
  close()
  await rm(folder, { recursive: true })
})

test('the file alone holds everything once it is closed, whoever else has it open', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-copy-'))
  const file = join(folder, 'engine.db')
  const store = openStore(file)
  // While this connection is open, the store's isn't the last to close, which is when SQLite would
  // by itself move a write-ahead log into the file.
  const neighbour = new DatabaseSync(file)
  neighbour.exec('SELECT * FROM session')
  const time = { created: 1, updated: 1 }
  store.sessions.add({ id: 'ses_1', title: '', agent: 'build', location: { directory: '/' }, metadata: {}, time })
  store.close()

  const copy = join(folder, 'copy.db')
  await copyFile(file, copy)
  const copied = openStore(copy)
  expect(copied.sessions.list()).toMatchObject([{ id: 'ses_1' }])
  copied.close()
  neighbour.close()
  await rm(folder, { recursive: true })
})

test('among thousands of sessions the one of a conversation is found at once, also in an older file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-search-'))
  const file = join(folder, 'engine.db')
  const older = new DatabaseSync(file)
  // Version 2 has to match the two steps run below, so that opening the store goes on with the
  // third, and a later step fills session_metadata from these rows.
  older.exec('CREATE TABLE engine_schema (version INTEGER NOT NULL) STRICT; INSERT INTO engine_schema VALUES (2)')
  for (const step of migrations.slice(0, 2)) step(older)
  older.exec(`
    WITH RECURSIVE number (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n < 5000)
    INSERT INTO session (id, title, agent, directory, metadata, created, updated)
      SELECT 'ses_' || n, '', 'build', '/', json_object('conversation', 'é' || n, 'tags', json_array(n)), n, n FROM number`)
  older.close()

  const { sessions, close } = openStore(file)
  const timeOf = (run: () => void) => {
    const start = performance.now()
    for (let round = 0; round < 5; round++) run()
    return performance.now() - start
  }
  // Only the conversation, a simple value, can be looked up in session_metadata; the tags are an
  // array and are compared on the rows found.
  const find = () => sessions.list({ metadata: { conversation: 'é17', tags: [17] } })
  expect(find()).toMatchObject([{ id: 'ses_17' }])
  // Compares two times from the same machine, not one with a fixed limit: if listing everything
  // takes 100 ms, the search must stay under 20.
  expect(timeOf(find) * 5).toBeLessThan(timeOf(sessions.list))
  close()
  await rm(folder, { recursive: true })
})

/**
 * An answer is open if it has no finish or if one of its tool calls is neither completed nor
 * failed.
 */
const isOpen = (message: EngineSessionMessage) =>
  message.type === 'assistant' &&
  (!message.finish ||
    message.content.some((part) => part.type === 'tool' && !['completed', 'error'].includes(part.state.status)))
