import { createHash } from 'node:crypto'
import { closeSync, fsyncSync, openSync, readSync, writeSync } from 'node:fs'

const CHUNK_BYTES = 4_194_304

export interface FileDigest {
  readonly bytes: number
  /** In lower-case hexadecimal. */
  readonly sha256: string
}

/**
 * Reads a file from end to end, and copies it on the way if told where to. Blocks its thread for minutes: callers start it
 * in one of its own, and read in `progress`, one number of 64 bits, how far it is.
 */
export function digestFile(file: string, progress: SharedArrayBuffer, copyTo?: string): FileDigest {
  const done = new BigInt64Array(progress)
  const hash = createHash('sha256')
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES)
  const source = openSync(file, 'r')
  const copy = copyTo === undefined ? undefined : openSync(copyTo, 'w')
  try {
    let bytes = 0
    for (let read = readSync(source, chunk); read > 0; read = readSync(source, chunk)) {
      const part = chunk.subarray(0, read)
      hash.update(part)
      if (copy !== undefined) for (let at = 0; at < read; ) at += writeSync(copy, part, at)
      bytes += read
      Atomics.store(done, 0, BigInt(bytes))
    }
    if (copy !== undefined) fsyncSync(copy)
    return { bytes, sha256: hash.digest('hex') }
  } finally {
    closeSync(source)
    if (copy !== undefined) closeSync(copy)
  }
}
