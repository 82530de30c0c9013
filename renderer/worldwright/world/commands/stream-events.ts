import { roundToHundredths } from '../../sim/rounding.ts'
import type { WorldCommandOf } from '../commands.ts'
import type { ContentPack, StreamChatMessage, WorldPiece, WorldState } from '../model.ts'
import { sampleTerrainHeight } from '../terrain.ts'
import { accepted, bumped, type CommandResult, refused, withEntry } from './verdict.ts'

type StreamEvent = WorldCommandOf<'TriggerStreamEvent'>

const TRIGGER_COOLDOWN_MS = 4000
const SENDER_COOLDOWN_MS = 8000
const CHAT_LINES_KEPT = 50
/** Turns that never meet again spread drops evenly around the middle. */
const GOLDEN_ANGLE = 2.39996

/** The chat with one line more. The oldest lines go. */
export const withChatLine = (chat: readonly StreamChatMessage[], line: StreamChatMessage) =>
  [...chat, line].slice(-CHAT_LINES_KEPT)

/** Somebody in a stream's chat changes the world. They need no seat in it. */
export function triggerStreamEvent(state: WorldState, command: StreamEvent, contentPack: ContentPack): CommandResult {
  const { commandId, source, channel, sender, badge, text, trigger, wallTimeMs } = command
  const { manifest, lastTriggerByKindMs, lastTriggerBySenderMs } = state
  const senderKey = sender.toLowerCase()
  if (manifest.triggersPaused) return refused(state, 'Stream triggers are currently paused (Panic Pause).')
  if (wallTimeMs - (lastTriggerByKindMs.get(trigger) ?? 0) < TRIGGER_COOLDOWN_MS) {
    return refused(state, `Cooldown active for ${trigger}`)
  }
  if (wallTimeMs - (lastTriggerBySenderMs.get(senderKey) ?? 0) < SENDER_COOLDOWN_MS) {
    return refused(state, `User cooldown active for ${sender}`)
  }

  const said = { source, channel, sender, ...(badge !== undefined && { badge }), text }
  const line: StreamChatMessage = { id: commandId, ...said, triggeredEvent: trigger, wallTimeMs }
  const effect = effects[trigger](state, command, contentPack)
  const next: WorldState = {
    ...state,
    ...effect.changes,
    manifest: { ...bumped(state, command), ...effect.settings },
    streamChat: withChatLine(state.streamChat, line),
    lastTriggerByKindMs: new Map(lastTriggerByKindMs).set(trigger, wallTimeMs),
    lastTriggerBySenderMs: new Map(lastTriggerBySenderMs).set(senderKey, wallTimeMs),
  }
  return accepted(
    next,
    {
      action: 'TriggerStreamEvent',
      by: { actorId: `stream:${sender}`, actorName: sender, wallTimeMs },
      targetId: effect.piece?.id ?? commandId,
      at: effect.piece,
      summary: effect.summary,
      after: { trigger, channel },
    },
    'supply_drop',
  )
}

interface Effect {
  readonly summary: string
  readonly piece?: WorldPiece
  readonly changes?: Partial<Pick<WorldState, 'pieces' | 'chests'>>
  readonly settings?: Partial<WorldState['manifest']>
}

const effects: Readonly<
  Record<StreamEvent['trigger'], (state: WorldState, command: StreamEvent, contentPack: ContentPack) => Effect>
> = {
  '!drop'(state, command) {
    const { sender, commandId } = command
    const before = state.pieces.size
    const angle = (before * GOLDEN_ANGLE) % (2 * Math.PI)
    const radius = 3.5 + (before % 4) * 1.3
    const piece = {
      ...gift(state, command, `drop-${commandId}`, Math.cos(angle) * radius, Math.sin(angle) * radius),
      kind: 'supply_crate' as const,
      ownerName: `Stream Drop (${sender})`,
      colorHex: '#38e8ff',
    }
    const chest = {
      pieceId: piece.id,
      label: `Supply Drop from ${sender}`,
      ownerActorId: piece.ownerActorId,
      ownerName: sender,
      locked: false,
      items: [
        { itemId: 'battery_cell', name: 'Battery Cell', qty: 3 },
        { itemId: 'power_core', name: 'Power Core', qty: 2 },
      ],
    }
    return {
      piece,
      summary: `${sender} dropped a Supply Crate at (${piece.x}, ${piece.z})`,
      changes: {
        pieces: withEntry(state.pieces, piece.id, piece),
        chests: withEntry(state.chests, piece.id, chest),
      },
    }
  },
  '!lowgrav'({ manifest }, { sender }, { defaultModPackId, alternateModPackId }) {
    const modPackId = manifest.modPackId === alternateModPackId ? defaultModPackId : alternateModPackId
    return { settings: { modPackId }, summary: `${sender} toggled gravity mode -> ${modPackId}` }
  },
  '!night'({ manifest }, { sender }) {
    const nightMode = !manifest.nightMode
    return { settings: { nightMode }, summary: `${sender} toggled Mars ${nightMode ? 'Night' : 'Day'}` }
  },
  '!solar'(state, command) {
    const { sender, commandId } = command
    const piece = {
      ...gift(state, command, `stream-solar-${commandId}`, -7 + (state.pieces.size % 5) * 3, -7),
      kind: 'solar_panel' as const,
      ownerName: `Stream (${sender})`,
    }
    return {
      piece,
      summary: `${sender} deployed a bonus Solar Panel`,
      changes: { pieces: withEntry(state.pieces, piece.id, piece) },
    }
  },
}

/** What a gift from the chat has in common: it stands on the ground and belongs to the world's owner. */
function gift({ manifest }: WorldState, { wallTimeMs }: StreamEvent, id: string, wantedX: number, wantedZ: number) {
  const [x, z] = [roundToHundredths(wantedX), roundToHundredths(wantedZ)]
  const y = sampleTerrainHeight(manifest.seed, x, z, manifest.generatorVersion)
  return { id, x, y, z, rotY: 0, ownerActorId: manifest.ownerActorId, createdAtMs: wallTimeMs }
}
