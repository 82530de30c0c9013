/*
 * Turns the choices of those who run a world into commands. The setters build one command each,
 * with cmdMeta for what commands share, and leave the change itself to dispatchCommand; the
 * toggles read the manifest first and ask for the opposite. Class codes go two ways: online the
 * server is asked to change the gate, otherwise a new gate is put together here and sent through
 * setAccessGate.
 */
import { askServer, worldPath } from '../net/http.ts'
import { defaultAccessGate } from '../world/access-gate.ts'
import { resolveModPack } from '../world/content-pack.ts'
import type { AccessGate, AccessState, WorldRole, WorldSchedule } from '../world/model.ts'
import { evaluateWorldSchedule } from '../world/open-hours.ts'
import { cmdMeta, dispatchCommand } from './dispatch.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'

/** What the people do who run a world. */

const MINUTE = 60_000
/**
 * 60 * 60_000 makes 3,600,000 milliseconds.
 */
const CLASS_CODE_LASTS_MS = 60 * MINUTE
/**
 * Counted from the player to each side, so a claim is twice as wide.
 */
const CLAIM_REACH = 5

export function setMemberRole(session: WorldwrightSession, targetActorId: string, role: WorldRole): void {
  dispatchCommand(session, { kind: 'SetRole', ...cmdMeta(session), targetActorId, role })
}

/** Also takes back what they did in the last minutes. */
export function banAndUndoActor(session: WorldwrightSession, targetActorId: string, minutes = 10): void {
  const reason = 'Banned by world moderator'
  // The default of 10 minutes becomes 600,000 milliseconds.
  const undoWindowMs = minutes * MINUTE
  dispatchCommand(session, { kind: 'BanActor', ...cmdMeta(session), targetActorId, reason, undoWindowMs })
}

export function createProtectedClaimAroundMe(session: WorldwrightSession, typedLabel: string): void {
  // Without a player of their own in the world the claim lies around 0, 0. For one at x 12 and z
  // -3 it reaches from 7 to 17 and from -8 to 2. Its height is fixed and doesn't follow the
  // player.
  const { x, z } = session.me ?? { x: 0, z: 0 }
  dispatchCommand(session, {
    kind: 'CreateClaim',
    ...cmdMeta(session),
    claimId: randomPrefixedId('claim'),
    label: typedLabel.trim() || `${session.state.identity.displayName}'s Safe Zone`,
    x0: x - CLAIM_REACH,
    x1: x + CLAIM_REACH,
    z0: z - CLAIM_REACH,
    z1: z + CLAIM_REACH,
    y0: -10,
    y1: 20,
    noBreak: true,
    noPlace: true,
    noChestLoot: true,
    allowedActors: [],
  })
}

export function setAccessState(session: WorldwrightSession, accessState: AccessState): void {
  // Only locking asks for the others to be sent out; each other state passes false.
  const kickNonOwners = accessState === 'locked'
  dispatchCommand(session, { kind: 'SetAccessState', ...cmdMeta(session), accessState, kickNonOwners })
}

export function toggleWorldLock(session: WorldwrightSession): void {
  // Any state but 'locked' becomes 'locked'. Unlocking leads to 'open', whatever the state was
  // before the lock.
  setAccessState(session, session.world.manifest.accessState === 'locked' ? 'open' : 'locked')
}

export function setWorldSchedule(session: WorldwrightSession, schedule: WorldSchedule, activate = true): void {
  dispatchCommand(session, {
    kind: 'SetWorldSchedule',
    ...cmdMeta(session),
    schedule,
    activateScheduledAccess: activate,
  })
}

/** Nothing without hours. */
export function getScheduleEvaluation({ world }: WorldwrightSession, nowMs = Date.now()) {
  const { schedule } = world.manifest
  return schedule && evaluateWorldSchedule(schedule, nowMs)
}

export function setAccessGate(session: WorldwrightSession, accessGate: AccessGate): void {
  // kickIneligible is set for each gate sent from here, so a new class code made offline also asks
  // for those who no longer fit to leave.
  dispatchCommand(session, { kind: 'SetAccessGate', ...cmdMeta(session), accessGate, kickIneligible: true })
}

export function getActiveMod({ world, state }: WorldwrightSession) {
  return resolveModPack(world.manifest.modPackId, state.contentPack, world.manifest.customModPacks)
}

export function selectModPack(session: WorldwrightSession, modPackId: string): void {
  dispatchCommand(session, { kind: 'SetModPack', ...cmdMeta(session), modPackId })
}

export function toggleModPack(session: WorldwrightSession): void {
  const { defaultModPackId, alternateModPackId } = session.state.contentPack
  // Any pack but the alternate one counts as the default. From a custom pack the first switch
  // leads to the alternate, the second to the default.
  const isAlternate = session.world.manifest.modPackId === alternateModPackId
  selectModPack(session, isAlternate ? defaultModPackId : alternateModPackId)
}

export function toggleTriggersPaused(session: WorldwrightSession): void {
  // A manifest without the field counts as running, so the first call pauses.
  const paused = !session.world.manifest.triggersPaused
  dispatchCommand(session, { kind: 'SetTriggersPaused', ...cmdMeta(session), paused })
}

/** A new code with which a class joins. It is good for an hour. */
export async function rotateClassJoinCode(session: WorldwrightSession): Promise<void> {
  if (session.state.mode === 'online') return changeClassCode(session, 'rotate', 'New class code ready')
  // The old gate is spread first: its roster and revocations stay, while the fields named after it
  // win. The code skips the "0." of the random number, so 0.k3x9f2ab gives "K3X9F2".
  setAccessGate(session, {
    ...(session.world.manifest.accessGate ?? defaultAccessGate),
    mode: 'classroom_roster',
    provider: 'google_classroom',
    classCode: Math.random().toString(36).slice(2, 8).toUpperCase(),
    classCodeExpiresAtMs: Date.now() + CLASS_CODE_LASTS_MS,
    allowGuestSeats: true,
  })
}

/** From now on only those on the roster may stay. */
export async function endClassroomSession(session: WorldwrightSession): Promise<void> {
  if (session.state.mode === 'online') return changeClassCode(session, 'end', 'Class ended')
  // The fields to keep are picked one by one, so the class code and its expiry are left behind.
  // The roster and the revocations carry over.
  const { provider, channelOrCourseId, allowedHandles, revokedActorIds } =
    session.world.manifest.accessGate ?? defaultAccessGate
  setAccessGate(session, {
    mode: 'classroom_roster',
    ...(provider && { provider }),
    ...(channelOrCourseId && { channelOrCourseId }),
    allowedHandles,
    revokedActorIds,
    allowGuestSeats: false,
  })
}

/** The server changes the gate, and the page sees it in the next state of the world. */
async function changeClassCode(session: WorldwrightSession, action: 'rotate' | 'end', done: string): Promise<void> {
  const { actorId, displayName: actorName } = session.state.identity
  const path = worldPath(session.world.manifest.worldId, '/gate/class-code')
  try {
    const { ok } = await askServer(path, { origin: session.serverOrigin, json: { action, actorId, actorName } })
    if (ok) session.notify(done)
  } catch {
    // The code stays as it is shown.
  }
}
