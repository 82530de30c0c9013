import { base64Decode, base64UrlEncode } from '#shared/text/base64.ts'
import { utf8Bytes } from '#shared/text/bytes.ts'

/**
 * Texts that this browser stores sealed: `vx_web1:<iv>:<ciphertext>`, both base64url. One opens only under the namespace
 * and the key of the record that it was sealed for.
 */

const TAG = 'vx_web1'
const IV_BYTES = 12
/** An empty text has at least its authentication tag. */
const LEAST_BYTES = 16

export const isWebLocalEnvelope = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(`${TAG}:`)

export async function sealWebLocalRecord(
  key: CryptoKey,
  namespace: string,
  recordKey: string,
  text: string,
): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES))
  const sealed = await crypto.subtle.encrypt(cipher(iv, namespace, recordKey), key, utf8Bytes(text))
  return [TAG, base64UrlEncode(iv), base64UrlEncode(new Uint8Array(sealed))].join(':')
}

/** A text that isn't sealed is given back as it is. Fails when a sealed one doesn't open. */
export async function openWebLocalRecord(
  key: CryptoKey,
  namespace: string,
  recordKey: string,
  value: string,
): Promise<string> {
  if (!isWebLocalEnvelope(value)) return value
  const [, ivText, sealedText, ...rest] = value.split(':')
  if (ivText === undefined || sealedText === undefined || rest.length > 0) {
    throw new Error(`Malformed ${TAG} envelope: expected 3 colon-separated segments`)
  }
  const [iv, sealed] = [decodeBase64UrlStrict(ivText), decodeBase64UrlStrict(sealedText)]
  if (iv.length !== IV_BYTES) {
    throw new Error(`Invalid ${TAG} IV length: expected ${IV_BYTES} bytes, got ${iv.length}`)
  }
  if (sealed.length < LEAST_BYTES) {
    throw new Error(`Invalid ${TAG} payload length: expected >= ${LEAST_BYTES} bytes, got ${sealed.length}`)
  }
  return new TextDecoder().decode(await crypto.subtle.decrypt(cipher(iv, namespace, recordKey), key, sealed))
}

/** Reads both alphabets, with or without padding. */
export function decodeBase64UrlStrict(text: string): Uint8Array<ArrayBuffer> {
  const standard = text.trim().replaceAll('-', '+').replaceAll('_', '/')
  if (!standard) return new Uint8Array(0)
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(standard)) throw new Error('Malformed base64/base64url input')
  return base64Decode(standard.padEnd(Math.ceil(standard.length / 4) * 4, '='))
}

const cipher = (iv: Uint8Array<ArrayBuffer>, namespace: string, recordKey: string): AesGcmParams => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8Bytes(`${namespace}\0${recordKey}`),
})
