import { hash } from 'node:crypto'
import type { Bencoded } from 'bencode'
import { bytesOf, countOf, decodeDictionary, isDictionary, listOf, rawEntry, textOf } from './bencode.ts'
import { BLOCK_BYTES, HASH_BYTES, rootOfPieces, sha256 } from './merkle.ts'

/** What a torrent is made of. Peers hand it out to whoever knows its hash. */
export interface TorrentInfo {
  readonly name: string
  /** `hybrid` is known by both hashes. */
  readonly edition: 'v1' | 'v2' | 'hybrid'
  /** The bytes that the info-hashes are digests of. */
  readonly raw: Buffer
  readonly btih: string
  readonly btmh: string
  /** Only its own trackers may tell who has it. */
  readonly isPrivate: boolean
  readonly pieceLength: number
  readonly files: readonly TorrentFile[]
  /** Length of all files, laid end to end as the pieces see them. */
  readonly span: number
  /** SHA-1 of each piece; the second version has hash trees instead. */
  readonly pieceDigests?: Buffer
}

export interface TorrentFile {
  /** Below the torrent's folder, with `/`. */
  readonly path: string
  readonly bytes: number
  /** Where it begins in what the pieces are cut from. */
  readonly offset: number
  readonly piecesRoot?: Buffer
}

/** A `.torrent` file. */
export interface Torrent {
  readonly info: TorrentInfo
  readonly trackers: readonly string[]
  readonly webSeeds: readonly string[]
  /** Hashes of the pieces of each file, by the file's root in hex. Only those that lead to the root. */
  readonly pieceLayers: ReadonlyMap<string, Buffer>
}

export function readTorrent(bytes: Uint8Array): Torrent {
  const torrent = decodeDictionary(bytes)
  const raw = rawEntry(bytes, 'info')
  if (!raw) throw new Error('the torrent has no "info"')
  const info = readTorrentInfo(raw)
  const tiers = listOf(torrent['announce-list']).flatMap(listOf).map(textOf)
  const seeds = torrent['url-list']
  return {
    info,
    trackers: [...new Set([...tiers, textOf(torrent.announce)])].filter(Boolean),
    webSeeds: (Array.isArray(seeds) ? seeds : [seeds]).map(textOf).filter((url) => /^https?:/i.test(url)),
    pieceLayers: readPieceLayers(torrent['piece layers'], info),
  }
}

export function readTorrentInfo(raw: Buffer): TorrentInfo {
  const info = decodeDictionary(raw)
  const pieceLength = countOf(info['piece length'])
  const name = textOf(info.name)
  const isSecond = info['meta version'] === 2
  const pieceDigests = bytesOf(info.pieces)
  if (!isSecond && !pieceDigests) throw new Error('the torrent has neither pieces nor hash trees')
  if (pieceLength === 0 || (isSecond && !isPieceLength(pieceLength))) throw new Error('the torrent has no piece length')
  const files = isSecond ? filesOfTree(info['file tree'], pieceLength) : filesOfList(info, name)
  const last = files.at(-1)
  const span = last ? last.offset + last.bytes : 0
  if (!isSecond && pieceDigests!.length !== Math.ceil(span / pieceLength) * SHA1_BYTES) {
    throw new Error('the torrent has another number of pieces than its files need')
  }
  return {
    name,
    edition: isSecond ? (pieceDigests ? 'hybrid' : 'v2') : 'v1',
    raw,
    btih: pieceDigests ? hash('sha1', raw) : '',
    btmh: isSecond ? sha256(raw).toString('hex') : '',
    isPrivate: info.private === 1,
    pieceLength,
    // Padding only moves what follows it.
    files: files.filter(({ path }) => path !== PADDING),
    span,
    ...(isSecond ? {} : { pieceDigests }),
  }
}

export const SHA1_BYTES = 20
const PADDING = ''
const isPieceLength = (length: number) => length >= BLOCK_BYTES && Number.isInteger(Math.log2(length))

/** In the second version every file begins with a piece of its own. */
function filesOfTree(tree: Bencoded | undefined, pieceLength: number): TorrentFile[] {
  const files: TorrentFile[] = []
  let offset = 0
  const walk = (node: Bencoded | undefined, path: readonly string[]) => {
    if (!isDictionary(node)) throw new Error('the file tree of the torrent is damaged')
    // An object doesn't keep the order of names that look like numbers.
    for (const name of Object.keys(node).sort((a, b) => Buffer.compare(Buffer.from(a), Buffer.from(b)))) {
      if (name !== '') {
        walk(node[name], [...path, name])
        continue
      }
      const file = node[name]
      if (!isDictionary(file)) throw new Error('the file tree of the torrent is damaged')
      const bytes = countOf(file.length)
      const piecesRoot = bytesOf(file['pieces root'])
      if (bytes > 0 && piecesRoot?.length !== HASH_BYTES) throw new Error('a file of the torrent has no hash tree')
      files.push({ path: path.join('/'), bytes, offset, piecesRoot })
      offset += Math.ceil(bytes / pieceLength) * pieceLength
    }
  }
  walk(tree, [])
  return files
}

function filesOfList(info: { [key: string]: Bencoded }, name: string): TorrentFile[] {
  if (!info.files) return [{ path: name, bytes: countOf(info.length), offset: 0 }]
  let offset = 0
  return listOf(info.files).map((file) => {
    if (!isDictionary(file)) throw new Error('the file list of the torrent is damaged')
    const bytes = countOf(file.length)
    const path = textOf(file.attr).includes('p') ? PADDING : listOf(file.path).map(textOf).join('/')
    offset += bytes
    return { path, bytes, offset: offset - bytes }
  })
}

function readPieceLayers(layers: Bencoded | undefined, info: TorrentInfo): Map<string, Buffer> {
  const found = new Map<string, Buffer>()
  if (!isDictionary(layers)) return found
  for (const { piecesRoot, bytes } of info.files) {
    if (!piecesRoot || bytes <= info.pieceLength) continue
    const root = piecesRoot.toString('hex')
    // Keys are bytes, which the decoder gives as text when they happen to be some, and in hex otherwise.
    const layer = bytesOf(layers[root] ?? layers[piecesRoot.toString()])
    if (layer && isPieceLayer(layer, piecesRoot, bytes, info.pieceLength)) found.set(root, layer)
  }
  return found
}

/** Whether these are the hashes of the pieces of the file with this root. */
export const isPieceLayer = (layer: Buffer, piecesRoot: Buffer, bytes: number, pieceLength: number): boolean =>
  layer.length === Math.ceil(bytes / pieceLength) * HASH_BYTES && rootOfPieces(layer, pieceLength).equals(piecesRoot)

/** Files that hold models; of several in a torrent the first such one is meant. */
const MODEL_FILE = /\.(gguf|safetensors|bin|onnx)$/i

/** The file that a download is for, by its path or the end of it. */
export function findFile(info: TorrentInfo, path: string | undefined): TorrentFile {
  const { files } = info
  const found = path
    ? (files.find((file) => file.path === path) ??
      files.find((file) => file.path.endsWith(`/${path}`) || path.endsWith(`/${file.path}`)) ??
      // The torrent of one file may know it by another name than the repository.
      (files.length === 1 ? files[0] : undefined))
    : (files.find((file) => MODEL_FILE.test(file.path)) ?? files[0])
  if (!found) throw new Error(path ? `The torrent has no file "${path}".` : 'The torrent has no files.')
  return found
}

/** Where web servers that share the torrent have this file. */
export function webSeedsOf({ info, webSeeds }: Torrent, file: TorrentFile): string[] {
  const isAlone = info.files.length === 1 && file.path === info.name
  const path = (isAlone ? [info.name] : [info.name, ...file.path.split('/')]).map(encodeURIComponent).join('/')
  return webSeeds.map((url) => (url.endsWith('/') ? url + path : isAlone ? url : `${url}/${path}`))
}
