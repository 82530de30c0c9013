/*
 * Draws the floor and the model: a spine of slabs for its layers, and to one side the parts that
 * stay frozen. buildSurface spawns the packet stream before the frozen parts, which need it for
 * their link, and returns it along with the section for others to use. On an update the spine
 * works its boxes out anew from the snapshot's layers, and then the frozen parts take up the alarm
 * and the chosen arm. The section remembers the id of the arm shown last, so that the floor pulses
 * when the choice changes.
 */
import { Effect } from 'effect'
import { clampNumber, clampUnit, type Rgba } from '#gx3d/core/numbers.ts'
import { World } from '#gx3d/core/world.ts'
import { spawnComputeNodeGlyph } from '#gx3d/kit/compute-node/compute-node-glyph.ts'
import { type DataPacketStream, spawnDataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import { spawnExpertField } from '#gx3d/kit/fields/expert-field.ts'
import { spawnGridPlane } from '#gx3d/kit/grid-plane.ts'
import { ACCENT_CYAN } from '#gx3d/kit/palette.ts'
import type { SurgeryArmId } from '#shared/surgery/arms.ts'
import type { SurgeryLayer } from '#shared/surgery/layer-map.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { type SceneBox, spawnBlock, spawnLink, spawnSceneBoxes } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import type { SurgerySceneSection } from './section.ts'

/**
 * The number of boxes set aside for slabs, and again for locks; the spine cuts its list of layers
 * to it.
 */
const MAX_LAYERS = 62
/**
 * The head that guesses ahead is selected by this layer number. It has a node of its own, and the
 * spine leaves layers of its kind out.
 */
const MTP_LAYER = 40

/** The spine reaches so far to either side. */
const SPINE_END_Z = 6.2

/** A layer that changes by this much has its full height. */
const FULL_DELTA = 0.025

const ALERT_RED: Rgba = [0.95, 0.24, 0.22, 1]

/** The experts that light up when an adapter touches what it must not. */
const ALARMED_EXPERTS = [0, 32, 64, 128, 192, 240]
/**
 * One weight for each expert above, matched by place, so the two lists must stay equally long.
 */
const ALARM_WEIGHTS = [0.9, 0.85, 0.8, 0.9, 0.85, 0.8]

/** A slab for each layer, as high as the adapter changes it, and beside it the lock on its gate. */
const buildSpine = Effect.gen(function* () {
  const world = yield* World
  const plate = yield* spawnBlock([0, 0.06, 0], [3.2, 0.12, 14], [0.22, 0.84, 0.92, 0.86], 0.44, { interiorFill: 0.18 })
  // Stands for the spine as a whole: its id goes to both sets of boxes and is the one that the
  // spine's entity is known by.
  const anchor = yield* world.spawnScoped({ transform: { position: [0, 0.55, 0] } })
  const showLayers = yield* spawnSceneBoxes('surgery.surface.layers', MAX_LAYERS, anchor.id)
  const showLocks = yield* spawnSceneBoxes('surgery.surface.gatelocks', MAX_LAYERS, anchor.id)

  return {
    entityId: anchor.id,
    update({ layers, protectEditedPreview }: SurgeryStudioSnapshot, moment: SceneMoment) {
      plate.setHighlighted(moment.selectedKey === 'surface.spine')
      // The mtp layers are taken out before the cut, or they would use up some of the 62 places.
      // From here on a slab's place can differ from its layerIndex, so positions go by place and
      // selection by layerIndex.
      const shown = layers.filter(({ layerKind }) => layerKind !== 'mtp').slice(0, MAX_LAYERS)
      // Spreads the slabs evenly from 6.2 to -6.2: 62 of them lie 12.4 / 61, or about 0.203,
      // apart. A single layer would mean dividing by 0, hence the fixed 0.3.
      const pitch = shown.length > 1 ? (2 * SPINE_END_Z) / (shown.length - 1) : 0.3
      // 62 slabs are about 0.126 deep, and with 32 the upper bound of 0.24 applies. The depth
      // stays below the pitch throughout, so neighbours don't touch.
      const depth = clampNumber(0.62 * pitch, 0.11, 0.24)
      const zOf = (place: number) => SPINE_END_Z - place * pitch
      showLayers(shown.map((layer, place) => slabOf(layer, zOf(place), depth, protectEditedPreview, moment)))
      // A lock takes the z of its slab and is a fifth less deep. A frozen gate gives a dark one,
      // an open gate a bright red one.
      showLocks(
        shown.map(({ gateFrozen }, place) => ({
          center: [-1.26, 0.26, zOf(place)],
          size: [0.18, 0.26, 0.8 * depth],
          rgba: gateFrozen ? [0.22, 0.24, 0.29, 0.9] : ALERT_RED,
          intensity: gateFrozen ? 0.22 : 1.1,
        })),
      )
    },
  }
})

function slabOf(
  layer: SurgeryLayer,
  z: number,
  depth: number,
  isProtected: boolean,
  { selectedLayer }: SceneMoment,
): SceneBox {
  const isSelected = layer.layerIndex === selectedLayer
  const change = clampUnit(layer.meanRelDelta / FULL_DELTA)
  // An edited slab grows from 0.42 to 1.57 with its change: a meanRelDelta of 0.0125 is half of
  // FULL_DELTA and gives 0.42 + 0.575 = 0.995. One that isn't edited stays at 0.24 whatever its
  // delta. Selection adds 0.28 or 0.16.
  const height = layer.edited ? 0.42 + 1.15 * change + (isSelected ? 0.28 : 0) : 0.24 + (isSelected ? 0.16 : 0)
  const rgba = slabColor(layer, isProtected)
  const size = [hasAttention(layer) ? 2.28 : 1.72, height, depth] as const
  // Raising the middle by half the height keeps the foot at 0.14, however high the slab is.
  return { center: [0, 0.14 + height / 2, z], size, rgba, intensity: change, isSelected }
}

/**
 * The first test that holds wins, so a layer whose gate isn't frozen is red whether or not it is
 * edited. isProtected makes a difference just for edited layers without attention.
 */
function slabColor(layer: SurgeryLayer, isProtected: boolean): Rgba {
  if (!layer.gateFrozen) return ALERT_RED
  if (!layer.edited) return [0.26, 0.28, 0.33, 0.92]
  if (hasAttention(layer)) return [0.22, 0.94, 0.74, 1]
  return isProtected ? [0.36, 0.88, 1, 1] : ACCENT_CYAN
}

const hasAttention = ({ layerKind }: SurgeryLayer): boolean => layerKind === 'qsa' || layerKind === 'mla'

/** What stays as it is: the experts, the shared one, and the head that guesses ahead. */
const buildFrozenParts = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const look = { interiorFill: 0.12, edgeCorePx: 0.6, edgeGlowPx: 1.4 }
  const plate = yield* spawnBlock([5.2, 0.07, 0.2], [4.8, 0.14, 4.8], [0.68, 0.72, 0.78, 0.68], 0.34, look)
  // 16 by 16 makes 256 pillars, so the numbers in ALARMED_EXPERTS have to stay below 256.
  const experts = yield* spawnExpertField({
    label: 'surgery.surface.moe-frozen',
    position: [5.2, 0.16, 0.2],
    rows: 16,
    cols: 16,
    monochrome: true,
    cellSpacingX: 0.26,
    cellSpacingZ: 0.26,
    pillarWidth: 0.17,
    minHeight: 0.14,
    maxHeight: 0.9,
  })
  yield* spawnComputeNodeGlyph({
    label: 'surgery.surface.shared-frozen',
    position: [2.65, 0.12, 0.2],
    scale: [0.46, 0.62, 0.46],
    archetype: 'unified',
    status: 'online',
    load: 0.16,
    sparkRate: 0.3,
    plinthRings: [{ fraction: 1 }],
  })
  const mtp = yield* spawnComputeNodeGlyph({
    label: 'surgery.surface.mtp-frozen',
    position: [3.55, 0.12, -5.65],
    scale: [0.56, 0.72, 0.56],
    archetype: 'unified',
    status: 'online',
    load: 0.62,
    sparkRate: 1.4,
    plinthRings: [{ fraction: 0.87, highlight: true }, { fraction: 1 }],
  })
  // Begins at z = -6.2, the end of the spine where the last slab stands.
  const link = yield* spawnLink({
    id: 'surgery.surface.mtp-link',
    from: [0.85, 0.85, -6.2],
    to: [3.55, 0.9, -5.65],
    arcHeight: 0.75,
    rgba: [0.2, 0.88, 0.66, 0.9],
    corePx: 0.9,
    glowPx: 1.9,
    light: 0.68,
    packetStream,
    packetRate: 3.2,
    packetShape: 'chevron',
    packetSpeed: 4.4,
    packetSize: 0.13,
  })

  return {
    plateId: plate.entityId,
    mtpId: mtp.entityId,
    update(snapshot: SurgeryStudioSnapshot, { dt, elapsed, selectedKey, selectedLayer }: SceneMoment) {
      const { hasMoeOrGateEdits } = snapshot
      plate.setHighlighted(selectedKey === 'surface.moe')
      // The two lists stay the same, and the count switches the alarm: six experts or none.
      experts.updateRouting(ALARMED_EXPERTS, ALARM_WEIGHTS, hasMoeOrGateEdits ? ALARMED_EXPERTS.length : 0)
      // dt goes in multiplied by 1000 but elapsed as it is, so the two arguments are not in the
      // same unit.
      experts.stepDecay(dt * 1000, elapsed)
      // Without an arm the load rests at the lower bound of 0.15, while the summary reads 0.0%.
      mtp.setLoad(clampNumber(selectedArm(snapshot)?.mtpAcceptRate ?? 0, 0.15, 1))
      // It can be selected in two ways: through its own key, or because layer 40 is the selected
      // layer.
      mtp.setSelected(selectedKey === 'surface.mtp' || selectedLayer === MTP_LAYER)
      link.setState(hasMoeOrGateEdits ? 'error' : 'active')
    },
  }
})

/**
 * Falls back on the first arm when the chosen id isn't in the list. With no arms at all the result
 * is undefined, which both callers turn into a rate of 0.
 */
const selectedArm = ({ arms, selectedArmId }: SurgeryStudioSnapshot) =>
  arms.find(({ armId }) => armId === selectedArmId) ?? arms[0]

/** The floor, and the model itself. The other sections send their packets through its stream. */
export const buildSurface = Effect.gen(function* () {
  const floor = yield* spawnGridPlane({
    minorSpacing: 2,
    majorEvery: 4,
    minorLight: 0.05,
    majorLight: 0.13,
    fogStart: 14,
    fogEnd: 52,
    color: [0.34, 0.58, 0.72, 1],
    maxPulseRings: 12,
  })
  const packetStream = yield* spawnDataPacketStream({ capacity: 768, label: 'surgery.packets' })
  const spine = yield* buildSpine
  const frozen = yield* buildFrozenParts(packetStream)
  // Starts as null, so the first update with a chosen arm already sets off a pulse.
  let shownArmId: SurgeryArmId | null = null

  const section: SurgerySceneSection = {
    entities: [
      {
        key: 'surface.spine',
        entityId: spine.entityId,
        focus: 'surface',
        label: 'Attention Spine',
        anchor: [0, 1.35, 0],
        min: [-1.45, 0.1, -6.6],
        max: [1.45, 2.4, 6.6],
        summarize: ({ baseModelName, editedTensorCount, frozenTensorCount }) => ({
          subtitle: `${baseModelName} · Attention-Only LoRA`,
          value: `${editedTensorCount} edited attn · ${frozenTensorCount} frozen`,
        }),
      },
      {
        key: 'surface.moe',
        entityId: frozen.plateId,
        focus: 'surface',
        label: 'Frozen 256 MoE',
        anchor: [5.2, 0.9, 0.2],
        min: [2.8, 0, -2.2],
        max: [7.6, 1.2, 2.6],
        summarize: () => ({ subtitle: 'Byte-Identical MoE Vault', value: '256 routed + 1 shared · ΔW = 0.0000%' }),
      },
      {
        key: 'surface.mtp',
        entityId: frozen.mtpId,
        focus: 'surface',
        layerIndex: MTP_LAYER,
        label: 'Untouched MTP',
        anchor: [3.55, 1.25, -5.65],
        min: [2.65, 0, -6.55],
        max: [4.45, 2.2, -4.75],
        summarize: (snapshot) => ({
          subtitle: 'blk.40.nextn Speculative Head',
          value: `Byte-identical · ${((selectedArm(snapshot)?.mtpAcceptRate ?? 0) * 100).toFixed(1)}% K=1 accept`,
        }),
      },
    ],
    update(snapshot, moment) {
      spine.update(snapshot, moment)
      frozen.update(snapshot, moment)
      // This return has to come after the two updates, which are needed even when the arm stays
      // the same. The new id is stored before the pulse, or the next update would set off another.
      if (snapshot.selectedArmId === shownArmId) return
      shownArmId = snapshot.selectedArmId
      floor.triggerPulseRing(0, 0, ACCENT_CYAN)
    },
  }
  return { ...section, packetStream }
})
