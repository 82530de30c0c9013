/*
 * Runs scripted commands in a folder, changes files beside them as a person or another chat would,
 * and compares what is on disk after undoing. Files that undo reports as `unclear` wait for
 * undoUnclear, which can spare some by name; those in `left` were skipped. Many commands run a
 * small script, so that they change files without naming them, and that bears on what is unclear.
 * Several tests then send another prompt and look for copies named `(before)`.
 */
import { appendFileSync } from 'node:fs'
import { mkdir, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { PluginHandle } from '../index.ts'
import { keepFiles, nothingLeft, shell, startWithCommands, waits } from './test-commands.ts'

test('what may be the work of others during a longer command waits for one more press', async () => {
  const { at, ask, askAndWork, close, putBack, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[shell(`sh format; ${waits}`)], ['Done.'], ['As you like.']],
  })
  // The script touches every file here but draft.md, which the person changes while the command
  // waits. a.pyc is nobody's for the hook, so no result mentions it, and all.log counts as made
  // anew.
  const held = { 'a.js': '2\n1\n', 'b.js': '2\n1\n', 'all.log': 'one\n', 'draft.md': 'one\ntwo\n', 'gone.md': 'gone' }
  const script =
    'sort a.js -o a.js; sort b.js -o b.js; echo more >> all.log; echo new > new.js; rm gone.md; echo > a.pyc'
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
  // The first press only brings gone.md back. The first four files and new.js still hold what they
  // held before it.
  expect(await readAll(names)).toEqual([...left.slice(0, 4), 'gone', 'new\n'])
  expect(await undoUnclear('draft.md')).toEqual(nothingLeft)
  // The second press restores a.js and b.js and removes new.js. draft.md was spared and keeps the
  // person's text; all.log keeps its added line, though no list names it.
  expect(await readAll(names)).toEqual(['2\n1\n', '2\n1\n', 'one\nmore\n', left[3], 'gone', 'ENOENT'])
  expect(await putBack()).toEqual(nothingLeft)
  expect(await readAll(names)).toEqual(left)

  await undo()
  await ask('Something else')
  const formers = ['a (before).js', 'draft (before).md', 'all (before).log', 'gone (before).md']
  // Those still unclear when the next prompt comes get a copy of their text from before the
  // command. gone.md needs none, as it is back itself.
  expect(await readAll(formers)).toEqual(['2\n1\n', 'one\ntwo\n', 'ENOENT', 'ENOENT'])
  await close()
})

test('what only "Undo" still has comes beside the file before it is forgotten', async () => {
  const command = 'sort -r todo.md -o todo.md; rm plan.md done.md; printf "2\\n1\\n" > new.md'
  const hidden: string[][] = []
  const { at, ask, close, readAll, undo } = await startWithCommands([], {
    answers: [[shell(command)], [shell('sh sort')], ['Done.'], ['As you like.']],
    // done.md can be had from the commit with the same text, so no copy of it is expected later.
    committedFiles: async () => [{ path: at('done.md'), before: { data: Buffer.from('1\n2\n'), mode: 0o644 } }],
    ignoreAlike: async (...paths: string[]) => void hidden.push(paths.map((path) => basename(path))),
  })
  await writeFile(at('sort'), 'sort new.md -o new.md')
  for (const name of ['todo.md', 'plan.md', 'done.md']) await writeFile(at(name), '1\n2\n')
  await ask('Work')
  const files = ['todo.md', 'plan.md', 'done.md', 'new.md', 'plan (before).md']
  // The person rewrites every file after the turn and also takes the name `plan (before).md`. The
  // copy of plan.md must therefore become `plan (before 2).md` instead of replacing that text.
  for (const name of files) await writeFile(at(name), 'mine\n')
  expect(await undo()).toEqual({ left: ['done.md', 'new.md', 'plan.md', 'todo.md'], unclear: [] })
  await ask('Something else')
  expect(await readAll(files)).toEqual(files.map(() => 'mine\n'))
  // new.md gets no copy, as there was no such file before the turn.
  const formers = ['todo (before).md', 'plan (before 2).md', 'done (before).md', 'new (before).md']
  expect(await readAll(formers)).toEqual(['1\n2\n', '1\n2\n', 'ENOENT', 'ENOENT'])
  // A copy of keys must not get into the next commit.
  expect(hidden.toSorted()).toEqual([
    ['plan.md', 'plan (before 2).md'],
    ['todo.md', 'todo (before).md'],
  ])
  await close()
})

test('nothing comes beside a file that now lies behind a link', async () => {
  const { at, ask, close, undo } = await startWithCommands([], {
    answers: [[shell('echo 2 > data/plan.md')], ['Done.'], ['As you like.']],
    // The usual hook would name plan.md right in the folder, as it drops the `data/` before it.
    // This one names the real path.
    plugin: (engine: PluginHandle) =>
      engine.shell.hook('create.before', (event) => {
        event.keeps = { paths: [`${event.cwd}/data/plan.md`] }
      }),
  })
  for (const name of ['data', 'elsewhere']) await mkdir(at(name))
  for (const name of ['data', 'elsewhere']) await writeFile(at(`${name}/plan.md`), '1\n')
  await ask('Work')
  await rm(at('data'), { recursive: true })
  // From here on data/plan.md leads to elsewhere/plan.md. A copy written beside it would land in a
  // folder that the command never touched, so elsewhere must still hold one file.
  await symlink('elsewhere', at('data'))
  await writeFile(at('elsewhere/plan.md'), 'theirs\n')
  expect(await undo()).toEqual({ left: ['data/plan.md'], unclear: [] })
  await ask('Something else')
  expect(await readdir(at('elsewhere'))).toEqual(['plan.md'])
  await close()
})

test('what people did while a server ran is theirs, but for the files that its command names', async () => {
  // With exec, the shell itself becomes `sleep`, so cancelling the job leaves no child behind.
  const { ask, at, close, engine, event, read, sessionID, undo } = await startWithCommands([
    shell('echo 2 > port.txt; exec sleep 60', { background: true }),
  ])
  await writeFile(at('draft.md'), 'one\n')
  await ask('Serve it')
  // Written while the server still runs. The command names neither file, so both keep the person's
  // text and aren't even reported as unclear, while port.txt is named and goes.
  for (const name of ['draft.md', 'new.md']) await writeFile(at(name), 'mine\n')
  const { cancel, list } = engine.experimental.job
  for (const { id } of await Effect.runPromise(list({ sessionID }))) await Effect.runPromise(cancel({ id }))
  // Undo comes after the exit is reported, so it deals with a command that has ended.
  await event('shell.exited')
  expect(await undo()).toEqual(nothingLeft)
  expect([await read('port.txt'), await read('draft.md'), await read('new.md')]).toEqual(['ENOENT', 'mine\n', 'mine\n'])
  await close()
})

test('what waits for the second press goes on waiting when the turn before is taken back, too', async () => {
  const { at, ask, askAndWork, close, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[shell('echo 1 > one.txt')], ['Done.'], [shell(`rm old.txt; sh make; ${waits}`)], ['Done.']],
  })
  await writeFile(at('old.txt'), '1')
  await writeFile(at('make'), 'echo 2 > two.txt; echo 2 > draft.md')
  await writeFile(at('draft.md'), '1\n')
  await ask('Make one')
  // The command has removed old.txt by then, so the person's 2 makes the file anew. That gives it
  // two possible authors, although the command names it.
  await askAndWork(() => writeFile(at('old.txt'), '2'))
  // The first round takes back the second prompt, the next round the one before. The three files
  // must be reported both times, or the last press would miss them.
  for (const _ of ['Make two', 'Make one']) {
    expect((await undo()).unclear.toSorted()).toEqual(['draft.md', 'old.txt', 'two.txt'])
  }
  expect(await undoUnclear()).toEqual(nothingLeft)
  const names = ['one.txt', 'two.txt', 'draft.md', 'draft (before).md', 'old.txt']
  // one.txt went with the first turn. Pressing again without exceptions gives up the person's 2 in
  // old.txt as well, and no copy of draft.md is made, as it is restored itself.
  expect(await readAll(names)).toEqual(['ENOENT', 'ENOENT', '1\n', 'ENOENT', '1'])
  await close()
})

test('beside a file that a person keeps as it is, a copy of what it held stays, also when more is taken back', async () => {
  const { at, ask, askAndWork, close, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[shell('echo 1 > one.txt')], ['Done.'], [shell(`sh make; ${waits}`)], ['Done.']],
  })
  await writeFile(at('make'), 'cp todo.md copy.md; echo 2 > todo.md')
  await writeFile(at('todo.md'), '1\n')
  await ask('Make one')
  await askAndWork(async () => {})
  await undo()
  expect(await undoUnclear('todo.md')).toEqual({ left: ['copy.md'], unclear: [] })
  expect(await undo()).toEqual({ left: ['copy.md'], unclear: [] })
  expect(await readAll(['todo.md', 'copy.md', 'todo (before).md'])).toEqual(['2\n', '1\n', 'ENOENT'])
  await close()
})

test('a file that a longer command names may have two authors', async () => {
  const { at, ask, askAndWork, close, readAll, undo } = await startWithCommands([], {
    answers: [
      [shell(`echo "# Notes" > notes.md; sed -i s/1/one/ config.txt; echo 2 >> list.txt; ${waits}`)],
      ['Done.'],
      ['As you like.'],
    ],
  })
  await writeFile(at('config.txt'), '1\n2\n3\n4\n')
  await writeFile(at('list.txt'), '1\n')
  // `waits` stands last in the command, so its own writes are done by now. The person's texts
  // build on them: each holds the agent's line and one of their own.
  await askAndWork(async () => {
    await writeFile(at('notes.md'), '# Notes\nMine\n')
    await writeFile(at('config.txt'), 'one\n2\n3\nmine\n4\n')
    await writeFile(at('list.txt'), '1\n2\nmine\n')
  })
  expect((await undo()).unclear.toSorted()).toEqual(['config.txt', 'list.txt', 'notes.md'])
  await ask('Something else')
  const names = ['notes.md', 'config.txt', 'list.txt', 'config (before).txt']
  // The agent's parts are gone from two files though they were reported: `one` is 1 again in
  // config.txt, and list.txt has lost its 2. notes.md, which the command made, stays whole with
  // both lines.
  expect(await readAll(names)).toEqual(['# Notes\nMine\n', '1\n2\n3\nmine\n4\n', '1\nmine\n', 'ENOENT'])
  await close()
})

test.each([
  { commands: ['sh save', 'sh save'], between: '', isUnclear: true },
  { commands: ['sh save', 'sh save'], between: 'More\n', isUnclear: false },
])(
  'an editor that saves by itself while quick commands run loses nothing: %o',
  async ({ between, commands, isUnclear }) => {
    const plugin = (engine: PluginHandle) => {
      // Runs before each command, and before the hook of keepFiles lists the files, as it is
      // registered first. With 'More\n', the draft thus also changes between the two commands.
      engine.shell.hook('create.before', ({ cwd }) => appendFileSync(`${cwd}/draft.md`, between))
      return keepFiles(engine)
    }
    // Each command gets an answer of its own, so they run as separate calls, one after the other.
    const answers = [...commands.map((command) => [shell(command)]), ['Done.']]
    const { at, ask, close, read, undo } = await startWithCommands([], { answers, plugin })
    // Stands for the editor: the commands don't name the file.
    await writeFile(at('save'), 'sed -i "1s/^/Word /" draft.md')
    await writeFile(at('draft.md'), 'The end\n')
    await ask('Work')
    // Without anything between, the draft reads `Word Word The end` by now. Whether it is then
    // reported as unclear or left, undo must not alter it.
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
  // The file changes once more after the command has ended. It is then left at the first press and
  // not offered for a second one, so the list stays valid as a whole.
  await writeFile(at('orders.json'), '[\n1,\n2,\n3\n]\n')
  expect(await undo()).toEqual({ left: ['orders.json'], unclear: [] })
  expect(await undoUnclear()).toEqual(nothingLeft)
  expect(await read('orders.json')).toBe('[\n1,\n2,\n3\n]\n')
  await close()
})

test('of two chats whose commands overlap, neither takes back what the other one may have made', async () => {
  // Both chats draw from one row of answers. The first chat waits in its command, so the second
  // gets the next command and a 'Done.' before the first goes on.
  const { at, askAndWork, close, engine, folder, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[shell(`sh tidy; ${waits}`)], [shell('echo 3 >> list.txt; sh make')], ['Done.'], ['Done.']],
  })
  const { create, prompt, wait } = engine.sessions
  const { id } = await Effect.runPromise(create({ location: { directory: folder }, title: 'Other' }))
  await writeFile(at('make'), 'echo new > new.txt')
  await writeFile(at('tidy'), 'sort list.txt -o list.txt')
  await writeFile(at('list.txt'), '2\n1\n')
  await askAndWork(async () => {
    await Effect.runPromise(prompt({ sessionID: id, text: 'Make it' }))
    await Effect.runPromise(wait({ sessionID: id }))
  })
  const names = ['list.txt', 'new.txt']
  // list.txt went from 2, 1 to 1, 2 by sorting, and the other chat then added 3. The first undo
  // leaves it alone; the other chat's undo takes the 3 away, as its command names the file.
  // new.txt may come from either, so both report it.
  expect(await undo()).toEqual({ left: ['list.txt'], unclear: ['new.txt'] })
  expect(await undo(id)).toEqual({ left: [], unclear: ['new.txt'] })
  expect(await readAll(names)).toEqual(['1\n2\n', 'new\n'])
  // With the 3 gone, the second press for the first chat can put the old order back, and it
  // removes new.txt.
  expect([await undoUnclear(), await readAll(names)]).toEqual([nothingLeft, ['2\n1\n', 'ENOENT']])
  await close()
})

test('two chats that write to one file by its name take back their own parts, whichever ends first', async () => {
  const { at, askAndWork, close, engine, folder, read, undo } = await startWithCommands([], {
    answers: [
      [shell(`sed -i s/1/one/ list.txt; ${waits}`)],
      [shell('echo mine >> list.txt; until [ -e "$PWD-end" ]; do sleep 0.05; done')],
      ['Done.'],
      ['Done.'],
    ],
  })
  const { create, prompt, wait } = engine.sessions
  const { id } = await Effect.runPromise(create({ location: { directory: folder }, title: 'Other' }))
  await writeFile(at('list.txt'), '1\n2\n3\n')
  await askAndWork(async () => {
    await Effect.runPromise(prompt({ sessionID: id, text: 'Go on' }))
    // Returns as soon as the line is there, not when the command ends. The first chat thus
    // finishes while the second still runs.
    await expect.poll(() => read('list.txt'), { timeout: 10_000 }).toContain('mine')
  })
  await writeFile(`${folder}-end`, '')
  await Effect.runPromise(wait({ sessionID: id }))
  await rm(`${folder}-end`)
  // Each undo reverses one chat's part: first `one` becomes 1 again and the line `mine` stays,
  // then that line goes, which leaves the text from the start.
  expect([await undo(), await read('list.txt')]).toEqual([nothingLeft, '1\n2\n3\nmine\n'])
  expect([await undo(id), await read('list.txt')]).toEqual([nothingLeft, '1\n2\n3\n'])
  await close()
})
