import { promisify } from 'node:util'
import { constants, zstdCompress, zstdDecompress } from 'node:zlib'

/** A request's body as it is sent. */
export interface CompressedBody {
  readonly body: Uint8Array<ArrayBuffer>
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
  const body = Uint8Array.from(await promisify(zstdCompress)(plain.body, { params: settings }))
  const compressMs = Math.round((performance.now() - start) * 100) / 100
  const isWorthIt = body.length <= rawBytes * largestPart
  return isWorthIt ? { body, encoding: 'zstd', rawBytes, wireBytes: body.length, compressMs } : { ...plain, compressMs }
}

export function plainBody(text: string): CompressedBody {
  const body = new TextEncoder().encode(text)
  return { body, encoding: 'identity', rawBytes: body.length, wireBytes: body.length, compressMs: 0 }
}

export async function readBody({ body, encoding }: CompressedBody): Promise<string> {
  return new TextDecoder().decode(encoding === 'zstd' ? await promisify(zstdDecompress)(body) : body)
}

/** Whether an endpoint has refused a request because it can't read compressed ones. */
export function isCompressionRejected(status: number, answer: string): boolean {
  const isUnread = /invalid_json|not json|unsupported_encoding|invalid_encoding|content-encoding/i.test(answer)
  return status === 415 || (status === 400 && isUnread)
}
