import { applyAccessGateKicks, withoutSeats } from '../access-gate.ts'
import type { WorldCommandOf } from '../commands.ts'
import { resolveModPack } from '../content-pack.ts'
import type { ContentPack, WorldRole, WorldState } from '../model.ts'
import { normalizeWorldSchedule } from '../open-hours.ts'
import { isWorldManager } from '../roles.ts'
import { addItemStack } from './item-stacks.ts'
import { accepted, bumped, type CommandResult, refused } from './verdict.ts'

const HISTORY_KEPT_WITH_SCHEDULE = 500

const onlyManagers = (state: WorldState, act: string) =>
  refused(state, `Only Owner or Co-Owner can ${act}.`, 'protected_buzz')

export function setAccessState(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'SetAccessState'>,
): CommandResult {
  const { accessState, kickNonOwners = true, actorName } = command
  const { manifest, players } = state
  if (!isWorldManager(role)) return onlyManagers(state, 'lock or open the world')
  const leaving = [...players.values()].filter((player) => player.connected && !isWorldManager(player.role))
  const kicked = accessState === 'locked' && kickNonOwners ? leaving.map(({ actorId }) => actorId) : []
  return accepted(
    { ...state, manifest: { ...bumped(state, command), accessState }, players: withoutSeats(players, kicked) },
    {
      action: 'SetAccessState',
      by: command,
      targetId: manifest.worldId,
      summary: `${actorName} set world access to ${accessState}`,
      before: { accessState: manifest.accessState },
      after: { accessState, kicked },
    },
    accessState === 'locked' ? 'lock_alarm' : 'unlock_chime',
    { kickedActors: kicked },
  )
}

/** Nobody has to leave, even when the world is closed from now on. Of the history only the newest part stays. */
export function applySetWorldSchedule(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'SetWorldSchedule'>,
): CommandResult {
  const { manifest } = state
  if (!isWorldManager(role)) return onlyManagers(state, 'update world open hours')
  const schedule = normalizeWorldSchedule(command.schedule)
  const accessState = command.activateScheduledAccess ? 'scheduled' : manifest.accessState
  return accepted(
    {
      ...state,
      manifest: { ...bumped(state, command), accessState, schedule },
      auditLog: state.auditLog.slice(1 - HISTORY_KEPT_WITH_SCHEDULE),
    },
    {
      action: 'SetWorldSchedule',
      by: command,
      targetId: manifest.worldId,
      summary: `${command.actorName} updated open hours (${schedule.timezone}, ${schedule.windows.length} windows)`,
      before: { accessState: manifest.accessState, schedule: manifest.schedule ?? null },
      after: { accessState, schedule },
    },
    'unlock_chime',
  )
}

export function setAccessGate(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'SetAccessGate'>,
): CommandResult {
  const { accessGate, kickIneligible = true } = command
  const { manifest } = state
  if (!isWorldManager(role)) return onlyManagers(state, 'update world access gate')
  const { kicked, nextPlayers } = applyAccessGateKicks(state, accessGate, kickIneligible)
  return accepted(
    { ...state, manifest: { ...bumped(state, command), accessGate }, players: nextPlayers },
    {
      action: 'SetAccessGate',
      by: command,
      targetId: manifest.worldId,
      summary: `${command.actorName} set access gate to ${accessGate.mode}`,
      before: { accessGate: manifest.accessGate },
      after: { accessGate, kicked },
    },
    accessGate.mode === 'open' ? 'unlock_chime' : 'lock_alarm',
    { kickedActors: kicked },
  )
}

/** Everybody gets the pack's items, unless they have some already. */
export function setModPack(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'SetModPack'>,
  contentPack: ContentPack,
): CommandResult {
  const { manifest } = state
  if (!isWorldManager(role)) return onlyManagers(state, 'toggle data-pack mods')
  const pack = resolveModPack(command.modPackId, contentPack, manifest.customModPacks)
  const players = new Map(state.players)
  for (const player of state.players.values()) {
    const missing = pack.customItems.filter(({ itemId }) => !player.inventory.some((stack) => stack.itemId === itemId))
    const inventory = missing.reduce(
      (carried, { itemId, name, qty }) => addItemStack(carried, itemId, name, qty),
      player.inventory,
    )
    players.set(player.actorId, { ...player, inventory })
  }
  return accepted(
    { ...state, manifest: { ...bumped(state, command), modPackId: pack.id }, players },
    {
      action: 'SetModPack',
      by: command,
      targetId: pack.id,
      summary: `${command.actorName} activated mod pack "${pack.name}"`,
      before: { modPackId: manifest.modPackId },
      after: { modPackId: pack.id },
    },
    'mod_toggle',
  )
}

/** Silent, and no part of the history: a streamer presses it in a hurry. */
export function setTriggersPaused(
  state: WorldState,
  role: WorldRole,
  { paused, wallTimeMs }: WorldCommandOf<'SetTriggersPaused'>,
): CommandResult {
  if (!isWorldManager(role)) return refused(state, 'Only Owner or Co-Owner can pause stream triggers.')
  const manifest = { ...state.manifest, triggersPaused: paused, updatedAtMs: wallTimeMs }
  return { state: { ...state, manifest }, ok: true }
}
