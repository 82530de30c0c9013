import { hash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { BLOCK_BYTES, HASH_BYTES, sha256, treeLayers } from '#platform/swarm/merkle.ts'
import type { SwarmXpBlockProof, SwarmXpChallenge } from '#shared/contracts/swarm-xp.ts'

/** The hash tree of a file, by which somebody else can check any of its blocks. */
export interface SwarmXpFileIndex {
  readonly bytes: number
  readonly modifiedMs: number
  readonly totalBlocks: number
  readonly piecesRoot: string
  /** From the blocks up to the root, each one hash after the other: there are millions of them. */
  readonly layers: readonly Uint8Array[]
}

const READ_BLOCKS = 64

/** Reads the whole file, which takes minutes for large ones: callers start it in a thread. */
export async function indexSwarmXpFile(path: string): Promise<SwarmXpFileIndex> {
  const file = await open(path)
  try {
    const found = await file.stat()
    if (!found.isFile()) throw new Error(`Swarm XP proof target is not a regular file: ${path}`)
    const { size: bytes, mtimeMs: modifiedMs } = found
    const totalBlocks = Math.max(1, Math.ceil(bytes / BLOCK_BYTES))
    const hashes = Buffer.alloc(totalBlocks * HASH_BYTES)
    if (bytes === 0) sha256(hashes.subarray(0, 0)).copy(hashes)
    const chunk = Buffer.allocUnsafe(READ_BLOCKS * BLOCK_BYTES)
    for (let block = 0; block * BLOCK_BYTES < bytes; block += READ_BLOCKS) {
      const at = block * BLOCK_BYTES
      const wanted = chunk.subarray(0, Math.min(chunk.length, bytes - at))
      await readWhole(file, wanted, at, block)
      for (let start = 0; start < wanted.length; start += BLOCK_BYTES) {
        sha256(wanted.subarray(start, start + BLOCK_BYTES)).copy(hashes, (at + start) / (BLOCK_BYTES / HASH_BYTES))
      }
    }
    const layers = treeLayers(hashes)
    return { bytes, modifiedMs, totalBlocks, layers, piecesRoot: layers.at(-1)!.toString('hex') }
  } finally {
    await file.close()
  }
}

/** The blocks that somebody asks for, each with what leads from it to the root. */
export async function proveBlocks(
  path: string,
  index: SwarmXpFileIndex,
  { blockIndices, piecesRoot }: Pick<SwarmXpChallenge, 'blockIndices' | 'piecesRoot'>,
): Promise<SwarmXpBlockProof[]> {
  if (index.piecesRoot !== piecesRoot) {
    throw new Error(`Local file piecesRoot mismatch: expected ${piecesRoot}, got ${index.piecesRoot}`)
  }
  const file = await open(path)
  try {
    const proofs: SwarmXpBlockProof[] = []
    for (const blockIndex of blockIndices) {
      if (blockIndex < 0 || blockIndex >= index.totalBlocks) {
        throw new Error(`Challenge block index ${blockIndex} out of bounds (total ${index.totalBlocks})`)
      }
      const at = blockIndex * BLOCK_BYTES
      const block = Buffer.alloc(Math.min(BLOCK_BYTES, index.bytes - at))
      await readWhole(file, block, at, blockIndex)
      proofs.push({ blockIndex, blockBase64: block.toString('base64'), siblings: siblingsOf(index, blockIndex) })
    }
    return proofs
  } finally {
    await file.close()
  }
}

interface Readable {
  read(buffer: Buffer, offset: number, length: number, position: number): Promise<{ bytesRead: number }>
}

async function readWhole(file: Readable, into: Buffer, position: number, block: number) {
  for (let filled = 0; filled < into.length; ) {
    const { bytesRead } = await file.read(into, filled, into.length - filled, position + filled)
    if (bytesRead === 0) throw new Error(`Short read at block ${block}: expected ${into.length}, got ${filled}`)
    filled += bytesRead
  }
}

const siblingsOf = ({ layers }: SwarmXpFileIndex, blockIndex: number): string[] =>
  layers.slice(0, -1).map((layer, height) => {
    const sibling = (Math.floor(blockIndex / 2 ** height) ^ 1) * HASH_BYTES
    return Buffer.from(layer.subarray(sibling, sibling + HASH_BYTES)).toString('hex')
  })

/** Binds the signed answer to its proofs. */
export const swarmXpProofDigest = (proofs: readonly SwarmXpBlockProof[]): string =>
  hash(
    'sha256',
    proofs.map(({ blockBase64, blockIndex, siblings }) => `${blockIndex}:${blockBase64}:${siblings}`).join('|'),
  )
