/*
 * Draws the experts of a model as a grid of pillars whose heights show current weights and recent
 * use, with arcs from a router point over the routed pillars to a gathering point. Options become
 * a bounded layout, and the class fills two box batches and one stroke batch from it. New routing
 * replaces the weights, lifts the persistence and rewrites pillars, then arcs; a decay step lowers
 * only the persistence and can move the pulses. Arcs and anchors read the pillar heights, so those
 * have to be written first.
 */
import { Effect } from 'effect'
import type { EntityHandle } from '../../core/entity-store.ts'
import { INSTANCE_STATE, type InstancedBatch } from '../../core/instanced-batch.ts'
import {
  clampInt,
  clampNumber,
  clampUnit,
  fract01,
  halfLifeDecay,
  lerp,
  type Rgba,
  type Vec3,
} from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { Boxes } from '../boxes.ts'
import { ACCENT_CYAN, FACE_SHADE, KIT_WHITE, withAlpha } from '../palette.ts'
import { followFrames, type PieceOptions, spawnBoxes, spawnPiece } from '../piece.ts'
import type { RootFrame } from '../root-frame.ts'
import { bezier, StrokePen, type StrokeWidths } from '../stroke-pen.ts'

export interface ExpertFieldOptions extends PieceOptions<ExpertField> {
  readonly rows?: number
  readonly cols?: number
  readonly cellSpacingX?: number
  readonly cellSpacingZ?: number
  readonly pillarWidth?: number
  readonly minHeight?: number
  /** How much a weight of 1 adds to the height. */
  readonly maxHeight?: number
  /** How much of it an expert that was routed lately keeps. */
  readonly persistenceHeight?: number
  readonly decayHalfLifeMs?: number
  readonly persistenceGain?: number
  readonly arcLift?: number
  readonly arcSegments?: number
  readonly maxActiveRoutes?: number
  readonly faceShade?: number
  readonly monochrome?: boolean
  readonly accentMix?: number
  readonly accentColor?: Rgba
  readonly gatherColor?: Rgba
  /** Where routes begin and end. */
  readonly routerOrigin?: Vec3
  readonly gatherTarget?: Vec3
  readonly visible?: boolean
  readonly label?: string
}

/** A pillar for each expert of a model. Routed ones rise, with arcs that lead to them and on. */
export const spawnExpertField = Effect.fnUntraced(function* (options: ExpertFieldOptions = {}) {
  const layout = layoutOf(options)
  const { rows, cols, expertCount, maxActiveRoutes, arcSegments } = layout
  // The default label uses the bounded sizes, so 0 rows give "expert-field.1x8".
  const { label = `expert-field.${rows}x${cols}`, visible = true } = options
  const { world, entity, root } = yield* spawnPiece(options)
  const core = yield* spawnBoxes(`${label}.core`, expertCount, visible)
  const glow = yield* spawnBoxes(`${label}.glow`, expertCount, visible)
  // A route takes two arcs of arcSegments lines and the two crosses take four lines together, so
  // the defaults use at most 32 * 8 * 2 + 4 = 516 of the 524 reserved.
  const maxSegments = maxActiveRoutes * arcSegments * 2 + 12
  const routes = yield* world.createStrokeBatch({ label: `${label}.routes`, maxSegments, visible })
  const boxes = { core: new Boxes(core, root, entity.id), glow: new Boxes(glow, root, entity.id) }
  const field = new ExpertField(entity, root, boxes, new StrokePen(routes, root), layout)
  yield* followFrames(field, options.onFrame)
  return field
})

type Layout = ReturnType<typeof layoutOf>

/**
 * Counts are held to at least 1 and arcSegments to at least 2, which the array sizes and the
 * division by the segment count rely on. Monochrome overrides accentMix and accentColor but leaves
 * gatherColor as given.
 */
function layoutOf(options: ExpertFieldOptions) {
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  const rows = clampInt(options.rows ?? 16, 1, 128)
  const cols = clampInt(options.cols ?? 8, 1, 128)
  const expertCount = rows * cols
  const cellSpacingX = atLeast(0.05, options.cellSpacingX ?? 0.34)
  const cellSpacingZ = atLeast(0.05, options.cellSpacingZ ?? 0.34)
  const minHeight = atLeast(0.02, options.minHeight ?? 0.1)
  const maxHeight = atLeast(0.05, options.maxHeight ?? 1.65)
  const extentX = (rows - 1) * cellSpacingX
  const extentZ = (cols - 1) * cellSpacingZ
  // The default ends stand 1.15 beyond the outer columns. With the default sizes extentZ is 7 *
  // 0.34 = 2.38, so they lie at y = 0.1 + 0.75 * 1.65 = 1.3375 and at z = -2.34 and 2.34.
  const outside = (side: number): Vec3 => [0, minHeight + 0.75 * maxHeight, side * (extentZ / 2 + 1.15)]
  const { monochrome = false, routerOrigin = outside(-1), gatherTarget = outside(1) } = options
  return {
    rows,
    cols,
    expertCount,
    cellSpacingX,
    cellSpacingZ,
    minHeight,
    maxHeight,
    extentX,
    extentZ,
    routerOrigin,
    gatherTarget,
    pillarWidth: atLeast(0.02, options.pillarWidth ?? 0.22),
    persistenceHeight: atLeast(0, options.persistenceHeight ?? 0.24),
    decayHalfLifeMs: atLeast(1, options.decayHalfLifeMs ?? 1800),
    persistenceGain: clampNumber(options.persistenceGain ?? 0.85, 0, 2),
    arcLift: atLeast(0.05, options.arcLift ?? 0.75),
    arcSegments: clampInt(options.arcSegments ?? 8, 2, 24),
    maxActiveRoutes: clampInt(options.maxActiveRoutes ?? Math.min(expertCount, 32), 1, Math.min(expertCount, 128)),
    faceShade: clampNumber(options.faceShade ?? FACE_SHADE, 0, 0.25),
    accentMix: monochrome ? 0 : clampNumber(options.accentMix ?? 0.78, 0, 1),
    accentColor: monochrome ? KIT_WHITE : (options.accentColor ?? ACCENT_CYAN),
    gatherColor: options.gatherColor ?? KIT_WHITE,
  }
}

/** One way over the field: colours, widths and light of its two arcs depend on the weight. */
interface Curve {
  readonly from: Vec3
  readonly controlA: Vec3
  readonly controlB: Vec3
  readonly to: Vec3
  readonly rgba: Rgba
  readonly widths: StrokeWidths
  readonly lights: readonly [from: number, to: number]
  /**
   * Shared by the lines of one arc, and shifted from route to route so that the pulses do not run
   * in step.
   */
  readonly phase: number
}

export class ExpertField {
  readonly entity: EntityHandle
  readonly coreBatch: InstancedBatch
  readonly glowBatch: InstancedBatch
  readonly strokeBatch: StrokeBatch
  readonly rows: number
  readonly cols: number
  readonly expertCount: number
  readonly decayHalfLifeMs: number
  /**
   * Sum of each expert's weights in the latest routing, capped at 2. Decay leaves it alone, so a
   * routed pillar stays up until the next updateRouting.
   */
  readonly activeWeights: Float32Array
  /** How lately each was routed. */
  readonly persistence: Float32Array
  /**
   * Derived from weights and persistence by #writePillars; a value set from outside lasts only
   * until the next write.
   */
  readonly pillarHeights: Float32Array
  readonly #root: RootFrame
  readonly #core: Boxes
  readonly #glow: Boxes
  readonly #pen: StrokePen
  readonly #layout: Layout
  /** Weights of the experts that have arcs, in the order of their routing. */
  readonly #routes = new Map<number, number>()
  #routerOrigin: Vec3
  #gatherTarget: Vec3
  #phase = 0

  constructor(
    entity: EntityHandle,
    root: RootFrame,
    { core, glow }: { readonly core: Boxes; readonly glow: Boxes },
    pen: StrokePen,
    layout: Layout,
  ) {
    this.entity = entity
    this.coreBatch = core.batch
    this.glowBatch = glow.batch
    this.strokeBatch = pen.batch
    this.rows = layout.rows
    this.cols = layout.cols
    this.expertCount = layout.expertCount
    this.decayHalfLifeMs = layout.decayHalfLifeMs
    this.activeWeights = new Float32Array(this.expertCount)
    this.persistence = new Float32Array(this.expertCount)
    this.pillarHeights = new Float32Array(this.expertCount)
    this.#root = root
    this.#core = core
    this.#glow = glow
    this.#pen = pen
    this.#layout = layout
    this.#routerOrigin = layout.routerOrigin
    this.#gatherTarget = layout.gatherTarget
    // Both arrays still hold zeros, so this puts the pillars at minHeight, and the route pass
    // after it draws nothing yet.
    this.#writePillars()
    this.#drawRoutes()
  }

  /** Routes to these experts and no others. Gives how many of them exist. */
  updateRouting(experts: ArrayLike<number>, weights: ArrayLike<number>, count: number): number {
    // A count beyond the shorter list is cut, so that no read runs past either one.
    const length = clampInt(count, 0, Math.min(experts.length, weights.length))
    this.activeWeights.fill(0)
    this.#routes.clear()
    let found = 0
    for (let i = 0; i < length; i++) {
      const expert = Math.floor(experts[i]!)
      // The range test is negated as a whole so that NaN, which fails both comparisons, is skipped
      // too.
      if (!(expert >= 0 && expert < this.expertCount)) continue
      // Counts entries, not distinct experts, and does so before the weight is looked at. In a
      // field of 128, experts [3, 3, 200, 5] with weights [0.6, 0.7, 1, 0] give 3, as only 200 is
      // left out.
      found++
      const weight = clampNumber(weights[i]!, 0, Number.MAX_VALUE)
      if (weight === 0) continue
      // Duplicates add up: 0.6 and then 0.7 give 1.3. The cap of 2 is the same one that the height
      // uses.
      const total = Math.min(2, this.activeWeights[expert]! + weight)
      this.activeWeights[expert] = total
      const kept = this.persistence[expert]!
      const unit = Math.min(weight, 1)
      // Lifts the persistence at least to the weight, then by a part of the room left below 1, so
      // routing does not lower it. With the default gain a weight of 0.2 gives 0.2 + 0.2 * 0.85 =
      // 0.37 from 0, and a second one gives 0.37 + 0.17 * 0.63, about 0.48.
      this.persistence[expert] = clampUnit(Math.max(kept, unit) + unit * this.#layout.persistenceGain * (1 - kept))
      // Once the limit is reached, a new expert gets no arcs but keeps its weight and still rises.
      // One that is already in the map takes the larger total and holds its place in the order.
      if (this.#routes.has(expert) || this.#routes.size < this.#layout.maxActiveRoutes) this.#routes.set(expert, total)
    }
    this.#writePillars()
    this.#drawRoutes()
    return found
  }

  /** Lets experts sink that are no longer routed. The time, in seconds, moves the pulses along the arcs. */
  stepDecay(dtMs: number, phaseTime?: number): void {
    if (dtMs > 0 && Number.isFinite(dtMs)) {
      // By default 1800 ms bring a persistence of 1 down to 0.5. A value that the decay does not
      // lower is set to 0.
      this.persistence.forEach((kept, expert) => {
        const left = halfLifeDecay(kept, 0, dtMs, this.decayHalfLifeMs)
        this.persistence[expert] = left < kept ? left : 0
      })
      this.#writePillars()
    }
    if (phaseTime !== undefined && Number.isFinite(phaseTime)) {
      // The phase is computed afresh from an absolute time, not added up from steps. A time of 2
      // gives 2.3 and so a phase of 0.3.
      this.#phase = fract01(1.15 * phaseTime)
      this.#drawRoutes()
    }
  }

  setEndpoints(routerOrigin: Vec3, gatherTarget: Vec3): void {
    // Copied, so that a caller who later changes its own arrays does not move the ends.
    this.#routerOrigin = [...routerOrigin]
    this.#gatherTarget = [...gatherTarget]
    this.#drawRoutes()
  }

  /** Writes the middle of a pillar's top. */
  getExpertTopAnchor(index: number, out: Float32Array, offset = 0): boolean {
    // Fractions are rounded down. When there is no such expert, nothing is written to the output.
    const expert = Math.floor(index)
    if (!(expert >= 0 && expert < this.expertCount)) return false
    this.#root.transformPoint(out, offset, ...this.#topOf(expert))
    return true
  }

  activeRouteCount(): number {
    return this.#routes.size
  }

  /**
   * Forgets past use only: pillars with a current weight stay raised and keep their arcs.
   */
  resetPersistence(): void {
    this.persistence.fill(0)
    this.#writePillars()
  }

  setVisible(visible: boolean): void {
    for (const batch of [this.coreBatch, this.glowBatch, this.strokeBatch]) batch.setVisible(visible)
  }

  #topOf(expert: number): Vec3 {
    const { cols, cellSpacingX, cellSpacingZ, extentX, extentZ } = this.#layout
    // Experts run along z within a row, and rows follow each other along x, centred on the origin
    // of the piece. In the default field expert 3 has row 0 and column 3, so x = -2.55 and z = 3 *
    // 0.34 - 1.19 = -0.17.
    const row = Math.floor(expert / cols)
    return [row * cellSpacingX - extentX / 2, this.pillarHeights[expert]!, (expert % cols) * cellSpacingZ - extentZ / 2]
  }

  /** Each is a dark body under a cap that glows. */
  #writePillars(): void {
    const { minHeight, maxHeight, persistenceHeight, pillarWidth, faceShade, accentMix, accentColor } = this.#layout
    const face: Rgba = [faceShade, faceShade, faceShade, 1]
    for (let expert = 0; expert < this.expertCount; expert++) {
      const weight = this.activeWeights[expert]!
      const kept = this.persistence[expert]!
      // With the defaults a weight of 1.3 at full persistence gives 0.1 + 1.3 * 1.65 + 0.24 =
      // 2.485.
      const height = minHeight + Math.min(weight, 2) * maxHeight + Math.min(kept, 1) * persistenceHeight
      this.pillarHeights[expert] = height
      const [x, , z] = this.#topOf(expert)
      // The cap grows with use but takes no more than 34% of the height, apart from its floor of
      // 0.025. At weight 1.3 and full persistence it is 0.035 + 0.416 + 0.09 = 0.541, which leaves
      // 1.944 for the body. An idle default pillar of 0.1 splits into 0.034 and 0.066.
      const cap = Math.max(0.025, Math.min(0.34 * height, 0.035 + 0.32 * weight + 0.09 * kept))
      const body = Math.max(0.015, height - cap)
      // Boxes are placed by their centre, so half the body's height makes it stand on y = 0.
      this.#core.place(expert, x, body / 2, z, pillarWidth, body, pillarWidth)
      this.#core.paint(expert, face, 1, INSTANCE_STATE.unlit, expert)

      // Persistence alone brings the light to 0.75 at most. Weight 1.3 on top of it would give
      // 2.765 and is cut to 2.4.
      const light = clampNumber(0.1 + 0.65 * kept + 1.55 * weight, 0.08, 2.4)
      const mix = Math.min(1.15 * weight + 0.25 * kept, 1) * accentMix
      // Only a current weight marks the cap as selected; persistence lights it without the flag.
      const flags = INSTANCE_STATE.unlit + (weight > 0.001 ? INSTANCE_STATE.selected : 0)
      // Slightly wider than the body, so that it stands out at the sides. Its upper face lies at
      // the height that #topOf reports.
      this.#glow.place(expert, x, height - cap / 2, z, 1.04 * pillarWidth, cap, 1.04 * pillarWidth)
      this.#glow.shade(expert, light, mix, accentColor, 0.45 + 0.9 * light, flags, expert)
    }
    this.#core.show(this.expertCount)
    this.#glow.show(this.expertCount)
  }

  #drawRoutes(): void {
    const { accentColor, gatherColor } = this.#layout
    this.#pen.redraw(() => {
      if (this.#routes.size === 0) return // their ends would hang in the air
      this.#drawCross(this.#routerOrigin, accentColor, 1.25)
      this.#drawCross(this.#gatherTarget, gatherColor, 1.1)
      let route = 0
      // The map yields experts in the order in which they were first routed, and this running
      // number spreads their phases.
      for (const [expert, weight] of this.#routes) this.#drawRoute(expert, weight, route++)
    })
  }

  #drawCross([x, y, z]: Vec3, color: Rgba, light: number): void {
    const rgba = withAlpha(color, 1)
    this.#pen.line([x - 0.16, y, z], [x + 0.16, y, z], rgba, [0.9, 3.6], light)
    this.#pen.line([x, y - 0.16, z], [x, y + 0.16, z], rgba, [0.9, 3.6], light)
  }

  /** From the router to the expert's top, and on to where all come together. */
  #drawRoute(expert: number, weight: number, route: number): void {
    const { arcLift, accentColor, gatherColor } = this.#layout
    const from = this.#routerOrigin
    const to = this.#gatherTarget
    const top = this.#topOf(expert)
    const w = Math.min(weight, 1)
    // Lift and widths stop growing at weight 1 and the light at 1.5, while the pillar grows up to
    // 2. By default a weight of 1.3 gives a lift of 0.9375, widths of 1.35 and 6.2, and a light of
    // 2.85.
    const lift = arcLift * (0.7 + 0.55 * w)
    const [core, glow] = [0.65 + 0.7 * w, 3 + 3.2 * w]
    const light = 0.9 + 1.5 * Math.min(weight, 1.5)
    // Measured from the higher end, so that the arc bulges upwards whichever end is taller. A top
    // at 2.485 and a router at 1.3375 give 3.4225. Control points only pull the curve, so its peak
    // stays below that.
    const above = Math.max(from[1], top[1]) + lift
    const beyond = Math.max(top[1], to[1]) + 0.85 * lift
    const between = (a: Vec3, b: Vec3, t: number, y: number): Vec3 => [lerp(a[0], b[0], t), y, lerp(a[2], b[2], t)]
    this.#drawCurve({
      from,
      controlA: between(from, top, 0.28, above),
      controlB: between(from, top, 0.76, 0.92 * above),
      to: top,
      rgba: accentColor,
      widths: [core, glow],
      lights: [0.85 * light, 1.15 * light],
      phase: fract01(this.#phase + 0.08 * route),
    })
    // The second arc runs 0.45 of a cycle apart from the first: at a #phase of 0.3, route 2 has
    // 0.46 on its way in and 0.91 on its way out.
    this.#drawCurve({
      from: top,
      controlA: between(top, to, 0.24, 0.92 * beyond),
      controlB: between(top, to, 0.72, beyond),
      to,
      rgba: gatherColor,
      widths: [0.9 * core, 0.9 * glow],
      lights: [light, 0.8 * light],
      phase: fract01(this.#phase + 0.45 + 0.08 * route),
    })
  }

  #drawCurve({ from, controlA, controlB, to, rgba, widths, lights: [first, last], phase }: Curve): void {
    const count = this.#layout.arcSegments
    const at = (t: number, axis: 0 | 1 | 2) => bezier(from[axis], controlA[axis], controlB[axis], to[axis], t)
    // Each line starts where the last one ended and takes over its light, so the arc shows no gaps
    // or jumps. With 8 segments and a light from 2.4225 to 3.2775, the first line goes from 2.4225
    // to about 2.529.
    let start = from
    for (let j = 1; j <= count; j++) {
      const t = j / count
      const end: Vec3 = [at(t, 0), at(t, 1), at(t, 2)]
      const lights = [lerp(first, last, (j - 1) / count), lerp(first, last, t)] as const
      this.#pen.line(start, end, rgba, widths, ...lights, 'pulse', phase)
      start = end
    }
  }
}
