/*
 * Checks five field pieces through their public methods and through the raw instance and stroke
 * data they write. Each test spawns its pieces on a fresh stage, feeds them values and compares
 * counts, states, positions or colours. Many expected numbers rest on the default sizes of the
 * pieces, so a changed default can fail a test here.
 */
import { expect, test } from 'vitest'
import { INSTANCE, INSTANCE_FLOATS, type InstancedBatch } from '../../core/instanced-batch.ts'
import { rounded, stage } from '../stage.fixture.ts'
import { spawnAttentionArcs } from './attention-arcs.ts'
import { spawnBarSpectrum } from './bar-spectrum.ts'
import { spawnExpertField } from './expert-field.ts'
import { spawnRingCylinder } from './ring-cylinder.ts'
import { spawnTensorMatrix } from './tensor-matrix.ts'

/**
 * Takes a single float per instance, the first of the field, so for a colour it gives only the red
 * part.
 */
const fieldOf = ({ data, count }: InstancedBatch, field: keyof typeof INSTANCE) =>
  Array.from({ length: count }, (_, i) => data[i * INSTANCE_FLOATS + INSTANCE[field]]!)

test('a matrix never has more tiles than can be drawn', () => {
  const { spawn } = stage()
  // One layer of 128 * 64 already has 8192 tiles, so the depth drops to 1 and the count is still
  // cut to 4096. For 16 * 16 * 20 = 5120 a depth of 16 is enough to reach 4096. The labels carry
  // the reduced depth.
  const sizes = [
    { rows: 128, cols: 64, depth: 3 },
    { rows: 16, cols: 16, depth: 20 },
  ].map((size) => spawn(spawnTensorMatrix(size)))
  expect(sizes.map(({ depth, tileCount, batch }) => [depth, tileCount, batch.label])).toEqual([
    [1, 4096, 'tensor-matrix.128x64x1.tiles'],
    [16, 4096, 'tensor-matrix.16x16x16.tiles'],
  ])
})

test('tiles rise with their intensity, and bands of them are highlighted', () => {
  const { spawn } = stage()
  const matrix = spawn(spawnTensorMatrix({ rows: 2, cols: 5, position: [1, 0, 0] }))
  const top = new Float32Array(3)
  matrix.setTileGrid(0, 2, 1)
  expect([matrix.getTileWorldPosition(2, top), rounded(top)]).toEqual([true, [1, 0.52, -0.11]])
  // An intensity below 0 becomes 0, and indices outside the ten tiles, NaN among them, change
  // nothing.
  matrix.setTileIntensity(0, -3)
  for (const index of [-1, 10, Number.NaN]) matrix.setTileIntensity(index, 1)
  expect(rounded(matrix.intensities, 2)).toEqual([0, 0.08, 1, ...Array(7).fill(0.08)])
  // flatMap drops the empty arrays, which leaves the indices of the tiles in state 2.
  const accented = () => [...matrix.states].flatMap((state, tile) => (state === 2 ? tile : []))
  matrix.setHighlightBand('row', 1)
  // Two columns from column 3 on are tiles 3, 4, 8 and 9. The row band set before is replaced, as
  // 5 to 7 are missing from the result.
  matrix.setHighlightBand('col', 3, 2, 0.9)
  expect(accented()).toEqual([3, 4, 8, 9])
  expect(new Set(fieldOf(matrix.batch, 'entityId'))).toEqual(new Set([matrix.entity.id]))

  matrix.stepWavefront(0, 'gemm')
  expect(matrix.intensities.indexOf(Math.max(...matrix.intensities))).toBe(0)
  matrix.stepWavefront(0, 'row-sweep')
  expect([...matrix.states]).toEqual([2, 1, 1, 1, 2, 3, 3, 3, 3, 3])
})

test('routed experts rise, and sink slowly', () => {
  const { spawn } = stage()
  const field = spawn(spawnExpertField())
  // Expert 200 is outside the default 128. Expert 5 is counted, but its weight of 0 gives it no
  // route, and both entries for 3 share one.
  expect(field.updateRouting([3, 3, 200, 5], [0.6, 0.7, 1, 0], 4)).toBe(3)
  expect([field.activeWeights[3], field.activeRouteCount()]).toEqual([expect.closeTo(1.3), 1])
  const top = new Float32Array(3)
  field.getExpertTopAnchor(3, top)
  expect(top[1]).toBeCloseTo(0.1 + 1.3 * 1.65 + 0.24)
  // One default half-life: the persistence halves while the weight stays.
  field.stepDecay(1800)
  expect([field.persistence[3], field.activeWeights[3]]).toEqual([expect.closeTo(0.5), expect.closeTo(1.3)])

  // Forty experts exceed the default limit of 32 routes, yet all 40 rise, as a weight of 0.5 alone
  // gives 0.1 + 0.5 * 1.65 = 0.925. The strokes are four for the crosses and 16 for each route.
  const experts = Array.from({ length: 40 }, (_, expert) => expert)
  field.updateRouting(experts, Array(40).fill(0.5), 40)
  expect([field.activeRouteCount(), field.strokeBatch.count]).toEqual([32, 4 + 32 * 16])
  expect(field.pillarHeights.filter((height) => height > 0.9).length).toBe(40)
})

test.each([
  ['all of it is cached', [1, 0.5, 1], { 0: 0, 1: 127, 2: 1 }],
  ['part of it is new', [0.5, 0, 0.25], { 0: 64, 1: 32, 2: 32 }],
  ['nothing is in it', [0, 0.3, 0.2], { 0: 128, 1: 0, 2: 0 }],
] as const)('a ring buffer: %s', (_, [fill, pointer, cached], counts) => {
  // The default ring has 128 segments. Half full with a quarter cached makes 64 free, 32 cached
  // and 32 active. When everything is cached, one segment at the pointer still shows as active.
  const { spawn } = stage()
  const ring = spawn(spawnRingCylinder())
  // Twenty snapshots are cut to the default 16, and 1.25 wraps round to 0.25.
  ring.updateRing(fill, pointer, cached, Array(20).fill(1.25))
  const count = (code: number) => ring.segmentStates.filter((state) => state === code).length
  expect({ 0: count(0), 1: count(1), 2: count(2) }).toEqual(counts)
  expect([ring.getSnapshotCount(), ring.getSnapshotPosition(3), ring.getSnapshotPosition(16)]).toEqual([16, 0.25, 0])
  // Left out, the snapshots stay, which makes 16 markers and the pointer; null leaves only the
  // pointer.
  ring.updateRing(fill, pointer)
  expect(ring.markerBatch.count).toBe(17)
  ring.updateRing(fill, pointer, cached, null)
  expect(ring.markerBatch.count).toBe(1)
})

test('bars below the threshold are dim, and the chosen one is marked', () => {
  const { spawn } = stage()
  // A bar exactly at the threshold is bright, and NaN counts as below it.
  const spectrum = spawn(spawnBarSpectrum({ initialValues: [0.69, 0.7, 2, Number.NaN], thresholdValue: 0.7 }))
  const reds = () => rounded(fieldOf(spectrum.batch, 'color'), 2)
  expect(reds()).toEqual([0.42, 0.94, 0.94, 0.42])
  expect(spectrum.thresholdWorldY()).toBeCloseTo(0.04 + 0.7 * 2.16)
  // Null removes the threshold. The top of the bar is then expected at 0.04 + 0.5 * 2.16 = 1.12.
  spectrum.updateBars([0.5], 0, null)
  expect([reds()[0], spectrum.chosenIndex(), spectrum.thresholdValue()]).toEqual([0.32, 0, undefined])
  const top = new Float32Array(3)
  expect([spectrum.getBarTopAnchor(0, top), rounded(top), spectrum.getBarTopAnchor(1, top)]).toEqual([
    ...[true, [0, 1.12, -2.4], false],
  ])
  // Index 2 is past the two bars, so none is chosen.
  spectrum.updateBars([1, 1], 2)
  expect(spectrum.chosenIndex()).toBe(-1)
  expect(new Set(fieldOf(spectrum.batch, 'entityId'))).toEqual(new Set([spectrum.entity.id]))
})

test('arcs lead to the current token from those that it looks at', () => {
  const { spawn } = stage()
  const arcs = spawn(spawnAttentionArcs({ maxTokens: 8192, initialCachedFraction: 0.5 }))
  expect([arcs.localArcCount(), arcs.cachedWallSegmentCount(), arcs.strokeBatch.count]).toEqual([0, 10, 12])
  arcs.setAttentionState(6000, 0)
  expect([arcs.localArcCount(), arcs.globalArcCount()]).toEqual([14, 2])
  expect(arcs.maxGlobalApexY()).toBeGreaterThan(arcs.maxLocalApexY())

  // A local arc reaches no farther back than its window.
  expect(arcs.writeArcs([1000, 0, 0], [6000, 10, 10], [1, 0, -1], [0, 0, 1], 3)).toBe(1)
  // Token 1000 lies 5000 back, so the arc is expected to start at token 4976 instead.
  const start = new Float32Array(3)
  arcs.tokenToWorldPosition(6000 - 1024, start)
  expect(arcs.strokeBatch.data[2 * 20]).toBeCloseTo(start[0]!)
})
