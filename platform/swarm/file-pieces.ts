import { hash } from 'node:crypto'
import { BLOCK_BYTES, blockHashes, HASH_BYTES, pieceHash, treeRoot } from './merkle.ts'
import { SHA1_BYTES, type TorrentFile, type TorrentInfo } from './torrent.ts'

/** A piece of a torrent, as far as it belongs to one file. */
export interface Piece {
  /** What peers call it. */
  readonly index: number
  /** Its whole length, and how much of it lies before the file. */
  readonly bytes: number
  readonly before: number
  /** The file's part. */
  readonly start: number
  readonly end: number
}

/** The pieces that one file is made of, and how each is checked. */
export class FilePieces {
  readonly list: readonly Piece[]
  readonly #digestOf: (piece: Piece, bytes: Buffer) => Buffer
  readonly #expected: (piece: Piece) => Buffer

  /** `layer` holds the hashes of the file's pieces, where the torrent has hash trees and more than one piece. */
  constructor(info: TorrentInfo, file: TorrentFile, layer: Buffer | undefined) {
    const { pieceLength, pieceDigests } = info
    const first = Math.floor(file.offset / pieceLength)
    const end = file.offset + file.bytes
    const lastByte = pieceDigests ? info.span : end
    const pieces: Piece[] = []
    for (let index = first; index * pieceLength < end; index++) {
      const from = index * pieceLength
      pieces.push({
        index,
        bytes: Math.min(pieceLength, lastByte - from),
        before: Math.max(0, file.offset - from),
        start: Math.max(0, from - file.offset),
        end: Math.min(from + pieceLength, end) - file.offset,
      })
    }
    this.list = file.bytes > 0 ? pieces : []
    if (pieceDigests) {
      this.#digestOf = (_, bytes) => hash('sha1', bytes, 'buffer')
      this.#expected = ({ index }) => pieceDigests.subarray(index * SHA1_BYTES, (index + 1) * SHA1_BYTES)
    } else if (file.bytes <= pieceLength) {
      this.#digestOf = (_, bytes) => treeRoot(blockHashes(bytes))
      this.#expected = () => file.piecesRoot!
    } else {
      if (!layer) throw new Error('the hashes of the pieces are missing')
      this.#digestOf = (_, bytes) => pieceHash(bytes, pieceLength)
      this.#expected = ({ index }) => layer.subarray((index - first) * HASH_BYTES, (index - first + 1) * HASH_BYTES)
    }
  }

  /** Whether a whole piece is the right one. */
  isRight(piece: Piece, bytes: Buffer): boolean {
    return bytes.length === piece.bytes && this.#digestOf(piece, bytes).equals(this.#expected(piece))
  }

  /**
   * The same for the file's part of it. At both ends of a file a piece may go on in its neighbours, and then nothing can be
   * said against the part.
   */
  mayBeRight(piece: Piece, part: Buffer): boolean {
    const length = piece.end - piece.start
    return part.length === length && (piece.bytes !== length || this.isRight(piece, part))
  }
}

/** Requests for a piece: peers hand out no more than a block at a time. */
export function blocksOf(piece: Piece): { offset: number; length: number }[] {
  const blocks = []
  for (let offset = 0; offset < piece.bytes; offset += BLOCK_BYTES) {
    blocks.push({ offset, length: Math.min(BLOCK_BYTES, piece.bytes - offset) })
  }
  return blocks
}
