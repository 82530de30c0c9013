import { lstat, readdir, rm, rmdir } from 'node:fs/promises'
import { join } from 'node:path'

/** Removes the files below `folder` that nobody has written to since `before`, and the folders that this leaves empty. */
export async function removeOldFiles(folder: string, before: number): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name)
    const stats = await lstat(path).catch(() => undefined)
    const isOld = stats !== undefined && stats.mtimeMs < before
    if (entry.isDirectory()) {
      await removeOldFiles(path, before)
      // Fails as it should when something is left in it. A new one is empty because its first file is just coming.
      if (isOld) await rmdir(path).catch(() => {})
    } else if (isOld) await rm(path, { force: true })
  }
}
