/*
 * Holds one AES-GCM key in memory and uses it to seal and open JSON records. The key is derived
 * with HKDF from a passkey output, a session secret or bytes left by a native program, and
 * whichever is set last replaces the one before. A key must be in place before `encryptJson` is
 * called or a sealed record is opened. The derivations leave wiping the secret to their caller.
 */
import { utf8Bytes } from '#shared/text/bytes.ts'
import {
  decodeBase64UrlStrict,
  isWebLocalEnvelope,
  openWebLocalRecord,
  sealWebLocalRecord,
} from './web-local-record.ts'

const LEAST_SECRET_BYTES = 16
const NATIVE_KEY_BYTES = 32

/** What a native program that shows the page may hand over, once. */
interface NativeKeyHolder {
  __VX_LOCAL_STORAGE_KEY_B64__?: unknown
}

/**
 * A key for what the page stores that comes from the person's own secret: from a passkey or the recovery key, it is the same
 * after each load. It is in memory only.
 */
export class WebLocalCrypto {
  #key: CryptoKey | null = null
  /**
   * The native takeover under way, shared by callers who ask at the same time.
   */
  #taking: Promise<boolean> | null = null

  get hasActiveKey(): boolean {
    return this.#key !== null
  }

  getActiveKey(): CryptoKey | null {
    return this.#key
  }

  /**
   * Takes a key derived beforehand. Unlocking with the recovery key derives first and calls this
   * only after enrollment succeeds, so a failed attempt leaves the earlier key in place.
   */
  setActiveKey(key: CryptoKey): void {
    this.#key = key
  }

  clearKey(): void {
    this.#key = null
    this.#taking = null
  }

  /** Takes the key that a native program has put on the page. Whether there is one now. */
  async consumeNativeBridgeKey(holder: NativeKeyHolder = globalThis as NativeKeyHolder): Promise<boolean> {
    const text = holder.__VX_LOCAL_STORAGE_KEY_B64__
    // With nothing to take, an existing key stays and decides the answer.
    if (typeof text !== 'string' || !text.trim()) return this.hasActiveKey
    // Removed before decoding, so the text is gone from the page even when it proves malformed or
    // has the wrong length.
    delete holder.__VX_LOCAL_STORAGE_KEY_B64__
    const secret = decodeBase64UrlStrict(text)
    try {
      this.#key = await deriveNativeBridgeStorageKey(secret)
      return true
    } finally {
      secret.fill(0)
    }
  }

  /**
   * Without sharing, a second caller would find the text already removed and be told there is no
   * key while the first is still deriving it. A failure reaches everyone waiting, and the next
   * call starts afresh.
   */
  ensureInitializedFromNativeBridge(): Promise<boolean> {
    if (this.#key) return Promise.resolve(true)
    if (this.#taking) return this.#taking
    const taking = this.consumeNativeBridgeKey().finally(() => {
      // `clearKey` may have dropped this takeover and a later call begun another, which mustn't be
      // forgotten here.
      if (this.#taking === taking) this.#taking = null
    })
    this.#taking = taking
    return taking
  }

  async initFromPrfOutput(prfOutput: Uint8Array, accountId: string): Promise<CryptoKey> {
    // Assigned only after derivation succeeds, so a secret that is too short leaves the previous
    // key active.
    this.#key = await derivePrfStorageKey(prfOutput, accountId)
    return this.#key
  }

  async initFromSessionSecret(secret: Uint8Array, accountId: string): Promise<CryptoKey> {
    this.#key = await deriveSessionStorageKey(secret, accountId)
    return this.#key
  }

  async encryptJson(namespace: string, recordKey: string, value: unknown): Promise<string> {
    if (!this.#key) throw new Error('WebLocalCrypto has no active CryptoKey')
    return sealWebLocalRecord(this.#key, namespace, recordKey, JSON.stringify(value))
  }

  /** What isn't sealed is given back as it is. */
  async decryptJson(namespace: string, recordKey: string, value: unknown): Promise<unknown> {
    if (!isWebLocalEnvelope(value)) return value
    if (!this.#key) throw new Error('Encrypted WebLocalCrypto record requires an active CryptoKey')
    return JSON.parse(await openWebLocalRecord(this.#key, namespace, recordKey, value))
  }
}

/** The page's own. */
export const webLocalCrypto = new WebLocalCrypto()

export async function derivePrfStorageKey(prfOutput: Uint8Array, accountId: string): Promise<CryptoKey> {
  const account = accountId.trim()
  if (!account) throw new Error('accountId is required to derive a Passkey PRF storage key')
  if (prfOutput.length < LEAST_SECRET_BYTES) throw new Error('PRF output must be at least 16 bytes')
  // The salt separates the kinds of secret and the info separates accounts: the same bytes give
  // different keys as PRF output and as session secret, and for two accounts. Changing either
  // string makes records sealed earlier unreadable.
  return deriveWebLocalKey(prfOutput, 'vx.web-local-at-rest.prf.v1', `indexeddb\0${account}`)
}

export async function deriveSessionStorageKey(secret: Uint8Array, accountId: string): Promise<CryptoKey> {
  const account = accountId.trim()
  if (!account) throw new Error('accountId is required to derive a session storage key')
  if (secret.length < LEAST_SECRET_BYTES) throw new Error('Session storage secret must be at least 16 bytes')
  return deriveWebLocalKey(secret, 'vx.web-local-at-rest.session.v1', `indexeddb\0${account}`)
}

export async function deriveNativeBridgeStorageKey(secret: Uint8Array): Promise<CryptoKey> {
  if (secret.length !== NATIVE_KEY_BYTES) {
    const lengths = `expected ${NATIVE_KEY_BYTES} bytes, got ${secret.length}`
    throw new Error(`Invalid native bridge storage key length: ${lengths}`)
  }
  // No account goes in here, so the same native bytes give the same key whoever is signed in.
  return deriveWebLocalKey(secret, 'vx.web-local-at-rest.native.v1', 'indexeddb')
}

/** The browser lends the key and never gives it away. */
async function deriveWebLocalKey(secret: Uint8Array, salt: string, info: string): Promise<CryptoKey> {
  // A private copy can be wiped below without touching the caller's bytes, which may still be
  // needed, as the recovery key is for enrollment.
  const copy = new Uint8Array(secret)
  try {
    const material = await crypto.subtle.importKey('raw', copy, 'HKDF', false, ['deriveKey'])
    const derivation = { name: 'HKDF', hash: 'SHA-256', salt: utf8Bytes(salt), info: utf8Bytes(info) }
    const kind = { name: 'AES-GCM', length: 256 }
    return await crypto.subtle.deriveKey(derivation, material, kind, false, ['encrypt', 'decrypt'])
  } finally {
    copy.fill(0)
  }
}
