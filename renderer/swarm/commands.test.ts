/*
 * Runs `askDriftmark` against a local peer that plays the catalogue, through one good answer and
 * then each kind of failure. None of them rejects: every outcome is a `LoadedPyramid`.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startCataloguePeer } from '#test/peers/catalogue.ts'
import { askDriftmark } from './commands.ts'

test('a page without a program asks the catalogue itself', async () => {
  let mishap: { status?: number; body?: string } | undefined
  const categories = [{ name: 'Chat', seeders: 2, downloaders: 1, topModels: ['a'] }]
  const catalogue = await startCataloguePeer({ categories, mishap: () => mishap })
  onTestFinished(() => catalogue.close())
  // Two seeders and one downloader make the 3 peers.
  expect(await askDriftmark(catalogue.url)).toMatchObject({ pyramid: { totals: { peers: 3 } }, error: null })
  mishap = { status: 503 }
  expect(await askDriftmark(catalogue.url)).toMatchObject({ error: 'Driftmark API returned HTTP 503' })
  // This is valid JSON with a good status, so it gets as far as `buildSwarmPyramid` and fails only
  // there.
  mishap = { body: '{}' }
  expect(await askDriftmark(catalogue.url)).toMatchObject({ error: 'Unexpected Driftmark swarm categories payload.' })
  expect(await askDriftmark()).toMatchObject({ hasCatalogue: false })
})
