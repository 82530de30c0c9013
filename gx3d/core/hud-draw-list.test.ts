/*
 * Checks the draw list through its packed floats and its limits, then the coverage function
 * against known amounts for a quad of 40 by 20.
 */
import { expect, test } from 'vitest'
import { HudDrawList, hudQuadCoverage } from './hud-draw-list.ts'
import { STROKE } from './strokes.ts'

const white = [1, 1, 1, 1] as const

test('a list takes what fits, and its strokes lie on the screen', () => {
  // The 100000 strokes asked for are clamped to 65536, and room for two quads makes the third push
  // return false.
  const list = new HudDrawList(7, { maxQuads: 2, maxStrokes: 100000, zIndex: 3 })
  const pushed = [1, 2, 3].map((x) => list.pushRect(x, 0, 4, 4, white))
  expect([pushed, list.quadCount, list.maxStrokes]).toEqual([[true, true, false], 2, 65536])
  expect([...list.quadSlice.slice(0, 16)]).toEqual([1, 0, 4, 4, 1, 1, 1, 1, 0, 0, 1, 1, 0, 0, 0, 0])
  const ends = { ax: 0, ay: 0, az: 0, bx: 1, by: 0, bz: 0 }
  const style = { rgba: white, corePx: 1, glowPx: 1, lightA: 1, lightB: 1, mode: 'solid' } as const
  // The list overwrites the stroke's own `space`, so `world3d` is not what gets stored.
  list.pushStroke({ ...ends, ...style, space: 'world3d' })
  expect(list.strokeSlice[STROKE.space]).toBe(1)
  list.clear()
  expect([list.quadCount, list.strokeCount, list.zIndex, list.isVisible]).toEqual([0, 0, 3, true])
})

// At 0.5, 10 the nearest side is 0.5 away: t = (0.5 + 0.5) / 1.25 = 0.8, and 0.8² × (3 − 1.6) =
// 0.896.
test.each([
  ['cut-rect', 0.5, 10, 0.896],
  ['cut-rect', 0, 10, 0.352],
  ['cut-rect', 38, 2, 0], // the top right corner is gone
  ['cut-rect', 2, 2, 1],
  ['rounded-rect', 1, 1, 0],
  ['rounded-rect', 20, 1.5, 1],
  ['rect', 0, 0, 1],
  ['rect', 41, 5, 0],
] as const)('a %s covers %d, %d by %d', (kind, x, y, cover) => {
  // The radius is more than half the height: both ends are round.
  expect(hudQuadCoverage(x, y, 40, 20, kind, kind === 'cut-rect' ? 8 : 50)).toBeCloseTo(cover, 3)
})
