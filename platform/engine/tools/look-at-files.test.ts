/*
 * Asks for 30,000 paths that take turns between a file of four bytes, a dangling link and a name
 * where nothing stands, and checks that the answers keep the order of the paths.
 */
import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { lookAtFiles } from './look-at-files.ts'

test('tells of each of many paths what stands there, and lets others go on meanwhile', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-look-'))
  await writeFile(join(folder, 'file'), 'four')
  // Its target doesn't exist, so a look that followed links would find nothing here.
  await symlink('nowhere', join(folder, 'link'))
  const files = Array.from({ length: 30_000 }, (_, place) => ({
    path: join(folder, ['file', 'link', 'none'][place % 3]!),
  }))
  let turns = 0
  // Counts only when the event loop gets free, which shows that the looks give way in between.
  const others = setInterval(() => turns++, 1)
  const seen: string[] = []
  for await (const [file, stats] of lookAtFiles(files)) {
    expect(file).toBe(files[seen.length])
    seen.push(stats?.isSymbolicLink() ? 'link' : `${stats?.size}`)
  }
  clearInterval(others)
  expect(seen).toEqual(files.map((_, place) => ['4', 'link', 'undefined'][place % 3]))
  expect(turns).toBeGreaterThan(0)
  await rm(folder, { recursive: true })
})
