import { realpathSync } from 'node:fs'
import path from 'node:path'

/** One name for a folder, by whatever way it was reached. A blank one stays empty. */
export function normalizeRepoRoot(folder: string): string {
  const given = folder.trim()
  if (!given) return ''
  const absolute = path.resolve(given)
  try {
    return realpathSync(absolute)
  } catch {
    return absolute
  }
}
