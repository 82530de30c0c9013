/*
 * Draws a rail of tokens with arcs rising from it, all as strokes in one batch. The options are
 * first settled into a style with defaults and limits, which sizes the batch and stays fixed
 * afterwards. Both ways of setting arcs, by slot or by explicit lists, end in the same redraw: it
 * resets the counters, draws the rail and the cached wall, then lets the caller's callback add its
 * arcs. The getters therefore describe the latest drawing.
 */
import { Effect } from 'effect'
import type { EntityHandle } from '../../core/entity-store.ts'
import { clampInt, clampNumber, clampUnit, fract01, lerp, type Rgba, type Vec3 } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { ACCENT_CYAN, DIM_GREY, KIT_WHITE, LIGHT_GREY, PALE_CYAN, withAlpha } from '../palette.ts'
import { followFrames, type PieceOptions, spawnPiece } from '../piece.ts'
import type { RootFrame } from '../root-frame.ts'
import { StrokePen } from '../stroke-pen.ts'

export interface AttentionArcsOptions extends PieceOptions<AttentionArcs> {
  readonly maxTokens?: number
  /** How far back local arcs reach, in tokens. */
  readonly windowLen?: number
  /**
   * Slots share one current token as their target and differ in where they look back to and in
   * their depth.
   */
  readonly slotCount?: number
  /** Each so many slots, one reaches back through the whole context. */
  readonly globalStride?: number
  /** Those that do, in place of the stride. */
  readonly globalSlots?: ArrayLike<number>
  readonly railLength?: number
  /** How far the slots stand apart, from the first to the last. */
  readonly slotSpreadZ?: number
  readonly localArcHeight?: number
  readonly globalArcHeight?: number
  readonly cachedWallHeight?: number
  readonly cachedWallBands?: number
  readonly localArcSegments?: number
  readonly globalArcSegments?: number
  readonly maxArcs?: number
  readonly monochrome?: boolean
  readonly localColor?: Rgba
  readonly globalColor?: Rgba
  readonly cachedWallColor?: Rgba
  readonly railColor?: Rgba
  readonly visible?: boolean
  readonly label?: string
  readonly initialPos?: number
  readonly initialCachedFraction?: number
}

/** A line of tokens, with arcs from those that the current one looks at. */
export const spawnAttentionArcs = Effect.fnUntraced(function* (options: AttentionArcsOptions = {}) {
  const style = styleOf(options)
  const { maxArcs, localArcSegments, globalArcSegments, cachedWallBands, slotCount } = style
  const { label = `attention-arcs.${slotCount}`, visible = true } = options
  const { world, entity, root } = yield* spawnPiece(options)
  // Room for the arcs at the larger of the two segment counts, plus the wall's bands and the few
  // fixed strokes of the rail. The defaults give 64 * 12 + 6 + 24 = 798.
  const maxSegments = maxArcs * Math.max(localArcSegments, globalArcSegments) + cachedWallBands + 24
  const strokes = yield* world.createStrokeBatch({ label: `${label}.strokes`, maxSegments, visible })
  const arcs = new AttentionArcs(entity, root, new StrokePen(strokes, root), style)
  // The first drawing precedes the frame callbacks, so these start with a complete state. At the
  // default position 0 it has a rail but no arcs.
  arcs.setAttentionState(options.initialPos ?? 0, options.initialCachedFraction ?? 0)
  yield* followFrames(arcs, options.onFrame)
  return arcs
})

type Style = ReturnType<typeof styleOf>

function styleOf(options: AttentionArcsOptions) {
  const atLeast = (low: number, value: number) => clampNumber(value, low, Number.MAX_VALUE)
  const maxTokens = clampInt(options.maxTokens ?? 4096, 1, Number.MAX_SAFE_INTEGER)
  const slotCount = clampInt(options.slotCount ?? 16, 1, 256)
  const localArcHeight = atLeast(0.05, options.localArcHeight ?? 0.65)
  const stride = clampInt(options.globalStride ?? 6, 0, Number.MAX_SAFE_INTEGER)
  // Slot numbers are rounded down. An empty list still makes a set, so it means no global slots at
  // all, whereas leaving the list out brings the stride into play.
  const named = options.globalSlots && new Set(Array.from(options.globalSlots, Math.floor))
  const { monochrome = false } = options
  // Some limits depend on others: the window can't exceed the token count, so 512 tokens cut the
  // default window of 1024 to 512, and the global arc height is at least 0.1 above the local one.
  return {
    maxTokens,
    slotCount,
    localArcHeight,
    windowLen: clampInt(options.windowLen ?? 1024, 1, maxTokens),
    // The stride counts from one: with 6 and 16 slots, slots 5 and 11 are global. A stride of 0
    // makes none global.
    isGlobal: (slot: number) => named?.has(slot) ?? (stride > 0 && (slot + 1) % stride === 0),
    railLength: atLeast(0.5, options.railLength ?? 8),
    slotSpreadZ: options.slotSpreadZ ?? 0,
    globalArcHeight: atLeast(localArcHeight + 0.1, options.globalArcHeight ?? 2.4),
    cachedWallHeight: atLeast(0.04, options.cachedWallHeight ?? 0.42),
    cachedWallBands: clampInt(options.cachedWallBands ?? 6, 1, 24),
    localArcSegments: clampInt(options.localArcSegments ?? 8, 3, 24),
    globalArcSegments: clampInt(options.globalArcSegments ?? 12, 4, 32),
    maxArcs: clampInt(options.maxArcs ?? Math.max(slotCount, 64), 1, 256),
    localColor: options.localColor ?? (monochrome ? LIGHT_GREY : ACCENT_CYAN),
    globalColor: options.globalColor ?? KIT_WHITE,
    cachedWallColor: options.cachedWallColor ?? (monochrome ? KIT_WHITE : PALE_CYAN),
    railColor: options.railColor ?? DIM_GREY,
  }
}

/**
 * One arc ready to draw. `from` and `to` are tokens, while `z` and `apex` are lengths in the
 * root's space. `phase` matters for global arcs only.
 */
interface Arc {
  readonly from: number
  readonly to: number
  readonly z: number
  readonly isGlobal: boolean
  readonly apex: number
  readonly strength: number
  readonly phase: number
}

/** Arcs that are weaker than this aren't drawn. */
const FAINTEST = 0.01

export class AttentionArcs {
  readonly entity: EntityHandle
  readonly strokeBatch: StrokeBatch
  readonly maxTokens: number
  readonly windowLen: number
  readonly slotCount: number
  readonly railLength: number
  readonly #root: RootFrame
  readonly #pen: StrokePen
  readonly #style: Style
  #position = 0
  #cached = 0
  /**
   * Counts the wall strokes that the pen reported as drawn, which may be fewer than were asked
   * for.
   */
  #wallSegments = 0
  /**
   * `apex` is the highest one of its kind in the latest drawing, or 0 if there was none.
   */
  #local = { count: 0, apex: 0 }
  #global = { count: 0, apex: 0 }

  constructor(entity: EntityHandle, root: RootFrame, pen: StrokePen, style: Style) {
    this.entity = entity
    this.strokeBatch = pen.batch
    this.maxTokens = style.maxTokens
    this.windowLen = style.windowLen
    this.slotCount = style.slotCount
    this.railLength = style.railLength
    this.#root = root
    this.#pen = pen
    this.#style = style
  }

  /** Draws an arc for each slot; slots without a strength have 1. A mask of its own says which slots are global. */
  setAttentionState(
    position: number,
    cachedFraction: number,
    phase = 0,
    globalMask?: ArrayLike<number>,
    strengths?: ArrayLike<number>,
  ): void {
    const p = clampNumber(position, 0, this.maxTokens)
    this.#redraw(p, cachedFraction, () => {
      // At the very start there is nothing to look back at. The rail and the wall are drawn all
      // the same, because they come before this callback.
      if (p <= 0) return
      const slots = Array.from({ length: this.slotCount }, (_, slot) => slot)
      // The mask is consulted slot by slot, so a mask shorter than the slots leaves the rest to
      // the style.
      const isGlobal = (slot: number) =>
        slot in (globalMask ?? []) ? globalMask![slot]! > 0.5 : this.#style.isGlobal(slot)
      // The size of each group has to be known before the loop, since a slot's share is measured
      // within its own kind.
      const counts = { global: slots.filter(isGlobal).length, local: 0 }
      counts.local = this.slotCount - counts.global
      const seen = { global: 0, local: 0 }
      for (const slot of slots) {
        const kind = isGlobal(slot) ? 'global' : 'local'
        // The share runs from 0 for the first of a kind to 1 for its last: three global slots get
        // 0, 0.5 and 1. A single one gets 0.
        const share = counts[kind] > 1 ? seen[kind] / (counts[kind] - 1) : 0
        // Faint slots are counted too, so an arc that fades out doesn't shift the sources of the
        // others.
        seen[kind]++
        const strength = slot in (strengths ?? []) ? clampNumber(strengths![slot]!, 0, 2) : 1
        if (strength > FAINTEST) this.#drawSlot(p, slot, kind === 'global', share, strength, phase)
      }
    })
  }

  /** Draws these arcs and gives how many could be seen. */
  writeArcs(
    fromPositions: ArrayLike<number>,
    toPositions: ArrayLike<number>,
    strengths: ArrayLike<number>,
    globalFlags: ArrayLike<number>,
    count: number,
    cachedFraction = this.#cached,
    phase = 0,
  ): number {
    const { maxArcs, localArcHeight, globalArcHeight } = this.#style
    const lengths = [fromPositions, toPositions, strengths, globalFlags].map(({ length }) => length)
    // The shortest list limits the count, so no entry is read past its end.
    const arcs = clampInt(count, 0, Math.min(maxArcs, ...lengths))
    const token = (value: number) => clampNumber(value, 0, this.maxTokens)
    // The current token is the furthest target among these arcs, faint ones included, or 0 without
    // arcs.
    const position = Math.max(0, ...Array.from(toPositions).slice(0, arcs).map(token))
    this.#redraw(position, cachedFraction, () => {
      for (let i = 0; i < arcs; i++) {
        const strength = clampNumber(strengths[i]!, 0, 2)
        if (strength <= FAINTEST) continue
        const isGlobal = globalFlags[i]! >= 0.5
        const to = token(toPositions[i]!)
        // A local source is pulled into the window behind its target: with a window of 1024, a
        // source at 500 for a target at 3000 becomes 1976, and a source after the target becomes
        // the target. A global source may lie on either side, hence the absolute span below.
        const from = isGlobal
          ? token(fromPositions[i]!)
          : clampNumber(token(fromPositions[i]!), Math.max(0, to - this.windowLen), to)
        const span = Math.abs(to - from)
        // Longer spans rise higher, within limits. By default a global span of 1024 out of 4096
        // tokens peaks at 2.4 * 0.715 = 1.716, and a local span of 512 at 0.65 * 0.7 = 0.455.
        this.#drawArc({
          from,
          to,
          isGlobal,
          strength,
          z: this.#depthOf(i, arcs),
          apex: isGlobal
            ? globalArcHeight * (0.62 + 0.38 * clampNumber(span / this.maxTokens, 0.25, 1))
            : localArcHeight * (0.4 + 0.6 * clampNumber(span / this.windowLen, 0.12, 1)),
          phase: isGlobal ? fract01(phase + (0.25 * i) / arcs) : 0,
        })
      }
    })
    return this.#local.count + this.#global.count
  }

  /** Writes where a token lies on the rail. */
  tokenToWorldPosition(token: number, out: Float32Array, offset = 0): void {
    this.#root.transformPoint(out, offset, this.#railX(token), 0, 0)
  }

  currentPos(): number {
    return this.#position
  }

  cachedFraction(): number {
    return this.#cached
  }

  localArcCount(): number {
    return this.#local.count
  }

  globalArcCount(): number {
    return this.#global.count
  }

  cachedWallSegmentCount(): number {
    return this.#wallSegments
  }

  maxLocalApexY(): number {
    return this.#local.apex
  }

  maxGlobalApexY(): number {
    return this.#global.apex
  }

  setVisible(visible: boolean): void {
    this.strokeBatch.setVisible(visible)
  }

  #railX(token: number): number {
    // The rail is centred on the root: with 4096 tokens and a length of 8, token 0 lies at -4,
    // token 1024 at -2 and the last at 4.
    return (clampNumber(token, 0, this.maxTokens) / this.maxTokens - 0.5) * this.railLength
  }

  #depthOf(index: number, count: number): number {
    // The depths are centred around 0, and a single arc lies exactly there.
    return count > 1 ? (index / (count - 1) - 0.5) * this.#style.slotSpreadZ : 0
  }

  /**
   * The fields are set before the pen starts, because the rail reads the position and the cached
   * share, and each arc adds to counters that must begin at zero.
   */
  #redraw(position: number, cachedFraction: number, drawArcs: () => void): void {
    this.#position = position
    this.#cached = clampUnit(cachedFraction)
    this.#wallSegments = 0
    this.#local = { count: 0, apex: 0 }
    this.#global = { count: 0, apex: 0 }
    this.#pen.redraw(() => {
      this.#drawRail()
      drawArcs()
    })
  }

  /** The rail, the wall over what is cached, and the current token. */
  #drawRail(): void {
    const { cachedWallHeight: height, cachedWallBands: bands, cachedWallColor, localColor, railColor } = this.#style
    const start = -this.railLength / 2
    this.#pen.line([start, 0, 0], [-start, 0, 0], railColor, [0.75, 2.6], 0.7)
    const mark = withAlpha(localColor, 1)
    if (this.#cached > 0.0001) {
      const end = start + this.railLength * this.#cached
      // Wraps the pen's method to count what it draws, so wall strokes must go through here; the
      // rail and the token mark don't.
      const wall: StrokePen['line'] = (...stroke) => {
        const isDrawn = this.#pen.line(...stroke)
        if (isDrawn) this.#wallSegments++
        return isDrawn
      }
      wall([start, 0.008, 0], [end, 0.008, 0], cachedWallColor, [0.95, 4], 1.2, 1.35)
      wall([start, height, 0], [end, height, 0], cachedWallColor, [1.05, 4.5], 1.35, 1.55)
      wall([start, 0, 0], [start, height, 0], cachedWallColor, [0.9, 3.8], 1.15)
      wall([end, 0, 0], [end, height, 0], mark, [1.2, 5.4], 1.85)
      const band = withAlpha(cachedWallColor, 0.72 * cachedWallColor[3])
      for (let j = 0; j < bands; j++) {
        // Bands lie at the middles of equal strips, clear of the wall's edges: six over a height
        // of 0.42 start at 0.035 and are 0.07 apart.
        const y = ((j + 0.5) / bands) * height
        wall([start, y, 0], [end, y, 0], band, [1.35, 4.8], 0.78, 0.95)
      }
    }
    const x = this.#railX(this.#position)
    // The mark is a quarter taller than the wall, so it stands out even where the token lies
    // inside the cached part.
    this.#pen.line([x, 0, 0], [x, Math.max(1.25 * height, 0.35), 0], mark, [1.1, 5], 1.75)
  }

  /** Spreads the slots over what they may look at: local ones over the window, global ones over the older context. */
  #drawSlot(p: number, slot: number, isGlobal: boolean, share: number, strength: number, phase: number): void {
    const { localArcHeight, globalArcHeight } = this.#style
    const windowStart = Math.max(0, p - this.windowLen)
    // For token 2000 and a window of 1024, global sources spread from 0 to 1300 and local ones
    // from 976 to about 1846. The upper limits keep a source at least one token behind, once there
    // is one.
    const from = isGlobal
      ? clampNumber(share * 0.65 * p, 0, Math.max(0, p - 1))
      : clampNumber(
          windowStart + 0.85 * share * Math.max(1, p - windowStart),
          windowStart,
          Math.max(windowStart, p - 1),
        )
    // Strengths above 1 raise the arc no further.
    const s = Math.min(strength, 1)
    this.#drawArc({
      from,
      to: p,
      isGlobal,
      strength,
      z: this.#depthOf(slot, this.slotCount),
      apex: isGlobal
        ? globalArcHeight * (0.62 + 0.38 * clampNumber((p - from) / Math.max(1, p), 0.2, 1)) * (0.8 + 0.2 * s)
        : localArcHeight * (0.4 + 0.6 * clampNumber((p - from) / this.windowLen, 0.1, 1)) * (0.75 + 0.25 * s),
      phase: isGlobal ? fract01(phase + 0.25 * share) : 0,
    })
  }

  #drawArc({ from, to, z, isGlobal, apex, strength, phase }: Arc): void {
    const { localColor, globalColor, localArcSegments, globalArcSegments } = this.#style
    const s = Math.min(strength, 1)
    // This is the counter object itself, not a copy, so the changes below reach the getters.
    const drawn = isGlobal ? this.#global : this.#local
    drawn.count++
    drawn.apex = Math.max(drawn.apex, apex)
    const count = isGlobal ? globalArcSegments : localArcSegments
    const [a, b] = [this.#railX(from), this.#railX(to)]
    // A parabola that is 0 at both ends and reaches `apex` halfway, where 4 * 0.5 * 0.5 is 1.
    const at = (v: number): Vec3 => [lerp(a, b, v), 4 * v * (1 - v) * apex, z]
    for (let j = 0; j < count; j++) {
      const ends = [at(j / count), at((j + 1) / count)] as const
      if (isGlobal) {
        // Strength drives both width and light. A global arc goes from 0.95 to 2.1 in light, and
        // its segments all carry the same pulse phase.
        const light = 0.95 + 1.15 * s
        this.#pen.line(...ends, globalColor, [0.8 + 0.45 * s, 3.6 + 2.4 * s], light, light, 'pulse', phase)
      } else {
        this.#pen.line(...ends, localColor, [0.55 + 0.35 * s, 2.4 + 1.8 * s], 0.65 + 0.9 * s)
      }
    }
  }
}
