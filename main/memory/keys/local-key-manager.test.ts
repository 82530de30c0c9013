/*
 * Runs the key manager on real files in a temporary folder, with small fake keyrings in place of
 * the system's. A restart is played by building another manager over the same paths, so whatever
 * it knows must have come from disk. The tests take the keyring first, then a fixed test key, a
 * change between two keyrings, and last the passphrase.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { DesktopLocalKeyManager, localDataKeyFilePath } from './local-key-manager.ts'

const root = mkdtempSync(path.join(tmpdir(), 'vantrel-keys-'))
afterAll(() => rmSync(root, { recursive: true }))

/**
 * Turning the bytes round undoes itself and doesn't throw on foreign bytes. What the other fake
 * has sealed comes out as a key of the wrong length, which the manager must take for unreadable,
 * too.
 */
const keyring = (isAvailable = true) => ({
  isEncryptionAvailable: () => isAvailable,
  encryptString: (text: string) => Buffer.from(text).reverse(),
  decryptString: (bytes: Uint8Array) => Buffer.from(bytes).reverse().toString(),
})

test('the keyring keeps the master key, and every store has a key of its own', () => {
  const homeDir = path.join(root, 'home')
  const first = new DesktopLocalKeyManager({ homeDir, keyringCipher: keyring(), passphrase: 'not needed' })
  const file = localDataKeyFilePath(homeDir)
  expect(readdirSync(path.dirname(file))).toEqual(['local-dlmk.enc'])
  expect([path.dirname(file), file].map((name) => statSync(name).mode & 0o777)).toEqual([0o700, 0o600])

  const key = first.deriveStoreKey('projects.sqlite')
  expect(first.deriveStoreKey(' projects.sqlite ')).toBe(key)
  expect(first.deriveStoreKey('transcripts.sqlite')).not.toEqual(key)
  const next = new DesktopLocalKeyManager({ homeDir, keyringCipher: keyring() })
  expect(next.deriveStoreKey('projects.sqlite')).toEqual(key)

  first.dispose()
  // `dispose` fills the buffers that it has handed out, so a store still holding one is left with
  // zeros.
  expect(key).toEqual(Buffer.alloc(32))
  expect(() => first.deriveStoreKey('projects.sqlite')).toThrow('disposed')
})

test('stores of earlier runs stay readable', () => {
  const manager = new DesktopLocalKeyManager({ testKey: Buffer.alloc(32, 1) })
  // The result for a master key of 32 bytes of 1. Another salt, hash or name in the derivation
  // would change it, and existing stores could no longer be opened.
  const expected = 'eba906e69b1323d21fc55437df7905bfc679ee9dc989a60e3417f8e073859551'
  expect(manager.deriveStoreKey('projects.sqlite').toString('hex')).toBe(expected)
})

test('each keyring has a key of its own, and finds again what that has sealed', () => {
  const folder = mkdtempSync(path.join(root, 'keyring-'))
  const [keyFilePath, notes] = [path.join(folder, 'key'), path.join(folder, 'notes.sqlite')]
  const open = (keyringCipher: ReturnType<typeof keyring>) => {
    const sealedFiles = [notes, path.join(folder, 'none')]
    const keys = new DesktopLocalKeyManager({ keyFilePath, keyringCipher, sealedFiles })
    return { putAside: keys.putAside, key: keys.deriveStoreKey('notes') }
  }
  const write = (text: string) => {
    for (const end of ['', '-wal']) writeFileSync(notes + end, text + end)
  }
  const another = {
    ...keyring(),
    encryptString: (text: string) => Buffer.from(`another ${text}`),
    decryptString(bytes: Uint8Array) {
      const [name, text = ''] = Buffer.from(bytes).toString().split(' ')
      if (name !== 'another') throw new Error('Sealed by somebody else.')
      return text
    },
  }
  const { key } = open(keyring())
  write('first')
  // One that is locked says nothing about the key.
  expect(() => open(keyring(false))).toThrow('at-rest encryption unavailable')

  // Nobody waits for the clock between two starts.
  vi.spyOn(Date, 'now').mockReturnValue(1)
  onTestFinished(() => void vi.restoreAllMocks())
  const other = open(another)
  expect(other.putAside).toEqual([`${notes}.unreadable-1`, `${keyFilePath}.unreadable-1`])
  expect([other.key.equals(key), existsSync(notes)]).toEqual([false, false])
  write('second')
  // With the clock stuck at 1 the names count up: the second key goes aside as `.unreadable-2`
  // while the first still lies at `.unreadable-1`, and then the newest readable one comes back.
  // `putAside` is empty, since no new key has begun.
  for (const [cipher, sealed, text] of [
    [keyring(), key, 'first'],
    [another, other.key, 'second'],
    [keyring(), key, 'first'],
  ] as const) {
    expect(open(cipher)).toEqual({ putAside: [], key: sealed })
    expect([notes, `${notes}-wal`].map((file) => readFileSync(file, 'utf8'))).toEqual([text, `${text}-wal`])
  }
  // Three files in use and three put aside: a key, a database and its `-wal` in both sets.
  expect(readdirSync(folder)).toHaveLength(6)
})

test('without a keyring a passphrase gives the key, and without both there is none', () => {
  const keyFilePath = path.join(root, 'passphrase', 'key')
  const keyOf = (passphrase: string) =>
    new DesktopLocalKeyManager({ keyFilePath, keyringCipher: keyring(false), passphrase }).deriveStoreKey('a')
  const key = keyOf('correct horse')
  // The key itself isn't stored, just the salt, without which the same passphrase would give
  // another key.
  expect([existsSync(keyFilePath), statSync(`${keyFilePath}.salt`).size]).toEqual([false, 32])
  expect(keyOf('correct horse')).toEqual(key)
  expect(() => keyOf('')).toThrow('at-rest encryption unavailable')
})
