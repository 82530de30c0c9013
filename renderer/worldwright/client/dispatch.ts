import type { WorldCommand } from '../world/commands.ts'
import { sendCommand } from './connection.ts'
import { projectWorldWithLocalPrediction } from './frames.ts'
import { applyAlone } from './outage.ts'
import { randomPrefixedId } from './random-id.ts'
import type { WorldwrightSession } from './session.ts'

/** What every command of this player says about itself. */
export function cmdMeta({ state }: WorldwrightSession) {
  const { actorId, displayName: actorName } = state.identity
  return { commandId: randomPrefixedId('cmd'), actorId, actorName, wallTimeMs: Date.now() }
}

/** Brings a command to who holds the world: the server, or this page itself. */
export function dispatchCommand(session: WorldwrightSession, command: WorldCommand): void {
  if (!session.isConnected) {
    applyAlone(session, command)
    return
  }
  if (isShownAtOnce(session, command)) {
    const world = projectWorldWithLocalPrediction(session, session.authoritativeWorld ?? session.world)
    session.patch(session.showing(world))
  }
  sendCommand(session, command)
}

/** Pieces appear and vanish before the server has answered. */
function isShownAtOnce({ optimisticPieces, world }: WorldwrightSession, command: WorldCommand): boolean {
  if (command.kind === 'PlacePiece') return Boolean(optimisticPieces.trackPlace(world, command))
  return command.kind === 'BreakPiece' && optimisticPieces.trackBreak(world, command)
}
