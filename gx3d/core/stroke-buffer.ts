import { clampInt, type Rgba, type Vec3 } from './numbers.ts'
import {
  DEFAULT_DASH_PERIOD_PX,
  STROKE,
  STROKE_FLOATS,
  STROKE_MODE_CODE,
  type StrokeMode,
  type StrokeSegment,
  type StrokeSpace,
  writeStrokeSegment,
} from './strokes.ts'

export const MAX_STROKE_SEGMENTS = 65536

export interface PolylineOptions {
  readonly corePx?: number
  readonly glowPx?: number
  readonly light?: number
  readonly mode?: StrokeMode
  readonly pulsePhase?: number
  readonly dashPeriodPx?: number
  readonly featherPx?: number
  /** Joins the last point with the first. */
  readonly closed?: boolean
}

/** A range of segments. */
export interface SegmentRange {
  readonly startSegment: number
  readonly segmentCount: number
}

/** Segments to draw, in their order, up to a fixed number. What doesn't fit is refused. */
export class StrokeBuffer {
  /** Whoever writes here directly calls `setCount` and `markDirty`. */
  readonly data: Float32Array
  readonly capacity: number
  readonly defaultSpace: StrokeSpace
  #count = 0
  #dirtyStart = 0
  #dirtyEnd = 0

  /** Takes the number of segments, or an array that it shares with the caller. */
  constructor(capacity: number | Float32Array, defaultSpace: StrokeSpace = 'world3d') {
    if (typeof capacity === 'number') {
      this.capacity = clampInt(capacity, 1, MAX_STROKE_SEGMENTS)
      this.data = new Float32Array(this.capacity * STROKE_FLOATS)
    } else {
      this.capacity = Math.min(MAX_STROKE_SEGMENTS, wholeSegments(capacity))
      this.data = capacity
    }
    this.defaultSpace = defaultSpace
  }

  get count(): number {
    return this.#count
  }

  /** The floats of all segments held; a view, not a copy. */
  get usedSlice(): Float32Array {
    return this.data.subarray(0, this.#count * STROKE_FLOATS)
  }

  /** What has changed since `markClean`. */
  get dirtyRange(): SegmentRange | null {
    if (this.#dirtyEnd <= this.#dirtyStart) return null
    return { startSegment: this.#dirtyStart, segmentCount: this.#dirtyEnd - this.#dirtyStart }
  }

  /** Drops all segments. */
  reset(): void {
    if (this.#count > 0) this.#dirtyStart = 0
    this.#count = 0
  }

  /** False when the buffer is full, as all that follow. */
  push(segment: StrokeSegment): boolean {
    if (this.#count >= this.capacity) return false
    writeStrokeSegment(this.data, this.#count, segment, this.defaultSpace)
    this.#grow()
    return true
  }

  push3d(
    a: Vec3,
    b: Vec3,
    rgba: Rgba,
    corePx = 0.85,
    glowPx = 4,
    lightA = 1,
    lightB = lightA,
    mode: StrokeMode = 'solid',
    pulsePhase = 0,
    dashPeriodPx = DEFAULT_DASH_PERIOD_PX,
    featherPx = 0,
  ): boolean {
    const at = this.#next()
    if (at < 0) return false
    const { data } = this
    data[at + STROKE.ax] = a[0]
    data[at + STROKE.ay] = a[1]
    data[at + STROKE.az] = a[2]
    data[at + STROKE.bx] = b[0]
    data[at + STROKE.by] = b[1]
    data[at + STROKE.bz] = b[2]
    data[at + STROKE.space] = 0
    this.#writeStyle(at, rgba, corePx, glowPx, lightA, lightB, mode, pulsePhase, dashPeriodPx, featherPx)
    return true
  }

  push2d(
    ax: number,
    ay: number,
    bx: number,
    by: number,
    rgba: Rgba,
    corePx = 0.75,
    glowPx = 2.6,
    lightA = 1,
    lightB = lightA,
    mode: StrokeMode = 'solid',
    pulsePhase = 0,
    dashPeriodPx = 12,
    featherPx = 0,
  ): boolean {
    const at = this.#next()
    if (at < 0) return false
    const { data } = this
    data[at + STROKE.ax] = ax
    data[at + STROKE.ay] = ay
    data[at + STROKE.az] = 0
    data[at + STROKE.bx] = bx
    data[at + STROKE.by] = by
    data[at + STROKE.bz] = 0
    data[at + STROKE.space] = 1
    this.#writeStyle(at, rgba, corePx, glowPx, lightA, lightB, mode, pulsePhase, dashPeriodPx, featherPx)
    return true
  }

  /** Joins the points, and gives the number of segments that fitted. */
  pushPolyline3d(points: readonly Vec3[], rgba: Rgba, options: PolylineOptions = {}): number {
    const { corePx, glowPx, light = 1, mode, pulsePhase, dashPeriodPx, featherPx, closed = false } = options
    const push = (a: Vec3, b: Vec3) =>
      this.push3d(a, b, rgba, corePx, glowPx, light, light, mode, pulsePhase, dashPeriodPx, featherPx)
    let pushed = 0
    for (; pushed < points.length - 1; pushed++) {
      if (!push(points[pushed]!, points[pushed + 1]!)) return pushed
    }
    if (closed && points.length >= 3 && push(points.at(-1)!, points[0]!)) pushed++
    return pushed
  }

  /** Copies the whole segments among `floats` that fit, and gives their number. */
  writeRaw(floats: Float32Array, startSegment = 0): number {
    const start = clampInt(startSegment, 0, this.capacity)
    const copied = Math.min(wholeSegments(floats), this.capacity - start)
    if (copied <= 0) return 0
    this.data.set(floats.subarray(0, copied * STROKE_FLOATS), start * STROKE_FLOATS)
    this.#count = Math.max(this.#count, start + copied)
    this.expandDirty(start, start + copied)
    return copied
  }

  setCount(count: number): void {
    this.#count = clampInt(count, 0, this.capacity)
  }

  markDirty(startSegment = 0, segmentCount = this.#count): void {
    const start = clampInt(startSegment, 0, this.capacity)
    this.expandDirty(start, Math.min(this.capacity, start + Math.floor(segmentCount)))
  }

  markClean(): void {
    this.#dirtyStart = this.#dirtyEnd = 0
  }

  /** Adds the segments from `start` up to, but not including, `end` to what has changed. */
  expandDirty(start: number, end: number): void {
    if (end <= start) return
    const isClean = this.#dirtyEnd <= this.#dirtyStart
    this.#dirtyStart = isClean ? start : Math.min(this.#dirtyStart, start)
    this.#dirtyEnd = isClean ? end : Math.max(this.#dirtyEnd, end)
  }

  /** Takes the next place and gives its first float, or −1. */
  #next(): number {
    if (this.#count >= this.capacity) return -1
    this.#grow()
    return (this.#count - 1) * STROKE_FLOATS
  }

  #grow(): void {
    this.expandDirty(this.#count, this.#count + 1)
    this.#count++
  }

  #writeStyle(
    at: number,
    rgba: Rgba,
    corePx: number,
    glowPx: number,
    lightA: number,
    lightB: number,
    mode: StrokeMode,
    pulsePhase: number,
    dashPeriodPx: number,
    featherPx: number,
  ): void {
    const { data } = this
    data[at + STROKE.corePx] = corePx
    data[at + STROKE.glowPx] = glowPx
    data[at + STROKE.red] = rgba[0]
    data[at + STROKE.green] = rgba[1]
    data[at + STROKE.blue] = rgba[2]
    data[at + STROKE.alpha] = rgba[3]
    data[at + STROKE.lightA] = lightA
    data[at + STROKE.lightB] = lightB
    data[at + STROKE.mode] = STROKE_MODE_CODE[mode]
    data[at + STROKE.pulsePhase] = pulsePhase
    data[at + STROKE.dashPeriodPx] = dashPeriodPx
    data[at + STROKE.featherPx] = featherPx
    data[at + STROKE.modelIndex] = 0
  }
}

const wholeSegments = (floats: Float32Array): number => Math.floor(floats.length / STROKE_FLOATS)
