import { statfs } from 'node:fs/promises'
import path from 'node:path'

/** What is free on the disk that a folder is on, or will be on. 0 when it isn't known. */
export async function freeDiskBytes(folder: string): Promise<number> {
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize
  } catch (error) {
    const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT'
    const parent = path.dirname(folder)
    return isMissing && parent !== folder ? freeDiskBytes(parent) : 0
  }
}
