import { realpathSync } from 'node:fs'
import path from 'node:path'

/** The real path of a folder, so that one folder has one name; the absolute path while there is no such folder. */
export function workingFolder(text: string): string {
  const folder = path.resolve(text.trim())
  try {
    return realpathSync(folder)
  } catch {
    return folder
  }
}
