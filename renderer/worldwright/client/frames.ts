import type { SimInputFrame } from '../sim/movement.ts'
import { stepWorldTick } from '../sim/world-tick.ts'
import type { PlayerState, WorldState } from '../world/model.ts'
import { nearestPieceId } from './nearest-piece.ts'
import type { WorldwrightSession } from './session.ts'

/** What happens between two pictures. */

export type Steering = Pick<SimInputFrame, 'moveX' | 'moveZ' | 'jump' | 'yaw' | 'pitch'>

/** The screen follows the steps at every fourth tick, and a player who stands still sends as often. */
const SLOW_TICKS = 4

/** Moves the players by the time that has passed. */
export function stepInput(session: WorldwrightSession, seconds: number, steering: Steering): void {
  const { ticks, tickAfter } = session.clock.advance(seconds, (tick, stepSeconds) => {
    if (session.isConnected) stepOnline(session, tick, stepSeconds, steering)
    else stepOffline(session, tick, stepSeconds, steering)
  })
  if (ticks > 0 && tickAfter % SLOW_TICKS === 0) session.emit()
}

/** The world as it is drawn now: others move smoothly, and corrections of one's own place fade. */
export function getRenderWorld(session: WorldwrightSession, seconds: number, nowMs = performance.now()): WorldState {
  session.prediction.decayError(seconds)
  const { world, me, state } = session
  // Without the server, nothing new comes to draw from; the steps of this page alone count.
  if (!session.isConnected) return world

  const players = new Map(world.players)
  const visual = session.prediction.getVisualState()
  if (me && visual) players.set(me.actorId, { ...me, x: visual.x, y: visual.y, z: visual.z, yaw: visual.yaw })
  for (const [actorId, player] of session.remotePlayers.sampleAll(nowMs)) {
    if (players.has(actorId) && actorId !== state.identity.actorId) players.set(actorId, player)
  }
  return { ...world, players }
}

/** A world of the server with what this player has done since. */
export function withOwnPrediction(session: WorldwrightSession, world: WorldState): WorldState {
  const edited = session.optimisticPieces.applyToWorld(world)
  const predicted = session.prediction.getPredictedState()
  const player = predicted && edited.players.get(predicted.actorId)
  if (!player) return edited
  const { x, y, z, vx, vy, vz, yaw, grounded } = predicted
  return withPlayer(edited, { ...player, x, y, z, vx, vy, vz, yaw, grounded })
}

export const withPlayer = (world: WorldState, player: PlayerState): WorldState => ({
  ...world,
  players: new Map(world.players).set(player.actorId, player),
})

function stepOnline(session: WorldwrightSession, tick: number, stepSeconds: number, steering: Steering): void {
  const { prediction, world, me, state } = session
  const base = prediction.getPredictedState() ?? me
  if (!base) return
  const isActive =
    steering.moveX !== 0 ||
    steering.moveZ !== 0 ||
    steering.jump ||
    !base.grounded ||
    [base.vx, base.vy, base.vz].some((speed) => speed !== 0) ||
    Math.abs(steering.yaw - session.lastSentYaw) > 0.0001
  if (!isActive && tick % SLOW_TICKS !== 0) return

  const frame = nextFrame(session, tick, steering, base)
  const player = prediction.predictInput(world, me ?? base, frame, stepSeconds, state.contentPack)
  show(session, withPlayer(world, player))
  session.lastSentYaw = steering.yaw
  session.send({ type: 'Input', frame })
}

function stepOffline(session: WorldwrightSession, tick: number, stepSeconds: number, steering: Steering): void {
  const frame = nextFrame(session, tick, steering, session.me)
  show(session, stepWorldTick(session.world, tick, stepSeconds, [frame], session.state.contentPack))
}

function nextFrame(
  session: WorldwrightSession,
  tick: number,
  steering: Steering,
  player: PlayerState | undefined,
): SimInputFrame {
  if (steering.jump && player?.grounded) session.playCue('jump')
  const { moveX, moveZ, jump, yaw, pitch } = steering
  return { tick, actorId: session.state.identity.actorId, seq: ++session.inputSeq, moveX, moveZ, jump, yaw, pitch }
}

function show(session: WorldwrightSession, world: WorldState): void {
  session.patchSilently({ world, targetedPieceId: nearestPieceId(world, session.state.identity.actorId) })
}
