/*
 * Checks the order in which a Fireworks key is looked for, with a temporary folder in place of the
 * engine's data folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { engineNames } from '#platform/engine/index.ts'
import { resolveFireworksApiKey } from './provider-keys.ts'

const data = mkdtempSync(path.join(tmpdir(), 'vantrel-keys-'))
afterAll(() => rmSync(data, { recursive: true }))

test('a key of the person goes before those of the environment and of the engine', () => {
  mkdirSync(path.join(data, engineNames.folder))
  writeFileSync(path.join(data, engineNames.folder, 'auth.json'), JSON.stringify({ fireworks: { key: ' engine ' } }))
  const find = (saved: string | null, env: NodeJS.ProcessEnv = {}) => {
    const slot = { load: () => saved, save: () => {}, clear: () => {} }
    // XDG_DATA_HOME is searched before the home directory, so the key written above is found
    // first.
    const { apiKey, source } = resolveFireworksApiKey(slot, { XDG_DATA_HOME: data, ...env })
    return `${source}: ${apiKey}`
  }
  expect(find('mine', { FIREWORKS_API_KEY: 'env' })).toBe('desktop_secret: mine')
  // A saved key of blanks counts as none, and the environment's is taken.
  expect(find(' ', { FIREWORKS_API_KEY: 'env' })).toBe('env: env')
  // The blanks around the key in the file are trimmed off.
  expect(find(null)).toBe('engine_auth: engine')
})
