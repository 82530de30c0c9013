import { hkdfSync, randomBytes, scryptSync } from 'node:crypto'
import { chmodSync, existsSync, readFileSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { databaseFileEnds } from '#platform/engine/store/damaged-database.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import type { SecretCipher } from '../../base/settings/desktop-store.ts'

export interface LocalKeyOptions {
  /** Without it the key lies below the home folder. */
  readonly keyFilePath?: string
  readonly homeDir?: string
  /** The system's keyring. It comes first; without it the passphrase is taken. */
  readonly keyringCipher?: SecretCipher
  readonly passphrase?: string
  /** Without it a salt is made and kept beside the place of the key file. */
  readonly passphraseSalt?: Uint8Array
  /** Used as it is; nothing is read or written. */
  readonly testKey?: Uint8Array
  /** What is sealed with these keys. It is put aside with a key file that the keyring can't read. */
  readonly sealedFiles?: readonly string[]
}

const keySize = 32
const shortestSalt = 16
const storeKeySalt = 'vx.brisk-on-dune.v9'
const passphraseCost = { N: 2 ** 17, r: 8, p: 1, maxmem: 256 * 1024 * 1024 }

/**
 * The person's one master key on this computer, and the keys of all local stores that are derived from it. On disk it
 * exists only sealed by the system's keyring. Without keyring and passphrase there is none, and construction fails.
 *
 * Whoever gets another keyring begins with a new key. What the old one has sealed stays there under other names, in case the
 * keyring comes back.
 */
export class DesktopLocalKeyManager {
  readonly keyFilePath: string
  readonly mode: 'safe_storage' | 'passphrase' | 'test_key'
  /** Where that lies which only an earlier keyring could open, if that was just found. */
  readonly putAside: readonly string[] = []
  readonly #masterKey: Buffer
  readonly #storeKeys = new Map<string, Buffer>()
  #disposed = false

  constructor(options: LocalKeyOptions = {}) {
    const { testKey, keyringCipher, passphrase } = options
    this.keyFilePath = path.resolve(options.keyFilePath?.trim() || localDataKeyFilePath(options.homeDir))
    if (testKey) {
      if (testKey.length !== keySize) throw new Error('testKey must be exactly 32 bytes')
      this.mode = 'test_key'
      this.#masterKey = Buffer.from(testKey)
    } else if (keyringCipher?.isEncryptionAvailable()) {
      this.mode = 'safe_storage'
      const known = existsSync(this.keyFilePath) ? loadWrappedKey(this.keyFilePath, keyringCipher) : null
      if (known === 'unreadable') this.putAside = putAside([this.keyFilePath, ...(options.sealedFiles ?? [])])
      this.#masterKey = Buffer.isBuffer(known) ? known : createWrappedKey(this.keyFilePath, keyringCipher)
    } else if (passphrase) {
      this.mode = 'passphrase'
      const salt = checkedSalt(options.passphraseSalt) ?? loadOrCreateSalt(`${this.keyFilePath}.salt`)
      this.#masterKey = scryptSync(passphrase, salt, keySize, passphraseCost)
    } else {
      throw new Error(
        'Desktop local at-rest encryption unavailable: OS keyring/safeStorage is not available and no passphrase was provided',
      )
    }
  }

  get isDisposed(): boolean {
    return this.#disposed
  }

  /** The same name always gives the same key, also after a restart. The key stays the manager's: `dispose` wipes it. */
  deriveStoreKey(storeName: string): Buffer {
    if (this.#disposed) throw new Error('DesktopLocalKeyManager has been disposed')
    const name = storeName.trim()
    if (!name) throw new Error('storeName is required for HKDF subkey derivation')
    const known = this.#storeKeys.get(name)
    if (known) return known
    const key = Buffer.from(hkdfSync('sha256', this.#masterKey, storeKeySalt, name, keySize))
    this.#storeKeys.set(name, key)
    return key
  }

  /** Wipes every key, also those that stores still hold. */
  dispose(): void {
    this.#disposed = true
    for (const key of [this.#masterKey, ...this.#storeKeys.values()]) key.fill(0)
    this.#storeKeys.clear()
  }
}

/** No variable moves it: with another key nothing that is sealed could be read. */
export const localDataKeyFilePath = (home = homedir()): string =>
  path.join(home, '.config', 'vantrel', 'local-dlmk.enc')

function loadWrappedKey(file: string, cipher: SecretCipher): Buffer | 'unreadable' {
  const sealed = readFileSync(file)
  let key: Buffer
  try {
    key = Buffer.from(cipher.decryptString(sealed).trim(), 'base64')
  } catch (error) {
    logNonFatalError('desktop/local-key-manager', error, 'open-key-file')
    return 'unreadable'
  }
  if (key.length !== keySize) {
    key.fill(0)
    return 'unreadable'
  }
  tightenPermissions(path.dirname(file), 0o700)
  tightenPermissions(file, 0o600)
  return key
}

/** Replaces nothing. Gives the new places of those that were there. */
function putAside(files: readonly string[]): string[] {
  const when = Date.now()
  return files.filter(existsSync).map((file) => {
    const aside = `${file}.unreadable-${when}`
    for (const end of databaseFileEnds) if (existsSync(file + end)) renameSync(file + end, aside + end)
    return aside
  })
}

function createWrappedKey(file: string, cipher: SecretCipher): Buffer {
  const key = randomBytes(keySize)
  try {
    writeFileAtomicSync(file, cipher.encryptString(key.toString('base64')), { flush: true })
    return key
  } catch (error) {
    key.fill(0)
    throw error
  }
}

function checkedSalt(salt: Uint8Array | undefined): Uint8Array | undefined {
  if (salt && salt.length < shortestSalt) throw new Error('Passphrase salt must be at least 16 bytes')
  return salt
}

function loadOrCreateSalt(file: string): Uint8Array {
  const kept = existsSync(file) && readFileSync(file)
  if (kept && kept.length >= shortestSalt) return kept
  const salt = randomBytes(32)
  writeFileAtomicSync(file, salt, { flush: true })
  return salt
}

function tightenPermissions(file: string, mode: number): void {
  if (process.platform === 'win32') return
  try {
    chmodSync(file, mode)
  } catch (error) {
    logNonFatalError('desktop/local-key-manager', error, 'chmod-existing-key-file')
  }
}
