/*
 * Runs `claudeSdkLoader` against a local HTTP server that answers any path with the same tiny npm
 * archive. Before each load a lock file is written with the version, digest and address, and the
 * server notes the paths it is asked for. The order of the loads matters, since each finds on disk
 * what the earlier ones have left.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { claudeSdkLoader, claudeSdkLock } from './sdk-package.ts'

const name = '@anthropic-ai/claude-agent-sdk'

test('the SDK is fetched once for each version, and only the one that the program names', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'vantrel-claude-sdk-'))
  await mkdir(path.join(folder, 'package'))
  await mkdir(path.dirname(path.join(folder, claudeSdkLock)), { recursive: true })
  const manifest = { name, type: 'module', exports: { '.': { default: './sdk.mjs' } } }
  await writeFile(path.join(folder, 'package/package.json'), JSON.stringify(manifest))
  await writeFile(path.join(folder, 'package/sdk.mjs'), 'export const query = () => "asked"')
  // The entries begin with `package/`, where the loader looks for the manifest after unpacking.
  const archive = execFileSync('tar', ['-czf', '-', '-C', folder, 'package'])
  const asked: string[] = []
  const registry = createServer((request, response) => {
    asked.push(request.url ?? '')
    response.end(archive)
  })
  await once(registry.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(async () => {
    registry.close()
    await rm(folder, { recursive: true })
  })

  const userDataPath = path.join(folder, 'data')
  const load = async (version: string, content: Buffer) => {
    const integrity = `sha512-${createHash('sha512').update(content).digest('base64')}`
    const resolved = `http://127.0.0.1:${(registry.address() as AddressInfo).port}/${version}.tgz`
    const packages = { [`node_modules/${name}`]: { version, integrity, resolved } }
    await writeFile(path.join(folder, claudeSdkLock), JSON.stringify({ packages }))
    // A new loader remembers no earlier load, so only the folder on disk can spare a download.
    return claudeSdkLoader({ appPath: folder, userDataPath })()
  }
  // The digest belongs to other bytes, so this load fails after the download and before anything
  // is unpacked.
  await expect(load('1.0.0', Buffer.from('another'))).rejects.toThrow("isn't the version")
  expect(await load('1.0.0', archive)).toHaveProperty('query')
  await load('1.0.0', archive)
  await load('1.1.0', archive)
  // Four loads make three requests: the refused one left no folder, so 1.0.0 is fetched again, and
  // the third load finds it.
  expect(asked).toEqual(['/1.0.0.tgz', '/1.0.0.tgz', '/1.1.0.tgz'])
  expect(await readdir(path.join(userDataPath, 'claude-agent-sdk'))).toEqual(['1.1.0'])
})
