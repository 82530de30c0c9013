/*
 * Builds the part of the scene that shows the mixture of experts: a field of pillars, a glyph for
 * the shared expert and a link that carries packets. The builder returns a section whose update is
 * called with a frame and the moment, and there the state of the model sets pace, load and status.
 * Which experts light up isn't measured: it is drawn from hashed seeds, so the same step and layer
 * give the same picture.
 */
import { Effect } from 'effect'
import { clampNumber } from '#gx3d/core/numbers.ts'
import { spawnComputeNodeGlyph } from '#gx3d/kit/compute-node/compute-node-glyph.ts'
import type { DataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import { spawnExpertField } from '#gx3d/kit/fields/expert-field.ts'
import { type Qwen4TelemetryFrame, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import { spawnBlock, spawnLink } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import { hashStepSeed } from '../step-seed.ts'
import { isWorking, type Qwen4SceneSection } from './section.ts'

const { activeRoutedExperts, expertGridCols, expertGridRows, routedExperts } = qwen4ModelCard

/** What the weights of all routes add up to: more than 1, so that the pillars stand out. */
const ROUTED_WEIGHT = 1.9

/** The experts, of which each word takes eight, and the one that all words take. */
export const buildExperts = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  yield* spawnBlock([5.2, 0.07, 0.2], [4.35, 0.14, 4.35], [0.2, 0.82, 0.94, 0.88], 0.46, { interiorFill: 0.2 })
  const field = yield* spawnExpertField({
    label: 'qwen4.moe.256-experts',
    position: [5.2, 0.15, 0.2],
    rows: expertGridRows,
    cols: expertGridCols,
    cellSpacingX: 0.24,
    cellSpacingZ: 0.24,
    pillarWidth: 0.14,
    minHeight: 0.09,
    maxHeight: 1.85,
    persistenceHeight: 0.28,
    routerOrigin: [-2.45, 1.25, 0],
    gatherTarget: [2.35, 1.2, 0],
    accentColor: [0.22, 0.86, 0.94, 1],
    gatherColor: [0.96, 0.72, 0.28, 0.92],
  })
  const shared = yield* spawnComputeNodeGlyph({
    label: 'qwen4.moe.shared-expert',
    position: [2.75, 0, 0.2],
    scale: [0.6, 0.72, 0.6],
    archetype: 'gpu',
    status: 'online',
    load: 0.65,
    sparkRate: 1.8,
    // Always on; of the others, these are.
    plinthRings: [{ fraction: 1, highlight: true }, { fraction: activeRoutedExperts / routedExperts }],
  })
  const link = yield* spawnLink({
    id: 'qwen4.moe.conduit',
    from: [1.2, 0.75, 0.2],
    to: [2.4, 0.85, 0.2],
    arcHeight: 0.65,
    rgba: [0.22, 0.86, 0.94, 0.94],
    packetStream,
    packetRate: 2,
    packetShape: 'diamond',
    packetSpeed: 4.6,
    packetSize: 0.15,
  })
  // Steps count from 0, so -1 lets the first one through.
  let lastStep = -1

  // Called on each update, but draws only when the step has changed. A newly selected layer
  // therefore shows from the next step on.
  const route = (step: number, selectedLayer: number) => {
    if (step === lastStep) return
    lastStep = step
    // The layer enters only the seed for the experts, the weights hang on the step alone. 29 * k
    // moves each route further along the field, and the remainder keeps it within the grid. The
    // weights fall with k: the factor is 1 for the first route and about 0.14 for the eighth,
    // before the hash varies it.
    const drawn = Array.from({ length: activeRoutedExperts }, (_, k) => ({
      expert: ((hashStepSeed(step + 13 * selectedLayer, k + 1) % routedExperts) + 29 * k) % routedExperts,
      weight: Math.exp(-0.28 * k) * (0.75 + (hashStepSeed(step, k + 31) % 100) / 400),
    }))
    const sum = drawn.reduce((total, { weight }) => total + weight, 0)
    // Scaled to a fixed sum, so a route with a fifth of the total gets 0.38 at every step.
    const weights = drawn.map(({ weight }) => (weight / sum) * ROUTED_WEIGHT)
    field.updateRouting(
      drawn.map(({ expert }) => expert),
      weights,
      activeRoutedExperts,
    )
  }

  const section: Qwen4SceneSection = {
    entities: [
      {
        key: 'qwen4:moe_256',
        entityId: field.entity.id,
        focus: 'moe_256',
        label: '256-EXPERT + 1 SHARED MOE',
        anchor: [5.2, 1.45, 0.2],
        min: [3, 0, -2],
        max: [7.4, 2, 2.4],
        summarize: ({ metrics }) => ({
          subtitle: `35B TOTAL -> 3.0B ACTIVE (~${metrics.activeWeightsGb.toFixed(2)} GB/TOK)`,
          value: 'TOP-8 SOFTMAX ROUTED + 1 SIGMOID SHARED SWIGLU',
        }),
      },
      {
        key: 'qwen4:moe_shared',
        entityId: shared.entityId,
        focus: 'moe_256',
        label: 'SHARED SWIGLU EXPERT',
        anchor: [2.75, 1.5, 0.2],
        min: [2, 0, -0.55],
        max: [3.5, 2.1, 0.95],
        summarize: () => ({
          subtitle: 'ALWAYS-ON SIGMOID-GATED SHARED EXPERT',
          value: 'y = sigmoid(w*x)*W_d(silu(W_g*x)*(W_u*x))',
        }),
      },
    ],
    // Only the drawing of routes waits for a new step; decay, status and load are set on each
    // update.
    update(frame, { dt, elapsed, selectedKey, selectedLayer }) {
      const isBusy = isWorking(frame)
      // While busy, 30 tokens a second give 12 steps, 100 are held at 20 and 5 are raised to 4; a
      // speed of 0 counts as 8 steps. A change of speed can make the step jump, even backwards,
      // which does no harm as route only asks whether it differs.
      route(isBusy ? Math.floor(elapsed * stepsPerSecond(frame)) : idleStep(frame, elapsed), selectedLayer)
      field.stepDecay(dt * 1000, elapsed * (isBusy ? 1.9 : 0.5))
      shared.setStatus(isBusy ? 'busy' : 'online')
      shared.setLoad(isBusy ? 0.92 : 0.54)
      // The shared expert is part of the whole, so it is also marked when the whole field is
      // selected.
      shared.setSelected(selectedKey === 'qwen4:moe_shared' || selectedKey === 'qwen4:moe_256')
      link.setState(isBusy ? 'active' : 'idle')
    },
  }
  return section
})

/** How often a second other experts are taken: people couldn't follow each word. */
const stepsPerSecond = ({ metrics }: Qwen4TelemetryFrame): number =>
  clampNumber(0.4 * metrics.decodeTokPerSec || 8, 4, 20)

/**
 * Moves on slowly by itself and with each token counted: after 10 seconds and 120 tokens it is
 * 128.
 */
const idleStep = ({ metrics }: Qwen4TelemetryFrame, elapsed: SceneMoment['elapsed']): number =>
  Math.floor(0.8 * elapsed) + metrics.completionTokens
