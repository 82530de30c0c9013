/*
 * Checks the stroke buffer's bookkeeping, then the light and the clipping of single segments, with
 * numbers small enough to work out by hand.
 */
import { expect, test } from 'vitest'
import { mat4Identity, mat4Perspective } from './matrix.ts'
import { StrokeBuffer } from './stroke-buffer.ts'
import { projectStrokeSegment, STROKE, strokeFragmentCoverage } from './strokes.ts'

const white = [1, 1, 1, 1] as const

test('a buffer takes what fits and tells what has changed', () => {
  const strokes = new StrokeBuffer(3)
  const line = [
    [0, 0, 0],
    [1, 0, 0],
    [1, 1, 0],
  ] as const
  // Three points make two segments, and closing the line adds the third, which fills the buffer.
  expect(strokes.pushPolyline3d(line, white, { closed: true })).toBe(3)
  expect([strokes.push3d([0, 0, 0], [1, 1, 1], white), strokes.count]).toEqual([false, 3])
  expect(strokes.dirtyRange).toEqual({ startSegment: 0, segmentCount: 3 })

  strokes.markClean()
  strokes.markDirty(1, 2)
  expect(strokes.dirtyRange).toEqual({ startSegment: 1, segmentCount: 2 })
  strokes.reset()
  // Resetting empties the buffer but stretches the changed range back to 0; its end stays at 3.
  expect([strokes.count, strokes.dirtyRange]).toEqual([0, { startSegment: 0, segmentCount: 3 }])

  // 45 floats hold two whole segments, but from place 2 only one fits. The count then reaches to
  // the end of what was written, although places 0 and 1 were not filled again.
  expect(strokes.writeRaw(new Float32Array(45), 2)).toBe(1)
  expect(strokes.writeRaw(new Float32Array(45), 3)).toBe(0)
  expect(strokes.count).toBe(3)
})

// A number is rounded down and kept between 1 and 65536, while an array counts its whole segments
// of 20 floats and may hold none.
test.each([
  [0.7, 1],
  [100000, 65536],
  [new Float32Array(39), 1],
  [new Float32Array(19), 0],
])('a buffer for %j holds %i segments', (asked, capacity) => {
  expect(new StrokeBuffer(asked).capacity).toBe(capacity)
})

test('segments lie where their writer says, else where the buffer belongs', () => {
  const strokes = new StrokeBuffer(3, 'screen2d')
  strokes.push3d([0, 0, 0], [1, 0, 0], white)
  strokes.push2d(0, 0, 1, 0, white)
  const ends = { ax: 0, ay: 0, az: 0, bx: 1, by: 0, bz: 0 }
  strokes.push({ ...ends, rgba: white, corePx: 1, glowPx: 1, lightA: 1, lightB: 1, mode: 'pulse' })
  const spaces = [0, 20, 40].map((at) => strokes.data[at + STROKE.space])
  // `push3d` and `push2d` set the space themselves; only `push` falls back on the buffer's.
  expect(spaces).toEqual([0, 1, 1])
  expect(strokes.data[40 + STROKE.dashPeriodPx]).toBe(14)
})

test('the light of a pixel', () => {
  // The segment is 10 long and its light falls from 1 to 0.5, so its far end shows 1.28 * 0.5 =
  // 0.64.
  const at = (along: number, across: number, ...rest: [mode?: 'solid' | 'dashed' | 'pulse', phase?: number]) =>
    strokeFragmentCoverage(along, across, 10, 1, 4, 1, 0.5, rest[0] ?? 'solid', rest[1], 2)
  expect(at(0, 0)).toMatchObject({ core: 1, halo: 0.28, intensity: 1.28 })
  expect(at(10, 0).intensity).toBeCloseTo(0.64)
  expect(at(-3, 4).d).toBe(5)
  expect(at(13, 4).core).toBe(0)
  // Periods are at least 4 long: the second half of each is dark.
  expect(at(1, 0, 'dashed').pattern).toBe(1)
  expect(at(3, 0, 'dashed').pattern).toBe(0)
  // Place 5 of 10 lies right in the pulse at 0.5, and place 9 far outside it.
  expect(at(5, 0, 'pulse', 0.5).intensity).toBeGreaterThan(at(9, 0, 'pulse', 0.5).intensity * 3)
})

test('a segment that comes from behind the camera keeps the part in front of it', () => {
  const camera = mat4Perspective(mat4Identity(), 1, 1, 1, 100)
  // The near plane lies at z = -1, halfway from 3 to -5, hence the share of 0.5.
  const cut = projectStrokeSegment(0, 0, 3, 0, 0, -5, camera)
  expect(cut).toMatchObject({ visible: true, az: 0, ta: expect.closeTo(0.5), tb: 1, aw: expect.closeTo(1) })
  expect(projectStrokeSegment(0, 0, -5, 0, 0, 3, camera)).toMatchObject({ ta: 0, tb: expect.closeTo(0.5), bz: 0 })
  expect(projectStrokeSegment(0, 0, 3, 0, 0, 5, camera)).toMatchObject({ visible: false, aw: 1, ta: 0, tb: 0 })
})
