/*
 * Applies each message from the game server to the session. The session holds two worlds: the one
 * the server has decided, and the shown one, which adds this player's unconfirmed pieces and
 * predicted movement. Snapshots and player states update the first and then rebuild or adjust the
 * second, while command results confirm or roll back single guesses. A welcome starts from a fresh
 * snapshot, and a kick turns the last known world into one played offline.
 */
import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { inviteLink } from '../net/lan-worlds.ts'
import type { WorldServerMessage } from '../net/protocol.ts'
import { withChatLine } from '../world/commands/stream-events.ts'
import { enterWorld } from '../world/create-world.ts'
import type { PlayerState } from '../world/model.ts'
import { stateOfSnapshot } from '../world/snapshot.ts'
import { projectWorldWithLocalPrediction, withPlayer } from './frames.ts'
import { reconcilePendingOutageEdits } from './outage.ts'
import { inviteFields } from './qr-code.ts'
import type { WorldwrightSession } from './session.ts'
import { keepOwnState } from './worlds.ts'

/**
 * Picks the one member of the message union with this type, so that each handler sees only its own
 * fields.
 */
type MessageOf<Type extends WorldServerMessage['type']> = Extract<WorldServerMessage, { type: Type }>

/** Takes in what the server says. It is always right; the page only keeps the way there smooth. */
export function handleServerMessage(session: WorldwrightSession, message: WorldServerMessage) {
  switch (message.type) {
    case 'Welcome':
      return welcome(session, message)
    case 'SnapshotSync':
      return syncWorld(session, message)
    case 'PlayerStates':
      return movePlayers(session, message)
    case 'CommandResult':
      return settleCommand(session, message)
    case 'AuditResult':
      return session.patch({ inspectEntries: message.entries })
    case 'LockCountdown':
      session.playCue('lock_alarm')
      session.patch({ lockBanner: message.message })
      return session.notify(message.message, 'warn')
    case 'Kicked':
      return leaveAsTold(session, message.reason)
    case 'StreamChat': {
      const streamChat = withChatLine(session.world.streamChat, message.message)
      return session.patch({ world: { ...session.world, streamChat } })
    }
  }
}

function welcome(session: WorldwrightSession, message: MessageOf<'Welcome'>): void {
  const { connection, state } = session
  // After hangUp there is no connection left to hold the token, so a late welcome is ignored.
  if (!connection) return
  connection.resumeToken = message.resumeToken
  connection.sessionGen = message.sessionGen
  // A resumed session goes on counting its inputs; a new one starts again at zero.
  if (!message.resumed) session.inputSeq = 0

  const world = stateOfSnapshot(message.snapshot)
  // Must come before pushBatch, because it clears the remote players as well as the old guesses.
  session.resetNetcode(world)
  session.remotePlayers.pushBatch(world.players.values(), performance.now(), world.tick, state.identity.actorId)
  keepOwnState(session, message.snapshot).catch((error: unknown) =>
    reportWorldwrightNonFatal('worldwright/storage', error, 'keep-own-state'),
  )
  void session.keep(message.snapshot)
  // From now on applyAlone queues edits to this world for the server, even when they are made
  // offline.
  session.serverWorlds.note(world.manifest.worldId)
  // The defaults build on each other from left to right: with neither version sent both are 1, and
  // with only protocolVersion 2 both are 2.
  const { protocolVersion = 1, serverProtocolVersion = protocolVersion, capabilities = [], compatNotice } = message
  session.patch({
    ...session.showing(world),
    ...inviteFields(connection.inviteUrl ?? inviteLink(world.manifest.inviteCode)),
    mode: 'online',
    lockBanner: undefined,
    negotiatedProtocolVersion: protocolVersion,
    serverProtocolVersion,
    negotiatedCapabilities: capabilities,
    compatNotice,
  })
  if (compatNotice) session.notify(compatNotice, 'warn')
  else if (message.resumed) session.notify('Rejoined')
  // Comes after the patch, since it reads the shown world and its id from the session.
  void reconcilePendingOutageEdits(session)
}

function syncWorld(session: WorldwrightSession, { snapshot, audioCue, notice }: MessageOf<'SnapshotSync'>): void {
  const { actorId } = session.state.identity
  const world = stateOfSnapshot(snapshot)
  session.authoritativeWorld = world
  // Guesses are first compared with the server's pieces, and what the tracker still holds is then
  // laid over the new world.
  session.optimisticPieces.reconcileWithAuthoritative(world.pieces)
  const edited = session.optimisticPieces.applyToWorld(world)
  const me = edited.players.get(actorId)
  session.remotePlayers.pushBatch(world.players.values(), performance.now(), world.tick, actorId)
  // A snapshot has the full list of players, so whoever is missing from it has left. PlayerStates
  // gives no such certainty, and movePlayers removes nobody.
  session.remotePlayers.pruneMissing(world.players)
  // Saved with a delay, unlike in welcome: snapshots that arrive while a copy waits replace it, so
  // a burst of them is written once.
  session.keepCopy(snapshot)
  // No acknowledged input number comes with a snapshot, so the correction runs without one.
  session.patch(session.showing(me ? withPlayer(edited, corrected(session, edited, me)) : edited))
  if (audioCue) session.playCue(audioCue)
  if (notice) session.notify(notice)
}

function movePlayers(session: WorldwrightSession, { tick, players, ackedSeqByActor }: MessageOf<'PlayerStates'>): void {
  const { actorId } = session.state.identity
  const decided = session.authoritativeWorld ?? session.world
  const moved = players.map((player) => [player.actorId, player] as const)
  // Later entries win in a Map, so the moved players replace their old states and the others stay
  // as they were.
  session.authoritativeWorld = { ...decided, tick, players: new Map([...decided.players, ...moved]) }
  session.remotePlayers.pushBatch(players, performance.now(), tick, actorId)

  // Built on the shown world, not the decided one, so that players are updated without losing
  // unconfirmed pieces.
  const shown = new Map([...session.world.players, ...moved])
  const me = players.find((player) => player.actorId === actorId)
  // Replaces the server's raw state of this player, set just above, which would otherwise pull
  // them back to where they were some steps ago.
  if (me) shown.set(actorId, corrected(session, session.world, me, ackedSeqByActor?.[actorId]))
  session.patch({ world: { ...session.world, tick, players: shown } })
}

/** The server's word on one's own place, with the steps since. */
const corrected = (session: WorldwrightSession, world: WorldwrightSession['world'], me: PlayerState, acked?: number) =>
  session.prediction.reconcile(world, me, acked, session.state.contentPack).state

function settleCommand(session: WorldwrightSession, result: MessageOf<'CommandResult'>): void {
  const { commandId, ok, reason, audioCue = 'protected_buzz', undoCount = 0 } = result
  // Any answer, good or bad, ends the waiting; a command left in this map still counts as
  // unanswered.
  session.connection?.unanswered.delete(commandId)
  const { rolledBack } = session.optimisticPieces.resolveCommand(commandId, ok)
  // Only a guess that was taken back changes the picture, which is then rebuilt from the decided
  // world and the remaining guesses.
  if (rolledBack && session.authoritativeWorld) {
    session.patch(session.showing(projectWorldWithLocalPrediction(session, session.authoritativeWorld)))
  }
  if (!ok && reason) {
    session.playCue(audioCue)
    session.notify(reason, 'error')
  } else if (undoCount > 0) session.notify(`Undid ${undoCount} ${undoCount === 1 ? 'action' : 'actions'}`)
}

/** The page plays on alone with what it has seen last. */
function leaveAsTold(session: WorldwrightSession, reason: string): void {
  // Without a welcome, the world is still this page's own, with edits that the server has never seen.
  const last = session.state.mode === 'online' ? session.authoritativeWorld : undefined
  // Doesn't change the mode or the decided world, but drops the connection, so the closing socket
  // is not taken for a lost one.
  session.hangUp('kicked')
  session.playCue('lock_alarm')
  const world = enterWorld(last ?? session.world, session.state.identity)
  // Makes the entered world the decided one, so that applyAlone, which writes there, goes on from
  // the same state that is shown.
  session.resetNetcode(world)
  session.patch({ ...session.showing(world), mode: 'offline', kickedReason: reason, lockBanner: reason })
  session.notify(reason, 'error')
}
