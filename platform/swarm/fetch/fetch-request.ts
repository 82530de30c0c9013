import type { GateTarget } from '../header-gate.ts'

/** A file to be fetched, and all that is known of it. Texts are empty and numbers 0 when not known. */
export interface FetchRequest {
  readonly out: string
  /** The file comes to `out` when it is whole; otherwise `out` is the part file, which the caller looks at. */
  readonly isFinal: boolean
  readonly url: string
  readonly magnet: string
  readonly torrentPath: string
  /** Which file of the torrent. */
  readonly pathInRepo: string
  readonly expectedBytes: number
  /** Only the file's beginning is wanted, up to and with this byte. */
  readonly lastByte?: number
  readonly sha256: string
  readonly piecesRoot: string
  /** A torrent of just this file, and one of its whole repository. */
  readonly btmh: string
  readonly repoBtih: string
  readonly gate: GateTarget
  /** The web server first, and peers only without it. */
  readonly hfFirst: boolean
  readonly swarmOnly: boolean
  /** How long the web server waits for peers that know the torrent. */
  readonly graceMs: number
  readonly peers: readonly string[]
}
