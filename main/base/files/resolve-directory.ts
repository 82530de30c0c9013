import { realpathSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'

/** The real path of an existing folder, or null. The text may begin with "~" for the person's home. */
export function resolveDirectory(text: string): string | null {
  const given = text.trim()
  if (!given) return null
  const inHome = /^~($|[\\/])/.test(given)
  try {
    const folder = realpathSync(inHome ? path.join(homedir(), given.slice(1)) : path.resolve(given))
    return statSync(folder).isDirectory() ? folder : null
  } catch {
    return null
  }
}
