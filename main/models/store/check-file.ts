import { runInThread } from '../../base/thread.ts'
import type { FileDigest } from './digest-file.ts'

export interface FileCheck {
  /** Where to copy the file on the way. */
  readonly copyTo?: string
  readonly signal: AbortSignal
  readonly intervalMs: number
  /** Hears how many bytes were read: at first, from time to time, and at the end. */
  readonly onProgress: (bytes: number) => void
}

const inThread = runInThread<typeof import('./digest-file.ts')>(new URL('./digest-file.ts', import.meta.url))

/** Works out the digest of a file of any size, without holding up the program. */
export async function hashFileWithProgress(
  file: string,
  { copyTo, signal, intervalMs, onProgress }: FileCheck,
): Promise<FileDigest> {
  const progress = new SharedArrayBuffer(8)
  const done = new BigInt64Array(progress)
  onProgress(0)
  const timer = setInterval(() => onProgress(Number(Atomics.load(done, 0))), intervalMs)
  try {
    const digest = await inThread('digestFile', [file, progress, copyTo], { signal })
    onProgress(digest.bytes)
    return digest
  } finally {
    clearInterval(timer)
  }
}
