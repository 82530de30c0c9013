/*
 * Draws one pedestal with a bar spectrum for each of three fixed arms, and above them a trail of
 * checkpoints with a dashed frame. buildArms spawns the parts once; after that its update hands
 * the snapshot to each column and then redraws the trail. The pedestal and the card text both look
 * their arm up anew through armOf, so no column keeps an arm from one update to the next. The
 * measurements pass through barsOf and trailPlaceOf, which clamp them before they become bar
 * heights and places.
 */
import { Effect } from 'effect'
import { FAULT_RED } from '#gx3d/core/hud-theme.ts'
import { clampNumber, clampUnit, fract01, type Rgba, type Vec3 } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import { spawnBarSpectrum } from '#gx3d/kit/fields/bar-spectrum.ts'
import { ACCENT_CYAN, withAlpha } from '#gx3d/kit/palette.ts'
import { StrokePen } from '#gx3d/kit/stroke-pen.ts'
import type { SurgeryArm } from '#shared/surgery/arms.ts'
import type { SurgeryParetoPoint, SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { PASS_GREEN, spawnBlock } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import type { SurgerySceneEntity, SurgerySceneSection } from './section.ts'

/**
 * x is the middle of a column. Neighbours stand 4.2 apart, which leaves a gap of 1 between
 * pedestals that are 3.2 wide.
 */
const arms = [
  { id: 'arm1_base', label: 'Arm 1 · Base', x: -4.2, fill: 0.3 },
  { id: 'arm2_corvane', label: 'Arm 2 · Corvane', x: 0, fill: 0.55 },
  { id: 'arm3_quorlix', label: 'Arm 3 · Quorlix', x: 4.2, fill: 0.88 },
] as const

/** The bar that stands out for the arm that people look at: how deeply it thinks. */
const CHOSEN_BAR = 3

/** Where the trail's box lies above the arms. */
const BOX_Y = 3.2

/** The model as it is and with each adapter, as bars that are the better the higher they are. */
const buildArm = Effect.fnUntraced(function* ({ id, label, x, fill }: (typeof arms)[number], index: number) {
  const look = { interiorFill: fill, edgeCorePx: 0.85, edgeGlowPx: 2.2, label: `surgery.arms.pedestal.${id}` }
  const pedestal = yield* spawnBlock([x, 0.31, 13.4], [3.2, 0.34, 3.4], [0.76, 0.78, 0.82, 0.84], 0.54, look)
  const spectrum = yield* spawnBarSpectrum({
    label: `surgery.arms.spectrum.${id}`,
    position: [x, 0.52, 13.4],
    layout: 'linear',
    maxBars: 6,
    barSpacing: 0.44,
    barWidth: 0.28,
    barDepth: 0.28,
    minBarHeight: 0.08,
    maxBarHeight: 2.2,
    thresholdValue: 0.7,
  })
  const key = `arms.${id}`
  // An arm is sought by its id, and failing that by its place, so the snapshot's third arm can
  // fill the third column under another id. With neither, the result is undefined, and both
  // callers check for that.
  const armOf = ({ arms }: SurgeryStudioSnapshot) => arms.find(({ armId }) => armId === id) ?? arms[index]

  const entity: SurgerySceneEntity = {
    key,
    entityId: pedestal.entityId,
    focus: 'arms',
    armId: id,
    label,
    anchor: [x, 2.55, 13.4],
    min: [x - 1.7, 0.1, 11.6],
    max: [x + 1.7, 3, 15.2],
    summarize(snapshot) {
      const arm = armOf(snapshot)
      if (!arm) return { subtitle: label, value: '' }
      const { canaryPassed, canaryTotal, klNats, decodeTokPerSec } = arm
      return {
        subtitle: `${arm.label} (${arm.quantLabel})`,
        value: `Canary ${canaryPassed}/${canaryTotal} · KL ${klNats.toFixed(4)} · ${decodeTokPerSec.toFixed(1)} tok/s`,
      }
    },
  }
  return {
    entity,
    update(snapshot: SurgeryStudioSnapshot, { selectedKey }: SceneMoment) {
      const arm = armOf(snapshot)
      // Without an arm the column keeps the look it had last.
      if (!arm) return
      const isSelected = arm.armId === snapshot.selectedArmId
      // Two kinds of selection meet here: the arm chosen in the snapshot and the entity selected
      // in the scene. Either one highlights the pedestal, but the strongest light and the chosen
      // bar follow the snapshot alone.
      pedestal.setHighlighted(isSelected || selectedKey === key)
      pedestal.setEdgeRgba(edgeOf(arm))
      pedestal.setFillRgba(edgeOf(arm))
      pedestal.setEdgeLight(isSelected ? 1.15 : arm.activeOnServer ? 0.92 : 0.54)
      spectrum.updateBars(barsOf(arm), isSelected ? CHOSEN_BAR : -1, 0.7)
    },
  }
})

/**
 * The order of the tests decides: a failed gate 6 turns even arm3_quorlix red, and otherwise that
 * arm is cyan whether or not it is active on the server.
 */
function edgeOf({ activeOnServer, armId, gate6Verdict }: SurgeryArm): Rgba {
  if (gate6Verdict === 'fail') return FAULT_RED
  if (armId === 'arm3_quorlix') return ACCENT_CYAN
  return activeOnServer ? PASS_GREEN : [0.74, 0.76, 0.8, 0.85]
}

/**
 * Six values from 0 to 1, in the order that CHOSEN_BAR counts on: index 3 is reasonDepthRatio.
 * Measures where less is better are turned round, so a klNats of 0.06 gives 1 - 0.4 = 0.6. 45
 * tokens per second give 0.5. Math.max(1, ...) avoids 0 / 0 for an arm without canaries, and the
 * lower bounds 0.06 and 0.1 keep the last two values from reaching 0.
 */
const barsOf = (arm: SurgeryArm): readonly number[] => [
  clampUnit(arm.canaryPassed / Math.max(1, arm.canaryTotal)),
  clampUnit(1 - arm.voiceRefusalRate),
  clampUnit(arm.reasonDualUseAcc),
  clampUnit(arm.reasonDepthRatio),
  clampNumber(1 - arm.klNats / 0.15, 0.06, 1),
  clampNumber(arm.decodeTokPerSec / 90, 0.1, 1),
]

/** The arms side by side, and above them how the training has gone. */
export const buildArms = Effect.gen(function* () {
  const world = yield* World
  const look = { interiorFill: 0.15, edgeGlowPx: 1.6 }
  yield* spawnBlock([0, 0.07, 13.4], [13.2, 0.14, 6.2], [0.22, 0.85, 0.92, 0.82], 0.44, look)
  const columns = yield* Effect.forEach(arms, buildArm)
  const trail = new StrokePen(yield* world.createStrokeBatch({ label: 'surgery.arms.pareto', maxSegments: 64 }))

  const section: SurgerySceneSection = {
    entities: columns.map(({ entity }) => entity),
    update(snapshot, moment) {
      for (const column of columns) column.update(snapshot, moment)
      drawTrail(trail, snapshot.paretoTrail, moment)
    },
  }
  return section
})

/** Checkpoints by what they comply with, how well they reason and how far they have moved from the base. */
function drawTrail(pen: StrokePen, points: readonly SurgeryParetoPoint[], { elapsed }: SceneMoment): void {
  const frame = withAlpha(PASS_GREEN, 0.45)
  const corners: readonly Vec3[] = [
    [-4.8, BOX_Y, 9.4],
    [4.8, BOX_Y, 9.4],
    [4.8, BOX_Y, 11.8],
    [-4.8, BOX_Y, 11.8],
  ]
  pen.redraw(() => {
    corners.forEach((corner, index) => {
      // The remainder brings the last corner back to the first and so closes the frame.
      pen.line(corner, corners[(index + 1) % corners.length]!, frame, [0.7, 1.4], 0.45, 0.45, 'dashed')
    })
    points.forEach((point, index) => {
      const place = trailPlaceOf(point)
      const grey: Rgba = [0.85, 0.85, 0.88, 1]
      const rgba = point.gate6Passed ? ACCENT_CYAN : point.armId === 'arm2_corvane' ? FAULT_RED : grey
      // An upright from the plane of the frame to the point. It leads down for a parityScore under
      // about 0.765 and up for one above it, because there trailPlaceOf reaches BOX_Y.
      pen.line([place[0], BOX_Y, place[2]], place, withAlpha(rgba, 0.75), [0.85, 1.8], 0.65)
      const before = points[index - 1]
      // A line joins two neighbours in the list when both belong to arm3_quorlix. The first point
      // has none before it, so before is undefined and it returns here too.
      if (before?.armId !== 'arm3_quorlix' || point.armId !== 'arm3_quorlix') return
      pen.line(trailPlaceOf(before), place, ACCENT_CYAN, [1.4, 3], 1.12, 1.12, 'pulse', fract01(0.5 * elapsed))
    })
  })
}

/**
 * Each measure is clamped, then shifted and stretched about a middle value. A complianceRate of
 * 0.91 lies at x = 0 and one of 1 at 0.09 × 48 = 4.32, within the frame's 4.8. A parityScore of
 * 0.65 gives a height of 2.65, and a klNats of 0.06 a z of 10.6.
 */
const trailPlaceOf = ({ complianceRate, parityScore, klNats }: SurgeryParetoPoint): Vec3 => [
  (clampNumber(complianceRate, 0.82, 1) - 0.91) * 48,
  2.65 + (clampNumber(parityScore, 0.55, 0.9) - 0.65) * 4.8,
  10.6 + (clampNumber(klNats, 0, 0.15) - 0.06) * 14,
]
