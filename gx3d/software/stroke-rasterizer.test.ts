/*
 * Draws one stroke of the screen with the rasterizer and holds each pixel against what
 * `strokeFragmentCoverage` tells for its centre. Only red is compared: the stroke's red is 1 and
 * the picture starts black, so the byte is the covered share times 255.
 */
import { expect, test } from 'vitest'
import { StrokeBuffer } from '../core/stroke-buffer.ts'
import { type StrokeMode, strokeFragmentCoverage } from '../core/strokes.ts'
import { makePixelBuffers } from './pixel-buffers.ts'
import { StrokeRasterizer } from './stroke-rasterizer.ts'

test.each<[string, StrokeMode, ends: [number, number, number, number], feather: number]>([
  ['slanting', 'solid', [10, 12, 51, 33], 0],
  ['upright', 'solid', [20, 50, 20, 5], 0],
  ['dot', 'solid', [30, 30, 30, 30], 0],
  ['dashed', 'dashed', [5, 40, 60, 41], 0],
  ['pulse that fades out', 'pulse', [60, 10, 4, 50], 12],
  ['reaching in from far outside', 'solid', [-900, -400, 32, 30], 0],
])('a %s stroke looks as each of its pixels would alone', (_, mode, [ax, ay, bx, by], feather) => {
  const size = 64
  const strokes = new StrokeBuffer(1)
  strokes.push2d(ax, ay, bx, by, [1, 0.5, 0, 0.8], 1.25, 4, 0.9, 0.4, mode, 0.4, 12, feather)
  const output = new Uint8ClampedArray(size * size * 4)
  new StrokeRasterizer().drawOnScreen(makePixelBuffers(size, size), output, 1, strokes.data, 0)

  const length = Math.hypot(bx - ax, by - ay)
  // A dot has no direction, and dividing by its length would give NaN. The rasterizer falls back
  // to the same axis.
  const [dx, dy] = length > 0 ? [(bx - ax) / length, (by - ay) / length] : [1, 0]
  let worst = 0
  let lit = 0
  for (let row = 0; row < size; row++) {
    for (let column = 0; column < size; column++) {
      const [x, y] = [column + 0.5 - ax, row + 0.5 - ay]
      const place = [x * dx + y * dy, y * dx - x * dy, length] as const
      const { intensity } = strokeFragmentCoverage(...place, 1.25, 4, 0.9, 0.4, mode, 0.4, 12, feather)
      const red = Math.min(1, intensity * 0.8) * 255
      if (red > 20) lit++
      worst = Math.max(worst, Math.abs(red - output[(row * size + column) * 4]!))
    }
  }
  // Were both pictures dark, they would agree without showing anything.
  expect(lit).toBeGreaterThan(8)
  // Some steps are allowed, as the rasterizer looks its light up in tables and rounds to bytes.
  expect(worst).toBeLessThan(6)
})
