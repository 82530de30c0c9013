/*
 * Takes manifest files through writing, reading and removal in a temporary home folder, with one
 * of them overwritten as if another program had written it.
 */
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  type DesktopControlManifest,
  readDesktopControlManifest,
  removeDesktopControlManifest,
  writeDesktopControlManifest,
} from './manifest.ts'

const manifest: DesktopControlManifest = {
  version: 1,
  pid: process.pid,
  baseUrl: 'http://127.0.0.1:1',
  bearerToken: 'secret',
  startedAtMs: 1,
  mcpUrl: 'http://127.0.0.1:1/mcp/vantrel',
  openAiBaseUrl: 'http://127.0.0.1:1/v1',
  activeCwd: '/',
  selectedModel: 'm',
}

test('programs find the running one, not one that has ended, and it takes back only what is its own', () => {
  const homeDir = mkdtempSync(path.join(tmpdir(), 'manifest-'))
  onTestFinished(() => rmSync(homeDir, { recursive: true }))
  const places = { homeDir, userDataDir: path.join(homeDir, 'data') }
  const explicitPath = path.join(places.userDataDir, 'desktop-control.json')
  const written = writeDesktopControlManifest(manifest, { ...places, explicitPath })
  // The explicit path is also the one in the user data folder, so three places come down to two
  // files.
  expect(written).toHaveLength(2)
  expect(statSync(explicitPath).mode & 0o777).toBe(0o600)

  const { pid: _, ...shared } = manifest
  const noProcess = 2 ** 30
  writeFileSync(explicitPath, JSON.stringify({ ...shared, pid: noProcess }))
  // The first file names a process that doesn't run, so the reader goes on to the second.
  expect(readDesktopControlManifest(places)).toEqual({ manifest, sourcePath: written[1] })
  // Deletes just the file in the home folder; the other bears a foreign pid and can still be read
  // below without the check.
  removeDesktopControlManifest(written)
  expect(readDesktopControlManifest({ ...places, skipPidCheck: true })).toMatchObject({ manifest: { pid: noProcess } })
  expect(readDesktopControlManifest(places)).toBe(null)
})
