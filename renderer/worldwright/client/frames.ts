import type { SimInputFrame } from '../sim/movement.ts'
import { stepWorldTick } from '../sim/world-tick.ts'
import type { PlayerState, WorldState } from '../world/model.ts'
import { findNearestPieceId } from './nearest-piece.ts'
import type { WorldwrightSession } from './session.ts'

/** What happens between two pictures. */

export type Steering = Pick<SimInputFrame, 'moveX' | 'moveZ' | 'jump' | 'yaw' | 'pitch'>

/** The screen follows the steps at every fourth tick, and a player who stands still sends as often. */
const SLOW_TICKS = 4

/** In metres. Who gets farther in one step hasn't walked, and is drawn there at once. */
const LONGEST_STEP = 2

/** Moves the players by the time that has passed. */
export function stepInput(session: WorldwrightSession, seconds: number, steering: Steering): void {
  let { from } = session.lastStep
  const { ticks, tickAfter, alpha } = session.clock.advance(seconds, (tick, stepSeconds) => {
    from = placeOfMe(session)
    if (session.isConnected) stepOnline(session, tick, stepSeconds, steering)
    else stepOffline(session, tick, stepSeconds, steering)
  })
  session.lastStep = { from, alpha }
  if (ticks > 0 && tickAfter % SLOW_TICKS === 0) session.emit()
}

/** The world as it is drawn now: everybody moves smoothly, and corrections of one's own place fade. */
export function getRenderWorld(session: WorldwrightSession, seconds: number, nowMs = performance.now()): WorldState {
  session.prediction.decayError(seconds)
  const { world, state } = session
  const players = new Map(world.players)
  const me = placeOfMe(session)
  if (me) players.set(me.actorId, betweenSteps(session, me))
  // Without the server, nothing new comes to draw others from; the steps of this page alone count.
  if (!session.isConnected) return { ...world, players }

  for (const [actorId, player] of session.remotePlayers.sampleAll(nowMs)) {
    if (players.has(actorId) && actorId !== state.identity.actorId) players.set(actorId, player)
  }
  return { ...world, players }
}

/** This player, with a correction by the server that still fades. */
function placeOfMe({ me, prediction, isConnected }: WorldwrightSession): PlayerState | undefined {
  const visual = isConnected ? prediction.getVisualState() : undefined
  return me && visual ? { ...me, x: visual.x, y: visual.y, z: visual.z, yaw: visual.yaw } : me
}

/** There are twice as many pictures as steps, or more. Between two steps the player is drawn on the way to the last one. */
function betweenSteps({ lastStep: { from, alpha } }: WorldwrightSession, me: PlayerState): PlayerState {
  if (!from || Math.hypot(me.x - from.x, me.y - from.y, me.z - from.z) > LONGEST_STEP) return me
  const blend = (axis: 'x' | 'y' | 'z') => from[axis] + (me[axis] - from[axis]) * alpha
  return { ...me, x: blend('x'), y: blend('y'), z: blend('z') }
}

/** A world of the server with what this player has done since. */
export function projectWorldWithLocalPrediction(session: WorldwrightSession, world: WorldState): WorldState {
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
  session.patchSilently({ world, targetedPieceId: findNearestPieceId(world, session.state.identity.actorId) })
}
