import { MAT4_FLOATS, type Mat4 } from './matrix.ts'
import { clampNumber, clampUnit, fract01, lerp, type Rgba, smoothstep } from './numbers.ts'

// Every line is made of straight segments: an even core with a soft glow around it. A segment lies in the world, where
// meshes hide it, or on the screen. All its pixels are CSS pixels, which backends multiply by the pixel ratio.

export type StrokeMode = 'solid' | 'dashed' | 'pulse'

/** The world, or the picture: CSS pixels from its top left corner. */
export type StrokeSpace = 'world3d' | 'screen2d'

export interface StrokeSegment {
  readonly ax: number
  readonly ay: number
  readonly az: number
  readonly bx: number
  readonly by: number
  readonly bz: number
  readonly rgba: Rgba
  /** Radius of the core. */
  readonly corePx: number
  /** Radius of the glow. */
  readonly glowPx: number
  /** Brightness at either end. Above 1 it blooms. */
  readonly lightA: number
  readonly lightB: number
  readonly mode: StrokeMode
  /** Where the pulse is: 0 at the start, 1 at the end. */
  readonly pulsePhase?: number
  readonly dashPeriodPx?: number
  /** How far both ends fade out. */
  readonly featherPx?: number
  readonly space?: StrokeSpace
  /** Which matrix of the backend's table moves the points; 0 is none. */
  readonly modelIndex?: number
}

export const STROKE_FLOATS = 20

/** Where each field stands among a segment's floats. The graphics card reads the same record. */
export const STROKE = {
  ax: 0,
  ay: 1,
  az: 2,
  corePx: 3,
  bx: 4,
  by: 5,
  bz: 6,
  glowPx: 7,
  red: 8,
  green: 9,
  blue: 10,
  alpha: 11,
  lightA: 12,
  lightB: 13,
  mode: 14,
  pulsePhase: 15,
  dashPeriodPx: 16,
  featherPx: 17,
  space: 18,
  modelIndex: 19,
} as const

export const STROKE_MODE_CODE: Readonly<Record<StrokeMode, number>> = { solid: 0, dashed: 1, pulse: 2 }

export const DEFAULT_DASH_PERIOD_PX = 14

/** Below this, neither a segment's alpha nor the light of one of its pixels can be seen. */
export const FAINTEST_STROKE = 0.0005

export const strokeModeOf = (code: number): StrokeMode => (code > 1.5 ? 'pulse' : code > 0.5 ? 'dashed' : 'solid')

export function writeStrokeSegment(
  data: Float32Array,
  index: number,
  segment: StrokeSegment,
  defaultSpace: StrokeSpace = 'world3d',
): void {
  const at = index * STROKE_FLOATS
  const { rgba } = segment
  data[at + STROKE.ax] = segment.ax
  data[at + STROKE.ay] = segment.ay
  data[at + STROKE.az] = segment.az
  data[at + STROKE.corePx] = segment.corePx
  data[at + STROKE.bx] = segment.bx
  data[at + STROKE.by] = segment.by
  data[at + STROKE.bz] = segment.bz
  data[at + STROKE.glowPx] = segment.glowPx
  data[at + STROKE.red] = rgba[0]
  data[at + STROKE.green] = rgba[1]
  data[at + STROKE.blue] = rgba[2]
  data[at + STROKE.alpha] = rgba[3]
  data[at + STROKE.lightA] = segment.lightA
  data[at + STROKE.lightB] = segment.lightB
  data[at + STROKE.mode] = STROKE_MODE_CODE[segment.mode]
  data[at + STROKE.pulsePhase] = segment.pulsePhase ?? 0
  data[at + STROKE.dashPeriodPx] = segment.dashPeriodPx ?? DEFAULT_DASH_PERIOD_PX
  data[at + STROKE.featherPx] = segment.featherPx ?? 0
  data[at + STROKE.space] = (segment.space ?? defaultSpace) === 'screen2d' ? 1 : 0
  data[at + STROKE.modelIndex] = segment.modelIndex ?? 0
}

// How a stroke looks. The programs of the graphics card take these numbers from here.

/** How bright the glow is at its middle, and how soon it ends. */
export const HALO_LIGHT = 0.28
export const HALO_FALLOFF = 5

/** The core's edge, in pixels from its radius. */
export const CORE_EDGE = { inner: -0.5, outer: 0.6 } as const

/** Which part of each period a dash fills: it begins within `begun`, and ends between the other two. */
export const DASH = { begun: 0.06, ending: 0.52, ended: 0.58, shortestPx: 4 } as const

/** What is left of a stroke away from its pulse, what the pulse adds, and how short it is. */
export const PULSE_REST = 0.35
export const PULSE_BOOST = 1.45
export const PULSE_FALLOFF = 48

/** How much of the core covers a pixel at this distance from the segment. */
export const strokeCore = (distance: number, coreR: number): number =>
  1 - smoothstep(coreR + CORE_EDGE.inner, coreR + CORE_EDGE.outer, distance)

export function strokeHalo(distance: number, glowR: number): number {
  const g = distance / Math.max(glowR, 1)
  return HALO_LIGHT * Math.exp(-HALO_FALLOFF * g * g)
}

/** Fades both ends out over the length `feather`. */
export const strokeEnds = (along: number, length: number, feather: number): number =>
  feather > 0.01 && length > 0.01 ? smoothstep(0, feather, along) * smoothstep(0, feather, length - along) : 1

/** About half of each period is drawn, with soft ends. */
export function dashPattern(along: number, period: number): number {
  const phase = fract01(along / Math.max(period, DASH.shortestPx))
  return (1 - smoothstep(DASH.ending, DASH.ended, phase)) * smoothstep(0, DASH.begun, phase)
}

/** How much a pulse at `phase` adds at the place `t` of the whole segment. */
export const pulsePacket = (t: number, phase: number): number => Math.exp(-PULSE_FALLOFF * (t - phase) ** 2)

/** The light of a pixel: `pattern` dims it all, and `boost` is a pulse's own. */
export const strokeLight = (core: number, halo: number, pattern: number, boost: number): number =>
  (core + halo) * pattern + (0.9 * core + 1.6 * halo) * boost

export interface StrokeCoverage {
  /** Distance from the segment. */
  readonly d: number
  readonly core: number
  readonly halo: number
  readonly ends: number
  readonly pattern: number
  readonly pulseBoost: number
  /** All of it together. */
  readonly intensity: number
}

/**
 * How a segment shows at one pixel, `along` its direction and `across` from its start. All lengths are device pixels;
 * `ta` and `tb` tell which part of the whole segment is seen.
 */
export function strokeFragmentCoverage(
  along: number,
  across: number,
  segLen: number,
  coreR: number,
  glowR: number,
  lightA: number,
  lightB: number,
  mode: StrokeMode,
  pulsePhase = 0,
  dashPeriod = DEFAULT_DASH_PERIOD_PX,
  feather = 0,
  ta = 0,
  tb = 1,
): StrokeCoverage {
  const d = Math.hypot(Math.max(-along, along - segLen, 0), across)
  const core = strokeCore(d, coreR)
  const halo = strokeHalo(d, glowR)
  const u = segLen > 0.001 ? clampUnit(along / segLen) : 0.5
  const ends = strokeEnds(along, segLen, feather)
  const packet = mode === 'pulse' ? pulsePacket(lerp(ta, tb, u), pulsePhase) : 0
  const pattern =
    mode === 'pulse' ? lerp(PULSE_REST, 1, packet) : mode === 'dashed' ? dashPattern(along, dashPeriod) : 1
  const pulseBoost = PULSE_BOOST * packet
  const intensity = strokeLight(core, halo, pattern, pulseBoost) * ends * lerp(lightA, lightB, u)
  return { d, core, halo, ends, pattern, pulseBoost, intensity }
}

/** What the camera sees of a segment, before the division by w. */
export interface ProjectedStroke {
  visible: boolean
  ax: number
  ay: number
  az: number
  aw: number
  bx: number
  by: number
  bz: number
  bw: number
  /** Where the seen ends lie on the whole segment. */
  ta: number
  tb: number
}

/** Projects a segment of the world and cuts off what lies before the near plane. `out` is filled, so that it can be reused. */
export function projectStrokeSegment(
  ax: number,
  ay: number,
  az: number,
  bx: number,
  by: number,
  bz: number,
  viewProj: Mat4,
  minW = 0.0001,
  out: ProjectedStroke = { ...INVISIBLE },
): ProjectedStroke {
  for (let i = 0; i < MAT4_FLOATS / 4; i++) {
    const x = viewProj[i]!
    const y = viewProj[i + 4]!
    const z = viewProj[i + 8]!
    const w = viewProj[i + 12]!
    const a = x * ax + y * ay + z * az + w
    const b = x * bx + y * by + z * bz + w
    if (i === 0) {
      out.ax = a
      out.bx = b
    } else if (i === 1) {
      out.ay = a
      out.by = b
    } else if (i === 2) {
      out.az = a
      out.bz = b
    } else {
      out.aw = a
      out.bw = b
    }
  }
  out.visible = true
  out.ta = 0
  out.tb = 1

  if (out.az < 0 && out.bz < 0) return Object.assign(out, INVISIBLE)
  if (out.az < 0) {
    moveStart(out, shareOf(-out.az, out.bz - out.az, 0))
    out.az = 0
  } else if (out.bz < 0) {
    moveEnd(out, shareOf(out.az, out.az - out.bz, 1))
    out.bz = 0
  }

  if (out.aw < minW && out.bw < minW) return Object.assign(out, INVISIBLE)
  if (out.aw < minW) {
    moveStart(out, shareOf(minW - out.aw, out.bw - out.aw, 0))
    out.aw = minW
  } else if (out.bw < minW) {
    moveEnd(out, shareOf(minW - out.aw, out.bw - out.aw, 1))
    out.bw = minW
  }
  return out
}

const INVISIBLE: ProjectedStroke = {
  visible: false,
  ax: 0,
  ay: 0,
  az: 0,
  aw: 1,
  bx: 0,
  by: 0,
  bz: 0,
  bw: 1,
  ta: 0,
  tb: 0,
}

const shareOf = (part: number, whole: number, otherwise: number): number =>
  Math.abs(whole) <= 1e-12 ? otherwise : clampNumber(part / whole, 0, 1)

/** Moves the start towards the end by the share `t` of what is left. */
function moveStart(s: ProjectedStroke, t: number): void {
  s.ax = lerp(s.ax, s.bx, t)
  s.ay = lerp(s.ay, s.by, t)
  s.az = lerp(s.az, s.bz, t)
  s.aw = lerp(s.aw, s.bw, t)
  s.ta = lerp(s.ta, s.tb, t)
}

/** Moves the end to the share `t` of the way from the start. */
function moveEnd(s: ProjectedStroke, t: number): void {
  s.bx = lerp(s.ax, s.bx, t)
  s.by = lerp(s.ay, s.by, t)
  s.bz = lerp(s.az, s.bz, t)
  s.bw = lerp(s.aw, s.bw, t)
  s.tb = lerp(s.ta, s.tb, t)
}
