import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'

/** The SHA-256 of a file in lower-case hexadecimal; null when it's no file, is empty or can't be read. */
export async function sha256File(file: string): Promise<string | null> {
  const hash = createHash('sha256')
  try {
    const found = await stat(file)
    if (!found.isFile() || found.size === 0) return null
    await pipeline(createReadStream(file), hash)
  } catch {
    return null
  }
  return hash.digest('hex')
}
