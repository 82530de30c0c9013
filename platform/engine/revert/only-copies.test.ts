/*
 * Checks that "Undo" takes back what a turn did without destroying what may be the last copy of
 * something. Scripted answers run shell commands on files that the test has put there first, since
 * the state before `ask` is what has to come back. Then both sides are compared: what `undo`
 * reports, and what lies on disk. In the report, `left` has the files it didn't bring to their
 * former state, and `unclear` those that wait for `undoUnclear`. Each test starts its own engine
 * and closes it at the end.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, readlink, rename, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginHandle } from '../index.ts'
import { nothingLeft, shell, startWithCommands, tooLarge, waits } from './test-commands.ts'

test('what may be the only copy of something stays', async () => {
  const { at, ask, close, read, readAll, undo } = await startWithCommands([], {
    answers: [
      [
        shell('gzip -c scan.tif | tee scans.gz >> old.gz; cp note.txt copy.txt'),
        { call: 'write', input: { path: 'list.txt', content: '' } },
      ],
      ['Done.'],
      [shell('rm scan.tif; mv note.txt moved.txt')],
      ['Done.'],
    ],
  })
  await writeFile(at('scan.tif'), '')
  // Truncating upwards gives the empty file its size without writing any content.
  await truncate(at('scan.tif'), tooLarge)
  for (const name of ['note.txt', 'old.gz']) await writeFile(at(name), name)
  await ask('Pack')
  await ask('Tidy up')
  // Only "Tidy up" is undone here: `note.txt` returns from `moved.txt`, but the content of
  // `scan.tif` was too large to keep.
  expect(await undo()).toEqual({ left: ['scan.tif'], unclear: [] })
  // `scans.gz` was made from `scan.tif`, which is still gone, so it stays. `copy.txt` stays too,
  // although `note.txt` is back, whereas the empty `list.txt` goes.
  expect(await undo()).toEqual({ left: ['copy.txt', 'scan.tif', 'scans.gz'], unclear: [] })
  expect(await readAll(['note.txt', 'old.gz', 'moved.txt', 'list.txt'])).toEqual([
    'note.txt',
    'old.gz',
    'ENOENT',
    'ENOENT',
  ])
  // `old.gz` has its former content again, so what the command had made of it is set aside: the
  // old text, then the same bytes that `tee` wrote to `scans.gz`.
  expect(await read('old (after).gz')).toBe(`old.gz${await read('scans.gz')}`)
  await close()
})

// `load.zip` comes and goes within one turn, so there is nothing to bring back. `main.o` was there
// before and is lost for good, yet isn't reported.
test('what the turn itself has made, or programs make anew, is no loss', async () => {
  const { at, ask, close, read, undo } = await startWithCommands([], {
    answers: [[shell('truncate -s 11M load.zip')], [shell('echo 1 > part.txt; rm load.zip main.o')], ['Done.']],
  })
  await writeFile(at('main.o'), '')
  await truncate(at('main.o'), tooLarge)
  await ask('Load it')
  expect([await undo(), await read('part.txt')]).toEqual([nothingLeft, 'ENOENT'])
  await close()
})

test('what nobody could keep and has only grown is named, unless programs make it anew', async () => {
  const { at, ask, close, undo } = await startWithCommands([shell('sh add')])
  for (const name of ['prices.csv', 'all.log']) {
    await writeFile(at(name), '')
    await truncate(at(name), tooLarge)
  }
  // The names stand only in the script, so the command line `sh add` mentions neither file. Both
  // grow by two bytes, a digit and a line break.
  await writeFile(at('add'), 'echo 2 >> prices.csv; echo 2 >> all.log')
  await ask('Add the new ones')
  expect(await undo()).toEqual({ left: ['prices.csv'], unclear: [] })
  await close()
})

test('a renamed file stays where somebody has put another one in its old place', async () => {
  const { at, ask, close, readAll, undo } = await startWithCommands([shell('mv todo.md todo.md.1')])
  await writeFile(at('todo.md'), 'old')
  await ask('Work')
  await writeFile(at('todo.md'), 'new')
  expect(await undo()).toEqual({ left: ['todo.md', 'todo.md.1'], unclear: [] })
  expect(await readAll(['todo.md', 'todo.md.1'])).toEqual(['new', 'old'])
  await close()
})

test('large files that were only moved come back, and go again', async () => {
  const { at, ask, askAndWork, close, putBack, undo, undoUnclear } = await startWithCommands([], {
    answers: [
      [shell('mv films old')],
      [shell('mv old new; mv new/a.mov new/b.mov')],
      ['Done.'],
      [shell(`mv c.mov clip; ${waits}`)],
      ['Done.'],
    ],
  })
  await mkdir(at('films'))
  for (const name of ['films/a.mov', 'c.mov']) {
    await writeFile(at(name), '')
    await truncate(at(name), tooLarge)
  }
  await ask('Work')
  // One "Undo" has to follow the file through both commands, from `new/b.mov` to `films/a.mov`. It
  // is recognised by its identity, as there is no stored content to compare.
  expect([await undo(), await readdir(at('films'))]).toEqual([nothingLeft, ['a.mov']])
  expect([await putBack(), await readdir(at('new'))]).toEqual([nothingLeft, ['b.mov']])

  // The person may have done it.
  await askAndWork(() => rename(at('new'), at('mine')))
  // The folder was renamed while the command was still running, so that move waits for the second
  // press. `c.mov` is named by the command and returns at once.
  expect(await undo()).toEqual({ left: [], unclear: ['mine/b.mov', 'new/b.mov'] })
  expect([await undoUnclear(), await readdir(at('new'))]).toEqual([nothingLeft, ['b.mov']])
  expect(existsSync(at('c.mov'))).toBe(true)
  expect([await putBack(), existsSync(at('clip'))]).toEqual([nothingLeft, true])
  await close()
})

test('a file that nobody could even open lives on under its new name', async () => {
  const plugin = ({ shell }: PluginHandle) =>
    shell.hook('create.before', (event) => {
      // U+FFFD stands for bytes that aren't valid text. No file has this path: the one on disk is
      // `old 1`, so a look at it finds nothing and it counts as gone.
      const unreadable = join(event.cwd, '\uFFFD1')
      event.keeps = {
        paths: [join(event.cwd, 'one.srt')],
        findOthers: async () => [{ path: unreadable, before: 'not covered' }],
      }
    })
  const { ask, at, close, read, undo } = await startWithCommands([shell('mv *1 one.srt')], { plugin })
  await writeFile(at('old 1'), 'text')
  await ask('Rename it')
  // What the vanished file held is unknown, so `one.srt` may be all that is left of it and must
  // not be deleted as merely new.
  expect(await undo()).toEqual({ left: ['one.srt', '\uFFFD1'], unclear: [] })
  expect(await read('one.srt')).toBe('text')
  await close()
})

test('nothing is written behind a link that comes back', async () => {
  const { at, ask, close, undo } = await startWithCommands([], {
    // Not all that the first one makes is known.
    answers: [
      [shell('rm out; mkdir out; echo 1 > out/1 # data/')],
      [shell('rm out/*')],
      [shell('rmdir out')],
      ['Done.'],
    ],
  })
  const outside = await mkdtemp(join(tmpdir(), 'engine-outside-'))
  await symlink(outside, at('out'))
  await ask('Work')
  expect(await undo()).toEqual(nothingLeft)
  expect([await readlink(at('out')), await readdir(outside)]).toEqual([outside, []])
  await rm(outside, { recursive: true })
  await close()
})
