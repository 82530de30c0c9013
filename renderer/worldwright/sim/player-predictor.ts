import type { ContentPack, PlayerState, WorldState } from '../world/model.ts'
import { collisionBoxes } from '../world/piece-boxes.ts'
import { shortestAngleDelta } from './angles.ts'
import type { SimInputFrame } from './movement.ts'
import { stepPlayer } from './world-tick.ts'

export interface PredictorOptions {
  /** How many inputs wait for the server; the oldest beyond that are dropped. */
  readonly maxBufferedInputs?: number
  /** How fast a correction fades, in a second. */
  readonly errorDecayRate?: number
  /** A correction this far, in metres, is a jump. */
  readonly snapThreshold?: number
  /** What is smaller than this counts as nothing. */
  readonly epsilon?: number
}

export interface PendingInput {
  readonly seq: number
  readonly dt: number
  readonly frame: SimInputFrame
  readonly predictedState: PlayerState
}

interface Offset {
  readonly x: number
  readonly y: number
  readonly z: number
  readonly yaw: number
}

const none: Offset = { x: 0, y: 0, z: 0, yaw: 0 }
const length = ({ x, y, z }: Omit<Offset, 'yaw'>) => Math.sqrt(x * x + y * y + z * z)

/**
 * Shows people their own steps at once, while the server that decides is still far away. When its answer comes, the inputs
 * that it doesn't contain yet are played again on top of it, and a difference to what was seen fades away.
 */
export class PlayerPredictor {
  readonly #options: Required<PredictorOptions>
  #pending: readonly PendingInput[] = []
  #predicted: PlayerState | undefined
  #lastAcknowledgedSeq = 0
  #offset = none

  constructor(options: PredictorOptions = {}) {
    const { maxBufferedInputs = 128, errorDecayRate = 14, snapThreshold = 4, epsilon = 0.0001 } = options
    this.#options = {
      maxBufferedInputs: Math.max(8, maxBufferedInputs),
      errorDecayRate: Math.max(1, errorDecayRate),
      snapThreshold: Math.max(0.5, snapThreshold),
      epsilon: Math.max(0.000001, epsilon),
    }
  }

  reset(player: PlayerState | undefined): void {
    this.#pending = []
    this.#predicted = player
    this.#lastAcknowledgedSeq = player?.lastProcessedSeq ?? 0
    this.#offset = none
  }

  predictInput(
    world: WorldState,
    player: PlayerState,
    frame: SimInputFrame,
    dt: number,
    contentPack?: ContentPack,
  ): PlayerState {
    const next = stepPlayer(world, this.#withPrediction(player), frame, dt, contentPack)
    this.#predicted = next
    const pending = [...this.#pending, { seq: frame.seq, dt, frame, predictedState: next }]
    this.#pending = pending.slice(-this.#options.maxBufferedInputs)
    return next
  }

  /** `acked` is the newest input that the server's state contains; the state itself says it otherwise. */
  reconcile(
    world: WorldState,
    authoritative: PlayerState,
    acked: number | undefined = authoritative.lastProcessedSeq,
    contentPack?: ContentPack,
  ) {
    const { epsilon, snapThreshold } = this.#options
    const ackedSeq = Math.max(this.#lastAcknowledgedSeq, acked ?? 0)
    this.#lastAcknowledgedSeq = ackedSeq
    const seen = this.getVisualState(authoritative) ?? authoritative

    const boxes = collisionBoxes(world.pieces)
    let state = authoritative
    this.#pending = this.#pending
      .filter(({ seq }) => seq > ackedSeq)
      .map((input) => {
        state = stepPlayer(world, state, input.frame, input.dt, contentPack, boxes)
        return { ...input, predictedState: state }
      })

    const yaw = shortestAngleDelta(state.yaw, seen.yaw)
    const offset = { x: seen.x - state.x, y: seen.y - state.y, z: seen.z - state.z, yaw }
    const correctionDistance = length(offset)
    const snapped = correctionDistance >= snapThreshold
    const isVisible = correctionDistance > epsilon || Math.abs(yaw) > epsilon
    this.#offset = isVisible && !snapped ? offset : none
    this.#predicted = state
    const visualState = this.applyVisualOffset(state)
    return { state, visualState, correctionDistance, replayedInputs: this.#pending.length, snapped, ackedSeq }
  }

  /** Lets the last correction fade. */
  decayError(seconds: number): void {
    if (!(seconds > 0) || this.#offset === none) return
    const { errorDecayRate, epsilon } = this.#options
    const rest = Math.exp(-errorDecayRate * seconds)
    const { x, y, z, yaw } = this.#offset
    const place = { x: x * rest, y: y * rest, z: z * rest }
    const faded = {
      ...(length(place) < epsilon ? none : place),
      yaw: Math.abs(yaw * rest) < epsilon ? 0 : yaw * rest,
    }
    this.#offset = length(faded) === 0 && faded.yaw === 0 ? none : faded
  }

  applyVisualOffset(player: PlayerState): PlayerState {
    if (this.#offset === none) return player
    const { x, y, z, yaw } = this.#offset
    return { ...player, x: player.x + x, y: player.y + y, z: player.z + z, yaw: player.yaw + yaw }
  }

  getPredictedState(): PlayerState | undefined {
    return this.#predicted
  }

  /** Where the player is drawn. */
  getVisualState(fallback?: PlayerState): PlayerState | undefined {
    const player = this.#predicted ?? fallback
    return player && this.applyVisualOffset(player)
  }

  getPendingInputs(): readonly PendingInput[] {
    return this.#pending
  }

  getPendingCount(): number {
    return this.#pending.length
  }

  getLastAcknowledgedSeq(): number {
    return this.#lastAcknowledgedSeq
  }

  getErrorOffset(): Offset {
    return this.#offset
  }

  /** Everything but the movement (the inventory, the role) comes from the given record. */
  #withPrediction(player: PlayerState): PlayerState {
    const predicted = this.#predicted
    if (predicted?.actorId !== player.actorId) return player
    const { x, y, z, vx, vy, vz, yaw, grounded, lastProcessedSeq } = predicted
    return { ...player, x, y, z, vx, vy, vz, yaw, grounded, lastProcessedSeq }
  }
}
