/*
 * Reads the start of a model file and hands it to the parser, at most twice: a short piece first,
 * then as much as the limit allows if the header was cut off. Failures of the file system become
 * an `io_error` result.
 */
import { type FileHandle, open, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { type GgufParseResult, parseGgufHeader } from './inspection.ts'

/** Enough for most headers; long vocabularies need more. */
const FIRST_READ_BYTES = 2_097_152
const MOST_HEADER_BYTES = 33_554_432

/** Reads as much of the file as its header needs. Never throws. */
export async function inspectGgufFile(
  path: string,
  { maxHeaderBytes = MOST_HEADER_BYTES }: { maxHeaderBytes?: number } = {},
): Promise<GgufParseResult> {
  const limit = Math.max(64, Math.floor(maxHeaderBytes))
  try {
    const { size } = await stat(path)
    const file = await open(path)
    const inspectFirst = async (wanted: number) => {
      const bytes = await readStart(file, Math.min(wanted, limit, size))
      return parseGgufHeader(bytes, { path, totalFileBytes: size })
    }
    try {
      const result = await inspectFirst(FIRST_READ_BYTES)
      const needsMore = !result.ok && result.errorCode === 'truncated_header'
      // The second read starts again at byte 0. It's left out when the first already held the
      // whole file or reached the limit.
      return needsMore && Math.min(size, limit) > FIRST_READ_BYTES ? await inspectFirst(limit) : result
    } finally {
      await file.close().catch(() => undefined)
    }
  } catch (error) {
    const message = `Could not read GGUF file ${basename(path)}: ${(error as Error).message}`
    return { ok: false, errorCode: 'io_error', message }
  }
}

async function readStart(file: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  let filled = 0
  // One read may bring fewer bytes than asked for. Zero means the end, and the unfilled rest is
  // cut off below.
  for (let read = 1; read > 0 && filled < length; filled += read) {
    read = (await file.read(bytes, filled, length - filled, filled)).bytesRead
  }
  return bytes.subarray(0, filled)
}
