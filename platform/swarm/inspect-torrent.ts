/*
 * Reads a torrent file from disk and reports what it holds, with hashes as hex text.
 */
import { readFile } from 'node:fs/promises'
import type { CommandLine } from './command-line.ts'
import type { TorrentReport } from './records.ts'
import { readTorrent } from './torrent.ts'

/** What a torrent file would bring. */
export async function inspectTorrent({ rest: [path] }: CommandLine): Promise<TorrentReport> {
  if (!path) throw new Error('The path of a torrent file is missing.')
  const { info, pieceLayers } = readTorrent(await readFile(path))
  // A file that fits into one piece has its root as its only hash, so just longer ones need a
  // layer. When there are none, `every` below holds for the empty list.
  const needLayers = info.files.filter(({ piecesRoot, bytes }) => piecesRoot && bytes > info.pieceLength)
  return {
    ok: true,
    name: info.name,
    edition: info.edition,
    pieceLength: info.pieceLength,
    totalBytes: info.files.reduce((sum, { bytes }) => sum + bytes, 0),
    hasPieceLayers: info.edition !== 'v1' && needLayers.every(({ piecesRoot }) => pieceLayers.has(hexOf(piecesRoot))),
    btih: info.btih,
    btmh: info.btmh,
    files: info.files.map(({ path, bytes, piecesRoot }) => ({ path, bytes, piecesRoot: hexOf(piecesRoot) })),
  }
}

/**
 * Piece layers are looked up by this same hex text.
 */
const hexOf = (bytes: Buffer | undefined) => bytes?.toString('hex') ?? ''
