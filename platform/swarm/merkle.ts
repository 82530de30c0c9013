import { hash } from 'node:crypto'

/** BitTorrent's second version hashes files in blocks of this size, and peers ask for as much at a time. */
export const BLOCK_BYTES = 16_384
export const HASH_BYTES = 32

export const sha256 = (bytes: Uint8Array): Buffer => hash('sha256', bytes, 'buffer')

/** The hashes of each block, in one buffer. An empty file has one, the hash of nothing. */
export function blockHashes(bytes: Uint8Array): Buffer {
  const count = Math.max(1, Math.ceil(bytes.length / BLOCK_BYTES))
  const hashes = Buffer.allocUnsafe(count * HASH_BYTES)
  for (let block = 0; block < count; block++) {
    sha256(bytes.subarray(block * BLOCK_BYTES, (block + 1) * BLOCK_BYTES)).copy(hashes, block * HASH_BYTES)
  }
  return hashes
}

/**
 * The layers of a hash tree, lowest first, the root last. A layer is filled up to `width`, or the next power of two, with
 * `padding`: what a tree over nothing but zero blocks has at that height.
 */
export function treeLayers(hashes: Uint8Array, padding = zeroHash(0), width = 1): Buffer[] {
  while (width * HASH_BYTES < hashes.length) width *= 2
  const lowest = Buffer.alloc(width * HASH_BYTES, padding)
  lowest.set(hashes)
  const layers = [lowest]
  for (let layer = lowest; layer.length > HASH_BYTES; ) {
    const above = Buffer.allocUnsafe(layer.length / 2)
    for (let at = 0; at < layer.length; at += 2 * HASH_BYTES) {
      sha256(layer.subarray(at, at + 2 * HASH_BYTES)).copy(above, at / 2)
    }
    layers.push(above)
    layer = above
  }
  return layers
}

export const treeRoot = (hashes: Uint8Array, padding?: Buffer, width?: number): Buffer =>
  treeLayers(hashes, padding, width).at(-1)!

/** The root of a tree of this height over zero blocks, whose lowest hashes are zeros and not hashes of zeros. */
export function zeroHash(height: number): Buffer {
  let zero: Buffer = Buffer.alloc(HASH_BYTES)
  for (let level = 0; level < height; level++) zero = sha256(Buffer.concat([zero, zero]))
  return zero
}

/** How many levels above the blocks the hash of a piece stands. */
export const pieceHeight = (pieceLength: number): number => Math.log2(pieceLength / BLOCK_BYTES)

/** What stands for a piece in the piece layer. */
export const pieceHash = (piece: Uint8Array, pieceLength: number): Buffer =>
  treeRoot(blockHashes(piece), zeroHash(0), pieceLength / BLOCK_BYTES)

/** A file's root from the hashes of its pieces. One that fits into a piece has the root of just its blocks. */
export const rootOfPieces = (pieceHashes: Uint8Array, pieceLength: number): Buffer =>
  treeRoot(pieceHashes, zeroHash(pieceHeight(pieceLength)))
