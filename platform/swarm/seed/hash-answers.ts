import type { FileHandle } from 'node:fs/promises'
import { type FileHashes, readFully } from '../file-hashes.ts'
import { BLOCK_BYTES, blockHashes, HASH_BYTES, pieceHeight, treeLayers, zeroHash } from '../merkle.ts'
import type { HashRequest } from '../peers/hashes.ts'

const MOST_HASHES = 512

/** Answers requests for parts of a file's hash tree. Above the pieces it is kept, below them read from the file. */
export class HashAnswers {
  readonly #hashes: FileHashes
  readonly #file: FileHandle
  /** From the pieces up to the root. */
  #kept: Buffer[] | undefined

  constructor(hashes: FileHashes, file: FileHandle) {
    this.#hashes = hashes
    this.#file = file
  }

  async answer(request: HashRequest): Promise<Buffer | undefined> {
    const { root, level, index, count, proofLevels } = request
    const { piecesRoot, pieceLength, pieceHashes } = this.#hashes
    const height = pieceHeight(pieceLength)
    this.#kept ??= treeLayers(pieceHashes, zeroHash(height))
    const kept = this.#kept
    const top = height + kept.length - 1
    const ownLevels = Math.log2(count)
    const blocks = count * 2 ** level
    const isSound =
      [level, index, count, proofLevels].every((number) => number >= 0) &&
      root.equals(piecesRoot) &&
      count >= 2 &&
      count <= MOST_HASHES &&
      Number.isInteger(ownLevels) &&
      index % count === 0 &&
      index * 2 ** level + blocks <= 2 ** top &&
      level + proofLevels < top
    const isCheap = level >= height || blocks <= Math.max(MOST_HASHES, pieceLength / BLOCK_BYTES)
    if (!isSound || !isCheap) return

    const below = level < height ? await this.#readTree(index * 2 ** level, blocks) : undefined
    const hashAt = (at: number, position: number, length = 1) => {
      const layer = at < height ? below!.layers[at]! : kept[at - height]!
      const start = position - (at < height ? below!.firstBlock / 2 ** at : 0)
      return layer.subarray(start * HASH_BYTES, (start + length) * HASH_BYTES)
    }
    const answer = [hashAt(level, index, count)]
    // Up to the one node above all of these, everybody can work out the way alone. From there on its neighbours are needed.
    for (let up = ownLevels; up <= proofLevels; up++) answer.push(hashAt(level + up, Math.floor(index / 2 ** up) ^ 1))
    return Buffer.concat(answer)
  }

  /** The hashes below those pieces that hold these blocks. */
  async #readTree(block: number, count: number) {
    const perPiece = this.#hashes.pieceLength / BLOCK_BYTES
    const firstBlock = Math.floor(block / perPiece) * perPiece
    const blocks = Math.max(count, perPiece)
    const start = firstBlock * BLOCK_BYTES
    const bytes = Buffer.alloc(Math.max(0, Math.min(blocks * BLOCK_BYTES, this.#hashes.bytes - start)))
    await readFully(this.#file, bytes, start)
    const hashes = bytes.length > 0 ? blockHashes(bytes) : Buffer.alloc(0)
    return { firstBlock, layers: treeLayers(hashes, zeroHash(0), blocks) }
  }
}
