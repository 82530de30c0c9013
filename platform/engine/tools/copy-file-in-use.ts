import { constants, createReadStream } from 'node:fs'
import { copyFile, stat, writeFile } from 'node:fs/promises'

/**
 * Copies a file to which others may be writing. Where the drive can't clone it, Node's `copyFile` would never end once the
 * file gets shorter, and each such copy holds one of the few threads that Node has for files.
 */
export async function copyFileInUse(from: string, to: string): Promise<void> {
  try {
    await copyFile(from, to, constants.COPYFILE_FICLONE_FORCE)
  } catch {
    const { mode } = await stat(from)
    await writeFile(to, createReadStream(from), { mode })
  }
}
