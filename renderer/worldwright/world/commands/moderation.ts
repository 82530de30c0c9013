/*
 * Gives roles, bans people and takes back what they did. Each command checks the actor's role
 * first and then whether the target may be touched. Bans and rollbacks share rollbackActorActions,
 * whose result is laid over the state before the command's own changes are added. The answer
 * carries the number of undone acts and, for a ban, who has to be disconnected.
 */
import { withoutSeats } from '../access-gate.ts'
import type { WorldCommandOf } from '../commands.ts'
import type { WorldBan, WorldRole, WorldState } from '../model.ts'
import { isModeratorOrAbove, isWorldManager } from '../roles.ts'
import { rollbackActorActions } from './rollback.ts'
import { accepted, bumped, type CommandResult, refused, withEntry } from './verdict.ts'

export function setRole(state: WorldState, actorRole: WorldRole, command: WorldCommandOf<'SetRole'>): CommandResult {
  const { targetActorId, role, actorName } = command
  if (!isWorldManager(actorRole)) return refused(state, 'Only Owner or Co-Owner can manage roles.', 'protected_buzz')
  // Recognised by the id in the manifest, not by a role, so this holds for the owner's own
  // commands as well.
  if (targetActorId === state.manifest.ownerActorId) {
    return refused(state, "Cannot change the World Owner's role.", 'protected_buzz')
  }
  // Together with the check above this keeps the number of owners fixed: none can be made and none
  // can be demoted.
  if (role === 'owner') return refused(state, 'Cannot promote another member to Owner.')
  const member = state.members.get(targetActorId)
  if (!member) return refused(state, 'Member not found.')

  // The role is kept in the member's record and again in the player, and both must change
  // together. Somebody without a player just gets the new record.
  const player = state.players.get(targetActorId)
  return accepted(
    {
      ...state,
      members: withEntry(state.members, targetActorId, { ...member, role }),
      players: player ? withEntry(state.players, targetActorId, { ...player, role }) : state.players,
    },
    {
      action: 'SetRole',
      by: command,
      targetId: targetActorId,
      summary: `${actorName} set ${member.displayName} role to ${role}`,
      before: { role: member.role },
      after: { role },
    },
    'unlock_chime',
  )
}

/** The member's record stays; the ban alone keeps them out. */
export function banActor(state: WorldState, role: WorldRole, command: WorldCommandOf<'BanActor'>): CommandResult {
  const { targetActorId, actorName, reason, wallTimeMs, undoWindowMs = 0 } = command
  // Moderators may ban, unlike with roles and plain rollbacks, which take a manager.
  if (!isModeratorOrAbove(role)) {
    return refused(state, 'Only Owner, Co-Owner, or Moderator can ban players.', 'protected_buzz')
  }
  if (targetActorId === state.manifest.ownerActorId) return refused(state, 'Cannot ban the World Owner.')

  const member = state.members.get(targetActorId)
  // Someone without a member record can be banned too. The name then comes from their player, or
  // is the bare id if there is none.
  const displayName = member?.displayName ?? state.players.get(targetActorId)?.displayName ?? targetActorId
  const ban: WorldBan = {
    actorId: targetActorId,
    pubKey: member?.pubKey ?? `pub:${targetActorId}`,
    displayName,
    bannedBy: actorName,
    reason,
    bannedAtMs: wallTimeMs,
  }
  // Splits off the count so that it does not end up as a field of the world. Without a window
  // nothing is rolled back, and the present players stand in, so the code below need not tell the
  // two cases apart.
  const { undoneCount, ...reverted } =
    undoWindowMs > 0
      ? rollbackActorActions(state, targetActorId, wallTimeMs, undoWindowMs)
      : { undoneCount: 0, players: state.players }
  // The order of the spreads matters: the reverted parts cover the old state, and the seats are
  // taken from the reverted players. Starting from state.players would bring back the items that
  // the rollback had just removed.
  return accepted(
    {
      ...state,
      ...reverted,
      manifest: bumped(state, command),
      bans: withEntry(state.bans, targetActorId, ban),
      players: withoutSeats(reverted.players, [targetActorId]),
    },
    {
      action: 'BanActor',
      by: command,
      targetId: targetActorId,
      summary: `${actorName} banned ${displayName}${undoneCount > 0 ? ` and undid ${undoneCount} actions` : ''}`,
      after: { ban, undoneCount },
    },
    'lock_alarm',
    { kickedActors: [targetActorId], undoCount: undoneCount },
  )
}

export function undoActorActions(
  state: WorldState,
  role: WorldRole,
  command: WorldCommandOf<'UndoActorActions'>,
): CommandResult {
  const { targetActorId, actorName, windowMs, wallTimeMs } = command
  if (!isWorldManager(role)) {
    return refused(state, 'Only Owner or Co-Owner can run per-player rollback.', 'protected_buzz')
  }
  // Counted back from the time of this command, not from the target's last act. With a window of
  // 600,000 ms, something done 600,001 ms earlier stays.
  const { undoneCount, ...reverted } = rollbackActorActions(state, targetActorId, wallTimeMs, windowMs)
  // Finding nothing to undo is no refusal: the command is accepted with a count of 0 and still
  // enters the history.
  return accepted(
    { ...state, ...reverted, manifest: bumped(state, command) },
    {
      action: 'UndoActorActions',
      by: command,
      targetId: targetActorId,
      summary: `${actorName} rolled back ${undoneCount} actions by ${targetActorId}`,
      after: { undoneCount, windowMs },
    },
    'unlock_chime',
    { undoCount: undoneCount },
  )
}
