/** A point or direction. */
export type Vec3 = readonly [x: number, y: number, z: number]

/** Red, green, blue and alpha from 0 to 1, not premultiplied. Brighter colours glow where the picture allows it. */
export type Rgba = readonly [red: number, green: number, blue: number, alpha: number]

/** `value` within the bounds; the lower one stands in for what is no finite number. */
export function clampNumber(value: number, low: number, high: number): number {
  if (!Number.isFinite(value) || value < low) return low
  return Math.min(value, high)
}

/** The same, rounded down. */
export const clampInt = (value: number, low: number, high: number): number => clampNumber(Math.floor(value), low, high)

export const clampUnit = (value: number): number => clampNumber(value, 0, 1)

/** From `a` at 0 to `b` at 1, and on beyond them. */
export const lerp = (a: number, b: number, t: number): number => a + (b - a) * t

/** Rises softly from 0 at `from` to 1 at `to`; a step where both are the same. */
export function smoothstep(from: number, to: number, x: number): number {
  if (Math.abs(to - from) < 1e-12) return x >= to ? 1 : 0
  const t = clampNumber((x - from) / (to - from), 0, 1)
  return t * t * (3 - 2 * t)
}

/** The part behind the point, counted upwards: 0.75 for −0.25. */
export function fract01(value: number): number {
  if (!Number.isFinite(value)) return 0
  const fraction = value - Math.floor(value)
  return fraction < 1 ? fraction : 0
}

/** `current` on its way to `target`, of which half is gone after each `halfLife`. */
export function halfLifeDecay(current: number, target: number, dt: number, halfLife: number): number {
  if (!Number.isFinite(dt) || dt <= 0) return current
  if (!Number.isFinite(halfLife) || halfLife <= 0) return target
  return target + (current - target) * Math.exp((-Math.LN2 * dt) / halfLife)
}
