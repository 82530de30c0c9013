/*
 * Checks which ended shells `surplusOf` gives up, using real files whose lengths count against its
 * limits. Each case names the sizes, oldest first, and how many of the oldest must go.
 */
import { mkdtemp, rm, truncate, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { surplusOf } from './surplus.ts'

/** Shells that have ended one after the other, with outputs of these sizes in GB. */
async function shellsOf(sizes: readonly number[]) {
  const folder = await mkdtemp(join(tmpdir(), 'surplus-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return Promise.all(
    sizes.map(async (size, index) => {
      const file = join(folder, `${index}.out`)
      await writeFile(file, '')
      // Sets the length without writing the data, so gigabytes take next to no time.
      await truncate(file, size * 1024 ** 3)
      const time = { started: 0, completed: index }
      const info = {
        id: `${index}`,
        sessionID: 'ses',
        status: 'exited' as const,
        command: 'cat log',
        cwd: '/',
        file,
        time,
      }
      return { background: false, info }
    }),
  )
}

// The limits are 2 GB and 200 shells. With [1, 3] the newest stays at 3 GB, and the other brings
// the total to 4 and goes.
test.each([
  ['as long as there is room, all stay', [1, 1], 0],
  ['the oldest goes when there is none', [1, 1, 1], 1],
  ['the newest stays whatever its length', [1, 3], 1],
  ['of many short ones the newest stay', Array.from({ length: 203 }, () => 0), 3],
])('%s', async (_, sizes, gone) => {
  const surplus = surplusOf(await shellsOf(sizes))
  expect(surplus.map(({ info }) => Number(info.id)).sort()).toEqual([...Array(gone).keys()])
})
