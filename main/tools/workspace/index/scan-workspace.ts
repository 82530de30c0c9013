/*
 * Walks a workspace from its root and collects folders with their modification times and the files
 * that aren't ignored. Each folder adds its own `.gitignore` to the layers handed down from above,
 * and these go on to its subfolders. Files that `isTracked` knows are kept even if a rule fits
 * them. A subfolder that can't be read is logged and skipped, while a failure at the root reaches
 * the caller.
 */
import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs'
import path from 'node:path'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { readFoundFileSync } from '../../../exec/workspace/found-file.ts'
import { type IgnoreLayer, isIgnoredByPatterns, parseGitignore } from './ignore-rules.ts'

/**
 * Compared by name at any depth, before ignore rules are asked, so no `!` rule can bring such a
 * folder back.
 */
const skippedFolders = new Set([
  ...['.git', 'node_modules', 'target', 'dist', '.build', 'DerivedData', '.next', '.turbo', 'coverage', '.cache'],
  ...['__pycache__', '.venv', 'venv', '.pytest_cache', '.mypy_cache', '.parcel-cache', '.svelte-kit', '.nuxt'],
  ...['.output', 'Pods'],
])

export interface ScannedWorkspace {
  /** When each folder last got or lost an entry. */
  readonly folders: ReadonlyMap<string, bigint>
  readonly files: readonly string[]
}

/** Every folder and file that the project counts as its own. */
export function scanWorkspace(root: string, gitDir: string | undefined, isTracked: (path: string) => boolean) {
  const folders = new Map<string, bigint>()
  const files: string[] = []
  const walk = (folder: string, above: readonly IgnoreLayer[]) => {
    const place = path.join(root, folder)
    // Taken before the entries are listed: if one is added in between, the older time stays on
    // record and a later comparison can notice the change.
    const { mtimeNs } = statSync(place, { bigint: true })
    const entries = readdirSync(place, { withFileTypes: true })
    folders.set(folder, mtimeNs)
    const layers = [...above, ...rulesOf(entries, place, folder)]
    for (const entry of entries) {
      const { name } = entry
      const file = folder ? `${folder}/${name}` : name
      const isIgnored = () => isIgnoredByPatterns(file, name, entry.isDirectory(), layers)
      // A symbolic link is neither folder nor file to a `Dirent`, so links are left out and can't
      // lead the walk in circles.
      if (entry.isDirectory()) {
        // An ignored folder isn't entered at all, so rules further down can't bring back what lies
        // in it.
        if (!skippedFolders.has(name) && !isIgnored()) tryWalk(file, layers)
      } else if (entry.isFile() && (isTracked(file) || !isIgnored())) files.push(file)
    }
  }
  // One that has just gone, or that nobody may read, has nothing to tell.
  const tryWalk = (folder: string, layers: readonly IgnoreLayer[]) => {
    try {
      walk(folder, layers)
    } catch (error) {
      logNonFatalError('workspaceIndex', error)
    }
  }
  const exclude = gitDir && path.join(gitDir, 'info', 'exclude')
  // The exclude file comes first, so each `.gitignore` can overrule it.
  walk('', exclude && existsSync(exclude) ? readRules(exclude, '', undefined) : [])
  return { folders, files } satisfies ScannedWorkspace
}

const rulesOf = (entries: readonly Dirent[], place: string, folder: string): readonly IgnoreLayer[] =>
  entries.some((entry) => entry.name === '.gitignore' && entry.isFile())
    ? readRules(path.join(place, '.gitignore'), folder, place)
    : []

function readRules(file: string, base: string, inside: string | undefined): readonly IgnoreLayer[] {
  try {
    const text = readFoundFileSync(file, { inside })
    // Caught just below, so that an unreadable file is logged and counts as one without rules.
    if (!text) throw new Error(`${file} can't be read.`)
    return [parseGitignore(text.toString(), base)]
  } catch (error) {
    logNonFatalError('workspaceIndex', error)
    return []
  }
}
