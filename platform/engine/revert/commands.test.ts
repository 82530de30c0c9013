import { mkdtemp, readFile, rm, stat, truncate, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { PluginHandle } from '../index.ts'
import { startTestEngine } from '../test-engine.ts'

const tooLarge = 11 * 1024 ** 2
const shell = (command: string, more = {}) => ({ call: 'shell', input: { command, ...more } })

/** Keeps all files that a command names. Something else would be lost where it names a folder. */
const keepNamed = ({ shell }: PluginHandle) =>
  shell.hook('create.before', (event) => {
    const names = new Set(event.command.match(/\b\w+\.[\w-]+/g))
    event.keeps = { paths: [...names].map((name) => join(event.cwd, name)), isWhole: !event.command.includes('data/') }
  })

async function startWithCommands(commands: readonly ReturnType<typeof shell>[], options = {}) {
  const answers = [commands, ['Done.']]
  const engine = await startTestEngine({ answers, plugin: keepNamed, ...options })
  const { sessionID, folder, transcript } = engine
  const at = (name: string) => join(folder, name)
  return {
    ...engine,
    at,
    read: (name: string) => readFile(at(name), 'latin1').catch(({ code }) => code),
    undo: async () => {
      const messageID = (await transcript()).find(({ type }) => type === 'user')!.id
      const { skippedFiles } = await Effect.runPromise(
        engine.engine.sessions.revert.stage({ sessionID, messageID, files: true }),
      )
      return skippedFiles.map((path) => path.slice(folder.length + 1)).sort()
    },
  }
}

test('what commands have done to the files that they name is taken back, and nothing gets lost by it', async () => {
  const { at, ask, close, engine, read, sessionID, undo } = await startWithCommands([
    shell('echo short > draft.md; echo new > new.txt'),
    shell('rm gone.md'),
    shell('mv old.md moved.md'),
    shell('mv big.iso renamed.iso; echo more >> renamed.iso; echo new > beside.txt'),
    shell('cat data/* > all.csv; rm -r data/'),
    shell('wc seen.md'),
    shell('cp next.png shown.png'),
    shell('echo 2 > shop.db'),
    shell('echo both > both.txt; sleep 0.2'),
    shell('echo both > both.txt; sleep 0.2'),
  ])
  const long = 'line\n'.repeat(300)
  const held = {
    'draft.md': long,
    'gone.md': 'Gone',
    'old.md': 'Old',
    'seen.md': '1',
    'shown.png': '1\0\n1',
    'shop.db': '1',
  }
  for (const [name, text] of Object.entries({ ...held, 'next.png': '2\0\n2', 'big.iso': '' })) {
    await writeFile(at(name), text, { mode: 0o640 })
  }
  await truncate(at('big.iso'), tooLarge)
  await utimes(at('old.md'), 1, 1)
  await ask('Work')

  await writeFile(at('seen.md'), "The person's")
  await writeFile(at('shown.png'), '2\0\n2\n3')
  await writeFile(at('shop.db-wal'), '')
  const left = ['all.csv', 'beside.txt', 'big.iso', 'moved.md', 'renamed.iso', 'shop.db', 'shown.png']
  expect(await undo()).toEqual(left)
  expect(await Promise.all(Object.keys(held).map(read))).toEqual([
    long,
    'Gone',
    'Old',
    "The person's",
    '2\0\n2\n3',
    '2\n',
  ])
  expect(await Promise.all(['new.txt', 'both.txt', 'moved.md', 'beside.txt'].map(read))).toEqual([
    'ENOENT',
    'ENOENT',
    'Old',
    'new\n',
  ])
  expect((await stat(at('gone.md'))).mode & 0o777).toBe(0o640)

  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  expect(await Promise.all(['draft.md', 'gone.md', 'new.txt'].map(read))).toEqual(['short\n', 'ENOENT', 'new\n'])
  await close()
})

test('a deleted file comes back, also where a later command has put another one', async () => {
  const { at, ask, close, engine, read, sessionID, undo } = await startWithCommands([], {
    answers: [
      [shell('rm shop.db draft.md')],
      [shell('name=shop; echo new > $name.db')],
      [shell('mv next.md draft.md')],
      ['Done.'],
    ],
  })
  const names = ['shop.db', 'draft.md', 'next.md']
  for (const name of names) await writeFile(at(name), name)
  await utimes(at('next.md'), 1, 1)
  await ask('Work')
  expect(await undo()).toEqual([])
  expect(await Promise.all(names.map(read))).toEqual(names)
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  expect(await Promise.all(names.map(read))).toEqual(['new\n', 'next.md', 'ENOENT'])
  await close()
})

test('also what a command has done in the background, or until it was interrupted', async () => {
  const { ask, at, close, event, interrupt, prompt, read, undo } = await startWithCommands([], {
    answers: [
      [shell('rm a.md; echo 2 > b.md; until [ -e stop ]; do sleep 0.05; done', { background: true })],
      ['I wait.'],
      ['It has ended.'],
      [shell('echo 2 > c.md; touch begun; exec sleep 60')],
    ],
  })
  const names = ['a.md', 'b.md', 'c.md']
  for (const name of names) await writeFile(at(name), '1')
  await ask('Work')
  await writeFile(at('stop'), '')
  await event('session.execution.succeeded', 2)
  await prompt('Go on')
  await expect.poll(() => read('begun')).toBe('')
  await interrupt()
  expect(await undo()).toEqual([])
  expect(await Promise.all(names.map(read))).toEqual(['1', '1', '1'])
  await close()
})

test('of a command that still runs, only what it has deleted comes back, and stays', async () => {
  const { ask, at, close, engine, read, sessionID, undo } = await startWithCommands([], {
    answers: [
      [{ call: 'write', input: { path: 'seen.md', content: '2' } }],
      [shell('rm a.md; echo 2 > b.md; sleep 60; wc seen.md', { background: true })],
      ['Done.'],
    ],
  })
  const names = ['a.md', 'b.md', 'seen.md']
  for (const name of names) await writeFile(at(name), '1')
  await ask('Work')
  expect(await undo()).toEqual(['b.md'])
  expect(await Promise.all(names.map(read))).toEqual(['1', '2\n', '1'])
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  expect(await Promise.all(names.map(read))).toEqual(['1', '2\n', '2'])
  await close()
})

test("a command whose files can't be kept doesn't start", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-commands-'))
  const database = join(folder, 'engine.db')
  const { ask, at, close, event, read } = await startWithCommands([shell('rm a.md')], { database })
  const disk = new DatabaseSync(database)
  disk.exec(`CREATE TRIGGER full BEFORE INSERT ON blob BEGIN SELECT raise(ABORT, 'database or disk is full'); END`)
  disk.close()
  await writeFile(at('a.md'), '1')
  await ask('Work')
  const { error } = await event('session.tool.failed')
  expect(error.message).toMatch(/^The command can't be started: .*database or disk is full$/)
  expect(await read('a.md')).toBe('1')
  await close()
  await rm(folder, { recursive: true })
})
