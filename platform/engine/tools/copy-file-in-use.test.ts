/*
 * Cuts a file of nine million bytes down to seven while `copyFileInUse` is copying it, and passes
 * once the copies of all twenty rounds have settled.
 */
import { truncateSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { test } from 'vitest'
import { copyFileInUse } from './copy-file-in-use.ts'

test('a copy also ends when the file gets shorter meanwhile', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'engine-copy-'))
  const [file, copy] = [join(folder, 'file'), join(folder, 'copy')]
  for (let round = 0; round < 20; round++) {
    await writeFile(file, new Uint8Array(9_000_000))
    const copying = copyFileInUse(file, copy)
    // Round 0 cuts the file right after the call, round 19 only after nineteen turns of the event
    // loop, so the cut meets the copy at different stages.
    for (let turn = 0; turn < round; turn++) await nextTurn()
    truncateSync(file, 7)
    await copying
  }
  await rm(folder, { recursive: true })
})
