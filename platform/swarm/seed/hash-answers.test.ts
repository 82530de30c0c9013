/*
 * Compares the answers of `HashAnswers` with a complete tree built from the same random bytes in
 * memory. Requests on different levels have to return the matching hashes, followed by the
 * neighbours on the way up, and requests that don't fit the tree have to return nothing.
 */
import { randomBytes } from 'node:crypto'
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hashFile } from '../file-hashes.ts'
import { blockHashes, HASH_BYTES, treeLayers } from '../merkle.ts'
import { HashAnswers } from './hash-answers.ts'

test('any part of the tree comes with the way to its root', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'hashes-'))
  const path = join(folder, 'file')
  // 22 blocks in six pieces, so that the tree has 32 leaves. The last piece isn't full.
  const bytes = randomBytes(350_000)
  await writeFile(path, bytes)
  // Four blocks make a piece, so level 2 holds the pieces: lower levels are read from the file,
  // the others come from the kept hashes.
  const hashes = await hashFile(path, { pieceLength: 65_536 })
  const tree = treeLayers(blockHashes(bytes))
  expect(hashes.piecesRoot).toEqual(tree.at(-1))

  const file = await open(path)
  const answers = new HashAnswers(hashes, file)
  const ask = (level: number, index: number, count: number, proofLevels: number) =>
    answers.answer({ root: hashes.piecesRoot, level, index, count, proofLevels })
  /** As `level:position`. */
  const part = (...places: string[]) => {
    const found = places.map((place) => {
      const [level = 0, position = 0] = place.split(':').map(Number)
      return tree[level]!.subarray(position * HASH_BYTES, (position + 1) * HASH_BYTES)
    })
    return Buffer.concat(found)
  }
  expect(await ask(2, 0, 2, 0)).toEqual(part('2:0', '2:1'))
  expect(await ask(2, 0, 2, 2)).toEqual(part('2:0', '2:1', '3:1', '4:1'))
  // These four already give node 4:1, so the first neighbour needed is 4:0.
  expect(await ask(2, 4, 4, 2)).toEqual(part('2:4', '2:5', '2:6', '2:7', '4:0'))
  expect(await ask(0, 4, 4, 4)).toEqual(part('0:4', '0:5', '0:6', '0:7', '2:0', '3:1', '4:1'))
  // Block 21 is the last one, so the neighbour 1:11 stands for padding alone.
  expect(await ask(0, 20, 2, 1)).toEqual(part('0:20', '0:21', '1:11'))
  // In turn: a proof that reaches the root, a start that isn't a multiple of the count, a count
  // that is no power of two, a place past the eight nodes of level 2, a negative level, and too
  // many hashes.
  const wrong = [
    [2, 0, 2, 3],
    [2, 1, 2, 0],
    [2, 0, 3, 0],
    [2, 8, 8, 0],
    [-1, 0, 2, 0],
    [0, 0, 1024, 0],
  ]
  for (const [level = 0, index = 0, count = 0, proofLevels = 0] of wrong) {
    expect(await ask(level, index, count, proofLevels)).toBeUndefined()
  }
  await file.close()
  await rm(folder, { recursive: true })
})
