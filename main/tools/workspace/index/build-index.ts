/*
 * Keeps a hashed index of a folder's files on disk and brings it up to date for a session,
 * reporting how much had to be done. For a large repository that was indexed before, git and the
 * times of the folders are asked first; if these can't settle it, the folder is scanned. Both ways
 * build a map of file entries, collect the folders in which something differs from an older
 * snapshot, and have only the hashes that this touches computed anew. When nothing differs, the
 * stored index is left as it is and nothing is written.
 */
import { lstatSync, statSync } from 'node:fs'
import path from 'node:path'
import { detectGitLayout, type GitLayout, gitDiffFilesNameStatus, gitLsFilesStaged } from './git-facts.ts'
import {
  ChangedFolders,
  computeDirectoryHashes,
  computeSimhash256,
  fileLeafHash,
  gitBlobSha1,
  hammingDistance256,
  pathSimhash256,
} from './hashes.ts'
import {
  findSeedSnapshot,
  type IndexManifest,
  readCachedLandmarks,
  readIndex,
  resolveIndexRoot,
  type Seed,
  type StoredIndex,
  workspaceIdFor,
  writeIndexFiles,
} from './index-files.ts'
import { type Landmark, renderStructuralMap, selectLandmarks } from './landmarks.ts'
import { scanWorkspace } from './scan-workspace.ts'
import { type FileEntry, parentOf, type Snapshot } from './snapshot.ts'
import { validateWorkspaceRoot } from './workspace-root.ts'

/** Beyond this many files git is asked whether anything has changed, before anybody looks. */
const largeIndex = 4000
/** In bytes. */
const largestRead = 1024 * 1024

export interface IndexResult extends Omit<IndexManifest, 'gitIndexMtimeNs' | 'gitIndexSize' | 'seededFromWorkspaceId'> {
  readonly indexDir: string
  readonly landmarks: readonly Landmark[]
  /** The map that a session begins with; may be "". */
  readonly landmarkSection: string
  /**
   * `seeded_worktree` means that there was no index of this folder, but one of another workspace
   * was close enough to start from.
   */
  readonly mode: 'cold' | 'warm_noop' | 'warm_incremental' | 'seeded_worktree'
  readonly seededFromWorkspaceId: string | null
  readonly seedMatchKind: Seed['matchKind'] | null
  readonly seedHammingDistance: number | null
  /**
   * Together with `reusedSubtrees` this makes up the number of folders.
   */
  readonly recomputedSubtrees: number
  readonly reusedSubtrees: number
}

interface Workspace {
  readonly root: string
  readonly id: string
  readonly indexRoot: string
  readonly indexDir: string
  readonly git: GitLayout | undefined
  /**
   * The index as the last run left it; undefined on the first run, or when it can't be used.
   */
  readonly former: StoredIndex | undefined
}

/** Brings the index of a folder up to date, by the cheapest way that is safe. For a thread: it may take many seconds. */
export function buildWorkspaceIndexSync(folder: string, indexRootDir?: string): IndexResult {
  const root = validateWorkspaceRoot(folder)
  const id = workspaceIdFor(root)
  const indexRoot = resolveIndexRoot(indexRootDir)
  const indexDir = path.join(indexRoot, id)
  const workspace = { root, id, indexRoot, indexDir, git: detectGitLayout(root), former: readIndex(indexDir, root) }
  return refreshByGit(workspace) ?? refreshByScan(workspace)
}

/** For a large repository whose folders are all as they were. Nothing when that can't be told. */
function refreshByGit(workspace: Workspace): IndexResult | undefined {
  const { former, git, root } = workspace
  // Below the limit a full scan is cheap enough, so this shortcut is left to large indexes.
  if (!former || !git?.stamp || former.snapshot.files.size <= largeIndex) return
  const { manifest, snapshot } = former
  // With another stamp, files may have become tracked or untracked since, and the `untracked`
  // marks of the old snapshot could no longer be relied on.
  if (manifest.gitIndexMtimeNs !== git.stamp.mtimeNs || manifest.gitIndexSize !== git.stamp.size) return
  const modified = gitDiffFilesNameStatus(root)
  // Whatever came or went has changed its folder.
  const isSame = ([folder, { mtimeNs }]: [string, { mtimeNs: bigint }]) => timeOf(path.join(root, folder)) === mtimeNs
  // The time of a folder changes when an entry is added, removed or renamed, but not when a file
  // in it is rewritten. So folder times vouch for the list of files, and git for their contents. A
  // folder that has gone has no time and fails the test.
  if (!modified || !snapshot.folders.entries().every(isSame)) return

  // A copy, because the old snapshot is still needed for comparison below.
  const files = new Map(snapshot.files)
  const changed = new ChangedFolders()
  const refresh = (file: string, untracked: boolean) => {
    const known = snapshot.files.get(file)
    const entry = readEntry(root, file, untracked, known)
    if (entry) files.set(file, entry)
    else files.delete(file)
    // A file that was saved without a change gets its new time, but its folder keeps its hash.
    if (!isSameContent(known, entry)) changed.add(parentOf(file))
  }
  // Git also knows files in folders that aren't indexed.
  for (const file of modified) if (snapshot.folders.has(parentOf(file))) refresh(file, false)
  // The diff says nothing about files that git doesn't track, so each of these is checked by its
  // size and time.
  for (const [file, { untracked }] of snapshot.files) if (untracked) refresh(file, true)
  if (changed.size === 0) return unchanged(workspace, former, manifest.pathSimhash256, snapshot.files.size)

  // The check above has shown that these times still hold, so they needn't be read again.
  const times = new Map(snapshot.folders.entries().map(([folder, { mtimeNs }]) => [folder, mtimeNs]))
  const next = hashAll(times, files, { snapshot, changed })
  const landmarks = selectLandmarks(files.keys())
  // The path hash, the git stamp and the seed are carried over from the old manifest; the content
  // hashes and counts are new.
  const facts = { ...manifest, ...factsOf(next.snapshot) }
  writeIndexFiles(workspace.indexDir, { manifest: facts, snapshot: next.snapshot }, landmarks)
  return {
    ...resultOf(workspace, facts, landmarks, renderStructuralMap(landmarks)),
    mode: 'warm_incremental',
    recomputedSubtrees: next.recomputed,
    reusedSubtrees: times.size - next.recomputed,
  }
}

function refreshByScan(workspace: Workspace): IndexResult {
  const { former, git, id, indexDir, indexRoot, root } = workspace
  const tracked = git && gitLsFilesStaged(root)
  const modified = tracked && gitDiffFilesNameStatus(root)
  const scanned = scanWorkspace(root, git?.commonDir, (file) => tracked?.has(file) ?? false)
  const files = new Map<string, FileEntry>()
  for (const file of scanned.files) {
    // The comparison with false matters: if git couldn't give its list of changes, `modified` is
    // undefined, and the file is read instead of being taken as clean.
    const blobId = modified?.has(file) === false ? tracked?.get(file) : undefined
    const known = former?.snapshot.files.get(file)
    const entry = blobId
      ? cleanEntry(root, file, blobId, known, scanned.files.length <= largeIndex)
      : readEntry(root, file, !tracked?.has(file), known)
    if (entry) files.set(file, entry)
  }

  const pathHash = hex(pathSimhash256(files.keys()))
  const gitCommonDir = git?.commonDir ?? null
  // A seed is looked for only when the folder has no index of its own. The path hash is needed for
  // that, so it is computed before any folder is hashed.
  const seed = former
    ? undefined
    : findSeedSnapshot(indexRoot, { gitCommonDir, pathSimhash256: pathHash, workspaceId: id })
  const base = (former ?? seed)?.snapshot
  const changed = base && compare(base, scanned.folders, files)
  // Holds only for the folder's own index. A seed without any difference must still be written,
  // since this workspace has no files of its own yet.
  if (former && changed?.size === 0) return unchanged(workspace, former, pathHash)

  // Without a base there is nothing to reuse and all folders are hashed.
  const { recomputed, snapshot } = hashAll(scanned.folders, files, base && changed && { snapshot: base, changed })
  const facts: IndexManifest = {
    workspaceId: id,
    workspaceRoot: root,
    gitCommonDir,
    ...factsOf(snapshot),
    pathSimhash256: pathHash,
    gitIndexMtimeNs: git?.stamp?.mtimeNs ?? null,
    gitIndexSize: git?.stamp?.size ?? null,
    seededFromWorkspaceId: seed?.manifest.workspaceId ?? null,
  }
  // The landmarks are cached by Merkle root, so they are chosen again only when the contents have
  // changed or no cache is there.
  const landmarks = readCachedLandmarks(indexDir, facts.merkleRoot) ?? selectLandmarks(files.keys())
  writeIndexFiles(indexDir, { manifest: facts, snapshot }, landmarks)
  return {
    ...resultOf(workspace, facts, landmarks, renderStructuralMap(landmarks, undefined, files.size)),
    mode: seed ? 'seeded_worktree' : former ? 'warm_incremental' : 'cold',
    seededFromWorkspaceId: facts.seededFromWorkspaceId,
    seedMatchKind: seed?.matchKind ?? null,
    seedHammingDistance: seed ? hammingDistance256(seed.manifest.simhash256, facts.simhash256) : null,
    recomputedSubtrees: recomputed,
    reusedSubtrees: scanned.folders.size - recomputed,
  }
}

/** Folders in which something isn't as in the older snapshot. */
function compare(base: Snapshot, folders: ReadonlyMap<string, bigint>, files: ReadonlyMap<string, FileEntry>) {
  const changed = new ChangedFolders()
  // Moving `a/x.ts` to `b/x.ts` marks both folders: `b` here for the new file, `a` in the next
  // pass for the missing one.
  for (const [file, entry] of files) if (!isSameContent(base.files.get(file), entry)) changed.add(parentOf(file))
  for (const file of base.files.keys()) if (!files.has(file)) changed.add(parentOf(file))
  // A new folder may hold no files and would go unnoticed by the passes above.
  for (const folder of folders.keys()) if (!base.folders.has(folder)) changed.add(folder)
  // A folder that has gone can't be hashed any more, so the change counts for its parent.
  for (const folder of base.folders.keys()) if (!folders.has(folder)) changed.add(parentOf(folder))
  return changed
}

function hashAll(
  times: ReadonlyMap<string, bigint>,
  files: ReadonlyMap<string, FileEntry>,
  known?: Parameters<typeof computeDirectoryHashes>[2],
) {
  const { folders, recomputed } = computeDirectoryHashes(times, files, known)
  const simhash256 = computeSimhash256(files.values().map(({ hash }) => hash))
  // The root has the empty path, and `times` must contain it, or there is no Merkle root to take.
  const snapshot: Snapshot = { merkleRoot: folders.get('')!.hash, simhash256, folders, files }
  return { recomputed, snapshot }
}

/** What git has already read needn't be read again, and in a large repository not even looked at. */
function cleanEntry(
  root: string,
  file: string,
  blobId: string,
  known: FileEntry | undefined,
  looks: boolean,
): FileEntry {
  const stats = known || !looks ? undefined : statsOf(path.join(root, file))
  // In a large index a file that is new to it gets size 0 and time 0n, for "not looked at".
  const { mtimeNs = 0n, size = 0 } = known ?? stats ?? {}
  return { size, mtimeNs, hash: fileLeafHash(file, blobId), untracked: false }
}

/** Read anew when its size or time has changed. Nothing for one that has gone, or that nobody may read. */
function readEntry(root: string, file: string, untracked: boolean, known?: FileEntry): FileEntry | undefined {
  const place = path.join(root, file)
  // Taken before the content is read: if the file changes in between, the older time is stored,
  // and the next comparison notices the difference.
  const stats = statsOf(place)
  if (!stats) return
  // A time of 0n comes from an entry that was never looked at, so it can't prove that the content
  // is the same.
  const isKnown = known && known.mtimeNs !== 0n && known.mtimeNs === stats.mtimeNs && known.size === stats.size
  try {
    return { ...stats, hash: isKnown ? known.hash : fileLeafHash(file, contentId(place, stats)), untracked }
  } catch {
    // A file that can't be read is left out of the index, just like one that has gone.
    return
  }
}

/**
 * Large files count as the same by size and time. To read years of photos and films would take hours, and those that lie
 * only in a cloud would all be fetched.
 */
const contentId = (place: string, { mtimeNs, size }: Pick<FileEntry, 'mtimeNs' | 'size'>) =>
  size > largestRead ? `${size} ${mtimeNs}` : gitBlobSha1(place)

function statsOf(place: string) {
  // Doesn't follow links, so a symbolic link is no file here and gets no entry. Bigint stats are
  // needed for the time in nanoseconds.
  const stats = lstatSync(place, { bigint: true, throwIfNoEntry: false })
  return stats?.isFile() ? { size: Number(stats.size), mtimeNs: stats.mtimeNs } : undefined
}

const timeOf = (place: string) => statSync(place, { bigint: true, throwIfNoEntry: false })?.mtimeNs

/**
 * Size and time don't count here, so a file that was merely touched is still the same.
 */
const isSameContent = (a: FileEntry | undefined, b: FileEntry | undefined) =>
  a === b || (a !== undefined && b !== undefined && Buffer.compare(a.hash, b.hash) === 0)

const hex = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex')

const factsOf = ({ files, folders, merkleRoot, simhash256 }: Snapshot) => ({
  merkleRoot: hex(merkleRoot),
  simhash256: hex(simhash256),
  fileCount: files.size,
  dirCount: folders.size,
})

/** With a count, a small folder gets no map. */
function unchanged(
  workspace: Workspace,
  { manifest, snapshot }: StoredIndex,
  pathHash: string,
  fileCount?: number,
): IndexResult {
  const facts = { ...manifest, ...factsOf(snapshot), pathSimhash256: pathHash }
  const landmarks = readCachedLandmarks(workspace.indexDir, facts.merkleRoot) ?? selectLandmarks(snapshot.files.keys())
  return resultOf(workspace, facts, landmarks, renderStructuralMap(landmarks, undefined, fileCount))
}

function resultOf(
  { git, id, indexDir, root }: Workspace,
  { dirCount, fileCount, merkleRoot, pathSimhash256, simhash256 }: IndexManifest,
  landmarks: readonly Landmark[],
  landmarkSection: string,
): IndexResult {
  // These values describe a run that changed nothing. Callers that did more spread this first and
  // then put their own mode and counts over it; the other way round they would be lost.
  return {
    workspaceId: id,
    workspaceRoot: root,
    indexDir,
    gitCommonDir: git?.commonDir ?? null,
    merkleRoot,
    simhash256,
    pathSimhash256,
    fileCount,
    dirCount,
    landmarks,
    landmarkSection,
    mode: 'warm_noop',
    seededFromWorkspaceId: null,
    seedMatchKind: null,
    seedHammingDistance: null,
    recomputedSubtrees: 0,
    reusedSubtrees: dirCount,
  }
}
