import { randomBytes } from 'node:crypto'
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { mkdir, rename, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'

export interface AtomicFileOptions {
  /** Permissions of the file; without them only its owner may read it. */
  mode?: number
  /** Waits for the disk, so that not even a power cut leaves the file empty. */
  flush?: boolean
}

/**
 * Replaces a file as a whole: whoever reads it, or finds it after a crash, has the old content or the new one. Missing
 * folders are made, for the owner alone.
 */
export async function writeFileAtomic(
  file: string,
  content: string | Uint8Array,
  { mode = 0o600, flush }: AtomicFileOptions = {},
): Promise<void> {
  const temporary = temporaryName(file)
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  try {
    await writeFile(temporary, content, { mode, flush })
    await rename(temporary, file)
  } catch (error) {
    await rm(temporary, { force: true })
    throw error
  }
}

/** The same for small files whose writer can't wait. */
export function writeFileAtomicSync(
  file: string,
  content: string | Uint8Array,
  { mode = 0o600, flush }: AtomicFileOptions = {},
): void {
  const temporary = temporaryName(file)
  mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
  try {
    writeFileSync(temporary, content, { mode, flush })
    renameSync(temporary, file)
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

const temporaryName = (file: string) => `${file}.tmp-${randomBytes(6).toString('hex')}`
