/*
 * Draws a level grid of fading lines near the camera. It snaps a centre to the grid, then walks
 * outwards from it and hands over one line along each axis per step. Each line is written into the
 * same scratch segment before the stroke rasterizer draws it, so a segment must be used up before
 * the next line.
 */
import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import type { GridPlaneSettings } from '../core/grid-plane.ts'
import { clampUnit } from '../core/numbers.ts'
import { STROKE_FLOATS, writeStrokeSegment } from '../core/strokes.ts'
import type { PixelBuffers } from './pixel-buffers.ts'
import type { StrokeRasterizer } from './stroke-rasterizer.ts'

/** Lines to each side of the camera. */
const MAX_LINES = 20

/** Draws the plane's lines around the camera. The plane itself, and its rings, only WebGPU shows. */
export function rasterizeGridPlane(
  target: PixelBuffers,
  strokes: StrokeRasterizer,
  dpr: number,
  { cameraEye, viewProjMatrix }: Pick<FrameSnapshot, 'cameraEye' | 'viewProjMatrix'>,
  grid: GridPlaneSettings,
): void {
  const [eyeX, , eyeZ] = cameraEye
  const { extent, fogStart, yOffset: y, color: rgba } = grid
  const spacing = Math.max(0.25, grid.minorSpacing)
  // At least 1, since a remainder by 0 is NaN and no line would be major.
  const majorEvery = Math.max(1, grid.majorEvery)
  const reach = Math.min(extent, grid.fogEnd)
  // With a reach of 30 and a spacing of 1, the 30 lines are cut to 20 on each side.
  const count = Math.min(MAX_LINES, Math.ceil(reach / spacing))
  // Snapping keeps the lines at fixed places while the camera moves: an eye at 7.3 with a spacing
  // of 2 gives 8.
  const centerX = Math.round(eyeX / spacing) * spacing
  const centerZ = Math.round(eyeZ / spacing) * spacing
  const span = (center: number): [number, number] => [
    Math.max(-extent, center - count * spacing),
    Math.min(extent, center + count * spacing),
  ]
  const [x0, x1] = span(centerX)
  const [z0, z1] = span(centerZ)

  const segment = new Float32Array(STROKE_FLOATS)
  const drawLine = (coordinate: number, ax: number, az: number, bx: number, bz: number) => {
    if (Math.abs(coordinate) > extent) return
    // A line has one brightness over its whole length, taken from the level distance between its
    // middle and the eye.
    const distance = Math.hypot((ax + bx) / 2 - eyeX, (az + bz) / 2 - eyeZ)
    const fog = clampUnit((distance - fogStart) / Math.max(1, reach - fogStart))
    // Eases in and out of the fog: a quarter of the way in, about 0.84 of the light is left;
    // halfway, 0.5.
    const fade = 1 - fog * fog * (3 - 2 * fog)
    if (fade <= 0.01) return
    // Counted from the world's origin, not from the camera, so major lines don't jump as it moves.
    // With a spacing of 2 and every fifth line major, -10 is line -5 and major.
    const isMajor = Math.round(coordinate / spacing) % majorEvery === 0
    const light = (isMajor ? grid.majorLight : grid.minorLight) * fade
    writeStrokeSegment(segment, 0, {
      ax,
      ay: y,
      az,
      bx,
      by: y,
      bz,
      rgba,
      lightA: light,
      lightB: light,
      mode: 'solid',
      ...(isMajor ? { corePx: 0.65, glowPx: 2.2 } : { corePx: 0.45, glowPx: 1.4 }),
    })
    strokes.drawBehind(target, dpr, viewProjMatrix, segment, 0)
  }
  for (let line = -count; line <= count; line++) {
    const x = centerX + line * spacing
    drawLine(x, x, z0, x, z1)
    const z = centerZ + line * spacing
    drawLine(z, x0, z, x1, z)
  }
}
