import { type ChildProcess, execFileSync, spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import {
  createReadStream,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { root } from './project.ts'
import { writeRelease } from './release.ts'
import { leftBehind } from './release-packages.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-release-'))
const release = path.join(folder, 'release')
const home = path.join(folder, 'home')
const feed = createServer((request, response) => {
  createReadStream(path.join(release, 'feed', request.url!))
    .on('error', () => response.destroy())
    .pipe(response)
})
let running: ChildProcess | undefined

afterAll(async () => {
  if (running?.exitCode === null) running.kill('SIGKILL')
  feed.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** All programs of this machine but Node and what comes with it. */
function programsWithoutNode(): string {
  const bin = path.join(folder, 'bin')
  mkdirSync(bin)
  for (const name of readdirSync('/usr/bin')) {
    if (!/^(node|nodejs|npm|npx|corepack)$/.test(name)) symlinkSync(path.join('/usr/bin', name), path.join(bin, name))
  }
  return bin
}

test('a release starts without Node and npm, finds a newer one and is that after a restart', async () => {
  feed.listen(0, '127.0.0.1')
  await once(feed, 'listening')
  const address = `http://127.0.0.1:${(feed.address() as AddressInfo).port}`
  const { privateKey } = generateKeyPairSync('ed25519')
  await writeRelease(release, { version: '1.0.0-rc16', channel: 'production', build: 0, feed: address, privateKey })

  const versions = path.join(release, 'vantrel/versions')
  const packages = (folder: string, name: string, pattern: string) =>
    globSync(`{.,platform/quorlix}/node_modules/${name}/${pattern}`, { cwd: folder })
  for (const [name, patterns] of Object.entries(leftBehind)) {
    for (const pattern of patterns) {
      expect(packages(root, name, pattern), `${name}/${pattern}`).not.toEqual([])
      const kept = packages(path.join(versions, '1.0.0-rc16'), name, pattern)
      expect(kept.filter((file) => !/typescript6.*\.d\.\w*ts$/.test(file))).toEqual([])
    }
  }

  // The one before it.
  const info = path.join(versions, '1.0.0-rc15/resources/build-info.json')
  renameSync(path.join(versions, '1.0.0-rc16'), path.join(versions, '1.0.0-rc15'))
  writeFileSync(info, readFileSync(info, 'utf8').replace('rc16', 'rc15'))
  writeFileSync(path.join(versions, 'current'), '1.0.0-rc15')

  mkdirSync(home)
  const env = { PATH: programsWithoutNode(), HOME: home }
  expect(() => execFileSync('sh', ['-c', 'command -v node npm'], { env })).toThrow()
  const start = () => spawn(path.join(release, 'vantrel/vantrel'), ['--headless'], { env, stdio: 'inherit' })
  const log = () =>
    execFileSync('find', [home, '-name', 'desktop.log', '-exec', 'cat', '{}', '+'], { encoding: 'utf8' })

  running = start()
  await vi.waitUntil(() => log().includes('Vantrel Desktop v1.0.0-rc15 starting'), 60_000)
  await vi.waitUntil(() => existsSync(path.join(versions, '1.0.0-rc16')), 200_000)
  running.kill()
  await once(running, 'exit')

  running = start()
  await vi.waitUntil(() => log().includes('Vantrel Desktop v1.0.0-rc16 starting'), 60_000)
  running.kill()
  expect(await once(running, 'exit')).toEqual([0, null])
}, 300_000)
