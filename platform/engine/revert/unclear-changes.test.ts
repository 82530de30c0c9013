import { appendFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { PluginHandle } from '../index.ts'
import { keepFiles, nothingLeft, shell, startWithCommands, waits } from './test-commands.ts'

test('what may be the work of others during a longer command waits for one more press', async () => {
  const { at, ask, askAndWork, close, putBack, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[shell(`sh format; ${waits}`)], ['Done.'], ['As you like.']],
  })
  const held = { 'a.js': '2\n1\n', 'b.js': '2\n1\n', 'log.txt': 'one\n', 'draft.md': 'one\ntwo\n', 'gone.md': 'gone' }
  const script = 'sort a.js -o a.js; sort b.js -o b.js; echo more >> log.txt; echo new > new.js; rm gone.md'
  for (const [name, text] of Object.entries({ ...held, format: script })) await writeFile(at(name), text)
  await askAndWork(() => writeFile(at('draft.md'), 'one and a half\ntwo\n'))

  const names = [...Object.keys(held), 'new.js']
  const left = await readAll(names)
  const { unclear, ...others } = await undo()
  expect([unclear[0], unclear.toSorted(), others]).toEqual([
    'draft.md',
    ['a.js', 'b.js', 'draft.md', 'new.js'],
    { left: [] },
  ])
  expect(await readAll(names)).toEqual([...left.slice(0, 4), 'gone', 'new\n'])
  expect(await undoUnclear('draft.md')).toEqual(nothingLeft)
  expect(await readAll(names)).toEqual(['2\n1\n', '2\n1\n', 'one\nmore\n', left[3], 'gone', 'ENOENT'])
  expect(await putBack()).toEqual(nothingLeft)
  expect(await readAll(names)).toEqual(left)

  await undo()
  await ask('Something else')
  const formers = ['a (before).js', 'draft (before).md', 'log (before).txt', 'gone (before).md']
  expect(await readAll(formers)).toEqual(['2\n1\n', 'one\ntwo\n', 'ENOENT', 'ENOENT'])
  await close()
})

test('a file that a longer command names may have two authors', async () => {
  const { at, ask, askAndWork, close, readAll, undo } = await startWithCommands([], {
    answers: [[shell(`echo "# Notes" > notes.md; sed -i s/1/one/ config.txt; ${waits}`)], ['Done.'], ['As you like.']],
  })
  await writeFile(at('config.txt'), '1\n2\n3\n4\n')
  await askAndWork(async () => {
    await writeFile(at('notes.md'), '# Notes\nMine\n')
    await writeFile(at('config.txt'), 'one\n2\n3\nmine\n4\n')
  })
  expect(await undo()).toEqual({ left: [], unclear: expect.arrayContaining(['notes.md', 'config.txt']) })
  await ask('Something else')
  const names = ['notes.md', 'config.txt', 'config (before).txt']
  expect(await readAll(names)).toEqual(['# Notes\nMine\n', '1\n2\n3\nmine\n4\n', 'ENOENT'])
  await close()
})

test.each([
  { commands: ['sh save', 'sh save', 'sh save'], between: '', isUnclear: true },
  { commands: ['sh look', 'sh save'], between: 'More\n', isUnclear: true },
  { commands: ['sh save', 'sh save'], between: 'More\n', isUnclear: false },
])(
  'an editor that saves by itself while quick commands run loses nothing: %o',
  async ({ between, commands, isUnclear }) => {
    const plugin = (engine: PluginHandle) => {
      engine.shell.hook('create.before', ({ cwd }) => appendFileSync(`${cwd}/draft.md`, between))
      return keepFiles(engine)
    }
    const answers = [...commands.map((command) => [shell(command)]), ['Done.']]
    const { at, ask, close, read, undo } = await startWithCommands([], { answers, plugin })
    // Stands for the editor: the commands don't name the file.
    await writeFile(at('save'), 'sed -i "1s/^/Word /" draft.md')
    await writeFile(at('look'), 'true')
    await writeFile(at('draft.md'), 'The end\n')
    await ask('Work')
    const draft = await read('draft.md')
    expect(await undo()).toEqual(isUnclear ? { left: [], unclear: ['draft.md'] } : { left: ['draft.md'], unclear: [] })
    expect(await read('draft.md')).toBe(draft)
    await close()
  },
)

test('what a server goes on writing to stays whole', async () => {
  const { at, askAndWork, close, read, undo, undoUnclear } = await startWithCommands([shell(waits)])
  await writeFile(at('orders.json'), '[\n1\n]\n')
  await askAndWork(() => writeFile(at('orders.json'), '[\n1,\n2\n]\n'))
  await writeFile(at('orders.json'), '[\n1,\n2,\n3\n]\n')
  expect(await undo()).toEqual({ left: ['orders.json'], unclear: [] })
  expect(await undoUnclear()).toEqual(nothingLeft)
  expect(await read('orders.json')).toBe('[\n1,\n2,\n3\n]\n')
  await close()
})

test('of two chats whose commands overlap, neither takes back what the other one may have made', async () => {
  const { at, askAndWork, close, engine, folder, read, undo } = await startWithCommands([], {
    answers: [[shell(waits)], [shell('sh make')], ['Done.'], ['Done.']],
  })
  const { create, prompt, wait } = engine.sessions
  const { id } = await Effect.runPromise(create({ location: { directory: folder }, title: 'Other' }))
  await writeFile(at('make'), 'echo new > new.txt')
  await askAndWork(async () => {
    await Effect.runPromise(prompt({ sessionID: id, text: 'Make it' }))
    await Effect.runPromise(wait({ sessionID: id }))
  })
  for (const sessionID of [undefined, id]) expect(await undo(sessionID)).toEqual({ left: [], unclear: ['new.txt'] })
  expect(await read('new.txt')).toBe('new\n')
  await close()
})
