import { mkdtempSync, rmSync } from 'node:fs'
import { copyFile, rm, stat, utimes } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'

let folder: string | undefined
let count = 0
/** The copies that were made, by their repositories' own folders. */
const copies = new Map<string, { readonly file: string; readonly mark: string }>()

/**
 * A copy of a repository's index, for git to write to when it only looks. After a clone it has read no file yet, and would
 * read all of them at each look. Nothing when there is no index.
 */
export async function indexToWrite(gitDir: string): Promise<string | undefined> {
  const original = path.join(gitDir, 'index')
  const stats = await stat(original).catch(() => undefined)
  if (!stats) return
  const mark = `${stats.ino} ${stats.size} ${stats.mtimeMs}`
  const known = copies.get(gitDir)
  if (known?.mark === mark) return known.file
  // Somebody may be reading the old one.
  const file = path.join(ownFolder(), String(++count))
  await copyIndex(original, file)
  copies.set(gitDir, { file, mark })
  if (known) await rm(known.file, { force: true })
  return file
}

/** It goes with the program. */
function ownFolder(): string {
  if (!folder) {
    const made = mkdtempSync(path.join(tmpdir(), 'vantrel-index-'))
    process.once('exit', () => rmSync(made, { recursive: true, force: true }))
    folder = made
  }
  return folder
}

/**
 * Git doubts its notes about files that changed at the time of the index or later, and reads them. So the copy must not
 * be younger than its original.
 */
export async function copyIndex(from: string, to: string): Promise<void> {
  const stats = await stat(from).catch(() => undefined)
  if (!stats) return // nothing was ever staged
  await copyFile(from, to)
  const seconds = Math.floor(stats.mtimeMs / 1000)
  await utimes(to, seconds, seconds)
}
