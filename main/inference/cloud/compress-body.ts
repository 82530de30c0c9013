import { promisify } from 'node:util'
import { constants, zstdCompress } from 'node:zlib'

/** A request's body as it is sent. */
export interface CompressedBody {
  readonly body: string | Uint8Array<ArrayBuffer>
  readonly encoding: 'zstd' | 'identity'
  readonly rawBytes: number
  readonly wireBytes: number
  /** With two decimals. */
  readonly compressMs: number
}

/** Less isn't worth the work. */
const leastBytes = 32_768
/** A body that stays larger than this part of itself is sent as it is. */
const largestPart = 0.72

const settings = { [constants.ZSTD_c_compressionLevel]: 3, [constants.ZSTD_c_checksumFlag]: 1 }

export async function compressRequestBody(text: string): Promise<CompressedBody> {
  const plain = plainBody(text)
  const { rawBytes } = plain
  if (rawBytes < leastBytes) return plain
  const start = performance.now()
  const body = Uint8Array.from(await promisify(zstdCompress)(text, { params: settings }))
  const compressMs = Math.round((performance.now() - start) * 100) / 100
  const isWorthIt = body.length <= rawBytes * largestPart
  return isWorthIt ? { body, encoding: 'zstd', rawBytes, wireBytes: body.length, compressMs } : { ...plain, compressMs }
}

export function plainBody(text: string): CompressedBody {
  const rawBytes = Buffer.byteLength(text)
  return { body: text, encoding: 'identity', rawBytes, wireBytes: rawBytes, compressMs: 0 }
}

/** Whether an endpoint has refused a request because it can't read compressed ones. */
export function isCompressionRejected(status: number, answer: string): boolean {
  const isUnread = /invalid_json|not json|unsupported_encoding|invalid_encoding|content-encoding/i.test(answer)
  return status === 415 || (status === 400 && isUnread)
}
