/*
 * Runs the catalogue client against a local catalogue server and checks both its answers and its
 * refusals. The first test turns two categories into a pyramid, then makes the same server fail in
 * two ways. The tables after it give addresses to the normalizer, which needs no network.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startCataloguePeer } from '#test/peers/catalogue.ts'
import { fetchDriftmarkPyramid, normalizeDriftmarkBaseUrl } from './driftmark-pyramid.ts'

test('the catalogue says what the world shares, or why nobody can tell', async () => {
  let mishap: { status?: number; body?: string } | undefined
  const categories = [
    { name: 'Coding', seeders: 1, downloaders: 0, topModels: ['a', 'b'] },
    { name: 'Chat', seeders: 2000, downloaders: 100, topModels: ['b'] },
  ]
  // The mishap is handed over as a function, so assigning the variable later changes what the next
  // look() meets.
  const catalogue = await startCataloguePeer({ categories, mishap: () => mishap })
  onTestFinished(() => catalogue.close())
  const look = () => fetchDriftmarkPyramid({ baseUrl: `${catalogue.url}/` })
  const { totals, groups, flows } = await look()
  // Peers are seeders plus downloaders: 1 + 0 + 2000 + 100 = 2101. Model b stands in both
  // categories and counts once.
  expect(totals).toEqual({ models: 2, peers: 2101, categories: 2 })
  expect(groups.slice(-2)).toMatchObject([
    { id: 'c:Coding', x: 0, details: { lines: ['1 seeder · 0 downloading'] } },
    { id: 'c:Chat', x: 70, details: { lines: ['2,000 seeders · 100 downloading'] } },
  ])
  expect(flows.filter(({ to }) => to === 'c:Coding')).toHaveLength(1)

  mishap = { status: 503 }
  await expect(look()).rejects.toMatchObject({ _tag: 'DriftmarkUnreachableError', statusCode: 503 })
  mishap = { body: '{}' }
  await expect(look()).rejects.toMatchObject({ _tag: 'DriftmarkUnreadableError' })
})

// Port 80 is the default for http, so the origin of the parsed URL drops it.
test.each([
  ['https://host/path/', 'https://host/path'],
  ['http://localhost:80/', 'http://localhost'],
])('%s is a good address', (given, address) => {
  expect(normalizeDriftmarkBaseUrl(given)).toBe(address)
})

test.each([
  ['host', 'Invalid'],
  ['https://me@host', 'credentials'],
  ['https://host?a=1', 'query'],
  ['http://host', 'https://'],
])('%s is none', (given, reason) => {
  expect(() => normalizeDriftmarkBaseUrl(given)).toThrow(reason)
})
