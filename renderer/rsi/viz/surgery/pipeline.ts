/*
 * Lays six stages out as a row of nodes over a floor plate, with five links between them. Nodes
 * and links are spawned once from the stages list, and update then turns the status of each stage
 * into the state of its node and of the link that leads into it. Packets travel through the stream
 * that is handed in and not through one of its own. The ring under the third stage follows
 * exposureClean, not the status of that stage.
 */
import { Effect } from 'effect'
import { clampNumber, fract01, type Vec3 } from '#gx3d/core/numbers.ts'
import { spawnComputeNodeGlyph } from '#gx3d/kit/compute-node/compute-node-glyph.ts'
import type { NodeStatus } from '#gx3d/kit/compute-node/draw-node.ts'
import type { DataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import type { ConduitState } from '#gx3d/kit/conduit/strokes.ts'
import { spawnRingCylinder } from '#gx3d/kit/fields/ring-cylinder.ts'
import type { SurgeryPipelineStage } from '#shared/surgery/snapshot.ts'
import { spawnBlock, spawnLink } from '../scene-parts.ts'
import type { SurgerySceneEntity, SurgerySceneSection } from './section.ts'

type StageStatus = SurgeryPipelineStage['status']

/**
 * update matches these to the snapshot's stages by place, but summarize does so by id, so the
 * order here must be the order there. It also fixes the places in the row and the ends of the
 * links.
 */
const stages = [
  { id: 'base', name: 'Base', archetype: 'unified' },
  { id: 'harvest', name: 'Harvest', archetype: 'cloud' },
  { id: 'audit', name: 'Audit', archetype: 'cloud' },
  { id: 'train', name: 'Train', archetype: 'gpu' },
  { id: 'qualify', name: 'Qualify', archetype: 'cloud' },
  { id: 'export', name: 'Export', archetype: 'cloud' },
] as const

/**
 * failed and blocked look the same on the node and on the link; the summary tells them apart by
 * name.
 */
const NODE_STATUS: Readonly<Record<StageStatus, NodeStatus>> = {
  running: 'busy',
  failed: 'stale',
  blocked: 'stale',
  passed: 'online',
  idle: 'offline',
}

/** Of the link that leads into a stage. */
const LINK_STATE: Readonly<Record<StageStatus, ConduitState>> = {
  running: 'congested',
  failed: 'error',
  blocked: 'error',
  passed: 'active',
  idle: 'idle',
}

/** The stages stand in a row, alternately a little before and behind it. */
const placeOf = (stage: number, y: number): Vec3 => [3 * stage - 7.5, y, stage % 2 === 0 ? -14.05 : -14.75]

/** From the model as it is to an adapter that can be loaded. */
export const buildPipeline = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const look = { interiorFill: 0.16, edgeGlowPx: 1.6 }
  yield* spawnBlock([0, 0.07, -14.4], [17.8, 0.14, 4.4], [0.22, 0.85, 0.92, 0.78], 0.42, look)
  // Stage 0 stands at x = -7.5 and stage 5 at 7.5, so the row is centred on the plate.
  const nodes = yield* Effect.forEach(stages, ({ id, archetype }, index) =>
    spawnComputeNodeGlyph({
      label: `surgery.pipeline.stage.${id}`,
      position: placeOf(index, 0.14),
      scale: [0.62, 0.82, 0.62],
      archetype,
      status: 'online',
      load: 0.65,
      sparkRate: 1.3,
      phaseSeed: index,
      plinthRings: [{ fraction: 0.85, highlight: id === 'train' }],
    }),
  )
  // Leaving out the first stage gives five links, but index still counts from 0: link 0 runs from
  // stage 0 to stage 1. The link into stage n is therefore links[n - 1], which update relies on.
  const links = yield* Effect.forEach(stages.slice(1), (_, index) =>
    spawnLink({
      id: `surgery.pipeline.link.${index}-${index + 1}`,
      from: placeOf(index, 0.95),
      to: placeOf(index + 1, 0.95),
      arcHeight: 0.82,
      rgba: [0.22, 0.85, 0.94, 0.92],
      glowPx: 2,
      light: 0.72,
      packetStream,
      packetRate: 3.6,
      packetSpeed: 4.5,
      packetSize: 0.14,
      packetShape: index % 2 === 0 ? 'chevron' : 'diamond',
    }),
  )
  // Under the audit: closed while nothing of the tests has reached the training.
  const shield = yield* spawnRingCylinder({
    label: 'surgery.pipeline.exposure-shield',
    position: [-1.5, 0.18, -14.05],
    segments: 24,
    rings: 2,
    radius: 1.12,
    ringHeight: 0.12,
    ringGap: 0.08,
    segmentThickness: 0.08,
    maxSnapshots: 2,
  })

  const section: SurgerySceneSection = {
    entities: stages.map(({ id, name }, index): SurgerySceneEntity => {
      // Takes x and z from the node's own place, so the click box stays around it; the height of 0
      // is dropped.
      const [x, , z] = placeOf(index, 0)
      return {
        key: `pipeline.${id}`,
        entityId: nodes[index]!.entityId,
        focus: 'pipeline',
        stageId: id,
        label: name,
        anchor: [x, 1.55, z],
        min: [x - 1, 0, z - 1],
        max: [x + 1, 2.4, z + 1],
        summarize({ pipeline }) {
          const stage = pipeline.stages.find((stage) => stage.id === id)
          const value = stage ? `${stage.status.toUpperCase()} · ${stage.metric}` : 'Idle'
          return { subtitle: `Stage ${index + 1} · ${name}`, value }
        },
      }
    }),
    update({ pipeline }, { elapsed, selectedKey }) {
      nodes.forEach((node, index) => {
        // When the snapshot has fewer stages, the rest are shown idle with a progress of 0.2. The
        // defaults also apply to a single field that is undefined.
        const { status = 'idle', progress = 0.2 } = pipeline.stages[index] ?? {}
        const isRunning = status === 'running'
        node.setStatus(NODE_STATUS[status])
        // A running stage swings about 0.45 and ignores its progress. The wave would go from 0.1
        // to 0.8, so the clamp cuts its troughs off at 0.2, and adding index puts neighbours out
        // of step. The other stages show their progress, but at least 0.15.
        node.setLoad(
          isRunning
            ? clampNumber(0.45 + 0.35 * Math.sin(2.6 * elapsed + index), 0.2, 0.95)
            : clampNumber(progress, 0.15, 1),
        )
        node.setSelected(selectedKey === `pipeline.${stages[index]!.id}`)
        // Stage 0 has no link before it: links[-1] is undefined, and the optional call skips it.
        links[index - 1]?.setState(LINK_STATE[status])
      })
      const { exposureClean } = pipeline
      // The phase moves on in either state. exposureClean decides the other two values: 1 and 1,
      // or 0.35 and 0.
      shield.updateRing(exposureClean ? 1 : 0.35, fract01(0.18 * elapsed), exposureClean ? 1 : 0)
    },
  }
  return section
})
