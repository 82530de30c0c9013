import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { StringCipher } from '../types.ts'

/** Where the one key lies. `read` gives null only when the store is sure that it has none. */
interface KeyStore {
  read(): Promise<Uint8Array | null>
  write(key: Uint8Array): Promise<void>
}

const service = 'Vantrel'
const account = 'string-encryption-key'
const keyLength = 32
/** Long enough for a person who is asked to unlock the keyring. Everything else waits meanwhile. */
const answerLimit = 60_000

// A sealed text: mark, nonce, tag, ciphertext.
const mark = Buffer.from('vxk1')
const nonceLength = 12
const tagLength = 16

/**
 * Seals texts with a random key that the OS keyring keeps. Where `plainFile` names a file, the key lies there instead:
 * development builds and smoke runs must not ask the user for a keyring.
 */
export function createStringCipher(options: { plainFile(): string | null }): StringCipher {
  let key: Uint8Array | null = null
  let problem: unknown = new Error('The key has not been read yet.')
  let prepared: Promise<void> | undefined

  async function prepare() {
    try {
      const file = options.plainFile()
      const reading = readOrCreateKey(file ? fileStore(file) : await keyringStore())
      const silence = new Error('The keyring does not answer. Unlock it, then start the program again.')
      key = await within(answerLimit, reading, silence)
    } catch (error) {
      problem = error
      console.error(`Secrets can't be stored or read: ${error instanceof Error ? error.message : error}`)
    }
  }

  function requireKey(): Uint8Array {
    if (key) return key
    throw new Error('String encryption is not available.', { cause: problem })
  }

  return {
    prepare: () => (prepared ??= prepare()),
    isEncryptionAvailable: () => key !== null,
    encryptString: (text) => seal(text, requireKey()),
    decryptString: (bytes) => open(bytes, requireKey()),
  }
}

async function within<T>(limit: number, work: Promise<T>, failure: Error): Promise<T> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(failure), limit)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

function seal(text: string, key: Uint8Array): Uint8Array {
  const nonce = randomBytes(nonceLength)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([mark, nonce, cipher.getAuthTag(), body])
}

function open(bytes: Uint8Array, key: Uint8Array): string {
  const sealed = Buffer.from(bytes)
  const bodyStart = mark.length + nonceLength + tagLength
  if (sealed.length < bodyStart || !sealed.subarray(0, mark.length).equals(mark)) {
    throw new Error('This is not an encrypted text.')
  }
  const nonce = sealed.subarray(mark.length, mark.length + nonceLength)
  const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: tagLength })
  decipher.setAuthTag(sealed.subarray(mark.length + nonceLength, bodyStart))
  return Buffer.concat([decipher.update(sealed.subarray(bodyStart)), decipher.final()]).toString('utf8')
}

/** A new key makes everything that was sealed with the old one unreadable, so any doubt ends in an error. */
async function readOrCreateKey(store: KeyStore): Promise<Uint8Array> {
  let key = await store.read()
  if (!key) {
    await store.write(randomBytes(keyLength))
    key = await store.read()
  }
  if (key?.length !== keyLength) throw new Error('The stored key is damaged.')
  return key
}

async function keyringStore(): Promise<KeyStore> {
  const { AsyncEntry } = await import('@napi-rs/keyring')
  // Left to itself the library turns to the kernel's keyring, which forgets everything at the next start of the system.
  const store = { linux: { store: 'secret-service' as const } }
  const entry = new AsyncEntry(service, account, store)
  const read = async () => {
    const secret = await entry.getSecret()
    return secret && Uint8Array.from(secret)
  }
  return {
    async read() {
      const found = await read()
      if (found) return found
      // Some keyrings hide their entries while they are locked. Writing makes the OS unlock it first.
      const probe = new AsyncEntry(service, 'unlock-check', store)
      await probe.setPassword('unlocked')
      await probe.deletePassword()
      return read()
    },
    write: (key) => entry.setSecret(key),
  }
}

function fileStore(file: string): KeyStore {
  return {
    async read() {
      try {
        const key = await readFile(file)
        return key.length > 0 ? key : null // a full disk may have left an empty file
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
        throw error
      }
    },
    async write(key) {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 })
      await writeFile(`${file}.new`, key, { mode: 0o600 })
      await rename(`${file}.new`, file)
    },
  }
}
