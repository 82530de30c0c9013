/*
 * Signs a request to an inference host with the secret of its grant, and derives the key under
 * which a conversation's prompt cache is kept. The signature is an HMAC-SHA256 over five joined
 * lines, and the headers carry the timestamp and request id that went into it, so that a holder of
 * the same secret can compute it again.
 */
import { createHash, createHmac, randomUUID } from 'node:crypto'
import type { InferGrant } from './infer-grant.ts'

export interface SignedRequest {
  readonly method: string
  readonly path: string
  /**
   * Has to be exactly what is sent, since its hash is signed.
   */
  readonly body: string | Uint8Array
  readonly requestId?: string
  readonly timestampMs?: number
  readonly sessionCacheKey?: string
}

/** The headers that prove to the host who asks, and that nobody has changed the request. */
export function signInferRequest(
  { devicePubkey, epoch, grantId, grantSecretHex, hostId }: InferGrant,
  { body, method, path, sessionCacheKey, timestampMs = Date.now(), ...given }: SignedRequest,
): { readonly requestId: string; readonly headers: Readonly<Record<string, string>> } {
  // A blank id counts as missing, too.
  const requestId = given.requestId?.trim() || randomUUID()
  const timestamp = `${Math.floor(timestampMs)}`
  // "/a?x=1" is signed as "/a", and an empty path as "/".
  const [plainPath = ''] = path.split('?')
  // Order, line breaks and upper case are part of what is signed; changing any of them here alone
  // makes signatures differ.
  const canonical = [method.toUpperCase(), plainPath || '/', timestamp, requestId, sha256(body)].join('\n')
  const headers = {
    'x-vx-host-id': hostId,
    'x-vx-grant-id': grantId,
    'x-vx-grant-epoch': `${epoch}`,
    'x-vx-device-pubkey': devicePubkey,
    'x-vx-timestamp-ms': timestamp,
    'x-vx-request-id': requestId,
    'x-vx-signature': createHmac('sha256', Buffer.from(grantSecretHex, 'hex')).update(canonical).digest('hex'),
    ...(sessionCacheKey && { 'x-vx-session-key': sessionCacheKey }),
  }
  return { requestId, headers }
}

/** Whose prompt cache the host keeps: that of a conversation, as long as its tools stay in one place. */
export interface CachedSession {
  readonly devicePubkey: string
  readonly sessionId: string
  readonly executionHostId: string
  readonly executionCwd: string
}

export function buildSessionCacheKey(session: CachedSession): string {
  const { devicePubkey, executionCwd, executionHostId, sessionId } = session
  // Hashing gives the folder a fixed length and keeps its colons out of the joined text.
  const folder = sha256(executionCwd).slice(0, 16)
  return sha256([devicePubkey, sessionId, executionHostId, folder].join(':')).slice(0, 32)
}

const sha256 = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex')
