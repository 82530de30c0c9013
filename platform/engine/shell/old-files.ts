import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Removes the files below `folder` that nobody has written to since `before`, and the folders that this leaves empty. */
export async function removeOldFiles(folder: string, before: number): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      await removeOldFiles(path, before)
      // Fails as it should when something is left in it.
      await rmdir(path).catch(() => {})
    } else {
      const stats = await lstat(path).catch(() => undefined)
      if (stats && stats.mtimeMs < before) await rm(path, { force: true })
    }
  }
}
