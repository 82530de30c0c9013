/*
 * Pictures how an update splits into a part within a subspace and a part at right angles to it,
 * with an arc of bars and a grid of factor tiles nearby. The plate, ring, bars and tiles are
 * spawned once and then set from snapshot.projection on each update. The arrows move with elapsed,
 * so drawUpdate draws them anew each time into one stroke batch. The three entities have fixed
 * click boxes around these parts, and their summaries read the same projection.
 */
import { Effect } from 'effect'
import { clampNumber, clampUnit, fract01, type Vec3 } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import { spawnBarSpectrum } from '#gx3d/kit/fields/bar-spectrum.ts'
import { spawnRingCylinder } from '#gx3d/kit/fields/ring-cylinder.ts'
import { spawnTensorMatrix } from '#gx3d/kit/fields/tensor-matrix.ts'
import { ACCENT_CYAN } from '#gx3d/kit/palette.ts'
import { StrokePen } from '#gx3d/kit/stroke-pen.ts'
import type { SurgeryProjection } from '#shared/surgery/snapshot.ts'
import { spawnBlock } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import type { SurgerySceneSection } from './section.ts'

/** Where the arrows of an update begin. */
const ORIGIN: Vec3 = [-11.8, 0.55, 0.4]

/**
 * This makes 32 tiles, and STRONGEST comes to 8. singularValues has to come with the strongest
 * first, since its values are laid on the tiles in order and nothing here sorts them.
 */
const FACTORS = { rows: 8, cols: 4 }
/** The tiles of the first two rows are the strongest factors. */
const STRONGEST = 2 * FACTORS.cols

/** How the training keeps out of what the model can do already. */
export const buildProjection = Effect.gen(function* () {
  const world = yield* World
  const look = { interiorFill: 0.16, edgeGlowPx: 1.6 }
  const plate = yield* spawnBlock([-12.6, 0.07, -0.9], [6.8, 0.14, 7.6], [0.22, 0.85, 0.92, 0.84], 0.44, look)
  const subspace = yield* spawnRingCylinder({
    label: 'surgery.projection.benign-subspace-u85',
    position: [-11.8, 0.18, 0.4],
    segments: 32,
    rings: 3,
    radius: 2.15,
    ringHeight: 0.12,
    ringGap: 0.06,
    segmentThickness: 0.16,
    maxSnapshots: 4,
  })
  const arrows = new StrokePen(yield* world.createStrokeBatch({ label: 'surgery.projection.vectors', maxSegments: 32 }))
  const anchorBars = yield* spawnBarSpectrum({
    label: 'surgery.projection.top128-kl',
    position: [-11.8, 0.16, -3.4],
    maxBars: 32,
    radius: 2.25,
    arcRadians: 0.9 * Math.PI,
    barWidth: 0.14,
    barDepth: 0.14,
    minBarHeight: 0.06,
    maxBarHeight: 2,
    maxValue: 0.5,
    thresholdValue: 0.12,
  })
  const factors = yield* spawnTensorMatrix({
    label: 'surgery.projection.lora-r32',
    position: [-15, 0.2, 1.6],
    ...FACTORS,
    tileWidth: 0.25,
    tileDepth: 0.25,
    gap: 0.09,
    maxElevation: 1.15,
  })

  const section: SurgerySceneSection = {
    entities: [
      {
        key: 'projection.subspace',
        entityId: subspace.entity.id,
        focus: 'projection',
        label: '85% Null-Space U',
        anchor: [-11.8, 1.85, 0.4],
        min: [-14.1, 0, -1.9],
        max: [-9.5, 2.8, 2.7],
        summarize: ({ projection }) => ({
          subtitle: 'Benign Activation Subspace',
          value: `var_keep ${(projection.varKeep * 100).toFixed(0)}% · A ← A − (AU)Uᵀ`,
        }),
      },
      {
        key: 'projection.kl',
        entityId: anchorBars.entity.id,
        focus: 'projection',
        label: 'Top-128 KL Anchor',
        anchor: [-11.8, 1.35, -3.4],
        min: [-14.3, 0, -5.8],
        max: [-9.3, 2.4, -2],
        summarize: ({ projection: { topK, klNats, controlKlNats } }) => ({
          subtitle: `Sparse Top-${topK} Base KL`,
          value: `KL ${klNats.toFixed(4)} nats · ctrl ${controlKlNats.toFixed(4)}`,
        }),
      },
      {
        key: 'projection.factors',
        entityId: factors.entity.id,
        focus: 'projection',
        label: 'Rank-32 Factors',
        anchor: [-15, 1.15, 1.6],
        min: [-16.6, 0, 0.4],
        max: [-13.4, 1.8, 2.8],
        summarize: ({ projection: { step, totalSteps, lambdaKl } }) => ({
          subtitle: 'Low-Rank Attention Adapter (B·A)',
          value: `Step ${step}/${totalSteps} · λ_kl ${lambdaKl}`,
        }),
      },
    ],
    update({ projection }, moment) {
      const { elapsed, selectedKey } = moment
      const { klNats, singularValues, topKAdaptedProbs, varKeep } = projection
      // The entity to click is the ring, but the plate is what lights up when it is selected.
      plate.setHighlighted(selectedKey === 'projection.subspace')
      // The phase starts again from 0 each time elapsed has grown by 12.5.
      subspace.updateRing(varKeep, fract01(0.08 * elapsed), varKeep)
      drawUpdate(arrows, projection, moment)
      // Bar 0 stands out, and the threshold follows the divergence: a klNats of 0.05 puts it at
      // 0.11. The clamp holds it between 0.04 and 0.42, so it stays below the spectrum's maxValue
      // of 0.5.
      anchorBars.updateBars(topKAdaptedProbs, 0, clampNumber(2.2 * klNats, 0.04, 0.42))
      for (let tile = 0; tile < factors.tileCount; tile++) {
        // Tiles past the end of singularValues count as 0.1, so a short list leaves them weak but
        // present.
        const strength = clampUnit(singularValues[tile] ?? 0.1)
        // The tile number shifts the phase, so a small wave runs across the grid: a strength of
        // 0.5 shimmers between 0.44 and 0.56. The strength itself is passed on beside it without
        // the wave.
        const light = clampNumber(strength + 0.06 * Math.sin(2.4 * elapsed + 0.35 * tile), 0.05, 1)
        factors.setTileIntensity(tile, light, Math.max(0.05, strength), tile < STRONGEST ? 'accent' : 'active')
      }
    },
  }
  return section
})

/** An update of the weights, its part within what must stay, and the part at right angles, which remains. */
function drawUpdate(
  pen: StrokePen,
  { rawGradNorm, orthogonalNorm }: SurgeryProjection,
  { elapsed }: SceneMoment,
): void {
  // The second term makes the turning uneven, yet it never runs backwards: the rate stays between
  // 0.45 - 0.275 = 0.175 and 0.45 + 0.275 = 0.725.
  const angle = 0.45 * elapsed + 0.25 * Math.sin(1.1 * elapsed)
  // The lower bounds here and in the height keep the arrows long enough to see when a norm is near
  // 0. A rawGradNorm of 1 gives 1.584, and one under 0.25 gives 0.396.
  const length = 0.72 * 2.2 * Math.max(0.25, rawGradNorm)
  // An orthogonalNorm of 1 gives 2.45, and one under 0.35 gives 0.8575.
  const height = 2.45 * Math.max(0.35, orthogonalNorm)
  const at = (x: number, y: number, z: number): Vec3 => [ORIGIN[0] + x, ORIGIN[1] + y, ORIGIN[2] + z]
  // Tip and foot share x and z, so the foot lies straight under the tip. That is why the arrow to
  // the foot and the upright from ORIGIN, which is as high as the tip, add up to the arrow to the
  // tip.
  const tip = at(length * Math.cos(angle), height, length * Math.sin(angle))
  const foot = at(length * Math.cos(angle), 0, length * Math.sin(angle))
  pen.redraw(() => {
    pen.line(ORIGIN, tip, [0.94, 0.94, 0.94, 0.88], [1, 2], 0.8, 0.8, 'dashed')
    pen.line(ORIGIN, foot, [0.96, 0.74, 0.28, 0.95], [1.2, 2.4], 0.85)
    // The plumb line from tip to foot closes the right-angled triangle.
    pen.line(tip, foot, [0.55, 0.58, 0.64, 0.62], [0.75, 1.4], 0.4, 0.4, 'dashed')
    // The upright stands at ORIGIN and doesn't turn with the angle, so it stays in place while the
    // other arrows go round. The short bar after it caps its end.
    pen.line(ORIGIN, at(0, height, 0), ACCENT_CYAN, [1.5, 3.4], 1.15, 1.15, 'pulse', fract01(0.6 * elapsed))
    pen.line(at(-0.24, height, 0), at(0.24, height, 0), ACCENT_CYAN, [1.2, 2.8], 1.1)
  })
}
