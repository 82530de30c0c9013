/*
 * Runs the updater against a small HTTP server on this computer, with releases signed by a key
 * pair made for the run. Before each test the versions folder is built anew, with 1.0.0-rc9 as the
 * running version. A test then calls `publish` to put a release into `files`, and `checkOnce` lets
 * a new updater fetch it and gathers its events. `files` and the temporary folder outlive single
 * tests, and `publish` overwrites the same feed entry, so each test has to publish its release
 * before it checks.
 */
import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { Events } from './emitter.ts'
import { createUpdater, type PublishedRelease, releaseStatement, releaseTarget } from './updater.ts'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const folder = mkdtempSync(join(tmpdir(), 'vantrel-updater-'))
const versions = join(folder, 'versions')
const resources = join(versions, '1.0.0-rc9', 'resources')
const target = releaseTarget('production')

// The feed: one answer and one archive, whose only file says "new".
const files = new Map<string, Buffer>()
const feed = createServer((request, response) => {
  const file = files.get(request.url ?? '')
  response.writeHead(file ? 200 : 404).end(file)
})

beforeAll(async () => {
  writeFileSync(join(folder, 'program'), 'new')
  files.set('/archive.tar.gz', execFileSync('tar', ['-czf', '-', '-C', folder, 'program']))
  // `Buffer.from` copies, so the good archive stays whole. Everything from byte 20 on is zeroed
  // but the length stays the same, so the size fits and only the checksum can tell.
  files.set('/changed.tar.gz', Buffer.from(files.get('/archive.tar.gz')!).fill(0, 20))
  // Port 0 lets the OS choose a free one. `beforeEach` reads it, so listening must have begun by
  // then.
  await new Promise<void>((done) => feed.listen(0, '127.0.0.1', done))
})
afterAll(() => {
  feed.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => {
  rmSync(versions, { recursive: true, force: true })
  mkdirSync(resources, { recursive: true })
  const address = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`
  const updates = { feed: address, publicKey: publicKey.export({ type: 'spki', format: 'pem' }) }
  writeFileSync(join(resources, 'build-info.json'), JSON.stringify({ channel: 'production', updates }))
  writeFileSync(join(versions, 'current'), '1.0.0-rc9')
})

/**
 * The signature covers version and checksum and is made before `change` is applied. A changed
 * `url` or `size` therefore still comes with a valid signature.
 */
function publish(version: string, change: Partial<PublishedRelease> = {}) {
  const archive = files.get('/archive.tar.gz')!
  const sha256 = createHash('sha256').update(archive).digest('hex')
  const signature = sign(null, Buffer.from(releaseStatement(target, { version, sha256 })), privateKey)
  const release = {
    version,
    url: 'archive.tar.gz',
    size: archive.length,
    sha256,
    signature: signature.toString('base64'),
  }
  files.set(`/${target}.json`, Buffer.from(JSON.stringify({ ...release, ...change })))
}

/** Checks once and gives everything that the updater reported until it had nothing more to do. */
async function checkOnce(launcher = join(folder, 'vantrel')) {
  // `quit` does nothing here: `will-quit` comes only when a test calls the returned `quit`, so the
  // state before it can be looked at.
  const app = new Events<{ 'will-quit': [] }>()
  const updater = createUpdater(
    { version: '1.0.0-rc9', resourcesPath: resources, quit() {}, on: app.on.bind(app) as never },
    { VX_LAUNCHER: launcher },
  )
  const report: string[] = []
  // "available" doesn't end the wait, since a download follows it. A failure either arrives as an
  // `error` event and lands in the report, or makes `check` itself reject, and `checkOnce` with
  // it.
  const ended = new Promise<void>((done) => {
    updater.on('available', (version) => report.push(`available ${version}`))
    updater.on('not-available', (version) => done(void report.push(`not available ${version}`)))
    updater.on('downloaded', (version) => done(void report.push(`downloaded ${version}`)))
    updater.on('error', (error) => done(void report.push(error.message)))
  })
  await updater.check()
  await ended
  return { report, updater, quit: () => app.emit('will-quit') }
}

// Compared as text, "rc10" would come before "rc9"; the test passes only if the numbers are
// compared.
test('a newer release is unpacked beside the running one and becomes current at quit', async () => {
  publish('1.0.0-rc10')
  const { report, quit } = await checkOnce()
  expect(report).toEqual(['available 1.0.0-rc10', 'downloaded 1.0.0-rc10'])
  expect(readFileSync(join(versions, '1.0.0-rc10', 'program'), 'utf8')).toBe('new')
  expect(readFileSync(join(versions, 'current'), 'utf8')).toBe('1.0.0-rc9')
  quit()
  expect(readFileSync(join(versions, 'current'), 'utf8')).toBe('1.0.0-rc10')
})

test('the new version starts with the environment that it is given', async () => {
  publish('1.0.0-rc10')
  const launcher = join(folder, 'launcher')
  // The folder gets its name from the variable, so `key` appears only if the environment reached
  // the launcher.
  writeFileSync(launcher, `#!/bin/sh\nmkdir "${folder}/$A_KEY"`, { mode: 0o755 })
  const { quit, updater } = await checkOnce(launcher)
  updater.quitAndInstall({ ...process.env, A_KEY: 'key' })
  quit()
  // The launch waits in the newest `exit` listener. It is taken off and called by hand, or it
  // would run again when the test process ends.
  const start = process.listeners('exit').at(-1)!
  process.off('exit', start)
  start(0)
  await vi.waitUntil(() => existsSync(join(folder, 'key')))
})

test.each([
  ['that was changed on its way', { url: 'changed.tar.gz' }, /damaged/],
  ['that is longer than announced', { size: 10 }, /larger/],
])('a release %s is refused and leaves nothing behind', async (_, change, reason) => {
  publish('1.0.0', change)
  const { report, quit } = await checkOnce()
  expect(report[1]).toMatch(reason)
  quit()
  expect(readdirSync(versions).sort()).toEqual(['1.0.0-rc9', 'current'])
  expect(readFileSync(join(versions, 'current'), 'utf8')).toBe('1.0.0-rc9')
})

test('what a feed says counts only with the signature of the maker, and no version takes the place of a file', async () => {
  const signature = Buffer.alloc(64).toString('base64')
  // Even `current` fails with "not signed" here, so the signature is checked before the name.
  // Properly signed, it is refused because `versions` already holds a file called that.
  for (const version of ['1.0.0', 'current']) {
    publish(version, { signature })
    await expect(checkOnce()).rejects.toThrow('not signed')
  }
  publish('current')
  await expect(checkOnce()).rejects.toThrow('impossible version')
})

test('who may not write the folder hears who has to update', async () => {
  publish('1.0.0')
  const closed = join(folder, 'closed')
  mkdirSync(closed)
  symlinkSync('/dev/pts', join(closed, 'versions')) // there not even root can make a folder
  const checked = checkOnce(join(closed, 'vantrel'))
  await expect(checked).rejects.toThrow('Version 1.0.0 is out. Whoever has installed Vantrel here has to update it.')
})

test('an older release is none, an impossible version and a missing feed are failures', async () => {
  publish('1.0.0-rc8')
  expect((await checkOnce()).report).toEqual(['not available 1.0.0-rc8'])
  // From `versions` this path would lead to `somewhere` beside the temporary folder, which is
  // where the last line looks.
  publish('../../somewhere')
  await expect(checkOnce()).rejects.toThrow('impossible version')
  files.delete(`/${target}.json`)
  await expect(checkOnce()).rejects.toThrow('HttpError: 404')
  rmSync(join(resources, 'build-info.json'))
  await expect(checkOnce()).rejects.toThrow('Cannot find channel')
  expect(existsSync(join(folder, '..', 'somewhere'))).toBe(false)
})
