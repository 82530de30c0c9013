import { statSync } from 'node:fs'

/** A regular file that isn't empty, also by way of a link. What can't be looked at counts as missing. */
export function isFilledFile(file: string): boolean {
  try {
    const found = statSync(file)
    return found.isFile() && found.size > 0
  } catch {
    return false
  }
}
