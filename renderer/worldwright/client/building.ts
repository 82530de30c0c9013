/*
 * Turns what the player does into commands or into changes of the session's own state. Choosing a
 * slot and opening a chest only patch that state, while whatever changes the world goes through
 * dispatchCommand, together with the fields from cmdMeta. The world itself is only read here, to
 * find a duplicate or a chest. Where there is nothing to act on, the player gets a warning and no
 * command is sent.
 */
import type { WorldPiece } from '../world/model.ts'
import { cmdMeta, dispatchCommand } from './dispatch.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'

/** What a player does with their hands. */

/** The build bar, from key 1 on. */
export const WorldwrightHotbarSlots = [
  { kind: 'hab_wall', label: '1 Hab Wall' },
  { kind: 'solar_panel', label: '2 Solar' },
  { kind: 'chest', label: '3 Chest' },
  { kind: 'beacon', label: '4 Beacon' },
  { kind: 'bridge', label: '5 Bridge' },
  { kind: 'battery_pedestal', label: '6 Battery' },
] as const

const PLACE_DISTANCE = 2.6
/** Pieces stand on a grid, so that walls meet. */
const snapped = (value: number) => Math.round(value * 2) / 2 + 0

export function selectSlot(session: WorldwrightSession, slot: number): void {
  // Kept within the bar: 9 chooses the last slot, 5, and -1 the first.
  session.patch({ selectedSlot: Math.min(WorldwrightHotbarSlots.length - 1, Math.max(0, slot)) })
}

/** In front of the player, on the ground. */
export function placeSelectedPiece(session: WorldwrightSession, yaw: number): void {
  const { kind } = WorldwrightHotbarSlots[session.state.selectedSlot] ?? WorldwrightHotbarSlots[0]
  // Stands in while the session has no player yet.
  const me = session.me ?? { x: 0, z: 3 }
  // A yaw of 0 looks towards negative z. From (0, 3) the piece would stand at z = 0.4, which the
  // grid moves to 0.5.
  const [x, z] = [snapped(me.x - Math.sin(yaw) * PLACE_DISTANCE), snapped(me.z - Math.cos(yaw) * PLACE_DISTANCE)]
  // All four have to match. Another kind on the same spot, or the same kind turned otherwise,
  // isn't a duplicate.
  const isSame = (piece: WorldPiece) => piece.kind === kind && piece.x === x && piece.z === z && piece.rotY === yaw
  if ([...session.world.pieces.values()].some(isSame)) {
    session.notify('The same stands there already', 'warn')
    return
  }
  // The id is made here, before the command goes out, and begins with the kind. Chests are placed
  // locked.
  dispatchCommand(session, {
    kind: 'PlacePiece',
    ...cmdMeta(session),
    pieceId: randomPrefixedId(kind),
    pieceKind: kind,
    x,
    z,
    rotY: yaw,
    lockedChest: kind === 'chest',
  })
}

export function breakTargetedPiece(session: WorldwrightSession): void {
  const { targetedPieceId: pieceId } = session.state
  if (!pieceId) session.notify('Walk near a block or chest to break it', 'warn')
  else dispatchCommand(session, { kind: 'BreakPiece', ...cmdMeta(session), pieceId })
}

/** The chest within reach, else the first one of the world. */
export function openNearestChest(session: WorldwrightSession): void {
  const { chests } = session.world
  const { targetedPieceId = '' } = session.state
  // The target may be a wall or a lamp, which `chests` doesn't hold. A Map keeps the order of
  // insertion, so the first key is the chest that was entered first.
  const activeChestId = chests.has(targetedPieceId) ? targetedPieceId : chests.keys().next().value
  // Patched in one go, so the panel never opens without its chest.
  if (activeChestId) session.patch({ activeChestId, openPanel: 'chest' })
  else session.notify('No chest yet. Press 3, then Place.', 'warn')
}

export function chestPut(
  session: WorldwrightSession,
  pieceId: string,
  itemId: string,
  itemName: string,
  qty = 1,
): void {
  // The name goes along only when something is put in; chestTake names the item by its id alone.
  dispatchCommand(session, { kind: 'ChestPut', ...cmdMeta(session), pieceId, itemId, itemName, qty })
}

export function chestTake(session: WorldwrightSession, pieceId: string, itemId: string, qty = 1): void {
  dispatchCommand(session, { kind: 'ChestTake', ...cmdMeta(session), pieceId, itemId, qty })
}

export function chestToggleLock(session: WorldwrightSession, pieceId: string, locked: boolean): void {
  // `locked` is the state that is wanted, not a request to flip whatever it is now.
  dispatchCommand(session, { kind: 'ChestToggleLock', ...cmdMeta(session), pieceId, locked })
}
