/*
 * Turns two endpoints into a path description that is computed once and can then be sampled many
 * times. An arc is held as four Bezier points, a route as corners with running lengths, and the
 * fields of the other form stay zeroed. Sampling picks the matching form, so the same share means
 * different things: a curve parameter on an arc, a share of the length on a route.
 */
import { clampUnit, lerp, type Vec3 } from '../../core/numbers.ts'
import { bezier } from '../stroke-pen.ts'

/** An arc, a route along the axes above both ends, or one along the ground. */
export type ConduitPathKind = 'bezier' | 'manhattan' | 'ground'

export interface ConduitPathOptions {
  readonly from: Vec3
  readonly to: Vec3
  readonly kind?: ConduitPathKind
  /** How far the arc rises above its higher end. */
  readonly arcHeight?: number
  readonly controlA?: Vec3
  readonly controlB?: Vec3
  /** Height of the route along the axes. */
  readonly elevationY?: number
  readonly groundY?: number
}

export interface ConduitPathSpec {
  readonly kind: ConduitPathKind
  readonly from: Vec3
  readonly to: Vec3
  /** Start, two control points and end of an arc. */
  readonly bezier: Float32Array
  /** The corners of a route. */
  readonly waypoints: Float32Array
  readonly waypointCount: number
  /** From the start to each corner. */
  readonly cumLengths: Float32Array
  readonly totalLength: number
}

/**
 * The longest route has its start, three corners and its end. Writing more than that would overrun
 * the arrays.
 */
const MAX_WAYPOINTS = 5
/**
 * Closer corners are merged, and no path counts as shorter, so a division by its total length
 * never meets zero.
 */
const SHORTEST = 0.00001
const ARC_CHORDS = 16

export function buildConduitPath(options: ConduitPathOptions): ConduitPathSpec {
  const { from, to, kind = 'bezier', groundY = 0.02 } = options
  if (kind === 'bezier') return buildArc(options, from, to)
  // With ends at heights 1 and 2, the route runs at 2.35: up, along x, along z, then down.
  const elevation = options.elevationY ?? Math.max(from[1], to[1]) + 0.35
  const over = (x: number, y: number, z: number): Vec3 => [x, y, z]
  const corners =
    kind === 'manhattan'
      ? [over(from[0], elevation, from[2]), over(to[0], elevation, from[2]), over(to[0], elevation, to[2])]
      : [over(from[0], groundY, from[2]), over(to[0], groundY, to[2])]
  return buildRoute(kind, from, to, [from, ...corners, to])
}

function buildArc({ arcHeight, controlA, controlB }: ConduitPathOptions, from: Vec3, to: Vec3): ConduitPathSpec {
  const across = Math.hypot(to[0] - from[0], to[2] - from[2])
  // Ends 5 apart on the ground put the control points 1.1 above the higher end; ends 2 apart would
  // give 0.44, so 0.55 applies.
  const top = Math.max(from[1], to[1]) + (arcHeight ?? Math.max(0.55, 0.22 * across))
  const control = (t: number): Vec3 => [lerp(from[0], to[0], t), top, lerp(from[2], to[2], t)]
  const points = new Float32Array([...from, ...(controlA ?? control(0.28)), ...(controlB ?? control(0.72)), ...to])
  let totalLength = 0
  for (let chord = 0; chord < ARC_CHORDS; chord++) {
    const [a, b] = [arcPoint(points, chord / ARC_CHORDS), arcPoint(points, (chord + 1) / ARC_CHORDS)]
    totalLength += distance(a, b)
  }
  return {
    kind: 'bezier',
    from,
    to,
    bezier: points,
    waypointCount: 0,
    totalLength: Math.max(SHORTEST, totalLength),
    waypoints: new Float32Array(MAX_WAYPOINTS * 3),
    cumLengths: new Float32Array(MAX_WAYPOINTS),
  }
}

function buildRoute(kind: ConduitPathKind, from: Vec3, to: Vec3, corners: readonly Vec3[]): ConduitPathSpec {
  let kept: Vec3[] = []
  for (const corner of corners) {
    const last = kept.at(-1)
    // Equal x at both ends makes two corners coincide. Dropping the second avoids a leg without a
    // direction.
    if (!last || distance(last, corner) >= SHORTEST) kept.push(corner)
  }
  // If everything coincides, both ends are put back, because sampling needs one leg to read.
  if (kept.length < 2) kept = [from, to]
  const waypoints = new Float32Array(MAX_WAYPOINTS * 3)
  const cumLengths = new Float32Array(MAX_WAYPOINTS)
  kept.forEach((corner, index) => {
    waypoints.set(corner, index * 3)
    if (index > 0) cumLengths[index] = cumLengths[index - 1]! + distance(kept[index - 1]!, corner)
  })
  const totalLength = Math.max(SHORTEST, cumLengths[kept.length - 1]!)
  return {
    kind,
    from,
    to,
    waypoints,
    waypointCount: kept.length,
    cumLengths,
    totalLength,
    bezier: new Float32Array(12),
  }
}

/** Writes the place at `t`, from 0 to 1, and after it the direction there. */
export function sampleConduitPath(spec: ConduitPathSpec, t: number, out: Float32Array, offset = 0): void {
  const [place, [dx, dy, dz]] = spec.kind === 'bezier' ? sampleArc(spec, clampUnit(t)) : sampleRoute(spec, clampUnit(t))
  const length = Math.hypot(dx, dy, dz)
  out.set(place, offset)
  // Six numbers are written from `offset` on. Without a usable direction, +z stands in, so the
  // result is still a unit vector.
  out.set(length > 0.000001 ? [dx / length, dy / length, dz / length] : [0, 0, 1], offset + 3)
}

type Sample = readonly [place: Vec3, direction: Vec3]

function sampleArc({ bezier: p, from, to }: ConduitPathSpec, t: number): Sample {
  const s = 1 - t
  const slope = (axis: number) => {
    const [a, b, c, d] = [p[axis]!, p[axis + 3]!, p[axis + 6]!, p[axis + 9]!]
    return 3 * (s * s * (b - a) + 2 * s * t * (c - b) + t * t * (d - c))
  }
  const direction: Vec3 = [slope(0), slope(1), slope(2)]
  // The slope vanishes where a control point coincides with its end, as at `t` 0 when `controlA`
  // equals `from`. The straight line between the ends then gives the direction.
  const isStill = Math.hypot(...direction) < 0.000001
  return [arcPoint(p, t), isStill ? [to[0] - from[0], to[1] - from[1], to[2] - from[2]] : direction]
}

function sampleRoute({ waypoints, waypointCount, cumLengths, totalLength }: ConduitPathSpec, t: number): Sample {
  const along = t * totalLength
  let leg = 0
  // With running lengths 0, 1, 4 and 5, a distance of 2.5 falls on the second leg, halfway along.
  // A distance of exactly 1 stays on the first leg, and the last leg is never passed.
  while (leg < waypointCount - 2 && along > cumLengths[leg + 1]! + 0.000001) leg++
  const corner = (index: number): Vec3 => [waypoints[index * 3]!, waypoints[index * 3 + 1]!, waypoints[index * 3 + 2]!]
  const [a, b] = [corner(leg), corner(leg + 1)]
  const share = clampUnit((along - cumLengths[leg]!) / Math.max(0.000001, cumLengths[leg + 1]! - cumLengths[leg]!))
  return [
    [lerp(a[0], b[0], share), lerp(a[1], b[1], share), lerp(a[2], b[2], share)],
    [b[0] - a[0], b[1] - a[1], b[2] - a[2]],
  ]
}

const arcPoint = (p: Float32Array, t: number): Vec3 => [
  bezier(p[0]!, p[3]!, p[6]!, p[9]!, t),
  bezier(p[1]!, p[4]!, p[7]!, p[10]!, t),
  bezier(p[2]!, p[5]!, p[8]!, p[11]!, t),
]

const distance = (a: Vec3, b: Vec3): number => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2])
