import { open, stat } from 'node:fs/promises'
import type { SurgeryModelFamily } from '#shared/surgery/families.ts'
import { sha256File } from '../../base/files/file-hash.ts'
import { type AdapterInspection, inspectSafetensorsAdapter } from './adapter-inspection.ts'

export interface AdapterFileInspection extends AdapterInspection {
  readonly sizeBytes: number
  /** Of the whole file. */
  readonly sha256: string
}

/** Larger files are only looked at in their beginning, where the names of the tensors stand. */
const MOST_WHOLE_BYTES = 167_772_160
const BEGINNING_BYTES = 4_194_304

/** Takes a while: callers start it in a thread. Fails with a message for people. */
export async function hashAdapterFile(path: string, family: SurgeryModelFamily): Promise<AdapterFileInspection> {
  const found = await stat(path)
  if (!found.isFile()) throw new Error(`Not a regular file: ${path}`)
  const inspection = inspectSafetensorsAdapter(await readStart(path, found.size), family)
  const sha256 = await sha256File(path)
  if (!sha256) throw new Error(`The adapter can't be read: ${path}`)
  return { ...inspection, sizeBytes: found.size, sha256 }
}

async function readStart(path: string, size: number): Promise<Buffer> {
  const file = await open(path)
  try {
    if (size <= MOST_WHOLE_BYTES) return await file.readFile()
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BEGINNING_BYTES))
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}
