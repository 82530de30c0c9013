import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { EngineSessionMessage } from '../index.ts'
import { startTestEngine } from '../test-engine.ts'
import { openStore } from './store.ts'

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
  await once(victim.stdout, 'data')
  await pause(lifeMs + Math.random() * 30)
  victim.kill('SIGKILL')
  await once(victim, 'close')

  const { engine, close } = await startTestEngine({ database, answers: [['Welcome back.']] })
  const { sessions } = engine
  expect((await stat(database)).mode & 0o777).toBe(0o600)
  const sessionID = (await Effect.runPromise(sessions.list())).data[1]!.id
  const transcript = await Effect.runPromise(sessions.context({ sessionID }))
  expect(transcript.at(-1)).toMatchObject({ type: 'idle' })
  expect(transcript.filter(isOpen)).toEqual([])
  const kept = JSON.stringify(transcript)
  for (const id of reported.trim().split('\n')) expect(kept).toContain(id)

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

const isOpen = (message: EngineSessionMessage) =>
  message.type === 'assistant' &&
  (!message.finish ||
    message.content.some((part) => part.type === 'tool' && !['completed', 'error'].includes(part.state.status)))
