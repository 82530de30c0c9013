import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import type { DirectoryEntry } from '#shared/ipc/calls/files.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { resolveWorkspacePath } from './workspace-path.ts'

export interface DirectoryListing {
  readonly ok: boolean
  readonly relDir: string
  readonly entries: readonly DirectoryEntry[]
  readonly error?: string
}

/** What is built or fetched isn't the person's work. */
const skippedFolders = [
  ...['.git', 'node_modules', 'dist', 'build', 'out', 'target', '.next', '.turbo', '.cache', '.svelte-kit'],
  ...['.parcel-cache', 'coverage', '__pycache__'],
]
const listedEntries = 400
/** More than most projects have. */
const searchedEntries = 20_000

/** Folders first, each group in the order of its names. */
export async function listWorkspaceDir(folder: string, relDir: string): Promise<DirectoryListing> {
  const found = await resolveWorkspacePath(folder, relDir)
  if (!found) return { ok: false, relDir, entries: [], error: 'Directory outside workspace or not found.' }
  try {
    const entries = (await readdir(found.absPath, { withFileTypes: true })).filter((entry) => !isSkipped(entry))
    const shown = entries.sort(foldersFirst).slice(0, listedEntries)
    return {
      ok: true,
      relDir: found.relPath,
      entries: await Promise.all(shown.map((entry) => describe(entry, found.relPath))),
    }
  } catch (error) {
    return { ok: false, relDir: found.relPath, entries: [], error: messageOf(error) }
  }
}

const isSkipped = (entry: Dirent) =>
  entry.name === '.DS_Store' || (entry.isDirectory() && skippedFolders.includes(entry.name))

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' })
const foldersFirst = (a: Dirent, b: Dirent) =>
  Number(b.isDirectory()) - Number(a.isDirectory()) || compare(a.name, b.name)

async function describe(entry: Dirent, relDir: string): Promise<DirectoryEntry> {
  const { name, parentPath } = entry
  const isDir = entry.isDirectory()
  const stats = isDir ? undefined : await stat(path.join(parentPath, name)).catch(() => undefined)
  return { name, relPath: path.posix.join(relDir, name), isDir, size: stats?.size ?? 0 }
}

/**
 * Files whose path contains the query, in any case. Looks only at the beginning of a large folder: at what lies near before
 * what lies deep, and at what is hidden last.
 */
export async function searchWorkspaceFiles(folder: string, query: string, limit: number): Promise<readonly string[]> {
  const root = await resolveWorkspacePath(folder, '')
  if (!root) return []
  const wanted = comparable(query.trim())
  const [shown, hidden] = [searchPlace(), searchPlace()]
  shown.folders.push('')
  let visited = 0
  const isEnough = () => visited >= searchedEntries || shown.files.length >= limit

  async function look(relDir: string): Promise<void> {
    for (const entry of await readdir(path.join(root!.absPath, relDir), { withFileTypes: true })) {
      if (isEnough()) return
      visited += 1
      if (isSkipped(entry)) continue
      const relPath = path.posix.join(relDir, entry.name)
      const { files, folders } = isHidden(relPath) ? hidden : shown
      if (entry.isDirectory()) folders.push(relPath)
      else if (comparable(relPath).includes(wanted)) files.push(relPath)
    }
  }
  while (!isEnough()) {
    const next = shown.folders.shift() ?? hidden.folders.shift()
    if (next === undefined) break
    await look(next).catch(() => {}) // one that may not be read
  }
  return [...shown.files, ...hidden.files].slice(0, limit)
}

/** Macs write an "ü" in names as two characters, keyboards as one. */
const comparable = (text: string) => text.normalize().toLowerCase()
const searchPlace = () => ({ files: [] as string[], folders: [] as string[] })
const isHidden = (relPath: string) => /(?:^|\/)\./.test(relPath)
