/*
 * Turns what an index knows of a folder into one compact buffer and back. The encoder works out
 * the exact size first, then fills the buffer from front to back with a cursor: an 80-byte header,
 * the folders, the files. The decoder moves the same way, so order and width of the fields must
 * agree in both. The path helpers at the end work on index paths, where the root is the empty
 * name.
 */
import { byCodeUnits, depthOf } from './landmarks.ts'

/** All that an index knows of a folder. Paths are seen from it, with "/" between the names; it is itself "". */
export interface Snapshot {
  readonly merkleRoot: Uint8Array
  readonly simhash256: Uint8Array
  readonly folders: ReadonlyMap<string, FolderEntry>
  readonly files: ReadonlyMap<string, FileEntry>
}

export interface FolderEntry {
  /** Changes when a file comes or goes. 0 when it isn't known. */
  readonly mtimeNs: bigint
  /** Of everything below it. */
  readonly hash: Uint8Array
}

export interface FileEntry {
  readonly size: number
  readonly mtimeNs: bigint
  readonly hash: Uint8Array
  /** Git doesn't watch it. */
  readonly untracked: boolean
}

const magic = Buffer.from('VXMK\x01\0\0\0', 'latin1')
const hashSize = 32
/**
 * The magic takes 8 bytes, the two counts 4 each and the two hashes 32 each: 8 + 8 + 64 = 80.
 */
const headerSize = 80
/** What an entry takes beside its path. */
const folderSize = 2 + 8 + hashSize
const fileSize = 2 + 8 + 8 + 1 + hashSize

export function encodeMerkleBin({ files, folders, merkleRoot, simhash256 }: Snapshot): Buffer {
  // Counts bytes, not characters: "é" is one character but takes two bytes in UTF-8, and the
  // buffer can't grow later.
  const pathBytes = (paths: Iterable<string>) =>
    Iterator.from(paths).reduce((sum, path) => sum + Buffer.byteLength(path), 0)
  const size =
    headerSize +
    (folders.size * folderSize + pathBytes(folders.keys())) +
    (files.size * fileSize + pathBytes(files.keys()))
  const bytes = Buffer.alloc(size)
  bytes.set(magic)
  bytes.writeUInt32LE(folders.size, 8)
  bytes.writeUInt32LE(files.size, 12)
  bytes.set(merkleRoot, 16)
  bytes.set(simhash256, 48)
  let at = headerSize
  const writePath = (path: string) => {
    // The path goes in first, two bytes ahead, because the write tells its length in bytes. The
    // length then fills the gap; one above 65,535 throws.
    const length = bytes.write(path, at + 2)
    at = bytes.writeUInt16LE(length, at) + length
  }
  const writeHash = (hash: Uint8Array) => {
    bytes.set(hash, at)
    at += hashSize
  }
  for (const path of deepestFirst(folders.keys())) {
    const { hash, mtimeNs } = folders.get(path)!
    writePath(path)
    at = bytes.writeBigInt64LE(mtimeNs, at)
    writeHash(hash)
  }
  for (const [path, { hash, mtimeNs, size, untracked }] of files) {
    writePath(path)
    at = bytes.writeBigInt64LE(mtimeNs, at)
    at = bytes.writeDoubleLE(size, at)
    at = bytes.writeUInt8(untracked ? 1 : 0, at)
    writeHash(hash)
  }
  return bytes
}

/** Nothing for what isn't such a file, or only a part of one. */
export function decodeMerkleBin(bytes: Buffer): Snapshot | undefined {
  if (bytes.length < headerSize || !bytes.subarray(0, magic.length).equals(magic)) return
  let at = headerSize
  // Moves the cursor past a field and gives back where the field starts. Going beyond the end
  // throws, which the catch below turns into undefined.
  const take = (length: number) => {
    at += length
    if (at > bytes.length) throw new RangeError('The file is cut off.')
    return at - length
  }
  const readPath = () => {
    const length = bytes.readUInt16LE(take(2))
    const start = take(length)
    return bytes.toString('utf8', start, start + length)
  }
  const readHash = () => {
    const start = take(hashSize)
    // A view into the buffer, not a copy, so the buffer must stay unchanged while the snapshot is
    // in use.
    return bytes.subarray(start, start + hashSize)
  }
  const folders = new Map<string, FolderEntry>()
  const files = new Map<string, FileEntry>()
  try {
    for (let left = bytes.readUInt32LE(8); left > 0; left--) {
      folders.set(readPath(), { mtimeNs: bytes.readBigInt64LE(take(8)), hash: readHash() })
    }
    for (let left = bytes.readUInt32LE(12); left > 0; left--) {
      // The properties are read from the buffer in the order they stand here, so sorting them
      // differently would break the format.
      files.set(readPath(), {
        mtimeNs: bytes.readBigInt64LE(take(8)),
        size: bytes.readDoubleLE(take(8)),
        untracked: bytes.readUInt8(take(1)) === 1,
        hash: readHash(),
      })
    }
  } catch {
    return
  }
  return { merkleRoot: bytes.subarray(16, 48), simhash256: bytes.subarray(48, headerSize), folders, files }
}

export function deepestFirst(paths: Iterable<string>): string[] {
  // The root has the depth of what lies in it, but stands above.
  const depth = (path: string) => (path ? depthOf(path) : -1)
  // Gives "src/deep", then "src", then "". Whoever goes through the list meets a folder after all
  // that lies below it; equal depths are ordered by name, so the result doesn't depend on the
  // input's order.
  return [...paths].sort((a, b) => depth(b) - depth(a) || byCodeUnits(a, b))
}

/**
 * "src/a.ts" gives "src" and "README.md" gives "". The root is its own parent, so a walk upwards
 * has to stop at "".
 */
export const parentOf = (path: string) => path.slice(0, Math.max(path.lastIndexOf('/'), 0))
export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
