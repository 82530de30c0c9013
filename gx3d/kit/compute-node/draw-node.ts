/*
 * Draws one compute node as glowing strokes: a plinth, a wire body chosen by archetype, a beam
 * above it and rings around its foot. Status, load and selection become one set of colours and
 * lights, which goes first to the plinth and then to the body. The beam starts at the height given
 * by occluder.ts, and the solid parts there share the measures of these strokes, so a change of
 * size belongs in both. Nothing is kept between calls; movement comes from the time, seed and fan
 * angle in the state.
 */
import { chamferOutline } from '../../core/mesh-shapes.ts'
import { fract01, type Rgba, type Vec3 } from '../../core/numbers.ts'
import { ACCENT_CYAN, BUSY_CYAN, DIM_GREY, KIT_WHITE } from '../palette.ts'
import { onCircle, type StrokePen, type StrokeWidths } from '../stroke-pen.ts'
import { computeNodeMachineTop, type NodeArchetype } from './occluder.ts'

export type NodeStatus = 'online' | 'busy' | 'draining' | 'offline' | 'stale'

/** A ring around the node's foot that shows a share. */
export interface PlinthRing {
  /** From 0 to 1. */
  readonly fraction: number
  readonly highlight?: boolean
  readonly rgba?: Rgba
}

/** A ring that spreads over the floor. */
export interface ReceiptRing {
  readonly radius: number
  readonly progress: number
  readonly alpha: number
  readonly rgba: Rgba
}

export interface NodeState {
  readonly archetype: NodeArchetype
  readonly status: NodeStatus
  readonly load: number
  readonly sparkRate: number
  readonly plinthRings: readonly PlinthRing[]
  readonly isSelected: boolean
  readonly receiptRings: readonly ReceiptRing[]
  readonly fanAngle: number
  /** Seconds, and by how many radians its movements differ from those of other nodes. */
  readonly time: number
  readonly seed: number
}

export const isNodeOn = (status: NodeStatus): boolean => status !== 'offline' && status !== 'stale'

/** How far the beam rises above the node. */
export function computeNodeBeamHeight(status: NodeStatus, load: number): number {
  if (!isNodeOn(status)) return 0
  // A busy node at load 0.5 gets 1 + 1.3 = 2.3. A draining node follows the same rule until its
  // load is 0, and an online one stays at 0.55 whatever its load.
  return status === 'online' || (status === 'draining' && load <= 0) ? 0.55 : 1 + 2.6 * load
}

/** Colours and lights of the node's parts. */
interface NodeLook {
  readonly body: Rgba
  readonly bodyLight: number
  readonly plinth: Rgba
  readonly activity: Rgba
  readonly activityLight: number
}

export function drawNode(pen: StrokePen, state: NodeState): void {
  const { archetype, status, isSelected } = state
  const isBusy = status === 'busy'
  const isOn = isNodeOn(status)
  // Selection recolours the body and plinth, but a busy node keeps its own activity colour, so
  // both facts can be read at once.
  const accentOr = (rgba: Rgba) => (isSelected ? ACCENT_CYAN : rgba)
  // A selected node that is on gets a body light of 0.72 × 1.45 = 1.044, one that is off 0.406.
  // Busy activity swings between 0.35 and 0.95, shifted by the seed so that different nodes don't
  // pulse together.
  const look: NodeLook = {
    body: accentOr(KIT_WHITE),
    bodyLight: (isOn ? 0.72 : 0.28) * (isSelected ? 1.45 : 1),
    plinth: accentOr(DIM_GREY),
    activity: isBusy ? BUSY_CYAN : accentOr(DIM_GREY),
    activityLight: isBusy ? 0.65 + 0.3 * Math.sin(4 * state.time + state.seed) : isOn ? 0.34 : 0.16,
  }
  drawPlinth(pen, state, look)
  BODIES[archetype](pen, look, state)
  const beam = computeNodeBeamHeight(status, state.load)
  if (beam > 0) drawBeam(pen, state, computeNodeMachineTop(archetype), beam)
  for (const { radius, alpha, rgba } of state.receiptRings) {
    // Rings that have all but faded are skipped. The height lies between the two circles of a
    // plinth ring, 0.012 and 0.015, so that the three don't share a plane.
    if (alpha > 0.005) pen.circle([0, 0.014, 0], radius, 24, rgba, [0.85, 4.2], 1.15 * alpha)
  }
}

function drawPlinth(pen: StrokePen, { archetype, isSelected, plinthRings }: NodeState, { plinth }: NodeLook): void {
  const isSmall = archetype === 'subagent'
  const light = isSelected ? 0.78 : 0.5
  // These are half widths: 0.44 here matches the 0.88 of the solid plinth.
  const bottom = square(isSmall ? 0.28 : 0.44, 0.002)
  const top = square(isSmall ? 0.22 : 0.36, 0.12)
  pen.loop(bottom, plinth, [0.7, 2.8], light)
  pen.loop(top, plinth, [0.7, 2.8], light)
  bottom.forEach((corner, index) => {
    pen.line(corner, top[index]!, plinth, [0.65, 2.6], 0.9 * light)
  })
  plinthRings.forEach(({ fraction, highlight = false, rgba }, index) => {
    const radius = (isSmall ? 0.4 : 0.56) + 0.1 * index
    // The faint full circle is a track, so that even a small share can be read against the whole.
    pen.circle([0, 0.012, 0], radius, 24, DIM_GREY, [0.55, 2], 0.2)
    const widths: StrokeWidths = highlight ? [0.95, 4.4] : [0.78, 3.2]
    const color = rgba ?? (highlight ? ACCENT_CYAN : KIT_WHITE)
    pen.circle([0, 0.015, 0], radius, 24, color, widths, highlight ? 1.2 : 0.85, Math.min(1, fraction))
  })
}

const BODIES: Readonly<Record<NodeArchetype, (pen: StrokePen, look: NodeLook, state: NodeState) => void>> = {
  unified(pen, { body, bodyLight, activity, activityLight }) {
    drawCage(pen, 0.14, 0.14, 0.12, 0.95, body, bodyLight)
    // Four corners at 1.06 join to a tip at 1.22 and a foot at 0.95, the top of the cage, and so
    // outline the cap of the solid body.
    const corners = around(4, 0.13, 1.06, Math.PI / 4)
    pen.loop(corners, body, [0.8, 3.6], bodyLight)
    for (const corner of corners) {
      pen.line(corner, [0, 1.22, 0], body, [0.82, 3.8], 1.1 * bodyLight)
      pen.line(corner, [0, 0.95, 0], body, [0.7, 2.8], 0.6 * bodyLight)
    }
    // The front of the body is at 0.14, and 0.142 keeps this line just before it; at the same
    // depth the solid body could cover it.
    pen.line([0.04, 0.3, 0.142], [0.04, 0.85, 0.142], activity, [0.95, 4.6], 1.25 * activityLight)
  },

  gpu(pen, { body, bodyLight, activity, activityLight }, { fanAngle }) {
    drawCage(pen, 0.3, 0.22, 0.12, 0.86, body, bodyLight)
    for (let slat = 0; slat < 5; slat++) {
      const y = 0.24 + 0.12 * slat
      pen.line([-0.25, y, 0.222], [0.25, y, 0.222], activity, [0.85, 4], activityLight)
      pen.line([0.302, y, -0.17], [0.302, y, 0.17], activity, [0.78, 3.4], 0.7 * activityLight)
    }
    for (const [fan, x] of [-0.14, 0.14].entries()) {
      pen.circle([x, 0.862, 0], 0.11, 14, body, [0.68, 2.8], 0.65 * bodyLight)
      for (const blade of [0, 1]) {
        // The fan's index, 0 or 1, is added as radians, so the two fans don't stand at the same
        // angle. A negative radius reaches the opposite side, so two strokes a quarter turn apart
        // make four blades.
        const angle = fanAngle + (blade * Math.PI) / 2 + fan
        const center: Vec3 = [x, 0.864, 0]
        const ends = [onCircle(center, -0.09, angle), onCircle(center, 0.09, angle)] as const
        pen.line(...ends, activity, [0.75, 3.2], 0.85 * activityLight)
      }
    }
  },

  cpu(pen, { body, bodyLight, activity, activityLight }) {
    const front = 0.302
    drawCage(pen, 0.32, 0.3, 0.12, 0.52, body, bodyLight)
    const chip: readonly Vec3[] = [
      [-0.1, 0.22, front],
      [0.1, 0.22, front],
      [0.1, 0.42, front],
      [-0.1, 0.42, front],
    ]
    pen.loop(chip, activity, [0.85, 3.8], activityLight)
    for (let pin = 0; pin < 3; pin++) {
      const y = 0.26 + 0.06 * pin
      for (const side of [-1, 1]) {
        pen.line([0.15 * side, y, front], [0.1 * side, y, front], activity, [0.72, 3], 0.75 * activityLight)
      }
    }
    for (let fin = 0; fin < 5; fin++) {
      const z = -0.22 + 0.11 * fin
      const path: readonly Vec3[] = [
        [-0.26, 0.52, z],
        [-0.26, 0.6, z],
        [0.26, 0.6, z],
        [0.26, 0.52, z],
      ]
      // A loop would also draw the foot of the fin along the top of the cage; three single lines
      // leave it open.
      for (const side of [0, 1, 2]) pen.line(path[side]!, path[side + 1]!, body, [0.72, 2.8], 0.65 * bodyLight)
    }
  },

  cloud(pen, { body, bodyLight, plinth, activity, activityLight }, { status, time, seed }) {
    const ringY = 0.22 + (isNodeOn(status) ? 0.015 * Math.sin(2.2 * time + seed) : 0)
    // The least light of 0.45 keeps the ring visible when the activity light is only 0.34 or 0.16.
    pen.circle([0, ringY, 0], 0.34, 16, activity, [0.85, 3.8], Math.max(0.45, activityLight))
    const feet = around(4, 0.3, 0.12, Math.PI / 4)
    around(4, 0.34, ringY, Math.PI / 4).forEach((end, index) => {
      pen.line(feet[index]!, end, plinth, [0.6, 2.4], 0.4)
    })
    const outer = around(6, 0.24, 0.86, Math.PI / 6)
    const inner = around(6, 0.14, 1.24, Math.PI / 6)
    pen.loop(outer, body, [0.84, 3.8], bodyLight)
    pen.loop(inner, body, [0.78, 3.4], 0.95 * bodyLight)
    outer.forEach((corner, index) => {
      pen.line([0, 0.3, 0], corner, body, [0.78, 3.4], 0.85 * bodyLight)
      pen.line(corner, inner[index]!, body, [0.8, 3.6], bodyLight)
      // Slants from each corner to the next inner one; the remainder brings corner 5 back to inner
      // corner 0.
      pen.line(corner, inner[(index + 1) % 6]!, activity, [0.65, 2.8], 0.7 * activityLight)
      pen.line(inner[index]!, [0, 1.56, 0], body, [0.82, 3.8], 1.1 * bodyLight)
    })
    pen.line([0, 0.38, 0], [0, 1.48, 0], activity, [0.95, 4.8], 1.2 * activityLight)
  },

  subagent(pen, { body, bodyLight, activity, activityLight }, { isSelected }) {
    // Both heights use the same outline, so equal indices give upright edges. The body, from 0.18
    // to 0.62, floats above the plinth, which ends at 0.12.
    const ring = (y: number) => chamferOutline(0.36, 0.36, 0.1).map(([x, z]): Vec3 => [x, y, z])
    const [bottom, top] = [ring(0.18), ring(0.62)]
    pen.loop(bottom, body, [0.72, 3], 0.9 * bodyLight)
    pen.loop(top, body, [0.78, 3.4], bodyLight)
    bottom.forEach((corner, index) => {
      pen.line(corner, top[index]!, body, [0.72, 3], 0.85 * bodyLight)
    })
    pen.line([0, 0.12, 0], [0, 0.78, 0], activity, [0.95, 4.6], 1.2 * activityLight)
    const spark = isSelected ? ACCENT_CYAN : activity
    drawSpark(pen, 0.72, 0.075, spark, Math.max(0.5, 1.1 * activityLight), [0.8, 3.8])
  },
}

/** Rises from the node, and tells how much it has to do. */
function drawBeam(pen: StrokePen, state: NodeState, from: number, height: number): void {
  const { status, load, isSelected, time, seed, sparkRate } = state
  const rgba = isSelected ? ACCENT_CYAN : KIT_WHITE
  const beam = (start: number, end: number, light: number) =>
    pen.line([0, from + height * start, 0], [0, from + height * end, 0], rgba, [0.9, 6], light, 0.92 * light)
  if (status === 'draining') {
    const light = load > 0 ? 0.6 + 0.55 * load : 0.42
    // A dash fills 0.12 of the height in each fifth, and they grow dimmer upwards: the last, from
    // 0.8 to 0.92, has 0.4 of the first one's light.
    for (let dash = 0; dash < 5; dash++) beam(dash / 5, dash / 5 + 0.12, 0.8 * light * (1 - 0.15 * dash))
  } else {
    beam(0, 1, status === 'busy' ? 0.7 + 0.75 * load : 0.32)
  }
  drawSpark(pen, from + height, 0.075, KIT_WHITE, 1.05, [0.9, 4.4])
  if (status !== 'busy') return

  drawSpark(pen, from + height, 0.13 + 0.035 * Math.sin(2 * time + seed), ACCENT_CYAN, 0.95, [0.85, 5.2])
  // A rate of 4 gives ceil(2.4) = 3 sparks, and above about 8.33 the limit of 6 holds. With none,
  // the loop and its division by their number are not reached.
  const sparks = sparkRate > 0 ? Math.min(6, Math.ceil(0.6 * sparkRate)) : 0
  for (let spark = 0; spark < sparks; spark++) {
    // Spreads the sparks evenly over the beam. At a rate of 4 each climbs it 1.15 times a second
    // and then starts again at the foot.
    const at = fract01(time * (0.35 + 0.2 * sparkRate) + 0.37 * seed + spark / sparks)
    // Dark at both ends and brightest halfway, which hides the jump from the top back to the foot.
    const brightness = Math.sin(Math.PI * at)
    if (brightness > 0.02) drawSpark(pen, from + height * at, 0.055, ACCENT_CYAN, 1.35 * brightness, [0.9, 5])
  }
}

/** The edges of two pyramids above the node's middle. */
function drawSpark(pen: StrokePen, y: number, r: number, rgba: Rgba, light: number, widths: StrokeWidths): void {
  if (light <= 0.002) return
  const top: Vec3 = [0, y + r, 0]
  const bottom: Vec3 = [0, y - r, 0]
  pen.loop([top, [r, y, 0], bottom, [-r, y, 0]], rgba, widths, light)
  pen.loop([top, [0, y, r], bottom, [0, y, -r]], rgba, widths, light)
}

/**
 * Here x and z are half widths, y0 and y1 heights. Both squares list their corners in the same
 * order, which the uprights depend on.
 */
function drawCage(pen: StrokePen, x: number, z: number, y0: number, y1: number, rgba: Rgba, light: number): void {
  const bottom = square(x, y0, z)
  const top = square(x, y1, z)
  pen.loop(bottom, rgba, [0.78, 3.2], light)
  pen.loop(top, rgba, [0.78, 3.2], light)
  bottom.forEach((corner, index) => {
    pen.line(corner, top[index]!, rgba, [0.78, 3.2], light)
  })
}

const square = (x: number, y: number, z = x): readonly Vec3[] => [
  [-x, y, -z],
  [x, y, -z],
  [x, y, z],
  [-x, y, z],
]

/** Corners around the node's middle, the first one at an angle. */
const around = (count: number, radius: number, y: number, first: number): readonly Vec3[] =>
  Array.from({ length: count }, (_, index) => onCircle([0, y, 0], radius, first + (index * 2 * Math.PI) / count))
