import { hkdfSync, randomBytes, scryptSync } from 'node:crypto'
import { chmodSync, existsSync, readdirSync, readFileSync, renameSync } from 'node:fs'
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
  /** What is sealed with these keys. It is put aside with a key file that the keyring can't read, and comes back with it. */
  readonly sealedFiles?: readonly string[]
}

const keySize = 32
const shortestSalt = 16
const storeKeySalt = 'vx.brisk-on-dune.v9'
/** What another keyring has sealed keeps its name, with this and the time behind it. */
const asideMark = '.unreadable-'
const passphraseCost = { N: 2 ** 17, r: 8, p: 1, maxmem: 256 * 1024 * 1024 }

/**
 * The person's one master key on this computer, and the keys of all local stores that are derived from it. On disk it
 * exists only sealed by the system's keyring. Without keyring and passphrase there is none, and construction fails.
 *
 * Whoever gets another keyring begins with a new key. What the old one has sealed is put aside, and takes its place again when
 * the keyring comes back: a program run from its source has another one than the installed program.
 */
export class DesktopLocalKeyManager {
  readonly keyFilePath: string
  readonly mode: 'safe_storage' | 'passphrase' | 'test_key'
  /** Where that lies which only another keyring could open, if a new key has just begun in its place. */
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
      const { key, aside = [] } = openKey(this.keyFilePath, options.sealedFiles ?? [], keyringCipher)
      this.#masterKey = key
      this.putAside = aside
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

function openKey(
  file: string,
  sealedFiles: readonly string[],
  cipher: SecretCipher,
): { key: Buffer; aside?: string[] } {
  const known = existsSync(file) && loadWrappedKey(file, cipher)
  if (known) return { key: known }
  const files = [...sealedFiles, file] // the key last: a return that is cut short goes on at the next start
  const aside = existsSync(file) ? putAside(file, files) : []
  const earlier = takeBack(file, files, cipher)
  return earlier ? { key: earlier } : { key: createWrappedKey(file, cipher), aside }
}

/** Null if another keyring has sealed it. */
function loadWrappedKey(file: string, cipher: SecretCipher): Buffer | null {
  const sealed = readFileSync(file)
  let key: Buffer
  try {
    key = Buffer.from(cipher.decryptString(sealed).trim(), 'base64')
  } catch (error) {
    logNonFatalError('desktop/local-key-manager', error, 'open-key-file')
    return null
  }
  if (key.length !== keySize) {
    key.fill(0)
    return null
  }
  tightenPermissions(path.dirname(file), 0o700)
  tightenPermissions(file, 0o600)
  return key
}

/** Gives the new places of those that were there. */
function putAside(keyFile: string, files: readonly string[]): string[] {
  let when = Date.now()
  while (existsSync(keyFile + asideMark + when)) when++
  const end = asideMark + when
  return files.filter(existsSync).map((file) => {
    moveStore(file, file + end)
    return file + end
  })
}

/** Of all that was put aside, the newest whose key this keyring can read. */
function takeBack(keyFile: string, files: readonly string[], cipher: SecretCipher): Buffer | null {
  const folder = path.dirname(keyFile)
  const name = path.basename(keyFile)
  const ends = (existsSync(folder) ? readdirSync(folder) : [])
    .filter((other) => other.startsWith(name + asideMark))
    .map((other) => other.slice(name.length))
  for (const end of ends.sort().reverse()) {
    const key = loadWrappedKey(keyFile + end, cipher)
    if (!key) continue
    for (const file of files) if (!existsSync(file)) moveStore(file + end, file)
    return key
  }
  return null
}

/** With what SQLite writes beside a database. */
function moveStore(from: string, to: string): void {
  for (const end of databaseFileEnds) if (existsSync(from + end)) renameSync(from + end, to + end)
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
