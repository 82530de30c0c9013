import { Effect } from 'effect'
import type { GridPlaneSettings, PulseRing } from '../core/grid-plane.ts'
import { clampInt, clampNumber, type Rgba } from '../core/numbers.ts'
import { type GridPlaneHandle, World } from '../core/world.ts'
import { MAX_PULSE_RINGS } from '../webgpu/layouts.ts'
import { ACCENT_CYAN } from './palette.ts'
import { StrokePen } from './stroke-pen.ts'

/** A ring on the floor; in the accent, unless it names a colour. */
export interface FloorRing extends PulseRing {
  readonly rgba?: Rgba
}

export type FloorPatch = Partial<Omit<GridPlaneSettings, 'pulseRings'>> & { readonly pulseRings?: readonly FloorRing[] }

export interface FloorOptions extends FloorPatch {
  /** How many rings can grow at once. */
  readonly maxPulseRings?: number
  /** The caller steps the rings itself when this is false. */
  readonly autoAnimate?: boolean
  readonly ref?: (floor: Floor) => void
}

export interface GrowingRingOptions {
  readonly rgba?: Rgba
  readonly startRadius?: number
  readonly endRadius?: number
  readonly durationSec?: number
  readonly initialAlpha?: number
}

export interface GrowingRing extends Required<GrowingRingOptions>, PulseRing {
  readonly id: number
  readonly rgba: Rgba
  /** From 0 to 1. */
  readonly progress: number
}

/** Rings lie this much above the floor, so that it doesn't hide them. */
const ABOVE_FLOOR = 0.012
const MAX_RINGS = 16
const RING_CHORDS = 24

/** The world's floor, with rings that grow and fade on it. */
export const spawnGridPlane = Effect.fnUntraced(function* (options: FloorOptions = {}) {
  const { maxPulseRings = MAX_RINGS, autoAnimate = true, ref, pulseRings = [], ...settings } = options
  const world = yield* World
  const plane = yield* world.registerGridPlane(settings)
  const maxSegments = MAX_RINGS * RING_CHORDS
  const strokes = yield* world.createStrokeBatch({ label: 'grid-plane.pulse-rings', maxSegments, visible: false })
  const floor = new Floor(plane, new StrokePen(strokes), clampInt(maxPulseRings, 1, MAX_RINGS))
  floor.setPulseRings(pulseRings)
  if (autoAnimate) yield* world.onFrame(({ dt }) => floor.stepAnimation(dt))
  ref?.(floor)
  return floor
})

export class Floor {
  readonly #plane: GridPlaneHandle
  readonly #pen: StrokePen
  readonly #capacity: number
  /** Those that grow, each with the seconds since its start. A new one takes the place of one that has ended. */
  readonly #growing: ({ readonly ring: GrowingRing; readonly elapsed: number } | undefined)[] = []
  #still: readonly FloorRing[] = []
  #nextId = 1

  constructor(plane: GridPlaneHandle, pen: StrokePen, capacity: number) {
    this.#plane = plane
    this.#pen = pen
    this.#capacity = capacity
  }

  getState(): GridPlaneSettings {
    return this.#plane.getState()
  }

  update({ pulseRings, ...patch }: FloorPatch): void {
    if (pulseRings) this.#still = [...pulseRings]
    this.#plane.update(patch)
    this.#show()
  }

  /** Rings that stay as they are. */
  setPulseRings(rings: readonly FloorRing[]): void {
    this.update({ pulseRings: rings })
  }

  /** Starts a ring and gives its id. When there are too many, the one that is nearest to its end makes room. */
  triggerPulseRing(x: number, z: number, rgba?: Rgba, options: GrowingRingOptions = {}): number {
    const startRadius = Math.max(0.02, options.startRadius ?? 0.5)
    const initialAlpha = clampNumber(options.initialAlpha ?? 0.85, 0.01, 1.5)
    const ring: GrowingRing = {
      id: this.#nextId++,
      x,
      z,
      startRadius,
      initialAlpha,
      radius: startRadius,
      alpha: initialAlpha,
      progress: 0,
      endRadius: Math.max(startRadius + 0.05, options.endRadius ?? 1.8),
      durationSec: Math.max(0.05, options.durationSec ?? 0.95),
      rgba: rgba ?? options.rgba ?? ACCENT_CYAN,
    }
    this.#growing[this.#freePlace()] = { ring, elapsed: 0 }
    this.#show()
    return ring.id
  }

  getActivePulseRings(): readonly GrowingRing[] {
    return this.#growing.flatMap((place) => place?.ring ?? [])
  }

  clearPulseRings(): void {
    this.#growing.length = 0
    this.setPulseRings([])
  }

  /** `dt` is in seconds. */
  stepAnimation(dt: number): void {
    if (!this.#growing.some(Boolean)) return
    const seconds = clampNumber(dt, 0, Number.MAX_VALUE)
    this.#growing.forEach((place, index) => {
      if (!place) return
      const elapsed = place.elapsed + seconds
      const { ring } = place
      const { startRadius, endRadius, initialAlpha, durationSec } = ring
      const progress = elapsed / durationSec
      const radius = startRadius + (endRadius - startRadius) * (1 - (1 - progress) ** 2)
      const alpha = initialAlpha * (1 - progress) * (1 - 0.25 * progress)
      this.#growing[index] = progress < 1 ? { ring: { ...ring, progress, radius, alpha }, elapsed } : undefined
    })
    this.#show()
  }

  #freePlace(): number {
    const places = Array.from({ length: this.#capacity }, (_, index) => this.#growing[index]?.ring.progress)
    const free = places.indexOf(undefined)
    return free >= 0 ? free : places.indexOf(Math.max(...places.map((progress) => progress ?? 0)))
  }

  /** The floor itself shows a few rings, all in the accent. The others, and colours, are strokes. */
  #show(): void {
    const rings: FloorRing[] = [...this.#still, ...this.getActivePulseRings()].slice(0, MAX_RINGS)
    const y = this.getState().yOffset + ABOVE_FLOOR
    this.#pen.redraw(() => {
      rings.forEach(({ x, z, radius, alpha, rgba = ACCENT_CYAN }, index) => {
        if ((index < MAX_PULSE_RINGS && isAccent(rgba)) || alpha <= 0.002) return
        this.#pen.circle([x, y, z], radius, RING_CHORDS, rgba, [0.8, 3.8], Math.min(2, 1.15 * alpha))
      })
    })
    this.#pen.batch.setVisible(this.#pen.batch.count > 0)
    this.#plane.setPulseRings(rings)
  }
}

const isAccent = (rgba: Rgba): boolean =>
  [0, 1, 2].every((channel) => Math.abs(rgba[channel]! - ACCENT_CYAN[channel]!) < 0.001)
