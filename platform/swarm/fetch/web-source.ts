/*
 * Reads pieces one after the other from a web file, checks each as it arrives, and keeps one
 * position that tells how far a running fetch has come.
 */
import type { FilePieces, Piece } from '../file-pieces.ts'
import type { PieceSource } from './piece-download.ts'
import { type WebFile, WebFileError } from './web-file.ts'

/** Pieces from a web server, which has them all. */
export class WebSource implements PieceSource {
  readonly kind = 'hf'
  readonly #file: WebFile
  readonly #pieces: FilePieces
  #position = 0

  constructor(file: WebFile, pieces: FilePieces) {
    this.#file = file
    this.#pieces = pieces
  }

  has(): boolean {
    return true
  }

  /**
   * At position 300, the piece from 100 to 200 counts 100 bytes and the one from 400 to 500 counts
   * 0.
   */
  received({ start, end }: Piece): number {
    return Math.min(Math.max(0, this.#position - start), end - start)
  }

  async fetch(pieces: readonly Piece[], signal: AbortSignal): Promise<Buffer[]> {
    const parts: Buffer[] = []
    for (const piece of pieces) {
      this.#position = piece.start
      const part = await this.#file.read(piece.start, piece.end - piece.start, signal)
      this.#position = piece.end
      // One wrong piece fails the whole call, parts already read included.
      if (!this.#pieces.mayBeRight(piece, part)) {
        throw new WebFileError(`The file at ${new URL(this.#file.url).host} isn't the one of the torrent.`)
      }
      parts.push(part)
    }
    return parts
  }
}
