/*
 * Spawns a block whose mesh is nearly black and whose edges are strokes in a batch of its own. The
 * spawner settles sizes and defaults, creates the mesh, entity and stroke batch, and hands them to
 * a handle that draws the cage at once. After that the handle's setters compare the new value with
 * the kept one and redraw all strokes only on a change. Moving the block touches the entity alone,
 * as the strokes are laid out around its centre.
 */
import { Effect } from 'effect'
import { GpuBackend } from '../core/backend.ts'
import type { EntityHandle } from '../core/entity-store.ts'
import { BoxGeometry, ChamferBoxGeometry, chamferOutline } from '../core/mesh-shapes.ts'
import { clampNumber, clampUnit, type Rgba, type Vec3 } from '../core/numbers.ts'
import type { StrokeBatch } from '../core/stroke-batch.ts'
import { ACCENT_CYAN, FACE_SHADE, faceTint, KIT_WHITE } from './palette.ts'
import { followFrames, type ParentOptions, type PieceOptions, spawnChildren, spawnPiece } from './piece.ts'
import { StrokePen, type StrokeWidths } from './stroke-pen.ts'

export interface MonolithOptions extends PieceOptions<Monolith>, ParentOptions<Monolith> {
  /** Width, height and depth. */
  readonly size?: Vec3
  /**
   * Brightness of the faces, at least 0; the highlight adds its touch of accent to it.
   */
  readonly faceShade?: number
  /** Without its upright edges. */
  readonly cutCorners?: boolean
  /**
   * Used only with `cutCorners`. By default 0.14 of the shorter of width and depth, so 0.28 for a
   * block of 2 by 1 by 2.
   */
  readonly chamferSize?: number
  readonly edgeCorePx?: number
  readonly edgeGlowPx?: number
  readonly edgeLight?: number
  /**
   * Gives way to the accent while the block is highlighted; `fillRgba` doesn't.
   */
  readonly edgeRgba?: Rgba
  readonly fillRgba?: Rgba
  /** How full it is shown, from 0 to 1. */
  readonly interiorFill?: number
  readonly highlighted?: boolean
  /** Of its strokes. */
  readonly label?: string
}

/**
 * The tint is multiplied onto the mesh's colour, so only a white mesh shows the tint as it is.
 */
const WHITE: Rgba = [1, 1, 1, 1]
const DEFAULT_EDGE_LIGHT = 0.72

/** A dark block in a cage of glowing edges. Scenes may tell its look anew in each frame: only what changes is drawn. */
export const spawnMonolith = Effect.fnUntraced(function* (options: MonolithOptions = {}) {
  const backend = yield* GpuBackend
  const { cutCorners = false, highlighted = false, onFrame, children, ref } = options
  // A side of 0 becomes 0.001, so the block never collapses into a plane.
  const [width, height, depth] = (options.size ?? [1, 1, 1]).map((side) => clampNumber(side, 0.001, Number.MAX_VALUE))
  const size: Vec3 = [width!, height!, depth!]
  const chamfer = cutCorners ? (options.chamferSize ?? 0.14 * Math.min(size[0], size[2])) : 0
  const geometry = cutCorners
    ? ChamferBoxGeometry.create({ width: size[0], height: size[1], depth: size[2], chamfer, color: WHITE })
    : BoxGeometry.create(...size, [WHITE])
  const { id: geometryHandleId } = yield* backend.uploadGeometry(geometry)
  const faceShade = Math.max(0, options.faceShade ?? FACE_SHADE)
  const mesh = { geometryHandleId, shaderHandleId: 0, tint: faceTint(highlighted, faceShade) }
  const { world, entity } = yield* spawnPiece(options, mesh)
  const outline = chamferOutline(size[0], size[2], chamfer)
  // With n corners, the two rings and the upright edges take 3n segments, the fill's ring n and
  // its posts at most n. That makes 5n, and 8 are to spare.
  const strokes = yield* world.createStrokeBatch({
    label: options.label ?? `monolith.${entity.id}.cage`,
    maxSegments: 5 * outline.length + 8,
    entityId: entity.id,
  })
  // The settled `cutCorners` and `faceShade` must come after the spread, or the raw options would
  // win.
  const monolith = new Monolith(entity, strokes, size, outline, { ...options, cutCorners, faceShade })
  yield* followFrames(monolith, onFrame)
  yield* spawnChildren(entity.id, children)
  // Comes last, so whoever receives the handle finds the children spawned. If a child fails, it
  // isn't called.
  ref?.(monolith)
  return monolith
})

/**
 * Keeps the look of one block and turns it into strokes. Size and outline are fixed, because the
 * uploaded mesh was built from them.
 */
export class Monolith {
  readonly entity: EntityHandle
  readonly strokeBatch: StrokeBatch
  readonly size: Vec3
  readonly cutCorners: boolean
  readonly #pen: StrokePen
  readonly #outline: readonly (readonly [x: number, z: number])[]
  /**
   * Kept because each change of the highlight computes the tint afresh.
   */
  readonly #faceShade: number
  #fillRgba: Rgba
  readonly #edgeWidths: StrokeWidths
  #edgeRgba: Rgba
  #edgeLight: number
  /**
   * Undefined and 0 both draw no fill, but the getter tells them apart.
   */
  #interiorFill: number | undefined
  #isHighlighted: boolean

  /**
   * Draws the strokes but doesn't tint the entity, which must already carry the tint that fits
   * `highlighted`.
   */
  constructor(
    entity: EntityHandle,
    strokeBatch: StrokeBatch,
    size: Vec3,
    outline: readonly (readonly [x: number, z: number])[],
    options: MonolithOptions & { readonly cutCorners: boolean; readonly faceShade: number },
  ) {
    this.entity = entity
    this.strokeBatch = strokeBatch
    this.size = size
    this.cutCorners = options.cutCorners
    this.#pen = new StrokePen(strokeBatch)
    this.#outline = outline
    this.#faceShade = options.faceShade
    this.#fillRgba = options.fillRgba ?? ACCENT_CYAN
    // The limits hold for the plain edges; highlight and fill multiply the limited widths.
    this.#edgeWidths = [Math.max(0.25, options.edgeCorePx ?? 0.85), Math.max(1, options.edgeGlowPx ?? 3.8)]
    this.#edgeRgba = options.edgeRgba ?? KIT_WHITE
    this.#edgeLight = Math.max(0, options.edgeLight ?? DEFAULT_EDGE_LIGHT)
    this.#interiorFill = options.interiorFill === undefined ? undefined : clampUnit(options.interiorFill)
    this.#isHighlighted = options.highlighted ?? false
    this.#redraw()
  }

  get entityId(): number {
    return this.entity.id
  }

  setEdgeLight(light: number): void {
    // NaN never equals itself, so if it were kept, the check below would let each later NaN
    // redraw. Infinite values fall back to the default too.
    const next = Math.max(0, Number.isFinite(light) ? light : DEFAULT_EDGE_LIGHT)
    if (next === this.#edgeLight) return
    this.#edgeLight = next
    this.#redraw()
  }

  getEdgeLight(): number {
    return this.#edgeLight
  }

  /**
   * The array is kept, not copied: changing it in place and passing it again counts as no change.
   * While highlighted, a new colour is stored but shows only afterwards.
   */
  setEdgeRgba(rgba: Rgba): void {
    if (isSameRgba(rgba, this.#edgeRgba)) return
    this.#edgeRgba = rgba
    this.#redraw()
  }

  setFillRgba(rgba: Rgba): void {
    if (isSameRgba(rgba, this.#fillRgba)) return
    this.#fillRgba = rgba
    this.#redraw()
  }

  /**
   * Values are limited to 0 to 1; calling it without one removes the fill.
   */
  setInteriorFill(fill?: number): void {
    const next = fill === undefined ? undefined : clampUnit(fill)
    if (next === this.#interiorFill) return
    this.#interiorFill = next
    this.#redraw()
  }

  getInteriorFill(): number | undefined {
    return this.#interiorFill
  }

  setHighlighted(highlighted: boolean): void {
    if (highlighted === this.#isHighlighted) return
    this.#isHighlighted = highlighted
    // The highlight lives in two places, the mesh's tint and the strokes, and both must change
    // together.
    this.entity.setTint(...faceTint(highlighted, this.#faceShade))
    this.#redraw()
  }

  isHighlighted(): boolean {
    return this.#isHighlighted
  }

  setPosition(x: number, y: number, z: number): void {
    this.entity.setPosition(x, y, z)
  }

  setRotation(x: number, y: number, z: number): void {
    this.entity.setRotation(x, y, z)
  }

  setScale(x: number, y: number, z: number): void {
    this.entity.setScale(x, y, z)
  }

  #redraw(): void {
    const high = this.size[1] / 2
    const isHighlighted = this.#isHighlighted
    // A highlight is never dimmer than 1.35. The default 0.72 gives 1.044 and is raised to that,
    // while 1 gives 1.45.
    const light = isHighlighted ? Math.max(1.45 * this.#edgeLight, 1.35) : this.#edgeLight
    const rgba = isHighlighted ? ACCENT_CYAN : this.#edgeRgba
    const widths = isHighlighted ? this.#widths(1.15, 1.25) : this.#edgeWidths
    // Everything is drawn anew inside the callback, since the number of strokes changes with the
    // fill.
    this.#pen.redraw(() => {
      const bottom = this.#ring(-high)
      const top = this.#ring(high)
      this.#pen.loop(bottom, rgba, widths, light)
      this.#pen.loop(top, rgba, widths, light)
      // Both rings come from the same outline, so equal indices are corners above each other.
      bottom.forEach((corner, index) => {
        this.#pen.line(corner, top[index]!, rgba, widths, light)
      })
      // The level is measured from the bottom: at height 2, a fill of 0.25 lies at -1 + 0.5 =
      // -0.5.
      if ((this.#interiorFill ?? 0) > 0.001) this.#drawFill(-high + this.size[1] * this.#interiorFill!)
    })
  }

  /** A ring at the level, and what it has risen along. */
  #drawFill(level: number): void {
    const light = this.#isHighlighted ? 1.55 : 1.15
    // Slightly wider than the block, so that the ring lies just outside the side faces and not in
    // them.
    const ring = this.#ring(level, 1.004)
    this.#pen.loop(ring, this.#fillRgba, this.#widths(1.05, 1.2), light)
    // A cut corner has two points in the outline, and one post for each is enough: four posts
    // either way.
    const everyCorner = ring.length > 4 ? 2 : 1
    for (let index = 0; index < ring.length; index += everyCorner) {
      const [x, , z] = ring[index]!
      const foot: Vec3 = [x, -this.size[1] / 2, z]
      // The light grows from foot to level, from about 0.86 to 1.38 without highlight.
      this.#pen.line(foot, ring[index]!, this.#fillRgba, this.#widths(1.15, 1.35), 0.75 * light, 1.2 * light)
    }
  }

  #ring(y: number, scale = 1): Vec3[] {
    return this.#outline.map(([x, z]) => [x * scale, y, z * scale])
  }

  #widths(core: number, glow: number): StrokeWidths {
    return [core * this.#edgeWidths[0], glow * this.#edgeWidths[1]]
  }
}

/**
 * Compares by value, so a scene may pass a fresh array with the same colour in each frame without
 * a redraw.
 */
const isSameRgba = (a: Rgba, b: Rgba): boolean => a.every((channel, index) => channel === b[index])
