/*
 * Makes the hashes by which the index compares files, folders and whole workspaces. A file's git
 * blob id goes with its path into a leaf hash, and leaf hashes go into folder hashes from the
 * deepest folder up, so a change reaches the root through each folder above it. `ChangedFolders`
 * tells `computeDirectoryHashes` which hashes of an older snapshot must not be reused. The
 * similarity hashes serve another end: similar sets give hashes that differ in few bits, which
 * `hammingDistance256` counts.
 */
import { createHash, hash } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { byCodeUnits } from './landmarks.ts'
import { deepestFirst, type FileEntry, type FolderEntry, nameOf, parentOf, type Snapshot } from './snapshot.ts'

const simhashBits = 256
/**
 * One buffer can serve each call, since reading is synchronous and `update` has taken in the bytes
 * before the next read overwrites them.
 */
const chunk = Buffer.alloc(1024 * 1024)

/** The id that git gives a file's content. Read piece by piece, since a file may be larger than the memory. */
export function gitBlobSha1(file: string): string {
  const descriptor = openSync(file, 'r')
  try {
    const { size } = fstatSync(descriptor)
    // Git hashes the type and the size in bytes before the content, so the size must be known
    // before the first read.
    const sha1 = createHash('sha1').update(`blob ${size}\0`)
    for (let read = readSync(descriptor, chunk); read > 0; read = readSync(descriptor, chunk)) {
      sha1.update(chunk.subarray(0, read))
    }
    return sha1.digest('hex')
  } finally {
    closeSync(descriptor)
  }
}

export const fileLeafHash = (path: string, blobId: string): Uint8Array =>
  hash('sha256', `vxfile:v1:${path}\0${blobId}`, 'buffer')

/** Close for folders in which most files have the same paths. */
export const pathSimhash256 = (paths: Iterable<string>): Uint8Array =>
  computeSimhash256(Iterator.from(paths).map((path) => hash('sha256', `vxpath:v1:${path}`, 'buffer')))

/** Each value votes for its bits. */
export function computeSimhash256(values: Iterable<Uint8Array>): Uint8Array {
  // One sum for each bit: if two of three values have a bit set, its sum is 1 + 1 - 1 = 1 and the
  // result has it too. A tie, 0, also sets the bit.
  const votes = new Int32Array(simhashBits)
  let hasVotes = false
  for (const value of values) {
    if (value.length < simhashBits / 8) continue
    hasVotes = true
    for (let bit = 0; bit < simhashBits; bit++) votes[bit]! += (value[bit >> 3]! >> (bit & 7)) & 1 ? 1 : -1
  }
  const result = new Uint8Array(simhashBits / 8)
  // Without values all sums are 0, which would count as ties and set all bits; `hasVotes` leaves
  // the result all zero instead.
  if (hasVotes) for (const [bit, vote] of votes.entries()) if (vote >= 0) result[bit >> 3]! |= 1 << (bit & 7)
  return result
}

/** In how many bits two hashes differ; 256 when one of them is none. */
export function hammingDistance256(a: string, b: string): number {
  if (![a, b].every((text) => /^[0-9a-f]{64}$/i.test(text))) return simhashBits
  let different = BigInt(`0x${a}`) ^ BigInt(`0x${b}`)
  let count = 0
  // `n & (n - 1)` clears the lowest set bit, so there is one round per differing bit: 1100, 1000,
  // 0 makes two.
  for (; different > 0n; different &= different - 1n) count++
  return count
}

/** Folders whose content has changed, each with all above it. */
export class ChangedFolders {
  readonly #folders = new Set<string>()

  get size(): number {
    return this.#folders.size
  }

  has(folder: string): boolean {
    return this.#folders.has(folder)
  }

  add(changed: string): void {
    // Stops at the first folder already present, because everything above it was added along with
    // it.
    for (let folder = changed; !this.#folders.has(folder); folder = parentOf(folder)) this.#folders.add(folder)
  }
}

export interface HashedFolders {
  readonly folders: ReadonlyMap<string, FolderEntry>
  readonly recomputed: number
}

/** Takes the hashes of folders that haven't changed from an older snapshot. */
export function computeDirectoryHashes(
  times: ReadonlyMap<string, bigint>,
  files: ReadonlyMap<string, FileEntry>,
  known?: { readonly snapshot: Snapshot; readonly changed: ChangedFolders },
): HashedFolders {
  const filesIn = Map.groupBy(files, ([path]) => parentOf(path))
  // The root has the empty path and is no child of any folder, so `filter(Boolean)` drops it.
  const foldersIn = Map.groupBy(Iterator.from(times.keys()).filter(Boolean), parentOf)
  const folders = new Map<string, FolderEntry>()
  let recomputed = 0
  // A folder's hash needs those of its subfolders, so these must already be in `folders`.
  for (const folder of deepestFirst(times.keys())) {
    const former = known?.changed.has(folder) ? undefined : known?.snapshot.folders.get(folder)
    if (!former) recomputed++
    // Sorting makes the hash independent of the order in which files were found; the kind keeps a
    // file and a folder of the same name apart.
    const parts = (kind: string, entries: readonly (readonly [path: string, { readonly hash: Uint8Array }])[]) =>
      entries
        .toSorted(([a], [b]) => byCodeUnits(a, b))
        .flatMap(([path, entry]) => [`${kind}:${nameOf(path)}:`, entry.hash, '\0'])
    const hashed = () => {
      const below = (foldersIn.get(folder) ?? []).map((path) => [path, folders.get(path)!] as const)
      const sha256 = createHash('sha256').update(`vxdir:v1:${folder}\0`)
      for (const part of [...parts('F', filesIn.get(folder) ?? []), ...parts('D', below)]) sha256.update(part)
      return sha256.digest()
    }
    // The time is that of the present scan even where the hash is an old one.
    folders.set(folder, { mtimeNs: times.get(folder) ?? 0n, hash: former?.hash ?? hashed() })
  }
  return { folders, recomputed }
}
