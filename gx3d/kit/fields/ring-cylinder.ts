/*
 * Draws a ring buffer as stacked rings of segments, coloured by whether each share of the buffer
 * is free, cached or active, with markers for the write pointer and for snapshots. The constructor
 * places the segments once, as their geometry does not change; later updates only repaint them. An
 * update stores the bounded shares first, then repaints the segments, rewrites the markers and
 * redraws the rims from that state. Pointer, snapshots and the upright line turn a share into a
 * place in the same way, so they agree on where it lies.
 */
import { Effect } from 'effect'
import type { EntityHandle } from '../../core/entity-store.ts'
import { INSTANCE_STATE, type InstancedBatch } from '../../core/instanced-batch.ts'
import { clampInt, clampNumber, clampUnit, fract01, lerp, type Rgba, type Vec3 } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { Boxes } from '../boxes.ts'
import { ACCENT_CYAN, DARK_GREY, DIM_GREY, KIT_WHITE, withAlpha } from '../palette.ts'
import { followFrames, type PieceOptions, spawnBoxes, spawnPiece } from '../piece.ts'
import type { RootFrame } from '../root-frame.ts'
import { onCircle, StrokePen } from '../stroke-pen.ts'

export interface RingCylinderOptions extends PieceOptions<RingCylinder> {
  /** Of each ring. */
  readonly segments?: number
  readonly rings?: number
  readonly radius?: number
  readonly ringHeight?: number
  readonly ringGap?: number
  readonly segmentThickness?: number
  readonly segmentGapFraction?: number
  readonly maxSnapshots?: number
  readonly showRims?: boolean
  readonly monochrome?: boolean
  readonly cachedColor?: Rgba
  readonly activeColor?: Rgba
  readonly freeColor?: Rgba
  readonly snapshotColor?: Rgba
  readonly pointerColor?: Rgba
  readonly visible?: boolean
  readonly label?: string
  readonly initialFillFraction?: number
  readonly initialWrapPointer?: number
  readonly initialCachedFraction?: number
  readonly initialSnapshots?: ArrayLike<number>
}

/** Shows how full a buffer is that is written round and round. */
export const spawnRingCylinder = Effect.fnUntraced(function* (options: RingCylinderOptions = {}) {
  const layout = layoutOf(options)
  const { segments, rings, maxSnapshots } = layout
  const { label = `ring-cylinder.${segments}x${rings}`, visible = true, showRims = true } = options
  const { world, entity, root } = yield* spawnPiece(options)
  const segmentBatch = yield* spawnBoxes(`${label}.segments`, segments * rings, visible)
  const markerBatch = yield* spawnBoxes(`${label}.markers`, maxSnapshots + 1, visible)
  // Without rims there is no stroke batch and no pen, and #drawRims returns at once. Otherwise the
  // two circles and the pointer line take 2 * segments + 1 lines, which fits in the reserve.
  const rims = showRims
    ? yield* world.createStrokeBatch({ label: `${label}.rims`, maxSegments: 2 * segments + 8, visible })
    : undefined
  const boxes = {
    segments: new Boxes(segmentBatch, root, entity.id),
    markers: new Boxes(markerBatch, root, entity.id),
  }
  const cylinder = new RingCylinder(entity, root, boxes, rims && new StrokePen(rims, root), layout)
  const { initialFillFraction = 0, initialWrapPointer = 0, initialCachedFraction = 0, initialSnapshots } = options
  // The constructor paints nothing, so this first update gives the segments their colours and
  // draws markers and rims.
  cylinder.updateRing(initialFillFraction, initialWrapPointer, initialCachedFraction, initialSnapshots)
  yield* followFrames(cylinder, options.onFrame)
  return cylinder
})

type Layout = ReturnType<typeof layoutOf>

/**
 * The total height leaves out the gap above the last ring: 4 rings at a pitch of 0.3 give 1.2 -
 * 0.06 = 1.14. A segment's length is its part of the circumference less the gap, by default 2 * PI
 * * 1.35 / 32 * 0.88, about 0.233.
 */
function layoutOf(options: RingCylinderOptions) {
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  const segments = clampInt(options.segments ?? 32, 4, 256)
  const rings = clampInt(options.rings ?? 4, 1, 32)
  const radius = atLeast(0.15, options.radius ?? 1.35)
  const ringHeight = atLeast(0.03, options.ringHeight ?? 0.24)
  const ringGap = atLeast(0, options.ringGap ?? 0.06)
  const thickness = atLeast(0.02, options.segmentThickness ?? 0.12)
  const { monochrome = false } = options
  return {
    segments,
    rings,
    radius,
    ringHeight,
    thickness,
    ringPitch: ringHeight + ringGap,
    height: rings * (ringHeight + ringGap) - ringGap,
    segmentLength: ((2 * Math.PI * radius) / segments) * (1 - clampNumber(options.segmentGapFraction ?? 0.12, 0, 0.5)),
    markerRadius: radius + 0.72 * thickness,
    maxSnapshots: clampInt(options.maxSnapshots ?? 16, 1, 128),
    cachedColor: withAlpha(options.cachedColor ?? KIT_WHITE, 1),
    activeColor: withAlpha(monochrome ? KIT_WHITE : (options.activeColor ?? ACCENT_CYAN), 1),
    freeColor: withAlpha(options.freeColor ?? DARK_GREY, 1),
    snapshotColor: withAlpha(options.snapshotColor ?? KIT_WHITE, 1),
    pointerColor: withAlpha(monochrome ? KIT_WHITE : (options.pointerColor ?? ACCENT_CYAN), 1),
  }
}

/**
 * These codes are public through segmentStates and are also passed on with each painted segment,
 * so changing a number changes what readers of either see.
 */
const [FREE, CACHED, ACTIVE] = [0, 1, 2] as const

export class RingCylinder {
  readonly entity: EntityHandle
  readonly segmentBatch: InstancedBatch
  readonly markerBatch: InstancedBatch
  readonly strokeBatch: StrokeBatch | undefined
  readonly segments: number
  readonly rings: number
  readonly totalSegments: number
  readonly maxSnapshots: number
  /** 0 is free, 1 is cached, 2 is active. */
  readonly segmentStates: Uint8Array
  /**
   * Not quite what is painted: a free segment records 0.14 but is painted at 0.22, and a cached
   * one 0.85 against 0.88.
   */
  readonly segmentIntensities: Float32Array
  readonly #root: RootFrame
  readonly #segments: Boxes
  readonly #markers: Boxes
  readonly #rims: StrokePen | undefined
  readonly #layout: Layout
  #fill = 0
  #wrapPointer = 0
  #cached = 0
  #snapshots: readonly number[] = []

  constructor(
    entity: EntityHandle,
    root: RootFrame,
    { segments, markers }: { readonly segments: Boxes; readonly markers: Boxes },
    rims: StrokePen | undefined,
    layout: Layout,
  ) {
    this.entity = entity
    this.segmentBatch = segments.batch
    this.markerBatch = markers.batch
    this.strokeBatch = rims?.batch
    this.segments = layout.segments
    this.rings = layout.rings
    this.totalSegments = this.segments * this.rings
    this.maxSnapshots = layout.maxSnapshots
    this.segmentStates = new Uint8Array(this.totalSegments)
    this.segmentIntensities = new Float32Array(this.totalSegments)
    this.#root = root
    this.#segments = segments
    this.#markers = markers
    this.#rims = rims
    this.#layout = layout
    const { radius, ringHeight, ringPitch, thickness, segmentLength } = layout
    for (let segment = 0; segment < this.totalSegments; segment++) {
      // Half a step is added because boxes are placed by their centre. By default segment 33 is
      // the second one of ring 1: its angle is 1.5 / 32 of a turn and its y is 0.3 + 0.12 = 0.42.
      const angle = (((segment % this.segments) + 0.5) / this.segments) * 2 * Math.PI
      const y = Math.floor(segment / this.segments) * ringPitch + ringHeight / 2
      const center = onCircle([0, y, 0], radius, angle)
      segments.place(segment, ...center, thickness, ringHeight, segmentLength, -angle)
    }
  }

  /**
   * All are shares from 0 to 1: how full the buffer is, where it is written, and how much of it is cached. Without
   * snapshots the old ones stay; null removes them.
   */
  updateRing(
    fill: number,
    wrapPointer: number,
    cached = this.#cached,
    snapshots?: ArrayLike<number> | null,
    snapshotCount?: number,
  ): void {
    this.#fill = clampUnit(fill)
    this.#wrapPointer = fract01(wrapPointer)
    // Needs the new fill, since no more can be cached than is filled. The reduced value is stored:
    // after a fill of 0.5 with 0.4 cached, a call with only a fill of 0.3 leaves 0.3 cached, and a
    // later fill of 0.5 does not bring back 0.4.
    this.#cached = clampNumber(cached, 0, this.#fill)
    if (snapshots !== undefined) this.#snapshots = this.#read(snapshots ?? [], snapshotCount)
    this.#paintSegments()
    this.#writeMarkers()
    this.#drawRims()
  }

  /** Gives the number that was kept. */
  setSnapshots(fractions: ArrayLike<number>, count?: number): number {
    this.#snapshots = this.#read(fractions, count)
    // Segments and rims do not depend on snapshots, so only the markers are written again.
    this.#writeMarkers()
    return this.#snapshots.length
  }

  getFillFraction(): number {
    return this.#fill
  }

  getWrapPointer(): number {
    return this.#wrapPointer
  }

  getCachedFraction(): number {
    return this.#cached
  }

  getSnapshotCount(): number {
    return this.#snapshots.length
  }

  /**
   * An index without a snapshot gives 0, which is also a valid position; getSnapshotCount tells
   * the two apart.
   */
  getSnapshotPosition(index: number): number {
    return this.#snapshots[index] ?? 0
  }

  getPointerWorldPosition(out: Float32Array, offset = 0): void {
    this.#root.transformPoint(out, offset, ...this.#placeOf(this.#wrapPointer).center)
  }

  setVisible(visible: boolean): void {
    for (const batch of [this.segmentBatch, this.markerBatch, this.strokeBatch]) batch?.setVisible(visible)
  }

  #read(fractions: ArrayLike<number>, count = fractions.length): readonly number[] {
    // A count that is not finite means the whole list, and a negative one means nothing.
    const length = Number.isFinite(count) ? Math.max(0, Math.floor(count)) : fractions.length
    // The list is cut before bad values are dropped, so those use up places: [NaN, 0.5, 0.25] with
    // a count of 2 keeps only 0.5. The limit also keeps the markers within their batch.
    const read = Array.from(fractions).slice(0, Math.min(length, this.maxSnapshots))
    return read.filter(Number.isFinite).map(fract01)
  }

  /** Shares count along the lowest ring first, then along the next one. */
  #placeOf(fraction: number): { readonly center: Vec3; readonly angle: number } {
    const { ringPitch, ringHeight, markerRadius } = this.#layout
    // In segments, with a fraction for the way into the current one. With 4 rings of 32, a share
    // of 0.3 is position 38.4, which is ring 1 and 6.4 / 32 = 0.2 of a turn.
    const position = fraction * this.totalSegments
    // A share of exactly 1 would name a ring above the last; the limit puts it at the end of the
    // top ring instead.
    const ring = Math.min(this.rings - 1, Math.floor(position / this.segments))
    const angle = ((position - ring * this.segments) / this.segments) * 2 * Math.PI
    return { center: onCircle([0, ring * ringPitch + ringHeight / 2, 0], markerRadius, angle), angle }
  }

  #paintSegments(): void {
    const { cachedColor, activeColor, freeColor } = this.#layout
    const one = 1 / this.totalSegments
    const active = Math.max(0, this.#fill - this.#cached)
    // Keeps the two public arrays in step with the boxes; painting a segment elsewhere would let
    // them drift apart.
    const paint = (segment: number, state: number, brightness: number, rgba: Rgba, intensity: number, flags = 0) => {
      this.segmentStates[segment] = state
      this.segmentIntensities[segment] = brightness
      this.#segments.paint(segment, rgba, intensity, INSTANCE_STATE.unlit + flags, state)
    }
    for (let segment = 0; segment < this.totalSegments; segment++) {
      // How far the segment's middle lies behind the pointer, as a share of the buffer and wrapped
      // past the start. Going back from the pointer come the active part, then the cached part,
      // then the free one. With the pointer at 0, segment 127 of 128 is about 0.004 behind and so
      // the newest, while segment 0 is 0.996 behind.
      const behind = fract01(this.#wrapPointer - (segment + 0.5) * one)
      // The test for an empty buffer is separate because a segment right at the pointer is 0
      // behind, which is not more than a fill of 0.
      if (this.#fill <= 0.000001 || behind > this.#fill) {
        paint(segment, FREE, 0.14, freeColor, 0.22)
      } else if (behind <= active || (active <= 0.000001 && behind <= one)) {
        // Runs from 1 at the pointer down to 0 at the far end of the active part. With 0.25
        // active, a segment 0.004 behind has about 0.98 and a light near 1.84. Dividing by at
        // least one segment's share avoids a division by zero when everything is cached.
        const newness = 1 - clampUnit(behind / Math.max(active, one))
        const light = lerp(1.05, 1.85, newness)
        paint(segment, ACTIVE, light, activeColor, light, newness > 0.72 ? INSTANCE_STATE.selected : 0)
      } else {
        paint(segment, CACHED, 0.85, cachedColor, 0.88)
      }
    }
    this.#segments.show(this.totalSegments)
  }

  #writeMarkers(): void {
    const { thickness, ringHeight, segmentLength, pointerColor, snapshotColor } = this.#layout
    const pointer = this.#placeOf(this.#wrapPointer)
    // The floor keeps the marker visible when many segments make each one short. By default 0.42 *
    // 0.233 gives about 0.098.
    const length = Math.max(0.05, 0.42 * segmentLength)
    // Slot 0 belongs to the pointer, so snapshots start at slot 1 and the batch holds maxSnapshots
    // + 1.
    this.#markers.place(0, ...pointer.center, 1.15 * thickness, 1.18 * ringHeight, length, -pointer.angle)
    this.#markers.paint(0, pointerColor, 2, INSTANCE_STATE.unlit + INSTANCE_STATE.selected, 0)
    this.#snapshots.forEach((fraction, index) => {
      const { center, angle } = this.#placeOf(fraction)
      const length = Math.max(0.04, 0.3 * segmentLength)
      this.#markers.place(index + 1, ...center, 0.85 * thickness, 0.9 * ringHeight, length, -angle)
      this.#markers.paint(index + 1, snapshotColor, 1.45, INSTANCE_STATE.unlit, index + 1)
    })
    // The count follows the current list, so markers of a longer earlier list are no longer shown.
    this.#markers.show(1 + this.#snapshots.length)
  }

  #drawRims(): void {
    const pen = this.#rims
    if (!pen) return
    const { radius, thickness, height, markerRadius, pointerColor } = this.#layout
    const rim = withAlpha(DIM_GREY, 0.85)
    // Just outside the segments, whose outer faces are half a thickness from the radius: by
    // default 1.4124 against 1.41.
    const rimRadius = radius + 0.52 * thickness
    const { angle } = this.#placeOf(this.#wrapPointer)
    // The line stands at the pointer's angle but spans the whole height, so it shows the angle on
    // each ring, while the marker shows which ring is being written.
    const beside = (y: number) => onCircle([0, y, 0], markerRadius + 0.04, angle)
    pen.redraw(() => {
      pen.circle([0, 0, 0], rimRadius, this.segments, rim, [0.65, 2.4], 0.55)
      pen.circle([0, height, 0], rimRadius, this.segments, rim, [0.65, 2.4], 0.65)
      pen.line(beside(-0.06), beside(height + 0.14), pointerColor, [1.1, 5], 1.9)
    })
  }
}
