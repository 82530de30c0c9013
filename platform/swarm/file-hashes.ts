import { mkdir, open, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pieceLengthFor } from './file-torrent.ts'
import { BLOCK_BYTES, blockHashes, pieceHash, rootOfPieces, sha256, treeRoot } from './merkle.ts'

export interface FileHashes {
  readonly bytes: number
  readonly modifiedMs: number
  readonly pieceLength: number
  readonly piecesRoot: Buffer
  /** One after the other; of a file that fits into a piece, only its root. */
  readonly pieceHashes: Buffer
}

export interface HashingOptions {
  readonly pieceLength?: number
  readonly signal?: AbortSignal
  /** Gets all of the file, in order. */
  readonly onBytes?: (bytes: Buffer) => void
}

/** Reads the whole file. */
export async function hashFile(path: string, options: HashingOptions = {}): Promise<FileHashes> {
  const file = await open(path)
  try {
    const { size: bytes, mtimeMs } = await file.stat()
    const pieceLength = options.pieceLength ?? pieceLengthFor(bytes)
    const chunk = Buffer.allocUnsafe(Math.max(READ_BYTES, pieceLength))
    const pieceHashes: Buffer[] = []
    for (let at = 0; at < bytes; ) {
      options.signal?.throwIfAborted()
      const wanted = Math.min(chunk.length, bytes - at)
      const read = chunk.subarray(0, await readFully(file, chunk.subarray(0, wanted), at))
      if (read.length < wanted) throw new Error(`${path} became shorter while it was read.`)
      options.onBytes?.(read)
      if (bytes <= pieceLength) pieceHashes.push(treeRoot(blockHashes(read)))
      else for (const piece of cut(read, pieceLength)) pieceHashes.push(pieceHash(piece, pieceLength))
      at += read.length
    }
    if (bytes === 0) pieceHashes.push(treeRoot(blockHashes(chunk.subarray(0, 0))))
    return withRoot({ bytes, modifiedMs: mtimeMs, pieceLength, pieceHashes: Buffer.concat(pieceHashes) })
  } finally {
    await file.close()
  }
}

/** A multiple of every piece length that is smaller. */
const READ_BYTES = 256 * BLOCK_BYTES

function* cut(bytes: Buffer, length: number) {
  for (let at = 0; at < bytes.length; at += length) yield bytes.subarray(at, at + length)
}

interface Readable {
  read(buffer: Buffer, offset: number, length: number, position: number): Promise<{ bytesRead: number }>
}

/** Gives how many bytes there were: fewer than asked only at the end of the file. */
export async function readFully(file: Readable, into: Buffer, position: number): Promise<number> {
  let filled = 0
  while (filled < into.length) {
    const { bytesRead } = await file.read(into, filled, into.length - filled, position + filled)
    if (bytesRead === 0) break
    filled += bytesRead
  }
  return filled
}

function withRoot(hashes: Omit<FileHashes, 'piecesRoot'>): FileHashes {
  const { bytes, pieceLength, pieceHashes } = hashes
  return { ...hashes, piecesRoot: bytes <= pieceLength ? pieceHashes : rootOfPieces(pieceHashes, pieceLength) }
}

/** Remembers hashes from run to run: reading all models again at every start would take minutes. */
export class HashStore {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Reads the file only when it has changed since the last time. */
  async hashesOf(path: string, options: Omit<HashingOptions, 'pieceLength'> = {}): Promise<FileHashes> {
    const known = await this.#recall(path)
    if (known) return known
    const hashes = await hashFile(path, options)
    await this.#remember(path, hashes).catch(({ message }: Error) => {
      console.error(`The hashes of ${path} can't be kept for the next time: ${message}`)
    })
    return hashes
  }

  /** The next one who asks gets them from the file itself. */
  forget(path: string): Promise<void> {
    return rm(this.#recordOf(path), { force: true })
  }

  #recordOf(path: string): string {
    return join(this.#folder, `${sha256(Buffer.from(path)).toString('hex').slice(0, 32)}.json`)
  }

  async #recall(path: string): Promise<FileHashes | undefined> {
    const { size, mtimeMs } = await stat(path)
    try {
      const record = JSON.parse(await readFile(this.#recordOf(path), 'utf8'))
      const { bytes, modifiedMs, pieceHashes } = record
      if (bytes !== size || modifiedMs !== mtimeMs) return
      return withRoot({
        bytes,
        modifiedMs,
        pieceLength: pieceLengthFor(bytes),
        pieceHashes: Buffer.from(pieceHashes, 'base64'),
      })
    } catch {
      // Not there, or damaged: both mean that the file has to be read.
      return
    }
  }

  async #remember(path: string, { bytes, modifiedMs, pieceHashes }: FileHashes) {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    const record = this.#recordOf(path)
    const draft = `${record}.${process.pid}.tmp`
    await writeFile(draft, JSON.stringify({ path, bytes, modifiedMs, pieceHashes: pieceHashes.toString('base64') }))
    await rename(draft, record)
    await this.#dropOldest()
  }

  async #dropOldest() {
    const names = await readdir(this.#folder)
    if (names.length <= MOST_RECORDS) return
    const records = names.map(async (name) => ({ name, age: (await stat(join(this.#folder, name))).mtimeMs }))
    const oldest = (await Promise.all(records)).sort((a, b) => a.age - b.age).slice(0, names.length - MOST_RECORDS)
    for (const { name } of oldest) await rm(join(this.#folder, name), { force: true })
  }
}

/** Twice as many files as the program shares at most. */
const MOST_RECORDS = 200
