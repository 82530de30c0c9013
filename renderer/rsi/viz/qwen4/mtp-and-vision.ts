/*
 * Builds two groups beside the trunk, one for drafting ahead and one for vision, and joins them
 * into one section. Each group spawns its objects once and returns an update that turns the
 * metrics of the frame into status, fill, colour and link state. Drafting counters also pass
 * through draftCells, which makes the row of cells anew for each update. The motion comes from
 * elapsed time alone, with nothing remembered between updates. Both groups send packets through
 * the stream that the caller hands in.
 */
import { Effect } from 'effect'
import { FAULT_RED } from '#gx3d/core/hud-theme.ts'
import { clampNumber, fract01 } from '#gx3d/core/numbers.ts'
import { spawnComputeNodeGlyph } from '#gx3d/kit/compute-node/compute-node-glyph.ts'
import type { DataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import { spawnRingCylinder } from '#gx3d/kit/fields/ring-cylinder.ts'
import { spawnTensorMatrix } from '#gx3d/kit/fields/tensor-matrix.ts'
import { withAlpha } from '#gx3d/kit/palette.ts'
import { type Qwen4TelemetryFrame, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import { type SceneBox, spawnBlock, spawnLink, spawnSceneBoxes } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import { isWorking, type Qwen4SceneSection } from './section.ts'

const { maxDraftK, rollbackSubsystemCount, trunkLayers } = qwen4ModelCard

/**
 * Places along the ring, as fractions. The length of this list also sets how many snapshots the
 * ring is spawned for, so an added entry raises that limit with it.
 */
const SNAPSHOTS = [0.15, 0.35, 0.55, 0.75, 0.92]

/** The head that guesses the next words, its guesses, and the states to which the model returns after a wrong one. */
const buildMtp = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  yield* spawnBlock([4.55, 0.07, -6.1], [4.5, 0.14, 3.6], [0.2, 0.88, 0.62, 0.9], 0.46, { interiorFill: 0.2 })
  const head = yield* spawnComputeNodeGlyph({
    label: 'qwen4.mtp.nextn-stoba',
    position: [3.15, 0.12, -6],
    scale: [0.6, 0.72, 0.6],
    archetype: 'unified',
    status: 'online',
    load: 0.6,
    sparkRate: 1.8,
    plinthRings: [{ fraction: 0.75, highlight: true }, { fraction: 1 }],
  })
  const link = yield* spawnLink({
    id: 'qwen4.mtp.h-nextn',
    from: [0.95, 0.9, -6.95],
    to: [3.15, 0.95, -6],
    arcHeight: 0.85,
    rgba: [0.2, 0.88, 0.62, 0.94],
    packetStream,
    packetRate: 2,
    packetShape: 'chevron',
    packetSpeed: 4.8,
    packetSize: 0.14,
  })
  // The pool holds maxDraftK boxes, the same number that draftCells returns, used or not.
  const showDrafts = yield* spawnSceneBoxes('qwen4.mtp.draft-track', maxDraftK, head.entityId)
  const ring = yield* spawnRingCylinder({
    label: 'qwen4.mtp.rollback5',
    position: [5.35, 0.16, -6.85],
    segments: 20,
    rings: rollbackSubsystemCount,
    radius: 0.94,
    ringHeight: 0.16,
    ringGap: 0.05,
    segmentThickness: 0.11,
    maxSnapshots: SNAPSHOTS.length,
  })

  // Head and ring can be picked separately but share one update, because both show the same
  // drafting metrics and light up together.
  return {
    headId: head.entityId,
    ringId: ring.entity.id,
    update(frame: Qwen4TelemetryFrame, { elapsed, selectedKey, selectedLayer }: SceneMoment) {
      const { mtpActive, avgAccept } = frame.metrics
      const isBusy = isWorking(frame)
      const isAtWork = mtpActive && isBusy
      // Slabs of the trunk are numbered from 0 to trunkLayers - 1, so the index trunkLayers stands
      // for this head and selects it just as either key does.
      const isSelected =
        selectedKey === 'qwen4:mtp_nextn' || selectedKey === 'qwen4:mtp_rollback' || selectedLayer === trunkLayers
      head.setStatus(isAtWork ? 'busy' : mtpActive ? 'online' : 'stale')
      // An average of 1.4 gives 0.42 + 0.308 = 0.728, and from about 2.27 the load stays at 0.92.
      // With drafting off it rests at 0.18.
      head.setLoad(mtpActive ? clampNumber(0.42 + 0.22 * avgAccept, 0.28, 0.92) : 0.18)
      head.setSelected(isSelected)
      link.setState(isAtWork ? 'active' : 'idle')
      const flicker = fract01(elapsed * (isBusy ? 2.4 : 0.65))
      // The cells come back without a selection mark, so it is added here to the whole row at
      // once.
      showDrafts(draftCells(frame, flicker).map((cell) => ({ ...cell, isSelected })))
      // Accepted words fill the ring in the same way, but more slowly: 1.4 gives 0.746, and the
      // cap of 0.95 is reached at about 2.86.
      const fill = mtpActive ? clampNumber(0.55 + 0.14 * avgAccept, 0.4, 0.95) : 0.28
      ring.updateRing(fill, fract01(elapsed * (isAtWork ? 0.42 : 0.08)), 0.78 * fill, SNAPSHOTS)
    },
  }
})

/** A cell for each word that can be guessed ahead: right, wrong or not guessed. A part of one flickers. */
function draftCells({ metrics }: Qwen4TelemetryFrame, flicker: number): SceneBox[] {
  const { avgAccept, draftK, mtpActive } = metrics
  // An active head shows at least one used cell, even with a draftK of 0. A draftK above maxDraftK
  // lights the whole row and no more.
  const used = mtpActive ? Math.max(1, draftK) : 0
  // While there is no average yet, 72% of the used cells count as accepted, 1.44 of 2. With
  // drafting off, used is 0 and so is this.
  const accepted = mtpActive && avgAccept > 0 ? avgAccept : 0.72 * used
  return Array.from({ length: maxDraftK }, (_, cell) => {
    const isUsed = cell < used
    // Flicker takes up to 0.35 off before rounding up, so a cell can blink only if the fraction of
    // the accepted value lies between 0 and 0.35. At 1.2 the second cell is accepted until flicker
    // reaches about 0.57 and then turns red; at 1.4 it stays accepted throughout.
    const isAccepted = isUsed && cell < Math.ceil(accepted - 0.35 * flicker)
    // Height sets the centre as well, so that cells of all three heights stand on the same base at
    // 0.14.
    const height = isAccepted ? 0.84 : isUsed ? 0.48 : 0.22
    return {
      center: [4.45 + 0.56 * cell, 0.14 + height / 2, -4.95],
      size: [0.36, height, 0.36],
      rgba: isAccepted ? [0.2, 0.9, 0.64, 1] : isUsed ? withAlpha(FAULT_RED, 0.96) : [0.24, 0.26, 0.3, 0.8],
      intensity: isAccepted ? 1 : 0.35,
    }
  })
}

/** What turns pictures into words. */
const buildVision = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  yield* spawnBlock([4.65, 0.07, 5.35], [4.6, 0.14, 3.4], [0.66, 0.54, 0.98, 0.9], 0.48, { interiorFill: 0.2 })
  const patches = yield* spawnTensorMatrix({
    label: 'qwen4.vision.patches16x16',
    position: [5.4, 0.16, 5.6],
    rows: 16,
    cols: 16,
    tileWidth: 0.12,
    tileDepth: 0.12,
    gap: 0.026,
    maxElevation: 0.38,
    accentColor: [0.68, 0.54, 1, 1],
    borderColor: [0.54, 0.42, 0.86, 0.85],
  })
  const look = { interiorFill: 0.4, edgeCorePx: 0.72, edgeGlowPx: 1.9 }
  const projector = yield* spawnBlock([3.35, 0.58, 4.65], [1.3, 0.92, 1.3], [0.7, 0.58, 1, 0.94], 0.58, look)
  const link = yield* spawnLink({
    id: 'qwen4.vision.mrope3d',
    from: [3.35, 0.88, 4.65],
    to: [1.05, 0.95, 6.75],
    arcHeight: 1.15,
    state: 'idle',
    rgba: [0.68, 0.54, 1, 0.94],
    light: 0.72,
    packetStream,
    packetRate: 1.6,
    packetShape: 'square',
    packetSpeed: 4.2,
    packetSize: 0.14,
  })

  return {
    entityId: projector.entityId,
    update({ metrics }: Qwen4TelemetryFrame, { elapsed, selectedKey }: SceneMoment) {
      const { visionReady, visionTokens, imageCount } = metrics
      // Either counter is enough. Being live is tested before being ready below, so light and fill
      // have three levels, the lowest for a model without vision.
      const isLive = visionTokens > 0 || imageCount > 0
      projector.setHighlighted(selectedKey === 'qwen4:vision_mmproj')
      projector.setEdgeLight(isLive ? 0.84 : visionReady ? 0.58 : 0.44)
      projector.setInteriorFill(isLive ? 0.68 : visionReady ? 0.42 : 0.18)
      link.setState(isLive ? 'active' : 'idle')
      // Before vision is ready the matrix keeps moving, but with no accent colour mixed in.
      const accentMix = visionReady ? 0.55 : 0
      patches.stepWavefront(elapsed * (isLive ? 1.5 : 0.35), 'gemm', { speed: isLive ? 2.1 : 0.45, accentMix })
    },
  }
})

/** The two companions of the model: one guesses ahead, one sees. */
export const buildMtpAndVision = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const mtp = yield* buildMtp(packetStream)
  const vision = yield* buildVision(packetStream)

  // The head comes before the ring because both have the focus 'mtp_nextn' and a search for the
  // first match should find the head.
  const section: Qwen4SceneSection = {
    entities: [
      {
        key: 'qwen4:mtp_nextn',
        entityId: mtp.headId,
        focus: 'mtp_nextn',
        layerIndex: trunkLayers,
        label: 'BLK.40.NEXTN MTP TURBO',
        anchor: [4.4, 1.35, -6],
        min: [2.4, 0, -7.9],
        max: [6.6, 2, -4.4],
        // Speed-up and average are meaningful only while drafting is active, so the other branch
        // shows fixed text. An average of 1.4 with a draftK of 2 reads "1.40 / 2".
        summarize: ({ metrics: { mtpActive, draftK, speculativeSpeedup, avgAccept } }) =>
          mtpActive
            ? {
                subtitle: `ACTIVE DRAFT K=${draftK} · ${speculativeSpeedup.toFixed(2)}X TURBO`,
                value: `AVG ACCEPT ${avgAccept.toFixed(2)} / ${draftK} TOKENS`,
              }
            : {
                subtitle: 'MTP COMPANION STANDBY · K=0',
                value: 'ENABLE MTP IN LOCAL MODELS FOR SPECULATIVE TURBO',
              },
      },
      {
        key: 'qwen4:mtp_rollback',
        entityId: mtp.ringId,
        focus: 'mtp_nextn',
        layerIndex: trunkLayers,
        label: '5-SUBSYSTEM ROLLBACK RING',
        anchor: [5.35, 1.1, -6.85],
        min: [4.3, 0, -7.9],
        max: [6.4, 1.4, -5.8],
        summarize: () => ({
          subtitle: 'LOSSLESS HYBRID RECURRENT + SPARSE REWIND',
          value: 'RINGS: QSA KV · K_POOL · 30x GDN S_t',
        }),
      },
      {
        key: 'qwen4:vision_mmproj',
        entityId: vision.entityId,
        focus: 'vision_mmproj',
        label: '27L VISION + 3D M-ROPE',
        anchor: [4.5, 1.2, 5.1],
        min: [2.5, 0, 3.7],
        max: [6.9, 1.6, 7],
        // The token count decides between live and waiting text; visionReady matters only when
        // that count is 0.
        summarize: ({ metrics: { visionReady, visionTokens, imageCount } }) =>
          visionTokens > 0
            ? {
                subtitle: `LIVE MULTIMODAL · ${visionTokens} <|IMAGE_PAD|> TOK`,
                value: `${imageCount} IMG · 16×16 PATCH -> 2×2 MERGER (1152->2048)`,
              }
            : {
                subtitle: visionReady ? '27L MMPROJ READY · AWAITING IMAGE' : '27L MMPROJ SCHEMATIC (0.9 GB COMPANION)',
                value: '16×16 PATCHES + 2×2 MERGER (1152 -> 2048)',
              },
      },
    ],
    update(frame, moment) {
      mtp.update(frame, moment)
      vision.update(frame, moment)
    },
  }
  return section
})
