/*
 * Checks which folders are left once "Undo" and "Put back" have moved files around. The listings
 * hold folders as well as files, so an empty folder that stays behind, or one that is missing,
 * makes them differ. Both tests also move the chat elsewhere, after which the files must still be
 * found in the old folder.
 */
import { chmod, mkdir, readdir, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { slashed } from '../index.ts'
import { nothingLeft, shell, startWithCommands } from './test-commands.ts'
import { tickMs } from './unclear-files.ts'

test('folders that a turn has made or renamed go with the last file in them, and all others stay', async () => {
  const answers = [
    [
      shell(`mv src source; echo 2 >> source/cart.js; rm -r old; rm notes/idea.md; echo 1 > uploads/photo.txt
        mkdir -p docs/new; echo 1 > docs/new/page.md; mkdir -m 700 keys; echo 1 > keys/own.txt`),
    ],
    ['Done.'],
    [{ call: 'write', input: { path: 'more/pages/page.md', content: 'new' } }],
    ['Done.'],
  ]
  const { ask, at, close, engine, folder, putBack, sessionID, undo } = await startWithCommands([], { answers })
  // Decides the fate of keys, which has mode 700: 0o755 & ~0o700 & 0o444 gives 0o044, so it stays.
  // In a folder with 700 that would be 0, and keys would go.
  await chmod(folder, 0o755)
  for (const name of ['src/lib', 'old', 'notes', 'uploads']) await mkdir(at(name), { recursive: true })
  for (const name of ['src/cart.js', 'src/lib/a.js', 'old/a.txt', 'notes/idea.md']) await writeFile(at(name), '1\n')
  const list = async () => (await readdir(folder, { recursive: true })).map(slashed).sort()
  const before = await list()
  // Folders count as new from one tick before the turn on. Without the pause, those made above
  // would, too.
  await sleep(2 * tickMs)
  await ask('Work')
  const after = await list()
  // The second round starts from folders that "Put back" has made, not the commands.
  for (let time = 0; time < 2; time++) {
    expect(await undo()).toEqual(nothingLeft)
    // Others would see into what "Put back" makes.
    expect(await list()).toEqual([...before, 'keys'].sort())
    expect(await putBack()).toEqual(nothingLeft)
    expect(await list()).toEqual(after)
  }

  await ask('Write')
  await undo()
  expect(await list()).toEqual(after)
  await Effect.runPromise(engine.sessions.move({ sessionID, location: { directory: tmpdir() } }))
  await putBack()
  expect(await list()).toEqual([...after, 'more', 'more/pages', 'more/pages/page.md'].sort())
  await close()
})

test('turn after turn is taken back in a chat that has moved, also where "Undo" has taken away a folder', async () => {
  const answers = [
    [shell('mkdir src; echo 1 > src/a.js')],
    ['Done.'],
    [shell('mv src source; ls source/a.js')],
    ['Done.'],
  ]
  const { ask, close, engine, folder, putBack, sessionID, undo } = await startWithCommands([], { answers })
  await ask('Write')
  await ask('Rename')
  await undo()
  await Effect.runPromise(engine.sessions.move({ sessionID, location: { directory: tmpdir() } }))
  expect(await undo()).toEqual(nothingLeft)
  await putBack()
  await putBack()
  expect((await readdir(folder, { recursive: true })).map(slashed).sort()).toEqual(['source', 'source/a.js'])
  await close()
})
