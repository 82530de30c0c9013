/*
 * Runs the notes on touched files against real temporary folders, one for each test. The first
 * test sends reads and edits of one file through the session state, and looks at what has added up
 * there. The second asks only where a name leads, and gives each place relative to a common outer
 * folder, so that links and decomposed letters can be compared as plain text.
 */
import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { createHarnessSessionState } from './harness-session.ts'
import { findFile, recordTrackedFile } from './tracked-files.ts'

async function makeFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-tracked-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

test('a file that was edited once stays edited, and each edit begins a new epoch', async () => {
  const folder = await makeFolder()
  const state = createHarnessSessionState(folder)
  await recordTrackedFile(state, 'a.ts', false)
  const file = path.join(folder, 'a.ts')
  // Nothing has been written yet, and a missing file is still noted, with an empty hash.
  expect(state.trackedFiles.get(file)).toMatchObject({ edited: false, existsAtLastTouch: false, diskHash: '' })

  await writeFile(file, 'one')
  await recordTrackedFile(state, file, true)
  await recordTrackedFile(state, 'a.ts', false)
  // An empty name returns before the counter moves, so the three calls above leave `recencySeq` at
  // 3 and `editCount` at 1.
  await recordTrackedFile(state, '', true)
  expect([...state.trackedFiles.values()]).toMatchObject([
    { relPath: 'a.ts', edited: true, editCount: 1, recencySeq: 3, diskHash: expect.stringMatching(/^[0-9a-f]{16}$/) },
  ])
  expect(state.editEpoch).toBe(1)
})

test('a file is the same one under all its names, and one outside the folder keeps the name it was given', async () => {
  const home = await makeFolder()
  const folder = path.join(home, 'work')
  await mkdir(path.join(folder, 'src'), { recursive: true })
  await symlink(folder, path.join(home, 'link'))
  const ofMac = 'Müller.txt'.normalize('NFD')
  await writeFile(path.join(folder, ofMac), '')
  const nameOf = async (named: string, from = folder) => {
    const { absPath, relPath } = await findFile(from, named)
    return [path.relative(home, absPath), relPath]
  }
  expect(await nameOf('src/../a.ts')).toEqual(['work/a.ts', 'a.ts'])
  expect(await nameOf('../link/a.ts', path.join(home, 'link'))).toEqual(['work/a.ts', 'a.ts'])
  expect(await nameOf('Müller.txt'.normalize('NFC'))).toEqual([`work/${ofMac}`, ofMac])
  // Two dots at the beginning lead outside only when a separator follows them.
  expect(await nameOf('..c/d')).toEqual(['work/..c/d', '..c/d'])
  expect(await nameOf('../b.ts')).toEqual(['b.ts', '../b.ts'])
})
