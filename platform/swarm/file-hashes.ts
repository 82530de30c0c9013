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

interface RememberedHashes extends FileHashes {
  /** The file was found to have other bytes, though nobody has saved it since. */
  readonly isDamaged: boolean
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
    if (known?.isDamaged) throw damaged()
    return known ?? this.readAgain(path, options)
  }

  /** Reads the file, whatever is remembered of it. Fails when it isn't what it was and nobody has saved it since. */
  async readAgain(path: string, options: Omit<HashingOptions, 'pieceLength'> = {}): Promise<FileHashes> {
    const hashes = await hashFile(path, options)
    const known = await this.#recall(path)
    const isDamaged = known !== undefined && !known.pieceHashes.equals(hashes.pieceHashes)
    await this.#remember(path, { ...(isDamaged ? known : hashes), isDamaged }).catch(({ message }: Error) => {
      console.error(`The hashes of ${path} can't be kept for the next time: ${message}`)
    })
    if (isDamaged) throw damaged()
    return hashes
  }

  #recordOf(path: string): string {
    return join(this.#folder, `${sha256(Buffer.from(path)).toString('hex').slice(0, 32)}.json`)
  }

  async #recall(path: string): Promise<RememberedHashes | undefined> {
    const { size, mtimeMs } = await stat(path)
    try {
      const record = JSON.parse(await readFile(this.#recordOf(path), 'utf8'))
      const { bytes, modifiedMs, pieceHashes, isDamaged = false } = record
      if (bytes !== size || modifiedMs !== mtimeMs) return
      const pieceLength = pieceLengthFor(bytes)
      return {
        ...withRoot({ bytes, modifiedMs, pieceLength, pieceHashes: Buffer.from(pieceHashes, 'base64') }),
        isDamaged,
      }
    } catch {
      // Not there, or damaged: both mean that the file has to be read.
      return
    }
  }

  async #remember(path: string, { bytes, modifiedMs, pieceHashes, isDamaged }: RememberedHashes) {
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    const record = this.#recordOf(path)
    const draft = `${record}.${process.pid}.tmp`
    const text = { path, bytes, modifiedMs, pieceHashes: pieceHashes.toString('base64'), isDamaged }
    await writeFile(draft, JSON.stringify(text))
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

const damaged = () => new Error("The file is damaged: it isn't what it was.")

/** Twice as many files as the program shares at most. */
const MOST_RECORDS = 200
