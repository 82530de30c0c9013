import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { applyWorldCommand, type WorldCommand } from '../world/commands.ts'
import type { WorldSnapshot } from '../world/model.ts'
import { stateOfSnapshot, worldStateToSnapshot } from '../world/snapshot.ts'
import { projectWorldWithLocalPrediction } from './frames.ts'
import type { WorldwrightSession } from './session.ts'

/** Judges a command here, and keeps it for a server that should have heard of it. */
export function applyAlone(session: WorldwrightSession, command: WorldCommand): void {
  const { mode, contentPack, world } = session.state
  const result = applyWorldCommand(world, command, contentPack)
  if (!result.ok) {
    session.playCue(result.audioCue ?? 'protected_buzz')
    session.notify(result.reason ?? 'Action blocked', 'error')
    return
  }
  const isForServer = session.serverWorlds.has(world.manifest.worldId)
  if (isForServer || mode === 'outage_offline' || mode === 'reconnecting') queueForServer(session, command)
  session.sinceHandedOver?.push(command)
  session.authoritativeWorld = result.state
  if (result.audioCue) session.playCue(result.audioCue)
  session.patch(session.showing(result.state))
  void session.keep(worldStateToSnapshot(result.state))
  if (result.auditEntry) session.notify(result.auditEntry.summary)
}

/**
 * Gives the shown world to a server, which then has all that was done to it. What is built while a large world is on its
 * way there follows with the next welcome.
 */
export async function handOver<Answer extends { readonly worldId: string }>(
  session: WorldwrightSession,
  send: (snapshot: WorldSnapshot) => Promise<Answer>,
): Promise<Answer> {
  const { outageSync, serverWorlds, world } = session
  const since: WorldCommand[] = []
  session.sinceHandedOver = since
  try {
    const answer = await send(worldStateToSnapshot(world))
    await outageSync.forgetQueue(answer.worldId)
    for (const command of since) {
      await outageSync.recordOfflineCommand(answer.worldId, world.manifest.worldRev, command)
    }
    serverWorlds.note(answer.worldId)
    return answer
  } finally {
    session.sinceHandedOver = undefined
  }
}

/** What the server hasn't answered counts as done without it. */
export function redoAlone(session: WorldwrightSession, unanswered: readonly WorldCommand[]): void {
  for (const { commandId } of unanswered) session.optimisticPieces.resolveCommand(commandId, false)
  const decided = session.authoritativeWorld ?? session.world
  session.patch(session.showing(projectWorldWithLocalPrediction(session, decided)))
  for (const command of unanswered) {
    // Perhaps only the answer was lost, and nobody may get the same things twice.
    if (!command.kind.startsWith('Chest')) applyAlone(session, command)
  }
}

function queueForServer(session: WorldwrightSession, command: WorldCommand): void {
  const { manifest } = session.authoritativeWorld ?? session.world
  session.outageSync
    .recordOfflineCommand(session.world.manifest.worldId, manifest.worldRev, command)
    .catch((error: unknown) => reportWorldwrightNonFatal('worldwright/outage', error, 'queue-edit'))
}

/** The server is back: it gets what was done without it. A failure is silent; the next welcome tries again. */
export async function reconcilePendingOutageEdits(session: WorldwrightSession): Promise<void> {
  const { world, outageSync } = session
  const { worldId } = world.manifest
  const outcome = await outageSync.reconcileOnReconnect(world, reconcilerOf(session)).catch((error) => {
    reportWorldwrightNonFatal('worldwright/outage', error, 'reconcile')
    return { status: 'idle' as const }
  })
  // The player may have gone to another world meanwhile.
  if (outcome.status === 'idle' || session.world.manifest.worldId !== worldId) return
  if (outcome.status === 'merged') {
    session.patch({ outageConflict: undefined })
    applySyncedSnapshot(session, outcome.snapshot)
    const { length } = outcome.appliedCommandIds
    session.notify(`Synced ${length} offline ${length === 1 ? 'edit' : 'edits'}`)
    return
  }
  const { conflict } = outcome
  session.patch({ outageConflict: conflict })
  const { length } = conflict.conflicts
  const found = `${length} offline edit ${length === 1 ? 'conflict' : 'conflicts'} detected`
  session.notify(`${found}. Keep server or fork copy.`, 'warn')
}

/** A world that a server has made anew. */
export function applySyncedSnapshot(session: WorldwrightSession, snapshot: WorldSnapshot): void {
  const world = stateOfSnapshot(snapshot)
  session.authoritativeWorld = world
  void session.keep(snapshot)
  session.patch(session.showing(projectWorldWithLocalPrediction(session, world)))
}

export function reconcilerOf({ serverOrigin, state }: WorldwrightSession) {
  const { actorId, displayName: actorName } = state.identity
  return { origin: serverOrigin, actorId, actorName }
}
