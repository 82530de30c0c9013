/*
 * Runs the installer and the search against real files, a local file server and small shell
 * scripts in place of the program. Each test gets its own temporary folder; `pack` builds an
 * archive there and `publish` serves it with a manifest and gives the source to install from. The
 * cases cover what is kept after updates, what a running process protects, that failures leave
 * nothing behind, and how a program of the person is judged.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startFilesPeer } from '#test/peers/files.ts'
import { resolveAntigravityBinary } from './find-program.ts'
import { type AntigravityInstallProgress, installAntigravityCli } from './install.ts'
import { antigravityPlatformTarget } from './release.ts'
import { Runtimes } from './runtimes.ts'

let folder: string
let runtimes: Runtimes
let peer: Awaited<ReturnType<typeof startFilesPeer>> | undefined
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'vantrel-release-'))
  runtimes = new Runtimes(path.join(folder, 'runtimes'))
})
afterEach(async () => {
  await peer?.close()
  await runtimes.remove(folder)
})

/** An archive with a program that tells its version. `name` is where it lies in there. */
function pack(version: string, name = 'agy-cli/antigravity'): Buffer {
  // Each version can be packed once in a test, since creating a folder that exists throws.
  const source = path.join(folder, `source-${version}`)
  mkdirSync(source)
  // The script ignores its arguments, so it answers `--version` with just this text.
  writeFileSync(path.join(source, 'program'), `#!/bin/sh\necho "${version}"\n`)
  const archive = path.join(folder, `${version}.tgz`)
  // `-P` keeps a leading `../` in names, and the transformation renames the file on its way in.
  // That is how an archive with a path leading out of its folder is made.
  execFileSync('tar', ['-czPf', archive, '-C', source, '--transform', `s,^program$,${name},`, 'program'])
  return readFileSync(archive)
}

async function publish(version: string, archive: Buffer, sha512 = createHash('sha512').update(archive).digest('hex')) {
  // The clean-up after a test closes only the last server, so an earlier one has to be closed
  // here.
  await peer?.close()
  const files: Record<string, Uint8Array> = { '/cli/agy.tgz': archive }
  peer = await startFilesPeer({ files })
  // The installer compares with a lower-case digest, so this works only if reading the manifest
  // evens out the case.
  const manifest = { version, url: `${peer.url}/cli/agy.tgz`, sha512: sha512.toUpperCase() }
  // Added after the start because the manifest needs the server's address. The server therefore
  // has to look into this object at each request.
  files[`/manifests/${await antigravityPlatformTarget()}.json`] = Buffer.from(JSON.stringify(manifest))
  return { manifests: `${peer.url}/manifests/`, archives: `${peer.url}/cli/` }
}

test('installs a release, and keeps the one before it', async () => {
  const progress = vi.fn<(told: AntigravityInstallProgress) => void>()
  for (const version of ['1.5.20', '1.5.22', '1.5.30']) {
    await installAntigravityCli(runtimes, await publish(version, pack(version)), progress)
  }
  // The archive is small enough to come in one chunk, so an installation reports four times, and
  // `at(-3)` below is its download.
  const phases = progress.mock.calls.slice(-4).map(([{ phase }]) => phase)
  expect(phases).toEqual(['manifest', 'downloading', 'verifying', 'ready'])
  const [{ downloadedBytes, totalBytes }] = progress.mock.calls.at(-3)!
  expect(downloadedBytes).toBe(totalBytes)
  const binaryPath = path.join(runtimes.folder, '1.5.30/agy-cli/antigravity')
  expect(await resolveAntigravityBinary('', runtimes, {})).toMatchObject({
    binaryPath,
    source: 'managed',
    version: '1.5.30',
    isSupported: true,
  })
  // The installer sets 0o755 first; the write permission is taken away once the folder is in
  // place.
  expect(statSync(binaryPath).mode & 0o777).toBe(0o555)
  const { agyAliasPath } = JSON.parse(readFileSync(path.join(runtimes.folder, 'active.json'), 'utf8'))
  // The link holds a bare name and no path, which is why it still works after the unpacked folder
  // has been renamed.
  expect([path.basename(agyAliasPath), readlinkSync(agyAliasPath)]).toEqual(['agy', 'antigravity'])
  // Of three installed versions the active one and the one before it are left. The list also shows
  // that no lock or staging folder remains.
  expect(readdirSync(runtimes.folder).sort()).toEqual(['1.5.22', '1.5.30', 'active.json'])
  await expect(installAntigravityCli(runtimes, await publish('1.5.21', pack('1.5.21')))).rejects.toThrow('downgrade')
})

test('a version stays as long as a process runs it', async () => {
  const install = async (version: string) => installAntigravityCli(runtimes, await publish(version, pack(version)))
  await install('1.5.1')
  // The test's own process is certainly alive, so the hold counts until it is released.
  const release = await runtimes.hold((await runtimes.readActive())!.binaryPath, process.pid)
  await install('1.5.2')
  await install('1.5.3')
  await install('1.5.4')
  // The newest two are 1.5.4 and 1.5.3. Of the older ones 1.5.1 is held and stays, while 1.5.2
  // goes.
  expect(existsSync(runtimes.versionFolder('1.5.1'))).toBe(true)
  expect(existsSync(runtimes.versionFolder('1.5.2'))).toBe(false)
  await release()
  await runtimes.prune()
  expect(existsSync(runtimes.versionFolder('1.5.1'))).toBe(false)
})

// The sources are functions because the temporary folder exists only once a test has begun.
test.each<[string, () => Promise<Parameters<typeof installAntigravityCli>[1]>]>([
  ['checksum_mismatch', () => publish('1.5.2', pack('1.5.2'), '0'.repeat(128))],
  ['tar', () => publish('1.5.2', pack('1.5.2', '../escaped'))],
  ['tar', () => publish('1.5.2', pack('1.5.2').subarray(0, -40))],
  ["did not contain an 'antigravity' executable", () => publish('1.5.2', pack('1.5.2', 'a/b/antigravity'))],
  ['Invalid version', () => publish('../1.5.2', pack('1.5.2'))],
  ['Invalid SHA-512', () => publish('1.5.2', pack('1.5.2'), '123')],
  ['Disallowed', async () => ({ ...(await publish('1.5.2', pack('1.5.2'))), archives: 'https://elsewhere/' })],
])('leaves nothing behind when a release is no good: %s', async (reason, source) => {
  const failure = { _tag: 'AntigravityInstallerError', message: expect.stringContaining(reason) }
  await expect(installAntigravityCli(runtimes, await source())).rejects.toMatchObject(failure)
  // Nothing was installed before, so even a leftover lock, archive or staging folder would show up
  // here.
  expect(readdirSync(runtimes.folder)).toEqual([])
  expect(readdirSync(folder)).not.toContain('escaped')
})

// The first is too old and the second too new. The third isn't a dotted version at all, yet it
// counts as supported and is reported whole.
test.each([
  ['agy 1.4.9', { version: '1.4.9', isSupported: false, error: expect.stringContaining('incompatible') }],
  ['agy 2.0.0', { isSupported: false }],
  ['agy_acp_server_20990101_main', { version: 'agy_acp_server_20990101_main', isSupported: true, error: null }],
])('finds a program of the person that says "%s"', async (said, found) => {
  const program = path.join(folder, 'agy')
  writeFileSync(program, `#!/bin/sh\necho ${said}\n`)
  chmodSync(program, 0o755)
  expect(await resolveAntigravityBinary('', runtimes, { PATH: `${folder}:/bin` })).toMatchObject({
    source: 'system',
    ...found,
  })
  // A working program lies on PATH, but a path that was chosen is never replaced by another.
  const missing = await resolveAntigravityBinary(`${program}x`, runtimes, { PATH: folder })
  expect(missing).toMatchObject({ source: 'custom', error: expect.stringContaining('missing or not executable') })
})
