/*
 * Checks that a frame puts a piece's own places into the world alike for matrices and strokes, and
 * that brightness turns into the expected colours. Results are rounded to three digits because the
 * numbers pass through 32-bit floats.
 */
import { expect, test } from 'vitest'
import { StrokeBuffer } from '../core/stroke-buffer.ts'
import { intensityToRgba } from './palette.ts'
import { makeRootFrame } from './root-frame.ts'

// In the second row (1, 0, 0) is stretched to (2, 0, 0), turned to (0, 0, -2) and then moved to
// (1, 2, 1).
test.each([
  ['moved', makeRootFrame([1, 2, 3]), [2, 2, 3]],
  ['turned and scaled', makeRootFrame([1, 2, 3], [0, Math.PI / 2, 0], [2, 1, 1]), [1, 2, 1]],
])('places within a %s piece are put into the world', (_, frame, place) => {
  const rounded = (values: Iterable<number>) => Array.from(values, (value) => Math.round(value * 1000) / 1000)
  const matrix = new Float32Array(16)
  frame.writeInstanceMatrix(matrix, 0, 1, 0, 0, 0, 0, 0, 0.5, 0.5, 0.5)
  expect(rounded(matrix.slice(12, 15))).toEqual(place)

  const strokes = new StrokeBuffer(1)
  // There is room for one segment, so the second push is refused and the count stays at 1.
  const push = () => frame.pushStroke3d(strokes, 0, 0, 0, 1, 0, 0, 1, 1, 1, 1, 1, 4, 1, 1, 0)
  expect([push(), push(), strokes.count]).toEqual([true, false, 1])
  expect([rounded(strokes.data.slice(0, 3)), rounded(strokes.data.slice(4, 7))]).toEqual([[1, 2, 3], place])
})

test('brightness becomes a grey, or a shade of the accent', () => {
  const rgba = (...style: [intensity: number, accentMix?: number]) => {
    const out = new Float32Array(4)
    intensityToRgba(out, 0, ...style)
    return Array.from(out, (value) => Math.round(value * 1000) / 1000)
  }
  expect(rgba(2)).toEqual([1.88, 1.88, 1.88, 1])
  expect(rgba(Number.NaN)).toEqual([0.02, 0.02, 0.02, 1])
  expect(rgba(1, 1)).toEqual([0.216, 0.851, 0.851, 1])
})
