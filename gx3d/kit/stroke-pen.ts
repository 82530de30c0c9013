import type { Rgba, Vec3 } from '../core/numbers.ts'
import type { StrokeBatch } from '../core/stroke-batch.ts'
import { STROKE_MODE_CODE, type StrokeMode } from '../core/strokes.ts'
import { makeRootFrame, type RootFrame } from './root-frame.ts'

/** How thick a stroke and its glow are, in pixels. */
export type StrokeWidths = readonly [corePx: number, glowPx: number]

/** Draws the strokes of a piece, all anew after each change. What the batch has no room for is left out. */
export class StrokePen {
  readonly batch: StrokeBatch
  readonly #root: RootFrame

  /** Without a frame, the places are those of the batch's entity. */
  constructor(batch: StrokeBatch, root: RootFrame = makeRootFrame()) {
    this.batch = batch
    this.#root = root
  }

  redraw(draw: () => void): void {
    this.batch.clear()
    draw()
    this.batch.markDirty()
  }

  /** False when the batch is full. */
  line(
    [ax, ay, az]: Vec3,
    [bx, by, bz]: Vec3,
    [r, g, b, a]: Rgba,
    [corePx, glowPx]: StrokeWidths,
    lightA: number,
    lightB = lightA,
    mode: StrokeMode = 'solid',
    pulsePhase = 0,
  ): boolean {
    return this.#root.pushStroke3d(
      ...([this.batch.writer, ax, ay, az, bx, by, bz, r, g, b, a, corePx, glowPx] as const),
      ...([lightA, lightB, STROKE_MODE_CODE[mode], pulsePhase] as const),
    )
  }

  /** Joins the points, and the last one with the first. */
  loop(points: readonly Vec3[], rgba: Rgba, widths: StrokeWidths, light: number): void {
    points.forEach((point, index) => {
      this.line(point, points[(index + 1) % points.length]!, rgba, widths, light)
    })
  }

  /** A level circle, or the first part of one. */
  circle(
    center: Vec3,
    radius: number,
    chords: number,
    rgba: Rgba,
    widths: StrokeWidths,
    light: number,
    part = 1,
  ): void {
    if (part <= 0.001 || radius <= 0.001 || light <= 0.001) return
    const count = Math.max(1, Math.round(chords * part))
    let from = onCircle(center, radius, 0)
    for (let chord = 1; chord <= count; chord++) {
      const to = onCircle(center, radius, (chord / count) * part * 2 * Math.PI)
      this.line(from, to, rgba, widths, light)
      from = to
    }
  }
}

/** The place at an angle from the X axis towards the Z axis. */
export const onCircle = ([x, y, z]: Vec3, radius: number, angle: number): Vec3 => [
  x + Math.cos(angle) * radius,
  y,
  z + Math.sin(angle) * radius,
]

/** One coordinate of a cubic Bézier curve. */
export function bezier(a: number, b: number, c: number, d: number, t: number): number {
  const s = 1 - t
  return s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d
}
