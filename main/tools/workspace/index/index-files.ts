/*
 * Keeps each workspace's index on disk, in a folder of its own below the index root: a binary
 * snapshot, the landmarks and a manifest. Reading starts with the manifest, which decides whether
 * the index is usable and belongs to the wanted folder, and only then loads the snapshot. For a
 * workspace without an index, `findSeedSnapshot` looks through the manifests of the others for one
 * to start from. Files that are missing or can't be decoded give undefined, so callers must be
 * ready to do without.
 */
import { hash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { numberOf, parseRecord, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../../base/files/atomic-file.ts'
import { hammingDistance256 } from './hashes.ts'
import type { Landmark } from './landmarks.ts'
import { decodeMerkleBin, encodeMerkleBin, type Snapshot } from './snapshot.ts'

/**
 * Written into each manifest and compared on reading; raising it makes all older indexes count as
 * absent.
 */
const version = 2
/** Folders whose paths differ more are no copies of each other. */
const largestDistance = 32

/** What is written beside a snapshot. Hashes are hexadecimal. */
export interface IndexManifest {
  readonly workspaceId: string
  readonly workspaceRoot: string
  readonly gitCommonDir: string | null
  readonly merkleRoot: string
  readonly simhash256: string
  readonly pathSimhash256: string
  readonly fileCount: number
  readonly dirCount: number
  /**
   * Text, because nanoseconds since 1970 are beyond 2^53, up to which a JSON number read as a
   * double is exact.
   */
  readonly gitIndexMtimeNs: string | null
  readonly gitIndexSize: number | null
  readonly seededFromWorkspaceId: string | null
}

export interface StoredIndex {
  readonly manifest: IndexManifest
  readonly snapshot: Snapshot
}

/** The folder in which each workspace has one of its own. */
export function resolveIndexRoot(given = '', env: NodeJS.ProcessEnv = process.env): string {
  // The argument goes before the environment, and that before the home folder; one of blanks only
  // counts as not given.
  const chosen = given.trim() || env.VX_INDEX_DIR?.trim()
  return chosen ? path.resolve(chosen) : path.join(homedir(), '.vantrel', 'index')
}

export function workspaceIdFor(root: string): string {
  const name = path
    .basename(root)
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/^-+|-+$/g, '')
  // The name is for people, the hash keeps folders of the same name apart: "/work/my app" gives
  // "my-app-" and 16 hexadecimal digits. A root whose name has no usable characters gets "ws".
  // Changing this scheme would leave existing indexes unfound.
  return `${name.slice(0, 36) || 'ws'}-${hash('sha256', root).slice(0, 16)}`
}

/** The index of this very folder, if it can be read. */
export function readIndex(indexDir: string, workspaceRoot: string): StoredIndex | undefined {
  const manifest = readManifest(indexDir)
  return manifest?.workspaceRoot === workspaceRoot ? withSnapshot(indexDir, manifest) : undefined
}

/** The manifest goes last: without it the others don't count. */
export function writeIndexFiles(
  indexDir: string,
  { manifest, snapshot }: StoredIndex,
  landmarks: readonly Landmark[],
): void {
  const write = (name: string, content: string | Uint8Array) => writeFileAtomicSync(path.join(indexDir, name), content)
  write('merkle.bin', encodeMerkleBin(snapshot))
  // The root hash is stored along with the landmarks so that `readCachedLandmarks` can tell
  // whether they belong to the state asked for.
  write('important_paths.json', JSON.stringify({ merkleRoot: manifest.merkleRoot, landmarks }, null, 2))
  write('manifest.json', JSON.stringify({ version, ...manifest, updatedAtMs: Date.now() }, null, 2))
}

/** Those that were chosen when the folder was in this state. */
export function readCachedLandmarks(indexDir: string, merkleRoot: string): readonly Landmark[] | undefined {
  const file = path.join(indexDir, 'important_paths.json')
  if (!existsSync(file)) return
  try {
    const kept: { merkleRoot?: string; landmarks?: readonly Landmark[] } = JSON.parse(readFileSync(file, 'utf8'))
    return kept.merkleRoot === merkleRoot && Array.isArray(kept.landmarks) ? kept.landmarks : undefined
  } catch (error) {
    logNonFatalError('workspaceIndex', error)
    return
  }
}

export interface Seed extends StoredIndex {
  readonly matchKind: 'git_common_dir' | 'simhash256'
}

/** The index of another worktree of the repository, or else of a folder whose files have nearly the same paths. */
export function findSeedSnapshot(
  indexRoot: string,
  { gitCommonDir, pathSimhash256, workspaceId }: Pick<IndexManifest, 'gitCommonDir' | 'pathSimhash256' | 'workspaceId'>,
): Seed | undefined {
  // The workspace's own folder is left out, since it can't be its own seed.
  const others = existsSync(indexRoot) ? readdirSync(indexRoot).filter((id) => id !== workspaceId) : []
  const manifests = others.flatMap((id) => readManifest(path.join(indexRoot, id)) ?? [])
  // Without the null check, two folders outside of git would pass as worktrees of one repository.
  const worktree = manifests.find((other) => gitCommonDir !== null && other.gitCommonDir === gitCommonDir)
  // The nearest comes first. A manifest whose hash isn't 64 hexadecimal digits gets distance 256
  // and so falls to the limit of 32.
  const [similar] = manifests
    .map((manifest) => ({ manifest, distance: hammingDistance256(manifest.pathSimhash256, pathSimhash256) }))
    .filter(({ distance }) => distance <= largestDistance)
    .sort((a, b) => a.distance - b.distance)
  // A worktree wins even over a folder with nearer paths.
  const manifest = worktree ?? similar?.manifest
  // If the snapshot of the chosen one can't be read, the result is undefined; the next best isn't
  // tried.
  const found = manifest && withSnapshot(path.join(indexRoot, path.basename(manifest.workspaceId)), manifest)
  return found && { ...found, matchKind: worktree ? 'git_common_dir' : 'simhash256' }
}

function withSnapshot(indexDir: string, manifest: IndexManifest): StoredIndex | undefined {
  try {
    const snapshot = decodeMerkleBin(readFileSync(path.join(indexDir, 'merkle.bin')))
    return snapshot && { manifest, snapshot }
  } catch {
    return
  }
}

function readManifest(indexDir: string): IndexManifest | undefined {
  const file = path.join(indexDir, 'manifest.json')
  const kept = existsSync(file) ? parseRecord(readFileSync(file, 'utf8')) : undefined
  if (kept?.version !== version) return
  // Past the version check, a field without a usable value gets a default instead of spoiling the
  // whole manifest.
  const text = (name: string) => textOf(kept[name]) ?? ''
  return {
    workspaceId: text('workspaceId'),
    workspaceRoot: text('workspaceRoot'),
    gitCommonDir: textOf(kept.gitCommonDir) ?? null,
    merkleRoot: text('merkleRoot'),
    simhash256: text('simhash256'),
    pathSimhash256: text('pathSimhash256'),
    fileCount: numberOf(kept.fileCount) ?? 0,
    dirCount: numberOf(kept.dirCount) ?? 0,
    gitIndexMtimeNs: textOf(kept.gitIndexMtimeNs) ?? null,
    gitIndexSize: numberOf(kept.gitIndexSize) ?? null,
    seededFromWorkspaceId: textOf(kept.seededFromWorkspaceId) ?? null,
  }
}
