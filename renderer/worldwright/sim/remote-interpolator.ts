import type { PlayerState } from '../world/model.ts'
import { lerpAngle } from './angles.ts'

export interface InterpolatorOptions {
  /** How far in the past other players are drawn, so that there is mostly a newer state to move towards. */
  readonly renderDelayMs?: number
  /** How long a player moves on when nothing more is heard of them. */
  readonly maxExtrapolationMs?: number
  readonly maxSnapshotsPerActor?: number
  /** Who gets farther than this between two states, in metres, hasn't walked. */
  readonly snapDistance?: number
  /** In metres a second. */
  readonly maxDeadReckonSpeed?: number
}

interface Snapshot {
  readonly timestampMs: number
  readonly tick: number
  readonly player: PlayerState
}

/**
 * A server tells of players at other times than they make their steps, so one stretch holds one step and the next one two.
 * Drawn as told, a walk would be a stutter; these moments around the drawn one even it out.
 */
const AROUND_MS = [-37.5, -12.5, 12.5, 37.5]

/** Draws the players of others moving smoothly, though the server tells of them only now and then. */
export class RemoteInterpolator {
  readonly #options: Required<InterpolatorOptions>
  /** Oldest first, never two of the same time. */
  readonly #histories = new Map<string, readonly Snapshot[]>()

  constructor(options: InterpolatorOptions = {}) {
    const { renderDelayMs = 100, maxExtrapolationMs = 200, maxSnapshotsPerActor = 32 } = options
    const { snapDistance = 12, maxDeadReckonSpeed = 16 } = options
    this.#options = {
      renderDelayMs: Math.max(0, renderDelayMs),
      maxExtrapolationMs: Math.max(0, maxExtrapolationMs),
      maxSnapshotsPerActor: Math.max(4, maxSnapshotsPerActor),
      snapDistance: Math.max(1, snapDistance),
      maxDeadReckonSpeed: Math.max(1, maxDeadReckonSpeed),
    }
  }

  pushSnapshot(player: PlayerState, timestampMs: number, tick: number): void {
    const history = this.#histories.get(player.actorId) ?? []
    const [oldest] = history
    const isNewest = (history.at(-1)?.timestampMs ?? Number.NEGATIVE_INFINITY) <= timestampMs
    if (oldest && !isNewest && timestampMs <= oldest.timestampMs) return // too late to matter
    const next = [
      ...history.filter((entry) => entry.timestampMs < timestampMs),
      { timestampMs, tick, player },
      ...history.filter((entry) => entry.timestampMs > timestampMs),
    ]
    this.#histories.set(player.actorId, next.slice(-this.#options.maxSnapshotsPerActor))
  }

  /** One's own player is left out: the predictor draws it. */
  pushBatch(players: Iterable<PlayerState>, timestampMs: number, tick: number, exceptActorId?: string): void {
    for (const player of players) {
      if (player.actorId !== exceptActorId) this.pushSnapshot(player, timestampMs, tick)
    }
  }

  sample(actorId: string, nowMs: number): PlayerState | undefined {
    const history = this.#histories.get(actorId) ?? []
    const at = nowMs - this.#options.renderDelayMs
    const [oldest] = history
    if (oldest && at <= oldest.timestampMs) return oldest.player
    const later = history.findIndex(({ timestampMs }) => timestampMs > at)
    const [to, from] = later > 0 ? [history[later], history[later - 1]] : [history.at(-1), history.at(-2)]
    if (!to) return undefined
    if (later < 0) return this.#extrapolate(to, from, at)
    return from ? this.#between(from, to, at) : to.player
  }

  sampleAll(nowMs: number): ReadonlyMap<string, PlayerState> {
    const samples = new Map<string, PlayerState>()
    for (const actorId of this.#histories.keys()) {
      const player = this.#evenSample(actorId, nowMs)
      if (player) samples.set(actorId, player)
    }
    return samples
  }

  #evenSample(actorId: string, nowMs: number): PlayerState | undefined {
    const player = this.sample(actorId, nowMs)
    const around = AROUND_MS.flatMap((offset) => this.sample(actorId, nowMs + offset) ?? [])
    const [first, last] = [around[0], around.at(-1)]
    if (!player || !first || !last) return player
    if (Math.hypot(last.x - first.x, last.y - first.y, last.z - first.z) > this.#options.snapDistance) return player
    const mean = (axis: 'x' | 'y' | 'z') => around.reduce((sum, { [axis]: at }) => sum + at, 0) / around.length
    return { ...player, x: mean('x'), y: mean('y'), z: mean('z') }
  }

  getSnapshotCount(actorId: string): number {
    return this.#histories.get(actorId)?.length ?? 0
  }

  removeActor(actorId: string): void {
    this.#histories.delete(actorId)
  }

  pruneMissing(present: { has(actorId: string): boolean }): void {
    for (const actorId of this.#histories.keys()) if (!present.has(actorId)) this.#histories.delete(actorId)
  }

  clear(): void {
    this.#histories.clear()
  }

  #between(from: Snapshot, to: Snapshot, at: number): PlayerState {
    const [a, b] = [from.player, to.player]
    if (Math.hypot(b.x - a.x, b.y - a.y, b.z - a.z) > this.#options.snapDistance) return b
    const ratio = (at - from.timestampMs) / (to.timestampMs - from.timestampMs)
    const blend = (start: number, end: number) => start + (end - start) * ratio
    return {
      ...b,
      x: blend(a.x, b.x),
      y: blend(a.y, b.y),
      z: blend(a.z, b.z),
      vx: blend(a.vx, b.vx),
      vy: blend(a.vy, b.vy),
      vz: blend(a.vz, b.vz),
      yaw: lerpAngle(a.yaw, b.yaw, ratio),
    }
  }

  /** Goes on in the direction of the last state. Servers may leave out speeds; then the way from the one before tells. */
  #extrapolate({ player, timestampMs }: Snapshot, previous: Snapshot | undefined, at: number): PlayerState {
    const seconds = Math.min(this.#options.maxExtrapolationMs, Math.max(0, at - timestampMs)) / 1000
    if (seconds === 0) return player
    const { x, y, z, grounded } = player
    let [vx, vy, vz] = [player.vx, grounded ? 0 : player.vy, player.vz]
    const gap = previous ? (timestampMs - previous.timestampMs) / 1000 : 0
    if (previous && vx === 0 && vy === 0 && vz === 0 && gap > 0.001 && gap < 0.5) {
      vx = (x - previous.player.x) / gap
      vy = grounded ? 0 : (y - previous.player.y) / gap
      vz = (z - previous.player.z) / gap
    }
    const speed = Math.hypot(vx, vy, vz)
    const way =
      speed > this.#options.maxDeadReckonSpeed ? (seconds * this.#options.maxDeadReckonSpeed) / speed : seconds
    return { ...player, x: x + vx * way, y: y + vy * way, z: z + vz * way }
  }
}
