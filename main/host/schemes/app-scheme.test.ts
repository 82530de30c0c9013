/*
 * Runs the scheme's request function against a real temporary folder with two pages and one file
 * beside the folder, and compares status and text.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { serveAppSchemeRequest } from './app-scheme.ts'

const parent = mkdtempSync(path.join(tmpdir(), 'vantrel-pages-'))
const folder = path.join(parent, 'renderer')
mkdirSync(path.join(folder, 'worldwright'), { recursive: true })
const builtPolicy = '<meta http-equiv="Content-Security-Policy" content="default-src \'self\'" />'
writeFileSync(path.join(folder, 'index.html'), `the ${builtPolicy}page`)
writeFileSync(path.join(folder, 'worldwright/index.html'), 'the world')
// Its path begins with the folder's own path, `renderer`, so a prefix check without the separator
// would let it through.
writeFileSync(path.join(parent, 'renderer-notes'), 'not for pages')
afterAll(() => rmSync(parent, { recursive: true }))

// The URL parser resolves the plain `..` to `/` beforehand. `%2F` hides the slash from it, so that
// step up appears only after decoding and must be refused by the path check.
test.each([
  ['vantrel://app/?mode=popout', 200, 'the page'],
  ['vantrel://app/worldwright', 200, 'the world'],
  ['vantrel://app/missing.js', 404, 'Not found'],
  ['vantrel://app/worldwright/..', 200, 'the page'],
  ['vantrel://app/..%2Frenderer-notes', 403, 'Forbidden'],
  ['vantrel://app/%E0%A4%A', 400, 'Bad request'],
  ['vantrel://elsewhere/', 404, 'Not found'],
])('%s answers %i', async (url, status, text) => {
  const response = await serveAppSchemeRequest(new Request(url), folder)
  expect([response.status, await response.text()]).toEqual([status, text])
})

test('players get the part that they ask for', async () => {
  // Both ends count: characters 4 to 8 of `the world` are `world`.
  const request = new Request('vantrel://app/worldwright/index.html', { headers: { range: 'bytes=4-8' } })
  const response = await serveAppSchemeRequest(request, folder)
  expect([response.status, await response.text()]).toEqual([206, 'world'])
})
