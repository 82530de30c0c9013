/*
 * Runs pieces of the kit on a test stage and checks what reaches the frame: stroke counts,
 * matrices, tints and the state their handles report. Each test opens its own stage and spawns
 * into it. Time passes only through `stepFrame`, so a step of 0 brings the output up to date
 * without ageing anything.
 */
import { expect, test } from 'vitest'
import { STROKE, STROKE_FLOATS } from '../core/strokes.ts'
import { spawnComputeNodeGlyph } from './compute-node/compute-node-glyph.ts'
import { spawnGridPlane } from './grid-plane.ts'
import { spawnMonolith } from './monolith.ts'
import { ACCENT_CYAN } from './palette.ts'
import { rounded, stage } from './stage.fixture.ts'

test('rings grow on the floor and fade', () => {
  const { spawn, world } = stage()
  const floor = spawn(spawnGridPlane({ maxPulseRings: 2 }))
  const first = floor.triggerPulseRing(1, 2)
  world.stepFrame(0.5)
  const [ring] = floor.getActivePulseRings()
  // The progress fits a life of 0.95 seconds: 0.5 / 0.95 = 0.5263.
  expect(rounded([ring!.progress, ring!.radius, ring!.alpha])).toEqual([0.5263, 1.5083, 0.3497])
  expect(world.getLastSnapshot()?.gridPlane?.pulseRings).toMatchObject([{ x: 1, z: 2 }])

  // The one that is nearest to its end makes room.
  const others = [floor.triggerPulseRing(3, 3), floor.triggerPulseRing(4, 4)]
  // The newest ring is listed first. With room for two, the second new one pushes out the ring
  // that had already aged.
  expect(floor.getActivePulseRings().map(({ id }) => id)).toEqual(others.toReversed())
  expect(others).not.toContain(first)
  world.stepFrame(1)
  expect(floor.getActivePulseRings()).toEqual([])
})

test('rings that the floor can’t show itself are strokes', () => {
  const { spawn, world } = stage()
  // Without a batch there are no strokes, which counts as 0.
  const strokes = () => world.stepFrame(0).strokeBatches[0]?.count ?? 0
  const ring = { x: 0, z: 0, radius: 1, alpha: 1 }
  const floor = spawn(spawnGridPlane({ pulseRings: Array(8).fill(ring) }))
  expect(strokes()).toBe(0)
  floor.setPulseRings(Array(12).fill(ring))
  // The floor shows eight rings itself, so four of the twelve are left over, at 24 strokes each.
  expect(strokes()).toBe(4 * 24)
  // A ring with a colour of its own becomes strokes even when it is alone.
  floor.setPulseRings([{ ...ring, rgba: [1, 0, 0, 1] }])
  expect(strokes()).toBe(24)
  floor.clearPulseRings()
  expect(strokes()).toBe(0)
})

test('a monolith shows its edges, how full it is, and carries others', () => {
  const { spawn, world, backend, close } = stage()
  // Children may be nested lists. They are only descriptions here and are spawned after their
  // parent stands.
  const children = [spawnMonolith({ position: [0, 2, 0] }), [spawnMonolith({ parent: 99 })]]
  const monolith = spawn(spawnMonolith({ size: [2, 1, 2], cutCorners: true, position: [5, 0, 0], children }))
  // Cut corners give an outline of eight points: eight strokes below, eight above and eight
  // upright.
  expect(monolith.strokeBatch.count).toBe(24)
  monolith.setInteriorFill(0.5)
  // The fill adds a ring of eight and four posts, one for each pair of points.
  expect(monolith.strokeBatch.count).toBe(24 + 8 + 4)
  monolith.setEdgeLight(Number.NaN)
  expect(monolith.getEdgeLight()).toBe(0.72)
  monolith.setHighlighted(true)
  const { data } = monolith.strokeBatch
  // The first stroke belongs to the lower ring, so it shows the colour of the edges and not of the
  // fill.
  expect(rounded(data.slice(STROKE.red, STROKE.red + 4), 3)).toEqual(ACCENT_CYAN)
  expect(data[STROKE.lightA]).toBeGreaterThanOrEqual(1.349)

  const { worldMatrices, tints } = world.stepFrame(0)
  const { entityId } = monolith
  // The shade 0.008 plus the accent's touch: 0.008 + 0.014 and 0.008 + 0.052.
  expect(rounded(tints.slice(entityId * 4, entityId * 4 + 4))).toEqual([0.022, 0.06, 0.06, 1])
  // Elements 12 to 14 of a matrix hold its translation.
  const placeOf = (id: number) => rounded(worldMatrices.slice(id * 16 + 12, id * 16 + 15))
  // Relies on ids being handed out in order. The first child is moved along by 5; the second names
  // another parent, which goes before the monolith, and stays at the origin.
  expect([placeOf(entityId + 1), placeOf(entityId + 2)]).toEqual([
    [5, 2, 0],
    [0, 0, 0],
  ])
  close()
  // Closing the scope must release the children's entities, batches and GPU resources too.
  expect([world.activeEntityCount, world.activeBatchCount, backend.liveResourceCount()]).toEqual([0, 0, 0])
})

test.each([
  ['offline', 1, 0],
  ['online', 1, 0.55],
  ['draining', 0, 0.55],
  ['draining', 0.5, 2.3],
  ['busy', 1, 3.6],
] as const)('the beam of a node that is %s with load %d', (status, load, height) => {
  const { spawn } = stage()
  const node = spawn(spawnComputeNodeGlyph({ archetype: 'gpu', status, load }))
  expect(node.getBeamHeight()).toBeCloseTo(height)
  const { data, count } = node.strokeBatch
  // The height of each stroke's second end.
  const tops = Array.from({ length: count }, (_, i) => data[i * STROKE_FLOATS + STROKE.by]!)
  const spark = height > 0 ? (status === 'busy' ? 0.13 : 0.075) : 0.004
  // The beam starts at 0.86 and the spark sits on its tip: for the busy node 0.86 + 3.6 + 0.13 =
  // 4.59.
  expect(Math.max(...tops)).toBeCloseTo(0.86 + height + spark, 2)
})

test('a node moves with the frames', () => {
  const { spawn, world } = stage()
  const node = spawn(spawnComputeNodeGlyph({ archetype: 'gpu', status: 'busy', load: 0.5 }))
  world.stepFrame(0.1)
  expect(node.getFanAngle()).toBeCloseTo(0.7)
  // The red channel serves as a number for each ring. Eight are kept, so the ninth drops the
  // oldest, number 0.
  for (let ring = 0; ring < 9; ring++) node.triggerReceiptRing([ring, 0, 0, 1])
  expect(node.getActiveReceiptRings().map(({ rgba }) => rgba[0])).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
  node.setStatus('offline')
  world.stepFrame(1)
  // Offline, the fan keeps its angle through a whole second, and the rings are gone by then.
  expect([node.getFanAngle(), node.getActiveReceiptRings()]).toEqual([expect.closeTo(0.7), []])
})
