import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { exportDiagnosticsFile } from './diagnostics-file.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'vantrel-diagnostics-'))
const file = path.join(folder, 'out.json')
afterAll(() => rmSync(folder, { recursive: true }))

test('the file for support says what runs here and keeps secrets to itself', async () => {
  const prefs = { apiKey: 'plain', endpoint: 'https://me:pass@host.test/?key=abcdef' }
  const build = () => ({ prefs, logs: ['export TOKEN=abcdef123456'], platform: null })
  expect(await exportDiagnosticsFile(null, build, { outputPath: ` ${file} `, reveal: false })).toEqual({
    ok: true,
    path: file,
  })
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    exportedAt: expect.any(String),
    app: { name: 'Vantrel', version: expect.any(String), isPackaged: false, channel: 'prod' },
    platform: null,
    prefs: { apiKey: '[REDACTED]', endpoint: 'https://me:[REDACTED]@host.test/?key=[REDACTED]' },
    logs: ['export TOKEN=[REDACTED]'],
  })
})

test('what cannot be written is told', async () => {
  const build = () => {
    throw new Error('The engine is gone.')
  }
  expect(await exportDiagnosticsFile(null, build, { outputPath: file })).toEqual({
    ok: false,
    error: 'The engine is gone.',
  })
})
