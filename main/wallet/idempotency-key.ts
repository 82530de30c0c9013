import { createHash, randomUUID } from 'node:crypto'

const NAMESPACE = 'vantrel.spark-idempotency.v1:'
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

/** The id that a payment is sent under: always the same one for the same key, and a new one without a key. */
export function normalizeIdempotencyKey(key: string): string {
  const trimmed = key.trim()
  if (!trimmed) return randomUUID()
  if (UUID.test(trimmed)) return trimmed.toLowerCase()
  const bytes = createHash('sha256').update(`${NAMESPACE}${trimmed}`).digest()
  bytes[6] = (bytes[6]! & 0x0f) | 0x50
  bytes[8] = (bytes[8]! & 0x3f) | 0x80
  const hex = bytes.toString('hex', 0, 16)
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}
