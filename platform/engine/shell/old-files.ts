import { readdir, rm, rmdir, stat } from 'node:fs/promises'
import { join } from 'node:path'

/** Removes the files in the folders below `root` that nobody has written to since `before`, and folders left empty. */
export async function removeOldFiles(root: string, before: number): Promise<void> {
  for (const folder of await entriesOf(root)) {
    for (const file of await entriesOf(folder)) {
      const stats = await stat(file).catch(() => undefined)
      if (stats && stats.mtimeMs < before) await rm(file, { force: true, recursive: true })
    }
    // Fails as it should when something is left in it.
    await rmdir(folder).catch(() => {})
  }
}

const entriesOf = async (folder: string) => (await readdir(folder).catch(() => [])).map((name) => join(folder, name))
