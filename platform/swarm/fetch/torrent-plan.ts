import { FilePieces } from '../file-pieces.ts'
import type { Gathering } from '../peers/gathering.ts'
import { askForPieceHashes } from '../peers/hashes.ts'
import { askForInfo } from '../peers/metadata.ts'
import type { Peer } from '../peers/peer.ts'
import { findFile, readTorrentInfo, type Torrent, type TorrentFile, type TorrentInfo } from '../torrent.ts'

/** All that is needed to fetch a file from strangers. */
export interface TorrentPlan {
  readonly info: TorrentInfo
  readonly file: TorrentFile
  readonly pieces: FilePieces
}

/** What a download knows of a torrent at first. */
export interface Topic {
  readonly btih: string
  readonly btmh: string
  readonly trackers: readonly string[]
  readonly peers: readonly string[]
  readonly torrent?: Torrent
}

/** What the person has asked for, which a torrent has to hold. */
export interface Wanted {
  readonly path?: string
  readonly bytes: number
  readonly piecesRoot: string
}

/** Nothing when the torrent file leaves out the hashes of the pieces. Then peers are asked for them. */
export function planOf({ info, pieceLayers }: Torrent, wanted: Wanted): TorrentPlan | undefined {
  const file = chooseFile(info, wanted)
  const layer = file.piecesRoot && pieceLayers.get(file.piecesRoot.toString('hex'))
  return needsLayer(info, file) && !layer ? undefined : { info, file, pieces: new FilePieces(info, file, layer) }
}

/** Asks everybody who comes, until one has told all. */
export function learnPlan(
  topic: Topic,
  wanted: Wanted,
  gathering: Gathering,
  signal: AbortSignal,
): Promise<TorrentPlan> {
  return new Promise((resolve, reject) => {
    const ask = async (peer: Peer) => {
      try {
        const info = topic.torrent?.info ?? readTorrentInfo(await askForInfo(peer, topic, signal))
        const file = readOrEnd(() => chooseFile(info, wanted))
        if (!file) return
        const needs = needsLayer(info, file)
        const layer = needs ? await askForPieceHashes(peer, file, info.pieceLength, signal) : undefined
        resolve({ info, file, pieces: new FilePieces(info, file, layer) })
        gathering.off('peer', ask)
      } catch {
        // The next one may know more.
      }
    }
    /** All peers have the same torrent, so it would go on like this for ever. */
    const readOrEnd = <T>(read: () => T) => {
      try {
        return read()
      } catch (error) {
        reject(error)
      }
    }
    gathering.on('peer', ask)
    for (const peer of gathering.peers) void ask(peer)
  })
}

const needsLayer = ({ pieceDigests, pieceLength }: TorrentInfo, { bytes }: TorrentFile) =>
  !pieceDigests && bytes > pieceLength

function chooseFile(info: TorrentInfo, { path, bytes, piecesRoot }: Wanted): TorrentFile {
  const file = findFile(info, path)
  if (bytes > 0 && file.bytes !== bytes) {
    throw new Error(`${file.path} has ${file.bytes} bytes in the torrent, expected ${bytes}.`)
  }
  if (piecesRoot && file.piecesRoot && file.piecesRoot.toString('hex') !== piecesRoot) {
    throw new Error(`${file.path} is another file in the torrent than the one asked for.`)
  }
  return file
}
