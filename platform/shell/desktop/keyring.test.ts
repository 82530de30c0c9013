/*
 * Checks that what one cipher seals can be opened by a later one, with the key in a plain file or
 * in a real keyring daemon, and that a silent or locked store leaves encryption unavailable. Each
 * test gets a fresh temporary folder. The keyring test also uses it as the home directory, so its
 * successive sessions share one stored keyring.
 */
import { execFile, execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStringCipher } from './keyring.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vantrel-keyring-'))
})
afterEach(() => rmSync(folder, { recursive: true }))

test('texts sealed with a key in a file can be opened after a restart and not be altered', async () => {
  const options = { plainFile: () => join(folder, 'data', 'string.key') }
  mkdirSync(join(folder, 'data'))
  // An empty file counts as no key, so prepare() writes a new one instead of failing on a wrong
  // length.
  writeFileSync(options.plainFile(), '') // as a full disk leaves it
  const before = createStringCipher(options)
  expect(before.isEncryptionAvailable()).toBe(false)
  await before.prepare()
  const sealed = before.encryptString('grüße')
  expect(statSync(options.plainFile()).mode & 0o777).toBe(0o600)

  const after = createStringCipher(options)
  await after.prepare()
  expect(after.decryptString(sealed)).toBe('grüße')
  // The last byte belongs to the ciphertext, so mark and length stay valid and only the
  // authentication tag can reveal the change.
  sealed[sealed.length - 1]! ^= 1
  expect(() => after.decryptString(sealed)).toThrow()
})

test.runIf(process.platform === 'linux')('a start does not wait for ever for a store that is silent', async () => {
  // Reading a named pipe blocks until someone opens it for writing, which makes it a store that
  // never answers.
  const pipe = join(folder, 'pipe')
  execFileSync('mkfifo', [pipe])
  vi.useFakeTimers()
  const cipher = createStringCipher({ plainFile: () => pipe })
  const prepared = cipher.prepare()
  await vi.advanceTimersByTimeAsync(60_000)
  await prepared
  vi.useRealTimers()
  expect(cipher.isEncryptionAvailable()).toBe(false)
  // Opening the pipe for writing releases the read that is still blocked.
  writeFileSync(pipe, 'read at last')
})

test.runIf(process.platform === 'linux')(
  'a locked keyring makes encryption unavailable and keeps the old key',
  async () => {
    const unlocked = 'printf password | gnome-keyring-daemon --unlock --components=secrets'
    const locked = 'gnome-keyring-daemon --start --components=secrets'
    // The sealed buffer comes back as the JSON form of a Buffer, which Buffer.from accepts again
    // below.
    const sealed = await inSession(unlocked, `cipher.encryptString('secret')`)
    expect(await inSession(locked, 'cipher.isEncryptionAvailable()')).toBe(false)
    expect(await inSession(unlocked, `cipher.decryptString(Buffer.from(${JSON.stringify(sealed)}))`)).toBe('secret')
  },
)

/** Evaluates the expression in a desktop session of its own, after the command has started its keyring. */
async function inSession(startKeyring: string, expression: string): Promise<unknown> {
  const runtime = join(folder, 'run')
  mkdirSync(runtime, { recursive: true, mode: 0o700 })
  const script = `
    const { createStringCipher } = await import('${new URL('./keyring.ts', import.meta.url).href}')
    const cipher = createStringCipher({ plainFile: () => null })
    await cipher.prepare()
    console.log(JSON.stringify(${expression}))`
  // The shell takes the two arguments after its command as $0 and $1: the Node program and the
  // script. The keyring's own output goes to stderr, so stdout holds nothing but the JSON.
  const session = ['--', 'sh', '-c', `${startKeyring} >&2; exec "$0" --input-type=module -e "$1"`]
  const { PATH } = process.env
  const { stdout } = await promisify(execFile)('dbus-run-session', [...session, process.execPath, script], {
    env: { PATH, HOME: folder, XDG_RUNTIME_DIR: runtime }, // no display: a prompt is dismissed at once
  })
  return JSON.parse(stdout)
}
