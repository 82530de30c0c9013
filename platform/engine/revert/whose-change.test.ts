/*
 * Checks which changed files an undo takes back at once, which it leaves, and which wait for a
 * second press because somebody else may have written them. The tests give the engine scripted
 * answers, let real shell commands change files in a project folder, and compare the results of
 * `undo`, `undoUnclear` and `putBack` with what the files then hold. Some replace the engine's
 * knowledge of the files by a plugin, others edit its database between two runs. Commands that
 * overlap are kept in order by marker files beside the project folder, which have to be removed
 * separately.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { type KeptFiles, type PluginHandle, slashed } from '../index.ts'
import { keepFiles, nothingLeft, shell, startWithCommands, waits } from './test-commands.ts'

const write = (path: string, content: string) => ({ call: 'write', input: { path, content } })

// Both scripts are written by the test rather than by the agent, so nothing in the conversation
// mentions the files they change.
test('what somebody saves beside a quick command stays, but many files at once are the work of a program', async () => {
  const { at, ask, close, readAll, undo } = await startWithCommands([], {
    answers: [[shell('sh work')], ['Done.'], [shell('sh work')], ['Done.'], ['As you like.']],
  })
  const held = { 'a.js': '1\n', 'b.js': '1\n', 'c.js': '1\n', 'letter.md': 'Dear Ann\n' }
  for (const [name, text] of Object.entries(held)) await writeFile(at(name), text)
  // Stands for a formatter, which is done with all of them at the same moment.
  await writeFile(at('work'), 'sed -i s/1/one/ a.js b.js c.js; echo > d.js; touch a.js b.js c.js')
  await ask('Format it')
  // The three files that were changed together go back at once, while the newly made `d.js` waits.
  expect(await undo()).toEqual({ left: [], unclear: ['d.js'] })
  expect(await readAll(['a.js', 'b.js', 'c.js'])).toEqual(['1\n', '1\n', '1\n'])

  // And this for a person.
  await writeFile(at('work'), 'echo "Dear Bob" > letter.md; echo New > new.md')
  await ask('Look around')
  // Two files are too few here to pass for the work of a program, so both wait. The next prompt
  // then goes on without a second press, and they keep what they hold.
  expect((await undo()).unclear.toSorted()).toEqual(['letter.md', 'new.md'])
  await ask('Something else')
  expect(await readAll(['letter.md', 'new.md'])).toEqual(['Dear Bob\n', 'New\n'])
  await close()
})

test.each([false, true])(
  'what changes is the work of a command that names it, or that was spoken of, unless it only looks: %s',
  async (isLooking) => {
    const heard: string[] = []
    const hearOf = (changed: readonly string[]) => void heard.push(...changed)
    const plugin = (engine: PluginHandle) => keepFiles(engine, { hearOf, isLooking })
    // The command itself names only `named.md`; `told.md` and `old` are known from the script that
    // the agent wrote before. The link makes `old` lead to the project folder itself, so
    // `old/plan.md` then means a `plan.md` that doesn't exist. `cache.pyc` must turn up neither
    // among what was heard nor among what waits.
    const script = 'echo 2 > told.md; rm -r old; ln -s . old; echo > cache.pyc'
    const answers = [[write('work', script)], [shell('echo 2 > named.md; sh work')], ['Done.']]
    const { at, ask, close, readAll, undo, undoUnclear } = await startWithCommands([], { answers, plugin })
    const names = ['named.md', 'told.md', 'old/plan.md']
    await mkdir(at('old'))
    for (const name of names) await writeFile(at(name), '1\n')
    await ask('Work')
    // The sets leave open in which order and how often a file is reported. A command that only
    // looks answers just for what it names.
    expect(new Set(heard)).toEqual(new Set((isLooking ? ['named.md'] : names).map((name) => slashed(at(name)))))
    const { left, unclear } = await undo()
    expect([left, unclear.toSorted()]).toEqual([[], isLooking ? ['old', 'old/plan.md', 'told.md'] : []])
    // Before the second press `named.md` is back already, while `told.md` still holds the script's
    // text and the old folder is still a link.
    if (isLooking) expect([await readAll(names), await undoUnclear()]).toEqual([['1\n', '2\n', 'ENOENT'], nothingLeft])
    expect(await readAll(names)).toEqual(['1\n', '1\n', '1\n'])
    await close()
  },
)

test('what git has put there stays, and only what it has merged into unsaved lines may go back', async () => {
  const heard: string[] = []
  const plugin = (engine: PluginHandle) =>
    engine.shell.hook('create.before', (event) => {
      const at = (name: string) => join(event.cwd, name)
      event.keeps = {
        paths: [],
        unnamed: [at('unsaved.md')],
        // `clean.md` and `dropped.md` come with what they held, so they can be compared.
        // `dropped.md` is never created on the disk and therefore counts as deleted. `stashed.md`
        // has no `before`, so it counts as new.
        findOthers: async () => [
          ...['clean.md', 'dropped.md'].map((name) => ({
            path: at(name),
            before: { data: Buffer.from('1\n'), mode: 0o644 },
          })),
          { path: at('stashed.md') },
        ],
        isOfGit: () => true,
        hearOf: (changed) => void heard.push(...changed),
      } satisfies KeptFiles
    })
  const names = ['unsaved.md', 'clean.md', 'stashed.md']
  const { at, ask, close, readAll, undo, undoUnclear } = await startWithCommands(
    [shell(`for file in ${names.join(' ')}; do echo theirs >> $file; done`)],
    { plugin },
  )
  for (const name of names.slice(0, 2)) await writeFile(at(name), '1\n')
  await ask('Pull')
  // `unsaved.md` is the one file listed under `unnamed`, and the only one that waits. The others
  // are reported as left, even the deleted one, and `hearOf` is told of nothing.
  expect([await undo(), heard]).toEqual([
    { left: ['clean.md', 'dropped.md', 'stashed.md'], unclear: ['unsaved.md'] },
    [],
  ])
  expect(await readAll(names)).toEqual(['1\ntheirs\n', '1\ntheirs\n', 'theirs\n'])
  expect([await undoUnclear(), await readAll(names.slice(0, 1))]).toEqual([nothingLeft, ['1\n']])
  await close()
})

// A lock file that changes alone goes back at once. Together with its manifest both wait, since
// one without the other might not fit. `scroll-lock.ts` shows that "lock" in a name isn't enough.
test.each([
  { changed: ['Cargo.lock'], unclear: [] },
  { changed: ['Cargo.lock', 'Cargo.toml'], unclear: ['Cargo.lock', 'Cargo.toml'] },
  { changed: ['scroll-lock.ts'], unclear: ['scroll-lock.ts'] },
])('after a long build, a lock file waits only with what it has to fit: $changed', async ({ changed, unclear }) => {
  const { at, askAndWork, close, readAll, undo } = await startWithCommands([shell(`sh build; ${waits}`)])
  for (const name of ['Cargo.lock', 'Cargo.toml', 'scroll-lock.ts']) await writeFile(at(name), '1\n')
  // What was just written perhaps has changed.
  await writeFile(at('build'), `for file in ${changed.join(' ')}; do echo 2 > $file; done; touch Cargo.toml`)
  // Nobody saves anything meanwhile; what makes the files doubtful is only that the command takes
  // long.
  await askAndWork(async () => {})
  expect((await undo()).unclear.toSorted()).toEqual(unclear)
  expect(await readAll(changed)).toEqual(changed.map(() => (unclear.length > 0 ? '2\n' : '1\n')))
  await close()
})

test('also what a script has deleted comes back when it has renamed the folder in which the agent works', async () => {
  const plugin = (engine: PluginHandle) => keepFiles(engine, { findOthers: async () => [] })
  const script = 'rm plan.md; echo 2 > notes.md; mv "$PWD" "$PWD-2"'
  // `notes.md` is changed twice in the turn, by the agent's own write and then by the script, and
  // has to go back past both to `1`.
  const { at, ask, close, folder, readAll, undo } = await startWithCommands([], {
    answers: [[write('work', script), write('notes.md', '1½\n')], [shell('sh work')], ['Done.']],
    plugin,
  })
  for (const name of ['plan.md', 'notes.md']) await writeFile(at(name), '1\n')
  await ask('Work')
  // The files return under the old path, though the folder has moved away from there.
  expect(await undo()).toEqual(nothingLeft)
  expect(await readAll(['plan.md', 'notes.md'])).toEqual(['1\n', '1\n'])
  // Moves the renamed folder into the one the undo has made again, so that closing removes it as
  // well.
  await rename(`${folder}-2`, join(folder, 'renamed'))
  await close()
})

// The first script names `plan`, so all of its writing is taken back at once. The second reaches
// it only through the pattern `p*`, so the file waits.
test.each([
  { script: 'echo 2 >> plan', unclear: [] },
  { script: 'for file in p*; do echo 2 >> $file; done', unclear: ['plan'] },
])('of two commands at once, what one goes on writing when the other has ended comes back: $script', async (work) => {
  const ends = 'until [ -e "$PWD-begun" ]; do sleep 0.05; done'
  const answers = [[write('add', work.script)], [shell(ends), shell(`sh add; ${waits}; sh add`)], ['Done.']]
  const { at, close, event, folder, prompt, putBack, read, undo, undoUnclear, wait } = await startWithCommands([], {
    answers,
  })
  await writeFile(at('plan'), '1\n')
  await prompt('Work')
  // The first success is that of the write, the second that of the command that ends early. Only
  // then may the other go on, so its second `sh add` surely runs after its neighbour has ended.
  await event('session.tool.success', 2)
  await writeFile(`${folder}-go`, '')
  await wait()
  expect(await undo()).toEqual({ left: [], unclear: work.unclear })
  expect([await undoUnclear(), await read('plan')]).toEqual([nothingLeft, '1\n'])
  expect([await putBack(), await read('plan')]).toEqual([nothingLeft, '1\n2\n2\n'])
  for (const end of ['begun', 'go']) await rm(`${folder}-${end}`)
  await close()
})

// The command that waits for the marker always ends last. Reversing the list therefore makes the
// first command of the answer the last to end. The edit in the second case adds an earlier change
// by the agent, which the undo must pass as well.
test.each([
  { last: 'first', edits: [] },
  { last: 'second', edits: [[write('b.md', 'uno\n2\n3\n')]] },
])('of two commands of one answer that change one file, the $last one ends last: all comes back', async (work) => {
  const commands = [
    // To look for many files takes longer, so the change of "b.md" begins later.
    ': a.md c.md d.md e.md; sed -i "1s/.*/one/" b.md; touch "$PWD-one"',
    'until [ -e "$PWD-one" ]; do sleep .05; done; sed -i s/3/three/ b.md; rm "$PWD-one"',
  ].map((command) => shell(command))
  const answers = [...work.edits, work.last === 'first' ? commands.toReversed() : commands, ['Done.']]
  const { at, ask, close, read, undo } = await startWithCommands([], { answers })
  await writeFile(at('b.md'), '1\n2\n3\n')
  await ask('Work')
  expect(await read('b.md')).toBe('one\n2\nthree\n')
  expect([await undo(), await read('b.md')]).toEqual([nothingLeft, '1\n2\n3\n'])
  await close()
})

test('what a script in the background has deleted comes back with the second press, though the agent wrote it anew', async () => {
  const answers = [
    [shell('sh work', { background: true })],
    [shell('until [ ! -e y* ]; do sleep 0.05; done')],
    [write('y.md', 'new\n')],
    ['Done.'],
    ['It has ended.'],
  ]
  const { at, ask, close, event, folder, putBack, read, undo, undoUnclear } = await startWithCommands([], { answers })
  await writeFile(at('work'), `rm y.md; ${waits}`)
  await writeFile(at('y.md'), '1\n')
  await ask('Work')
  await writeFile(`${folder}-go`, '')
  await event('session.execution.succeeded', 2)
  // The first press takes back the agent's new file, which leaves the gap that the script had
  // made. Only the second press fills it with `1`.
  expect([await undo(), await read('y.md')]).toEqual([{ left: [], unclear: ['y.md'] }, 'ENOENT'])
  expect([await undoUnclear(), await read('y.md')]).toEqual([nothingLeft, '1\n'])
  expect([await putBack(), await read('y.md')]).toEqual([nothingLeft, 'new\n'])
  for (const end of ['begun', 'go']) await rm(`${folder}-${end}`)
  await close()
})

test('of a script in the background, also what it does before and after other commands comes back', async () => {
  const answers = [
    [shell('sh one', { background: true })],
    [shell('until [ -e "$PWD-begun" ]; do sleep .05; done')],
    [shell('sh two')],
    ['Done.'],
    ['It has ended.'],
  ]
  const { at, ask, close, event, folder, read, undo, undoUnclear } = await startWithCommands([], { answers })
  await writeFile(at('one'), `echo 2 >> plan; ${waits}; echo 4 >> plan`)
  await writeFile(at('two'), 'echo 3 >> plan')
  await writeFile(at('plan'), '1\n')
  await ask('Work')
  await writeFile(`${folder}-go`, '')
  await event('session.execution.succeeded', 2)
  expect([await undo(), await undoUnclear()]).toEqual([{ left: [], unclear: ['plan'] }, nothingLeft])
  expect(await read('plan')).toBe('1\n')
  for (const end of ['begun', 'go']) await rm(`${folder}-${end}`)
  await close()
})

test.each([
  { change: 'delete it', deletes: [{ call: 'shell', input: { command: 'rm letter.md' } }] },
  { change: 'write it anew', deletes: [write('letter.md', 'Dear Bob\n')] },
])('what was taken back beside a script in the background is no work of it: $change', async ({ deletes }) => {
  // The script starts in one turn and still runs while the next one is taken back, so the undo
  // itself changes `letter.md` beside it.
  const answers = [[shell('sh work', { background: true })], ['It runs.'], deletes, ['Done.'], ['It has ended.']]
  const { at, ask, close, event, folder, read, undo, undoUnclear } = await startWithCommands([], { answers })
  await writeFile(at('work'), waits)
  await writeFile(at('letter.md'), 'Dear Ann\n')
  await ask('Begin')
  await ask('Work')
  expect([await undo(), await read('letter.md')]).toEqual([nothingLeft, 'Dear Ann\n'])
  await writeFile(`${folder}-go`, '')
  await event('experimental.job.updated', 2)
  // This press reaches the turn that started the script. Had the return of `letter.md` been
  // counted as the script's work, the letter would change or wait here.
  expect([await undo(), await undoUnclear()]).toEqual([nothingLeft, nothingLeft])
  expect(await read('letter.md')).toBe('Dear Ann\n')
  for (const end of ['begun', 'go']) await rm(`${folder}-${end}`)
  await close()
})

test('where a command was cut off with the program, later ones are taken back as ever', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-cut-off-'))
  const database = join(folder, 'engine.db')
  const project = join(folder, 'project')
  await mkdir(project)
  const first = await startWithCommands([shell('echo 2 > plan.md')], { database, folder: project })
  await first.ask('Work')
  await first.close()
  const file = new DatabaseSync(database)
  // Stands for a command whose end was never recorded. The engine must be closed by then, as the
  // rows are changed behind its back.
  file.exec("UPDATE file_change SET after = ''")
  file.close()

  // Closing has removed the project folder, but the database lies beside it and remains for the
  // second run.
  await mkdir(project)
  const answers = [[write('work', 'echo 3 > plan.md')], [shell('sh work')], ['Done.']]
  const { at, ask, close, read, undo } = await startWithCommands([], { answers, database, folder: project })
  await writeFile(at('plan.md'), '2\n')
  await ask('Work')
  // `2` is what the test wrote just before this turn, so the undo must not go by the altered row
  // for the same path.
  expect([await undo(), await read('plan.md')]).toEqual([nothingLeft, '2\n'])
  await close()
  await rm(folder, { recursive: true })
})

test('what a turn had written before its command was cut off comes again', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-cut-off-'))
  const database = join(folder, 'engine.db')
  const project = join(folder, 'project')
  await mkdir(project)
  const answers = [[write('plan.md', '1\n')], ['Done.']]
  const first = await startWithCommands([], { answers, database, folder: project })
  const { sessionID } = first
  await first.ask('Work')
  await first.close()
  const file = new DatabaseSync(database)
  // Adds a second change of the same file to the same turn, which begins with what the first one
  // left, as if a command had then been cut off.
  file.exec(`INSERT INTO file_change (session_id, message_id, path, before, after)
    SELECT session_id, message_id, path, after, '' FROM file_change`)
  file.close()

  await mkdir(project)
  const { at, close, engine, read, undo } = await startWithCommands([], { database, folder: project })
  await writeFile(at('plan.md'), '1\n')
  // The second run has a session of its own, so the first one's has to be given. The file didn't
  // exist before that turn, so it goes away altogether.
  expect([await undo(sessionID), await read('plan.md')]).toEqual([nothingLeft, 'ENOENT'])
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  expect(await read('plan.md')).toBe('1\n')
  await close()
  await rm(folder, { recursive: true })
})
