/*
 * Runs real shell commands on real files and checks what "Undo" makes of them. The tests script
 * the model's answers, write the files, and only then send the prompt, since what the files hold
 * at that point is what has to come back. Afterwards they compare the files with the expected
 * ones, in several cases also once the undo was itself taken back. In the results, `left` names
 * the files that "Undo" did not touch, and `unclear` those that wait for a further decision.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readlink, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { nothingLeft, shell, startWithCommands, tooLarge } from './test-commands.ts'

test('what commands have done to the files that they name is taken back, and nothing gets lost by it', async () => {
  const { at, ask, close, putBack, readAll, undo } = await startWithCommands([
    shell('echo short > draft.md; echo new > new.txt'),
    shell('rm gone.md'),
    shell('mv old.md moved.md'),
    shell('wc seen.md'),
    shell('cp next.png shown.png'),
    shell('echo 2 > shop.db'),
    shell('sh rate photos.db'),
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
    // Another program has it open: what the command changes there stands beside it.
    'photos.db': 'SQLite format 3\0',
  }
  // `sh rate photos.db` names only the database, but `$1-wal` makes the script append to
  // photos.db-wal. So photos.db itself holds the same before and after, and is still expected
  // among the files left.
  const others = { 'next.png': '2\0\n2', 'photos.db-wal': '1', rate: 'echo 2 >> $1-wal' }
  for (const [name, text] of Object.entries({ ...held, ...others })) {
    await writeFile(at(name), text, { mode: 0o640 })
  }
  // `mv` keeps this time, so moved.md looks far older than the command that made it.
  await utimes(at('old.md'), 1, 1)
  await ask('Work')

  // From here on it is the person who writes. The command only counted the words of seen.md, so
  // their text stays and the file isn't even reported. shown.png no longer holds what `cp` put
  // there, and shop.db now has a log beside it, so both are left as they are.
  await writeFile(at('seen.md'), "The person's")
  await writeFile(at('shown.png'), '2\0\n2\n3')
  await writeFile(at('shop.db-wal'), '')
  expect(await undo()).toEqual({ left: ['photos.db', 'shop.db', 'shown.png'], unclear: [] })
  expect(await readAll(Object.keys(held))).toEqual([
    long,
    'Gone',
    'Old',
    "The person's",
    '2\0\n2\n3',
    '2\n',
    held['photos.db'],
  ])
  // Both commands write the same text to both.txt, so the second changes nothing that could be
  // seen in its content. The file wasn't there before the turn, and has to go all the same.
  expect(await readAll(['new.txt', 'both.txt', 'moved.md'])).toEqual(['ENOENT', 'ENOENT', 'ENOENT'])
  expect((await stat(at('gone.md'))).mode & 0o777).toBe(0o640)

  await putBack()
  expect(await readAll(['draft.md', 'gone.md', 'new.txt'])).toEqual(['short\n', 'ENOENT', 'new\n'])
  await close()
})

test('links and the right to run a file come back, and copies go', async () => {
  // `mv` puts a newly made file in the place of run.sh, and one made by `echo` has no right to
  // run. The mode has to come back along with the content.
  const script = 'echo new > t; mv t run.sh; ln -sf run.sh other'
  const { at, ask, close, read, undo } = await startWithCommands([], {
    answers: [
      [{ call: 'write', input: { path: 'tidy', content: script } }],
      [
        shell('rm link.md; rm -r inner'),
        shell('ln -sf run.sh named.md'),
        shell('sh tidy'),
        shell('cp -p old.txt copy.txt'),
      ],
      ['Done.'],
    ],
  })
  await mkdir(at('inner'))
  // Each link gets lost in another way: link.md is deleted by name, inner/link.md goes with its
  // folder, named.md is replaced by a command that names it, and other by a script whose command
  // doesn't.
  const links = ['link.md', 'inner/link.md', 'named.md', 'other']
  for (const name of links) await symlink('old.txt', at(name))
  await writeFile(at('old.txt'), 'old')
  await utimes(at('old.txt'), 1, 1)
  await writeFile(at('run.sh'), 'ls', { mode: 0o755 })
  await ask('Work')
  expect(await undo()).toEqual(nothingLeft)
  // Reading the links would only show what old.txt holds, and a copy of it would pass for a link.
  expect(await Promise.all(links.map((name) => readlink(at(name))))).toEqual(links.map(() => 'old.txt'))
  expect((await stat(at('run.sh'))).mode & 0o777).toBe(0o755)
  expect(await Promise.all(['run.sh', 'copy.txt'].map(read))).toEqual(['ls', 'ENOENT'])
  await close()
})

test('files, links and folders come back where another of them stands now, and change places again', async () => {
  const answers = [
    [{ call: 'write', input: { path: 'tidy', content: 'for f in a b c d; do rm -r $f; done; sh fill b a c d' } }],
    [shell('sh tidy')],
    ['Done.'],
  ]
  const { at, ask, close, putBack, read, undo } = await startWithCommands([], { answers })
  /** Two folders, a file and a link. */
  const fill = 'for f in $1 $2; do mkdir -p $f/deep; echo $f > $f/deep/in.txt; done; echo old > $3; ln -s tidy $4'
  // Called with "c d a b" it makes folders of c and d, a file of a and a link of b. The turn calls
  // it with "b a c d": then b and a are folders, c is the file and d the link, so every name
  // changes its kind.
  await writeFile(at('fill'), fill)
  execFileSync('sh', ['fill', 'c', 'd', 'a', 'b'], { cwd: at('.') })
  // Only a folder has something at deep/in.txt, and only a file, or a link that leads to one, has
  // text at the name itself. The pair thus tells the kinds apart.
  const shown = () =>
    Promise.all(['a', 'b', 'c', 'd'].map(async (name) => [await read(name), await read(`${name}/deep/in.txt`)]))
  const before = await shown()
  await ask('Work')
  const after = await shown()
  expect(await undo()).toEqual(nothingLeft)
  expect(await shown()).toEqual(before)
  expect(await putBack()).toEqual(nothingLeft)
  expect(await shown()).toEqual(after)
  await close()
})

test('what a script does to files that its command does not name is taken back', async () => {
  const script = `sort -r ideas.txt > t && mv t ideas.txt
    mv old.txt renamed.txt; rm gone.txt; echo more >> all.log; echo 3 >> ledger.journal; truncate -s 11M small.txt; echo 2 > shop.db
    rm -r folder; ln -s . folder; echo new > new.txt`
  const { at, ask, close, putBack, read, readAll, undo, undoUnclear } = await startWithCommands([], {
    answers: [[{ call: 'write', input: { path: 'tidy', content: script } }], [shell('sh tidy')], ['Done.']],
  })
  const held = {
    'ideas.txt': 'a\nb\n',
    'old.txt': 'old',
    'gone.txt': 'gone',
    'small.txt': 'small',
    'shop.db': 'SQLite format 3\0',
    'folder/inside.txt': 'inside',
    'ledger.journal': '1\n2\n',
  }
  await mkdir(at('folder'))
  // all.log isn't in `held` because its added line is expected to stay: it ends as "one\nmore\n".
  // ledger.journal also only grows, but does come back.
  for (const [name, text] of Object.entries({ ...held, 'all.log': 'one\n' })) await writeFile(at(name), text)
  await utimes(at('old.txt'), 1, 1)
  const sizeOf = async (name: string) => (await stat(at(name))).size
  // `echo 2 > shop.db` writes into the same file. If the undo put another file in its place, the
  // inode number would show it.
  const { ino } = await stat(at('shop.db'))
  await ask('Work')
  expect(await undo()).toEqual({ left: [], unclear: ['shop.db'] })
  const { 'shop.db': database, ...others } = held
  expect(await readAll(Object.keys(others))).toEqual(Object.values(others))
  expect(await readAll(['shop.db', 'all.log', 'new.txt', 'renamed.txt'])).toEqual([
    '2\n',
    'one\nmore\n',
    'ENOENT',
    'ENOENT',
  ])
  // What the script made of small.txt, 11 * 1024 * 1024 = 11534336 bytes, was moved aside to make
  // room for the old text. "Put back" below renames it again, after which nothing lies under this
  // name.
  expect(await sizeOf('small (after).txt')).toBe(tooLarge)
  // A server may have it open.
  expect(await undoUnclear()).toEqual(nothingLeft)
  expect([await read('shop.db'), (await stat(at('shop.db'))).ino]).toEqual([database, ino])

  await putBack()
  const now = ['ideas.txt', 'old.txt', 'gone.txt', 'renamed.txt', 'new.txt', 'shop.db', 'small (after).txt']
  expect(await readAll(now)).toEqual(['b\na\n', 'ENOENT', 'ENOENT', 'old', 'new\n', '2\n', 'ENOENT'])
  expect(await sizeOf('small.txt')).toBe(tooLarge)
  await close()
})

test('a deleted file comes back, also where a later command has put another one', async () => {
  // The second command spells the file as `$name.db`, so shop.db doesn't stand in its text.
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
  expect(await undo()).toEqual(nothingLeft)
  expect(await Promise.all(names.map(read))).toEqual(names)
  // This takes the undo itself back, so the files are again as the three commands left them:
  // draft.md holds what next.md held.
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
  // `touch begun` comes after the change to c.md, so the interruption can't arrive before there is
  // something to undo.
  await expect.poll(() => read('begun')).toBe('')
  await interrupt()
  // One undo for each of the two prompts, the later one first.
  expect([await undo(), await undo()]).toEqual([nothingLeft, nothingLeft])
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
  expect(await undo()).toEqual({ left: ['b.md'], unclear: [] })
  expect(await Promise.all(names.map(read))).toEqual(['1', '2\n', '1'])
  await Effect.runPromise(engine.sessions.revert.undo({ sessionID }))
  // seen.md with "2" shows that the undo was really taken back. Still, a.md isn't deleted a second
  // time.
  expect(await Promise.all(names.map(read))).toEqual(['1', '2\n', '2'])
  await close()
})

test('also what it has left running does for a while to the files that it names', async () => {
  // With `&` the command itself ends at once. a.md changes only when the test writes `go`, and by
  // then the turn is over.
  const { ask, at, close, engine, read, undo } = await startWithCommands([
    shell('(until [ -e go ]; do sleep 0.05; done; echo 2 > a.md) &'),
  ])
  await writeFile(at('a.md'), '1')
  await ask('Work')
  await writeFile(at('go'), '')
  await expect.poll(() => engine.shell.hasLeftBehind(), { timeout: 10_000 }).toBe(false)
  await setTimeout(500)
  expect([await undo(), await read('a.md')]).toEqual([nothingLeft, '1'])
  await close()
})

test("a command whose files can't be kept doesn't start", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-commands-'))
  const database = join(folder, 'engine.db')
  const { ask, at, close, event, read } = await startWithCommands([shell('rm a.md')], { database })
  const disk = new DatabaseSync(database)
  // Acts like a full disk, with the message that SQLite gives for one, but only for the table
  // `blob`. The trigger is stored in the database file, so it also holds for the engine's own
  // connection; a database in memory couldn't be reached from here.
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
