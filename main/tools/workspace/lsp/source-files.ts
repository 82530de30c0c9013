import { type Dirent, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { engineNames } from '#platform/engine/contract/common.ts'
import { slashed } from '#platform/engine/tools/resolve-links.ts'
import { isInside } from '../../../exec/workspace/paths.ts'

const largestFile = 10 * 1024 * 1024
const longestPreview = 180

const skippedNames = new Set([
  ...['.git', 'node_modules', 'dist', 'build', '.next', '.turbo', 'coverage', 'target', '.cache'],
  engineNames.projectFolder,
])

export const scriptExtensions = ['.ts', '.tsx', '.mts', '.cts', '.js', '.jsx', '.mjs', '.cjs']
export const veskExtensions = ['.vesk']

export const hasExtension = (file: string, extensions: readonly string[]) =>
  extensions.includes(path.extname(file).toLowerCase())

/** Where a path leads, behind all links. One that doesn't exist leads to where its folder leads. */
export function canonicalizePath(given: string): string {
  const absolute = path.resolve(given)
  try {
    return realpathSync(absolute)
  } catch {
    const parent = path.dirname(absolute)
    return parent === absolute ? absolute : path.join(canonicalizePath(parent), path.basename(absolute))
  }
}

/** What an agent names: a path, seen from the workspace if it isn't absolute, or a `file://` address. */
export function resolveNamed(root: string, given: string): string {
  const named = given.trim()
  return canonicalizePath(named.startsWith('file://') ? fileURLToPath(named) : path.resolve(root, named))
}

export function displayPath(root: string, file: string): string {
  return isInside(root, file) ? slashed(path.relative(root, file)) || '.' : file
}

/** Fails with what an agent should know. */
export function readSource(file: string): string {
  checkSource(file)
  return readFileSync(file, 'utf8')
}

export function checkSource(file: string): void {
  const stats = statSync(file, { throwIfNoEntry: false })
  if (!stats) throw new Error(`File not found: ${file}`)
  if (!stats.isFile()) throw new Error(`Target is not a regular file: ${file}`)
  if (stats.size > largestFile) {
    throw new Error(`Refused: ${file} (${stats.size.toLocaleString('en-US')} bytes) exceeds 10 MiB LSP file-size cap.`)
  }
}

/** For files that nobody has named: undefined when one can't be read. */
export function trySource(file: string): string | undefined {
  try {
    return readSource(file)
  } catch {
    return undefined
  }
}

export const preview = (line = '') => line.trim().slice(0, longestPreview)

/** In the order of their names, depth first. Folders that can't be read are passed over. */
export function collectSources(folder: string, extensions: readonly string[], limit: number): string[] {
  const files: string[] = []
  const seen = new Set<string>() // a link can lead back to a folder above it
  const walk = (folder: string) => {
    const real = canonicalizePath(folder)
    if (seen.has(real)) return
    seen.add(real)
    for (const entry of entriesOf(folder)) {
      if (files.length >= limit) return
      if (skippedNames.has(entry.name)) continue
      const file = path.join(folder, entry.name)
      const isWanted = hasExtension(file, extensions)
      if (!entry.isDirectory() && !entry.isSymbolicLink() && !isWanted) continue
      const stats = statsOf(file)
      if (stats?.isDirectory()) walk(file)
      else if (isWanted && stats?.isFile() && stats.size <= largestFile) files.push(canonicalizePath(file))
    }
  }
  walk(folder)
  return files
}

const collator = new Intl.Collator()

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((a, b) => collator.compare(a.name, b.name))
  } catch {
    return []
  }
}

function statsOf(file: string) {
  try {
    return statSync(file)
  } catch {
    return undefined
  }
}
