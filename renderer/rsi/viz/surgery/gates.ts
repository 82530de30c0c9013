/*
 * Shows admission as a circle of pillars, one for each gate card, linked to a core in the middle.
 * Seven gates are built at the start, and those without a card in the current snapshot are shrunk
 * to almost nothing. On an update the core and its ring are set from admissionPassed, and then
 * each gate reads its own card. A gate keeps its place and its reach in closure variables that the
 * getters of its entity read, so labels and click boxes follow the pillar when the number of cards
 * changes.
 */
import { Effect } from 'effect'
import { FAULT_RED } from '#gx3d/core/hud-theme.ts'
import { clampNumber, fract01, type Rgba, type Vec3 } from '#gx3d/core/numbers.ts'
import { spawnComputeNodeGlyph } from '#gx3d/kit/compute-node/compute-node-glyph.ts'
import type { DataPacketStream } from '#gx3d/kit/conduit/packet-stream.ts'
import type { ConduitState } from '#gx3d/kit/conduit/strokes.ts'
import { spawnRingCylinder } from '#gx3d/kit/fields/ring-cylinder.ts'
import { onCircle } from '#gx3d/kit/stroke-pen.ts'
import type { SurgeryGateCard } from '#shared/surgery/gate-cards.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { PASS_GREEN, spawnBlock, spawnLink } from '../scene-parts.ts'
import type { SceneMoment } from '../scene-section.ts'
import type { SurgerySceneEntity, SurgerySceneSection } from './section.ts'

type GateStatus = SurgeryGateCard['status']

const MIDDLE: Vec3 = [12.5, 0, 0]
const RING_RADIUS = 3.45
const PILLAR_HEIGHT = 2.2
const MOST_GATES = 7
/** Height at which the links begin and end. */
const LINK_Y = 1.15

/**
 * A warning is shown like an idle gate, here, in EDGE_LIGHT and in the grey of the pillar. The
 * word itself appears in the summary.
 */
const LINK_STATE: Readonly<Record<GateStatus, ConduitState>> = {
  fail: 'error',
  pass: 'active',
  warn: 'idle',
  idle: 'idle',
}
const EDGE_LIGHT: Readonly<Record<GateStatus, number>> = { fail: 1.05, pass: 0.78, warn: 0.35, idle: 0.35 }

/** The first gate stands at the back. */
const placeOf = (gate: number, gates: number): Vec3 =>
  onCircle(MIDDLE, RING_RADIUS, ((gate - 1) / gates) * 2 * Math.PI - Math.PI / 2)

/** One gate: a pillar that is as high and full as its result, and the link to the core. */
const buildGate = Effect.fnUntraced(function* (gate: number, packetStream: DataPacketStream) {
  const key = `gates.g${gate}`
  // x and z belong to the count held in gates further down, and they change together. If one
  // changed without the other, the pillar, its link and its click box would no longer be moved
  // when they have to be.
  let [x, , z] = placeOf(gate, MOST_GATES)
  const look = { interiorFill: 0.85, edgeCorePx: 0.9, edgeGlowPx: 2.2, label: `surgery.gates.pillar.${gate}` }
  // A middle at 1.24 puts the foot at 1.24 - 1.1 = 0.14, which is the top of the floor plate.
  const pillar = yield* spawnBlock([x, 1.24, z], [0.92, PILLAR_HEIGHT, 0.92], [0.22, 0.88, 0.68, 0.94], 0.72, look)
  const core: Vec3 = [MIDDLE[0], LINK_Y, MIDDLE[2]]
  const link = yield* spawnLink({
    id: `surgery.gates.conduit.${gate}`,
    from: [x, LINK_Y, z],
    to: core,
    arcHeight: 0.58,
    rgba: [0.22, 0.88, 0.68, 0.92],
    light: 0.72,
    packetStream,
    packetRate: 2.8,
    packetShape: 'diamond',
    packetSpeed: 4.2,
    packetSize: 0.12,
  })
  let gates = MOST_GATES
  /** How far clicks find it from its middle: not at all while there is no such gate. */
  let reach = 0

  const entity: SurgerySceneEntity = {
    key,
    entityId: pillar.entityId,
    focus: 'gates',
    gateNumber: gate,
    label: `Gate ${gate}`,
    // Read anew each time: the pillars move closer together when there is one more.
    get anchor(): Vec3 {
      return [x, 2.35, z]
    },
    get min(): Vec3 {
      return [x - reach, 0.1, z - reach]
    },
    get max(): Vec3 {
      return [x + reach, 2.5, z + reach]
    },
    summarize(snapshot) {
      // Gates are numbered from 1, the cards in the list from 0.
      const card = snapshot.gates[gate - 1]
      if (!card) return { subtitle: `Gate ${gate}`, value: 'Idle' }
      const { label, headline, status, observedText } = card
      return { subtitle: `${label} · ${headline}`, value: `${status.toUpperCase()} · ${observedText}` }
    },
  }

  const show = (card: SurgeryGateCard, { selectedKey }: SceneMoment) => {
    const isSelected = selectedKey === key
    // Runs from 0.6475 to 1.2, so a result of 0 still leaves a pillar to see. A fill of 0.5 gives
    // 0.875, which makes the pillar 1.925 high.
    const height = 0.55 + 0.65 * clampNumber(card.fill, 0.15, 1)
    const grey: Rgba = [0.46, 0.48, 0.54, 0.82]
    // The middle has to move with the height, or the foot would leave the plate. For a height of
    // 0.875 it goes to 0.14 + 1.1 × 0.875 = 1.1025, and the foot stays at 0.14.
    pillar.setPosition(x, 0.14 + (PILLAR_HEIGHT / 2) * height, z)
    pillar.setScale(1, height, 1)
    pillar.setInteriorFill(clampNumber(card.fill, 0.12, 1))
    const rgba = card.status === 'fail' ? FAULT_RED : card.status === 'pass' ? PASS_GREEN : grey
    pillar.setEdgeRgba(rgba)
    pillar.setFillRgba(rgba)
    // Selection goes before status: 1.2 is brighter than even the 1.05 of a failed gate.
    pillar.setEdgeLight(isSelected ? 1.2 : EDGE_LIGHT[card.status])
    pillar.setHighlighted(isSelected)
    link.setState(LINK_STATE[card.status])
  }

  return {
    entity,
    update(snapshot: SurgeryStudioSnapshot, moment: SceneMoment) {
      const card = snapshot.gates[gate - 1]
      link.strokeBatch.setVisible(card !== undefined)
      // Set before the early return, so that a gate which loses its card also loses the width of
      // its click box.
      reach = card ? 0.65 : 0
      if (!card) {
        // x, z and the count are left as they are here, so they still fit each other when the card
        // comes back.
        pillar.setScale(0.001, 0.001, 0.001)
        link.setState('idle')
        return
      }
      // The circle is divided anew only when the number of cards changes. Gate 4 of 6 stands half
      // a turn from gate 1, gate 4 of 7 just 3/7 of a turn. This must come before show, which puts
      // the pillar at x and z.
      if (gates !== snapshot.gates.length) {
        gates = snapshot.gates.length
        ;[x, , z] = placeOf(gate, gates)
        link.setEndpoints([x, LINK_Y, z], core)
      }
      show(card, moment)
    },
  }
})

/** What an adapter has to pass before it is let in. One failed gate keeps the core shut. */
export const buildGates = Effect.fnUntraced(function* (packetStream: DataPacketStream) {
  const look = { interiorFill: 0.14, edgeGlowPx: 1.6 }
  yield* spawnBlock([12.5, 0.07, 0], [9.4, 0.14, 9.4], [0.22, 0.85, 0.92, 0.78], 0.42, look)
  const core = yield* spawnComputeNodeGlyph({
    label: 'surgery.gates.admission-core',
    position: [12.5, 0.14, 0],
    scale: [0.76, 1.05, 0.76],
    archetype: 'unified',
    status: 'online',
    load: 0.85,
    sparkRate: 1.6,
    plinthRings: [{ fraction: 1, highlight: true }],
  })
  const ring = yield* spawnRingCylinder({
    label: 'surgery.gates.admission-ring',
    position: [12.5, 0.18, 0],
    segments: 28,
    rings: 2,
    radius: 1.48,
    ringHeight: 0.12,
    ringGap: 0.06,
    segmentThickness: 0.1,
    maxSnapshots: 3,
  })
  // The list of entities is put together once, so the greatest number of gates is spawned in
  // advance and update decides which of them can be seen. keys() counts from 0, hence the + 1.
  const gates = yield* Effect.forEach(Array(MOST_GATES).keys(), (index) => buildGate(index + 1, packetStream))

  const section: SurgerySceneSection = {
    entities: [
      {
        key: 'gates.core',
        entityId: core.entityId,
        focus: 'gates',
        label: 'Admission Core',
        anchor: [12.5, 1.8, 0],
        min: [11.2, 0, -1.3],
        max: [13.8, 2.6, 1.3],
        summarize: ({ admissionPassed }) => ({
          subtitle: 'Fail-Closed Gate 1–6 Vault',
          value: admissionPassed ? 'ADMITTED · ready for --lora' : 'LOCKED · admission refused',
        }),
      },
      ...gates.map(({ entity }) => entity),
    ],
    update(snapshot, moment) {
      // Admission comes ready-made from the snapshot and isn't worked out from the cards here.
      const { admissionPassed: isOpen } = snapshot
      core.setStatus(isOpen ? 'online' : 'stale')
      core.setLoad(isOpen ? 0.92 : 0.18)
      core.setSelected(moment.selectedKey === 'gates.core')
      // While the core is locked the ring gets 0.28 and its phase stands still at 0. Once it is
      // open the phase runs from 0 to 1 each time elapsed grows by 6.25.
      ring.updateRing(isOpen ? 1 : 0.28, isOpen ? fract01(0.16 * moment.elapsed) : 0, isOpen ? 1 : 0)
      for (const gate of gates) gate.update(snapshot, moment)
    },
  }
  return section
})
