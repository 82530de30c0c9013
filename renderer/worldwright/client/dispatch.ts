import { applyWorldCommand, type WorldCommand } from '../world/commands.ts'
import { worldStateToSnapshot } from '../world/snapshot.ts'
import { projectWorldWithLocalPrediction } from './frames.ts'
import { queueForServer } from './outage.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'

/** What every command of this player says about itself. */
export function cmdMeta({ state }: WorldwrightSession) {
  const { actorId, displayName: actorName } = state.identity
  return { commandId: randomPrefixedId('cmd'), actorId, actorName, wallTimeMs: Date.now() }
}

/** Brings a command to who holds the world: the server, or this page itself. */
export function dispatchCommand(session: WorldwrightSession, command: WorldCommand): void {
  if (session.isConnected) {
    if (isShownAtOnce(session, command)) {
      const world = projectWorldWithLocalPrediction(session, session.authoritativeWorld ?? session.world)
      session.patch(session.showing(world))
    }
    session.send({ type: 'Command', command })
    return
  }

  const { mode, contentPack, world } = session.state
  const result = applyWorldCommand(session.world, command, contentPack)
  if (!result.ok) {
    session.playCue(result.audioCue ?? 'protected_buzz')
    session.notify(result.reason ?? 'Action blocked', 'error')
    return
  }
  const isForServer = session.serverWorlds.has(world.manifest.worldId)
  if (isForServer || mode === 'outage_offline' || mode === 'reconnecting') queueForServer(session, command)
  session.authoritativeWorld = result.state
  if (result.audioCue) session.playCue(result.audioCue)
  session.patch(session.showing(result.state))
  void session.keep(worldStateToSnapshot(result.state))
  if (result.auditEntry) session.notify(result.auditEntry.summary)
}

/** Pieces appear and vanish before the server has answered. */
function isShownAtOnce({ optimisticPieces, world }: WorldwrightSession, command: WorldCommand): boolean {
  if (command.kind === 'PlacePiece') return Boolean(optimisticPieces.trackPlace(world, command))
  return command.kind === 'BreakPiece' && optimisticPieces.trackBreak(world, command)
}
