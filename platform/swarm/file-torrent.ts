import bencode from 'bencode'
import type { FileHashes } from './file-hashes.ts'
import { BLOCK_BYTES, HASH_BYTES, sha256 } from './merkle.ts'

/** Keeps lists of pieces small enough to be shown and sent around. */
const MOST_PIECES = 16_384

/** All who share a file cut it alike, so that they meet under one info-hash. */
export function pieceLengthFor(bytes: number): number {
  let length = BLOCK_BYTES
  while (bytes / length > MOST_PIECES) length *= 2
  return length
}

/** The `info` of a torrent of the second version. A single file has the torrent's own name. */
export function makeInfo(name: string, files: Readonly<Record<string, FileHashes>>, pieceLength: number) {
  const tree = Object.entries(files).map(([path, { bytes, piecesRoot }]) => [
    path,
    { '': { length: bytes, 'pieces root': piecesRoot } },
  ])
  const raw = Buffer.from(
    bencode.encode({ 'file tree': Object.fromEntries(tree), 'meta version': 2, name, 'piece length': pieceLength }),
  )
  return { raw, btmh: sha256(raw).toString('hex') }
}

/** A `.torrent` file around such an `info`. */
export function makeTorrentFile(info: Buffer, files: readonly FileHashes[]): Buffer {
  const layers = new Map(
    files
      .filter(({ pieceHashes }) => pieceHashes.length > HASH_BYTES)
      .sort((a, b) => Buffer.compare(a.piecesRoot, b.piecesRoot))
      .map(({ piecesRoot, pieceHashes }) => [piecesRoot.toString('hex'), [piecesRoot, pieceHashes]]),
  )
  return Buffer.concat([
    Buffer.from('d4:info'),
    info,
    // The keys are bytes and must be in their order, which the encoder only keeps for text.
    Buffer.from('12:piece layersd'),
    ...[...layers.values()].flat().map((bytes) => bencode.encode(bytes)),
    Buffer.from('ee'),
  ])
}
