/*
 * Checks the rules the stage relies on: the pyramid's layout keeps to its drawing, zooming is
 * anchored and bounded, a group knows whether a local file belongs to it, and a host is chosen and
 * judged by its age. Summaries and transfers pass through the shared normalizer and decoder first,
 * so a case names only the fields it turns on.
 */
import { expect, test } from 'vitest'
import { normalizeSwarmSeedingSnapshot } from '#shared/contracts/swarm-summary.ts'
import { buildSwarmPyramid } from '#shared/swarm/pyramid.ts'
import { hostFreshnessLabel, hostToShow } from './monitored-host.ts'
import { swarmGroupHasTransfers } from './own-groups.ts'
import { HEIGHT, pyramidLabelLayout, WIDTH } from './pyramid-layout.ts'
import { zoomAt } from './pyramid-zoom.ts'
import { seedingOf } from './stage.fixture.ts'

test('a pyramid of any size fits its drawing', () => {
  for (const count of [0, 3, 60]) {
    const categories = Array.from({ length: count }, (_, index) => ({ name: `Models of kind ${index}`, seeders: 9 }))
    const { groups, flows } = pyramidLabelLayout(buildSwarmPyramid(categories)!, new Set(['c:Models of kind 0']))
    const outside = groups.filter(({ x, y }) => x < 0 || x > WIDTH || y < 0 || y > HEIGHT)
    // Seven groups are there without any category, and flows are as many as groups: 60 categories
    // give 67 of both.
    expect([groups.length, flows.length, outside]).toEqual([7 + count, 7 + count, []])
  }
})

test('what is under the pointer stays there, as far as one can zoom', () => {
  const point = { x: 100, y: 50 }
  // The point under the pointer keeps its place: x becomes 100 - 100 × 2 = -100, y becomes 50 - 50
  // × 2 = -50.
  const twice = zoomAt({ x: 0, y: 0, scale: 1 }, 2, point)
  expect(twice).toEqual({ x: -100, y: -50, scale: 2 })
  const closest = zoomAt(twice, 100, point)
  expect(closest.scale).toBe(8)
  // At the limit of 8 the offset must not move either, even around another point, or the picture
  // would drift.
  expect(zoomAt(closest, 2, { x: 3, y: 3 })).toEqual(closest)
  expect(zoomAt(closest, 0.001, point).scale).toBe(0.4)
})

test.each([
  ['Text Generation Models', [], true],
  ['Other LLMs', [], false],
  ['Other LLMs', ['org/phi-3'], true],
  ['Other LLMs', ['org/phi'], false],
])('%s with %j holds a file: %s', (name, topModels, holds) => {
  const { torrents = [] } = seedingOf({
    torrents: [{ id: 'a', displayName: 'Phi-3-mini.gguf', filePath: '/generation/Phi-3-mini.gguf' }],
  })
  // The one category given is the last group, after the fixed ones.
  const group = buildSwarmPyramid([{ name, topModels }])!.groups.at(-1)!
  expect([swarmGroupHasTransfers(group, torrents), swarmGroupHasTransfers(group, [])]).toEqual([holds, false])
})

const host = (id: string, online: boolean, updatedAtMs: number) => {
  const swarmSummary = normalizeSwarmSeedingSnapshot({ updatedAtMs })!
  return { id, label: id, online, lastSeenMs: 0, swarmSummary }
}

test.each([
  [true, 2500, 'Updated just now'],
  [true, 3000, 'Updated 3s ago'],
  [true, 120_000, 'Updated 2m ago'],
  [true, 120_001, 'Host offline'],
  [false, 0, 'Host offline'],
])('a computer, online: %s, that was heard %i ms ago: %s', (online, age, text) => {
  // Two minutes are the limit and still count as fresh: 120,000 ms passes, 120,001 does not.
  const now = 1_900_000_000_000
  expect(hostFreshnessLabel(host('a', online, now - age), now)).toEqual({ text, isStale: text === 'Host offline' })
})

test('a computer that is there shows in place of one that has gone', () => {
  // An offline host stays if it was asked for by id; an unknown id falls to the one online, though
  // it comes second.
  const hosts = [host('a', false, 1), host('b', true, 1)]
  expect([hostToShow(hosts, 'a')?.id, hostToShow(hosts, 'gone')?.id, hostToShow([], 'a')]).toEqual([
    'a',
    'b',
    undefined,
  ])
})
