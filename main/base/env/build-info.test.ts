import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { readBuildInfo } from './build-info.ts'

const resources = mkdtempSync(path.join(tmpdir(), 'vantrel-build-'))
afterAll(() => rmSync(resources, { recursive: true }))

test('takes from a release what it can be, and the rest from the defaults', () => {
  const defaults = { version: '1.0.0', commit: 'ABCDEF0123456789' }
  const plain = readBuildInfo(resources, defaults)
  expect(plain).toMatchObject({ channel: 'production', version: '1.0.0', build: 0, shortCommit: 'abcdef0123' })

  const written = { channel: 'dev', version: ' 2.0.0 ', build: 7.9, commit: '', platform: 'web', arch: 'arm64' }
  writeFileSync(path.join(resources, 'build-info.json'), JSON.stringify(written))
  const release = { channel: 'dev', version: '2.0.0', build: 7, arch: 'arm64' }
  expect(readBuildInfo(resources, defaults)).toEqual({ ...plain, ...release })

  writeFileSync(path.join(resources, 'build-info.json'), '{')
  expect(readBuildInfo(resources, defaults)).toEqual(plain)
})
