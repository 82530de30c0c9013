/**
 * Moves a value to its goal as a damped spring, by solving the motion instead of adding up small
 * steps. The sums are done on the offset from the goal, and the ratio of the damping to the
 * critical one chooses among three solutions. Nothing is kept between calls: the caller passes the
 * returned value and velocity to the next one.
 */
export interface SpringState {
  readonly value: number
  readonly velocity: number
}

export const DEFAULT_STIFFNESS = 144

/** The damping that reaches the goal soonest without swinging past it. */
export const criticalDamping = (stiffness: number): number => 2 * Math.sqrt(Math.max(0.000001, stiffness))

/** Where a spring of unit mass is after `dt` seconds. Exact, so that long steps are as safe as short ones. */
export function springStep(
  value: number,
  velocity: number,
  goal: number,
  dt: number,
  stiffness = DEFAULT_STIFFNESS,
  damping = criticalDamping(stiffness),
): SpringState {
  if (!Number.isFinite(dt) || dt <= 0) return { value, velocity }
  const p = value - goal
  const u = Number.isFinite(velocity) ? velocity : 0
  if (Math.abs(p) < 1e-7 && Math.abs(u) < 1e-7) return { value: goal, velocity: 0 }
  const w = Math.sqrt(Math.max(0.000001, Number.isFinite(stiffness) ? stiffness : DEFAULT_STIFFNESS))
  // 1 at critical damping. The default stiffness of 144 gives w = 12 and a damping of 24, so z =
  // 24 / 24.
  const z = Math.max(0, Number.isFinite(damping) ? damping : 2 * w) / (2 * w)
  // Near 1 the other two would divide by almost zero.
  const [x, v] =
    Math.abs(z - 1) < 0.0001 ? critical(p, u, w, dt) : z < 1 ? swinging(p, u, w, z, dt) : slow(p, u, w, z, dt)
  if (Math.abs(x) < 0.000001 && Math.abs(v) < 0.00001) return { value: goal, velocity: 0 }
  return { value: goal + x, velocity: v }
}

type Motion = readonly [offset: number, velocity: number]

function critical(p: number, u: number, w: number, dt: number): Motion {
  // From 0 to a goal of 1 at rest, with w = 12 and dt = 1/12: p = -1, b = -12, so the offset is
  // 0.368 * -2 = -0.736 and the value 0.264.
  const e = Math.exp(-w * dt)
  const b = u + w * p
  return [e * (p + b * dt), e * (u - w * b * dt)]
}

function swinging(p: number, u: number, w: number, z: number, dt: number): Motion {
  const wd = w * Math.sqrt(1 - z * z)
  const e = Math.exp(-z * w * dt)
  const cos = Math.cos(wd * dt)
  const sin = Math.sin(wd * dt)
  const b = (u + z * w * p) / wd
  return [e * (p * cos + b * sin), e * ((b * wd - z * w * p) * cos - (p * wd + z * w * b) * sin)]
}

function slow(p: number, u: number, w: number, z: number, dt: number): Motion {
  const root = Math.sqrt(z * z - 1)
  const r1 = -w * (z - root)
  const r2 = -w * (z + root)
  const b = (u - r1 * p) / (r2 - r1)
  const a = p - b
  const e1 = a * Math.exp(r1 * dt)
  const e2 = b * Math.exp(r2 * dt)
  return [e1 + e2, r1 * e1 + r2 * e2]
}
