import type { AccessGate, PlayerState, WorldState } from './model.ts'
import { isWorldManager, roleOfActor } from './roles.ts'

/** Of a world that has none. */
export const defaultAccessGate: AccessGate = {
  mode: 'open',
  allowedHandles: [],
  allowGuestSeats: false,
  revokedActorIds: [],
}

/**
 * Who has to leave because of a gate. Managers always stay. With `checkEligibility` off only those leave whose seat was
 * taken away.
 */
export function gateIneligibleActors(
  ownerActorId: string,
  members: WorldState['members'],
  players: WorldState['players'],
  gate: AccessGate,
  checkEligibility = true,
): string[] {
  const hasList = gate.mode === 'allowlist' || (gate.mode === 'classroom_roster' && !gate.allowGuestSeats)
  const mayStay = ({ actorId, displayName }: PlayerState) =>
    !gate.revokedActorIds.includes(actorId) &&
    (!checkEligibility || !hasList || isHandleAllowed(gate.allowedHandles, displayName, actorId))
  return [...players.values()]
    .filter(({ connected, inReconnectHold }) => connected || inReconnectHold)
    .filter(({ actorId }) => !isWorldManager(roleOfActor({ manifest: { ownerActorId }, members }, actorId)))
    .filter((player) => !mayStay(player))
    .map(({ actorId }) => actorId)
}

export function applyAccessGateKicks(state: WorldState, gate: AccessGate, checkEligibility = true) {
  const { manifest, members, players } = state
  const kicked = gateIneligibleActors(manifest.ownerActorId, members, players, gate, checkEligibility)
  return { kicked, nextPlayers: withoutSeats(players, kicked) }
}

/** The players, some of them sent away. Their records stay. */
export function withoutSeats(players: WorldState['players'], actorIds: readonly string[]): WorldState['players'] {
  const next = new Map(players)
  for (const actorId of actorIds) {
    const player = next.get(actorId)
    if (player) next.set(actorId, { ...player, connected: false, inReconnectHold: false })
  }
  return next
}

/** An empty list lets nobody in. */
export function isHandleAllowed(allowed: readonly string[], displayName = '', actorId = ''): boolean {
  const handles = new Set(allowed.map(normalizeHandle).filter(Boolean))
  return handles.has(normalizeHandle(displayName)) || handles.has(normalizeHandle(actorId))
}

export const normalizeHandle = (handle: string) => handle.trim().replace(/^@+/, '').toLowerCase()
