import { Schema } from 'effect'
import { roundSim } from './rounding.ts'

/** What a player does in one tick. `seq` grows by one with each frame that a page sends. Angles are in radians. */
export const SimInputFrame = Schema.Struct({
  tick: Schema.Finite,
  actorId: Schema.String,
  seq: Schema.Finite,
  moveX: Schema.Finite,
  moveZ: Schema.Finite,
  jump: Schema.Boolean,
  yaw: Schema.Finite,
  pitch: Schema.Finite,
  action: Schema.optional(Schema.String),
})
export interface SimInputFrame extends Schema.Schema.Type<typeof SimInputFrame> {}

/** A box that stands along the axes. */
export interface Box {
  readonly id: string
  readonly minX: number
  readonly minY: number
  readonly minZ: number
  readonly maxX: number
  readonly maxY: number
  readonly maxZ: number
}

/** A body that stands upright, with its feet at `y`. */
export interface Capsule {
  readonly x: number
  readonly y: number
  readonly z: number
  readonly radius: number
  readonly height: number
}

export interface BodyState {
  readonly x: number
  readonly y: number
  readonly z: number
  readonly vx: number
  readonly vy: number
  readonly vz: number
  readonly yaw: number
  readonly grounded: boolean
}

export type MovementInput = Pick<SimInputFrame, 'moveX' | 'moveZ' | 'jump' | 'yaw'>

/** In metres and seconds. */
export interface MovementOptions {
  readonly radius?: number
  readonly height?: number
  /** Negative is down. */
  readonly gravity?: number
  readonly moveSpeed?: number
  readonly jumpVelocity?: number
  /** How high an edge a walking player steps onto. */
  readonly stepHeight?: number
  /** How far from the middle the world ends. */
  readonly worldBounds?: number
  /** How much of a change of speed takes effect in the air. */
  readonly airControl?: number
}

export type GroundHeight = (x: number, z: number) => number

/** Moves a body by one step. Every device must get the same result to the last digit, so the order matters. */
export function stepCharacter(
  body: BodyState,
  input: MovementInput,
  seconds: number,
  groundHeight: GroundHeight,
  boxes: readonly Box[],
  options: MovementOptions = {},
): BodyState {
  const { radius = 0.42, height = 1.75, gravity = -18, moveSpeed = 7.5 } = options
  const { jumpVelocity = 7.8, stepHeight = 0.55, worldBounds = 120, airControl = 0.65 } = options

  let [moveX, moveZ] = [stick(input.moveX), stick(input.moveZ)]
  const length = Math.sqrt(moveX * moveX + moveZ * moveZ)
  if (length > 1) [moveX, moveZ] = [moveX / length, moveZ / length]
  const [sin, cos] = [Math.sin(input.yaw), Math.cos(input.yaw)]
  const control = body.grounded ? 1 : airControl
  const vx = body.vx + ((moveX * cos + moveZ * sin) * moveSpeed - body.vx) * control
  const vz = body.vz + ((-moveX * sin + moveZ * cos) * moveSpeed - body.vz) * control
  let vy = (body.grounded && input.jump ? jumpVelocity : body.vy) + gravity * seconds

  let x = clamp(body.x + vx * seconds, -worldBounds, worldBounds)
  let y = body.y + vy * seconds
  let z = clamp(body.z + vz * seconds, -worldBounds, worldBounds)
  let grounded = false

  // A push out of one box may end in another one; a second round settles that.
  for (let round = 0; round < 2; round++) {
    for (const box of boxes) {
      const hit = capsuleVsAabb({ x, y, z, radius, height }, box)
      if (!hit.hit) continue
      const rise = box.maxY - y
      if (!hit.groundedOnBox && body.grounded && rise > 0 && rise <= stepHeight) {
        y = box.maxY
        vy = Math.max(0, vy)
        grounded = true
        continue
      }
      x += hit.pushX
      y += hit.pushY
      z += hit.pushZ
      if (hit.groundedOnBox && vy <= 0) {
        vy = 0
        grounded = true
      } else if (hit.pushY < 0 && vy > 0) vy = 0
    }
  }

  const ground = groundContact({ x, y, z }, groundHeight)
  if (ground.grounded && vy <= 0) {
    y = ground.groundY
    vy = 0
    grounded = true
  } else if (y < ground.groundY) {
    y = ground.groundY
    vy = Math.max(0, vy)
    grounded = true
  }

  return {
    x: roundSim(x),
    y: roundSim(y),
    z: roundSim(z),
    vx: roundSim(vx),
    vy: roundSim(vy),
    vz: roundSim(vz),
    yaw: roundSim(input.yaw),
    grounded,
  }
}

export interface CollisionResult {
  readonly hit: boolean
  readonly pushX: number
  readonly pushY: number
  readonly pushZ: number
  /** The body stands on the box. */
  readonly groundedOnBox: boolean
}

const noHit: CollisionResult = { hit: false, pushX: 0, pushY: 0, pushZ: 0, groundedOnBox: false }

/** How far a body must move to leave a box, by the shortest way. */
export function capsuleVsAabb({ x, y, z, radius, height }: Capsule, box: Box): CollisionResult {
  const top = y + height
  if (top <= box.minY || y >= box.maxY) return noHit
  const dx = x - clamp(x, box.minX, box.maxX)
  const dz = z - clamp(z, box.minZ, box.maxZ)
  const square = dx * dx + dz * dz
  if (square >= radius * radius) return noHit

  const distance = Math.sqrt(square)
  let [pushX, pushZ, depth] = [0, 0, radius - distance]
  if (distance > 1e-7) {
    pushX = (dx / distance) * depth
    pushZ = (dz / distance) * depth
  } else {
    const exits = [x - box.minX, box.maxX - x, z - box.minZ, box.maxZ - z].map((way) => Math.abs(way) + radius)
    depth = Math.min(...exits)
    const [left, right, front] = exits
    if (left === depth) pushX = -depth
    else if (right === depth) pushX = depth
    else pushZ = front === depth ? -depth : depth
  }

  const [up, down] = [box.maxY - y, top - box.minY]
  if (up <= depth + 0.08 && up <= down) return { hit: true, pushX: 0, pushY: up, pushZ: 0, groundedOnBox: true }
  if (down < depth && down < up) return { hit: true, pushX: 0, pushY: -down, pushZ: 0, groundedOnBox: false }
  return { hit: true, pushX, pushY: 0, pushZ, groundedOnBox: false }
}

export function groundContact({ x, y, z }: { x: number; y: number; z: number }, groundHeight: GroundHeight) {
  const groundY = groundHeight(x, z)
  const grounded = y <= groundY + 0.0001
  return { y: grounded ? groundY : y, grounded, groundY }
}

/** The box around a centre, from half of its width, height and depth. */
export function makeAabb(cx: number, cy: number, cz: number, hx: number, hy: number, hz: number, id: string): Box {
  return { id, minX: cx - hx, minY: cy - hy, minZ: cz - hz, maxX: cx + hx, maxY: cy + hy, maxZ: cz + hz }
}

/** Points on the surface lie inside. */
export function pointInAabb(x: number, y: number, z: number, box: Omit<Box, 'id'>): boolean {
  return x >= box.minX && x <= box.maxX && y >= box.minY && y <= box.maxY && z >= box.minZ && z <= box.maxZ
}

const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))
const stick = (value: number) => (Number.isFinite(value) ? clamp(value, -1, 1) : 0)
