import { type Mat4, mat4TransformPoint } from '../core/matrix.ts'
import { clampUnit, lerp } from '../core/numbers.ts'
import {
  dashPattern,
  FAINTEST_STROKE,
  HALO_FALLOFF,
  HALO_LIGHT,
  PULSE_BOOST,
  PULSE_REST,
  projectStrokeSegment,
  pulsePacket,
  STROKE,
  strokeEnds,
  strokeModeOf,
} from '../core/strokes.ts'
import { MOST_LIGHT, type PixelBuffers, toByte, toColumn, toRow, WHITE_LIGHT } from './pixel-buffers.ts'
import { PROFILE_STEPS, type StrokeProfile, StrokeProfiles } from './stroke-profile.ts'

/** A stroke that lies on a surface is as deep as it, and still seen. */
const DEPTH_SLACK = 0.00015

/** How many values tell the light along a stroke, for each pixel of its length. */
const ALONG_STEPS = 4

/** The part of a segment that the picture shows, in device pixels. */
interface SeenSegment {
  ax: number
  ay: number
  bx: number
  by: number
  /** Depths of both ends. */
  az: number
  bz: number
  /** Where they lie on the whole segment. */
  ta: number
  tb: number
}

/**
 * Draws stroke segments. The light of a pixel is that of its distance from the segment times that of its place along
 * it. Both are looked up: working them out for each pixel would take most of a frame.
 */
export class StrokeRasterizer {
  readonly #profiles = new StrokeProfiles()
  readonly #projected = projectStrokeSegment(0, 0, 0, 0, 0, 0, new Float32Array(16))
  readonly #seen: SeenSegment = { ax: 0, ay: 0, bx: 0, by: 0, az: 0, bz: 0, ta: 0, tb: 1 }
  readonly #moved = new Float32Array(6)
  /** Of the segment that is being drawn: its light, and what a pulse adds. */
  #lightAlong = new Float32Array(1024)
  #boostAlong = new Float32Array(1024)

  /** Adds the light of a segment of the world to the picture, where no mesh hides it. */
  drawInWorld(
    target: PixelBuffers,
    dpr: number,
    viewProj: Mat4,
    /** Moves the segment into the world. The matrix begins at `modelAt`. */
    model: Mat4 | null,
    modelAt: number,
    data: Float32Array,
    at: number,
  ): void {
    if (this.#project(target, viewProj, model, modelAt, data, at)) this.#draw(target, null, dpr, data, at)
  }

  /** The same for what any mesh hides, be it nearer or not. */
  drawBehind(target: PixelBuffers, dpr: number, viewProj: Mat4, data: Float32Array, at: number): void {
    if (!this.#project(target, viewProj, null, 0, data, at)) return
    this.#seen.az = this.#seen.bz = 1 + DEPTH_SLACK
    this.#draw(target, null, dpr, data, at)
  }

  /** Lays a segment of the screen over the finished picture. */
  drawOnScreen(target: PixelBuffers, output: Uint8ClampedArray, dpr: number, data: Float32Array, at: number): void {
    if (!(data[at + STROKE.space]! > 0.5)) return
    const seen = this.#seen
    seen.ax = data[at + STROKE.ax]! * dpr
    seen.ay = data[at + STROKE.ay]! * dpr
    seen.bx = data[at + STROKE.bx]! * dpr
    seen.by = data[at + STROKE.by]! * dpr
    seen.az = 0
    seen.bz = 0
    seen.ta = 0
    seen.tb = 1
    this.#draw(target, output, dpr, data, at)
  }

  #project(
    { width, height }: PixelBuffers,
    viewProj: Mat4,
    model: Mat4 | null,
    modelAt: number,
    data: Float32Array,
    at: number,
  ): boolean {
    if (data[at + STROKE.space]! > 0.5) return false
    const ends = this.#moved
    for (let i = 0; i < 3; i++) {
      ends[i] = data[at + STROKE.ax + i]!
      ends[i + 3] = data[at + STROKE.bx + i]!
    }
    if (model) {
      mat4TransformPoint(ends, 0, model, modelAt, ends[0]!, ends[1]!, ends[2]!)
      mat4TransformPoint(ends, 3, model, modelAt, ends[3]!, ends[4]!, ends[5]!)
    }
    const p = this.#projected
    projectStrokeSegment(ends[0]!, ends[1]!, ends[2]!, ends[3]!, ends[4]!, ends[5]!, viewProj, undefined, p)
    const seen = this.#seen
    seen.ax = toColumn(p.ax / p.aw, width)
    seen.ay = toRow(p.ay / p.aw, height)
    seen.az = clampUnit(p.az / p.aw)
    seen.bx = toColumn(p.bx / p.bw, width)
    seen.by = toRow(p.by / p.bw, height)
    seen.bz = clampUnit(p.bz / p.bw)
    seen.ta = p.ta
    seen.tb = p.tb
    return p.visible
  }

  #draw(target: PixelBuffers, output: Uint8ClampedArray | null, dpr: number, data: Float32Array, at: number): void {
    const { width, height, color, depth } = target
    const { ax, ay, bx, by, az, bz } = this.#seen
    const alpha = data[at + STROKE.alpha]!
    if (alpha <= FAINTEST_STROKE) return
    const red = data[at + STROKE.red]!
    const green = data[at + STROKE.green]!
    const blue = data[at + STROKE.blue]!
    const profile = this.#profiles.of(
      Math.max(0.25, data[at + STROKE.corePx]! * dpr),
      Math.max(1, data[at + STROKE.glowPx]! * dpr),
    )
    const reach = visibleReach(profile, data, at)

    const left = Math.max(0, Math.floor(Math.min(ax, bx) - reach))
    const right = Math.min(width - 1, Math.ceil(Math.max(ax, bx) + reach))
    const top = Math.max(0, Math.floor(Math.min(ay, by) - reach))
    const bottom = Math.min(height - 1, Math.ceil(Math.max(ay, by) + reach))
    if (!(left <= right && top <= bottom)) return

    const length = Math.hypot(bx - ax, by - ay)
    const dx = length > 0.0001 ? (bx - ax) / length : 1
    const dy = length > 0.0001 ? (by - ay) / length : 0
    const perLength = length > 0.0001 ? 1 / length : 0
    const middle = length > 0.0001 ? 0 : 0.5

    // Within the picture the segment is seen from here to there.
    const alongLeft = (left - ax) * dx
    const alongRight = (right + 1 - ax) * dx
    const alongTop = (top - ay) * dy
    const alongBottom = (bottom + 1 - ay) * dy
    const start = Math.max(-reach, Math.min(alongLeft, alongRight) + Math.min(alongTop, alongBottom))
    const end = Math.min(length + reach, Math.max(alongLeft, alongRight) + Math.max(alongTop, alongBottom))
    if (start > end) return
    const isEven = hasEvenLight(data, at)
    const hasBoost = !isEven && this.#lightUp(start, end, length, dpr, data, at)

    const lightAlong = this.#lightAlong
    const boostAlong = this.#boostAlong
    const { light, boost } = profile
    // A stroke that is as bright everywhere: most of them are.
    const strength = isEven ? data[at + STROKE.lightA]! * alpha : alpha
    const addedRed = red * strength * WHITE_LIGHT
    const addedGreen = green * strength * WHITE_LIGHT
    const addedBlue = blue * strength * WHITE_LIGHT
    const depthStep = (bz - az) * perLength
    const depthStart = az + (bz - az) * middle - DEPTH_SLACK
    for (let row = top; row <= bottom; row++) {
      const y = row + 0.5 - ay
      // The columns that are near enough to the line, and between its ends.
      let first = left
      let last = right
      if (dy > 1e-9 || dy < -1e-9) {
        const middleColumn = ax - 0.5 + (y * dx) / dy
        const half = Math.abs(reach / dy)
        first = Math.max(first, Math.ceil(middleColumn - half))
        last = Math.min(last, Math.floor(middleColumn + half))
      }
      if (dx > 1e-9 || dx < -1e-9) {
        const from = ax - 0.5 + (start - y * dy) / dx
        const to = ax - 0.5 + (end - y * dy) / dx
        first = Math.max(first, Math.ceil(Math.min(from, to)))
        last = Math.min(last, Math.floor(Math.max(from, to)))
      }
      const x = first + 0.5 - ax
      let along = x * dx + y * dy
      let across = y * dx - x * dy
      const lastPixel = row * width + last
      for (let pixel = row * width + first; pixel <= lastPixel; pixel++, along += dx, across -= dy) {
        const beyond = along < 0 ? along : along > length ? along - length : 0
        const distance = beyond === 0 ? Math.abs(across) : Math.sqrt(across * across + beyond * beyond)
        if (distance >= reach) continue
        if (!output && depthStart + depthStep * (along - beyond) > depth[pixel]!) continue
        const step = (distance * PROFILE_STEPS + 0.5) | 0
        let intensity = light[step]!
        if (!isEven) {
          const place = (along - start) * ALONG_STEPS
          const i = place | 0
          const share = place - i
          intensity *= lightAlong[i]! + (lightAlong[i + 1]! - lightAlong[i]!) * share
          if (hasBoost) intensity += boost[step]! * (boostAlong[i]! + (boostAlong[i + 1]! - boostAlong[i]!) * share)
        }
        if (output) {
          const out = pixel * 4
          const cover = Math.min(1, intensity * strength)
          const rest = (1 - cover) / 255
          output[out] = toByte(red * cover + output[out]! * rest)
          output[out + 1] = toByte(green * cover + output[out + 1]! * rest)
          output[out + 2] = toByte(blue * cover + output[out + 2]! * rest)
          output[out + 3] = 255
        } else {
          const out = pixel * 3
          color[out] = Math.min(MOST_LIGHT, color[out]! + addedRed * intensity)
          color[out + 1] = Math.min(MOST_LIGHT, color[out + 1]! + addedGreen * intensity)
          color[out + 2] = Math.min(MOST_LIGHT, color[out + 2]! + addedBlue * intensity)
        }
      }
    }
  }

  /** Fills the light from `start` to `end` along the segment. True when a pulse adds some. */
  #lightUp(start: number, end: number, length: number, dpr: number, data: Float32Array, at: number): boolean {
    const count = Math.ceil((end - start) * ALONG_STEPS) + 3
    if (this.#lightAlong.length < count) {
      this.#lightAlong = new Float32Array(count * 2)
      this.#boostAlong = new Float32Array(count * 2)
    }
    const { ta, tb } = this.#seen
    const mode = strokeModeOf(data[at + STROKE.mode]!)
    const lightA = data[at + STROKE.lightA]!
    const lightB = data[at + STROKE.lightB]!
    const seenA = lerp(lightA, lightB, ta)
    const seenB = lerp(lightA, lightB, tb)
    const feather = Math.max(0, data[at + STROKE.featherPx]!) * dpr
    const period = data[at + STROKE.dashPeriodPx]! * dpr
    const phase = data[at + STROKE.pulsePhase]!
    for (let i = 0; i < count; i++) {
      const along = start + i / ALONG_STEPS
      const u = length > 0.001 ? clampUnit(along / length) : 0.5
      const light = lerp(seenA, seenB, u) * strokeEnds(along, length, feather)
      if (mode === 'pulse') {
        const packet = pulsePacket(lerp(ta, tb, u), phase)
        this.#lightAlong[i] = light * lerp(PULSE_REST, 1, packet)
        this.#boostAlong[i] = light * PULSE_BOOST * packet
      } else {
        this.#lightAlong[i] = mode === 'dashed' ? light * dashPattern(along, period) : light
      }
    }
    return mode === 'pulse'
  }
}

const hasEvenLight = (data: Float32Array, at: number): boolean =>
  data[at + STROKE.mode]! < 0.5 &&
  data[at + STROKE.lightA]! === data[at + STROKE.lightB]! &&
  !(data[at + STROKE.featherPx]! > 0.01)

/** How far from the segment its glow can still be seen: the less, the darker it is. */
function visibleReach({ coreR, glowR, reach }: StrokeProfile, data: Float32Array, at: number): number {
  const brightest = Math.max(data[at + STROKE.lightA]!, data[at + STROKE.lightB]!)
  const pulse = data[at + STROKE.mode]! > 1.5 ? 1 + 1.6 * PULSE_BOOST : 1
  const overFaintest = (HALO_LIGHT * brightest * pulse) / FAINTEST_STROKE
  const glowReach = overFaintest > 1 ? glowR * Math.sqrt(Math.log(overFaintest) / HALO_FALLOFF) : 0
  return Math.min(reach, Math.max(coreR + 0.6, glowReach))
}
