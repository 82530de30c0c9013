/*
 * Makes a glowing link between two places and, if asked, sends packets along it. The spawn
 * function creates the stroke batch and perhaps a packet stream, and the object then builds its
 * path, registers it with the stream and draws itself. A change of state, ends or pulse phase
 * writes the strokes again from the path, the style and the phase. The frame step moves the pulse,
 * sends the packets that are due, moves the conduit's own stream and redraws, in that order.
 */
import { Effect } from 'effect'
import { clampInt, clampNumber, fract01, type Rgba, type Vec3 } from '../../core/numbers.ts'
import type { StrokeBatch } from '../../core/stroke-batch.ts'
import { World } from '../../core/world.ts'
import { followFrames, type PieceOptions } from '../piece.ts'
import { type DataPacketStream, type PacketShape, spawnDataPacketStream } from './packet-stream.ts'
import {
  buildConduitPath,
  type ConduitPathKind,
  type ConduitPathOptions,
  type ConduitPathSpec,
  sampleConduitPath,
} from './path.ts'
import { type ConduitState, type ConduitStyle, conduitStyleForState, writeConduitStrokes } from './strokes.ts'

export interface ConduitOptions extends Omit<ConduitPathOptions, 'kind'> {
  readonly id?: string
  readonly pathKind?: ConduitPathKind
  /** How many straight pieces an arc has. */
  readonly segments?: number
  readonly state?: ConduitState
  readonly rgba?: Rgba
  readonly corePx?: number
  readonly glowPx?: number
  readonly light?: number
  /** How often a second the pulse runs through it. */
  readonly pulseSpeed?: number
  /** How many packets a second it sends. */
  readonly packetRate?: number
  readonly packetShape?: PacketShape
  /** Paths a second. */
  readonly packetSpeed?: number
  readonly packetSize?: number
  /** A stream that it shares with others. */
  readonly packetStream?: DataPacketStream
  /** The caller steps it when this is false. */
  readonly autoAnimate?: boolean
  readonly onFrame?: PieceOptions<Conduit>['onFrame']
  readonly ref?: (conduit: Conduit) => void
}

/** How much slower a congested conduit is. */
const CONGESTED_PULSE = 0.35
/**
 * With a rate of 10, a congested conduit sends 4.5 packets a second.
 */
const CONGESTED_PACKETS = 0.45

/** A glowing link between two places, through which packets can fly. */
export const spawnConduit = Effect.fnUntraced(function* (options: ConduitOptions) {
  const { from, to, packetRate = 0, packetStream, autoAnimate = true, onFrame, ref } = options
  const world = yield* World
  // The default name uses the x coordinates in tenths: from 1.26 to 4 gives conduit.13_40.
  const id = options.id ?? `conduit.${Math.round(from[0] * 10)}_${Math.round(to[0] * 10)}`
  const segments = clampInt(options.segments ?? 20, 4, 64)
  // Leaves room for four strokes more than the pieces, so 20 asks for 24, and for 12 at least.
  const strokes = yield* world.createStrokeBatch({ label: `${id}.stroke`, maxSegments: Math.max(segments + 4, 12) })
  // A shared stream takes the place of an own one. The own one doesn't animate itself, since the
  // conduit's step moves it and it would otherwise advance twice a frame.
  const ownStream =
    packetRate > 0 && !packetStream
      ? yield* spawnDataPacketStream({ capacity: 128, label: `${id}.packets`, autoAnimate: false })
      : undefined
  const conduit = new Conduit(id, strokes, segments, options, ownStream)
  if (autoAnimate) yield* world.onFrame(({ dt, elapsed }) => conduit.stepAnimation(dt, elapsed))
  yield* followFrames(conduit, onFrame)
  ref?.(conduit)
  return conduit
})

export class Conduit {
  readonly id: string
  readonly strokeBatch: StrokeBatch
  readonly packetStream: DataPacketStream | undefined
  readonly #options: ConduitOptions
  readonly #segments: number
  readonly #ownStream: DataPacketStream | undefined
  readonly #pathIndex: number
  #path: ConduitPathSpec
  #state: ConduitState
  #pulsePhase = 0
  /** Packets that are due; a part of one waits for the next step. */
  #duePackets = 0

  constructor(
    id: string,
    strokeBatch: StrokeBatch,
    segments: number,
    options: ConduitOptions,
    ownStream: DataPacketStream | undefined,
  ) {
    this.id = id
    this.strokeBatch = strokeBatch
    this.packetStream = options.packetStream ?? ownStream
    this.#options = options
    this.#segments = segments
    this.#ownStream = ownStream
    this.#state = options.state ?? 'active'
    this.#path = buildConduitPath({ ...options, kind: options.pathKind })
    // The path must be built before this, and −1 stands for no stream. Packets hold only this
    // number, so replacing the path under it moves them too.
    this.#pathIndex = this.packetStream?.registerPath(this.#path) ?? -1
    this.#redraw()
  }

  get pathKind(): ConduitPathKind {
    return this.#path.kind
  }

  getPathSpec(): ConduitPathSpec {
    return this.#path
  }

  getState(): ConduitState {
    return this.#state
  }

  setState(state: ConduitState): void {
    if (state === this.#state) return
    this.#state = state
    this.#redraw()
  }

  /** Packets in flight follow. */
  setEndpoints(from: Vec3, to: Vec3): void {
    this.#path = buildConduitPath({ ...this.#options, kind: this.pathKind, from, to })
    this.packetStream?.updatePath(this.#pathIndex, this.#path)
    this.#redraw()
  }

  setPulsePhase(phase: number): void {
    // Holds until the next step of an active or congested conduit, which sets the phase from the
    // clock.
    this.#pulsePhase = fract01(phase)
    this.#redraw()
  }

  /** Gives the packet's slot, or −1 without a stream. */
  emitPacket(
    shape = this.#options.packetShape ?? 'diamond',
    rgba = this.#style.rgba,
    speed = this.#options.packetSpeed ?? 0.72,
    size = this.#options.packetSize ?? 0.14,
  ): number {
    const intensity = this.#state === 'error' ? 2 : 1.65
    return this.packetStream?.emit({ pathIndex: this.#pathIndex, shape, rgba, speed, size, intensity }) ?? -1
  }

  samplePoint(t: number): Vec3 {
    const [x, y, z] = this.#sample(t)
    return [x!, y!, z!]
  }

  sampleTangent(t: number): Vec3 {
    const [, , , x, y, z] = this.#sample(t)
    return [x!, y!, z!]
  }

  /** Both are in seconds. */
  stepAnimation(dt: number, elapsed: number): void {
    const { pulseSpeed = 0.55, packetRate = 0 } = this.#options
    const seconds = clampNumber(dt, 0, Number.MAX_VALUE)
    const isCongested = this.#state === 'congested'
    if (isCongested || this.#state === 'active') {
      // Comes from the total time rather than from a sum of steps, so uneven frames don't make the
      // pulse drift.
      this.#pulsePhase = fract01(elapsed * pulseSpeed * (isCongested ? CONGESTED_PULSE : 1))
      if (this.packetStream && packetRate > 0) {
        // At 10 packets a second, a step of 0.25 seconds makes 2.5 due: two are sent and 0.5
        // stays.
        this.#duePackets += seconds * packetRate * (isCongested ? CONGESTED_PACKETS : 1)
        // After a long pause, more than a stream can hold would only replace each other.
        this.#duePackets = Math.min(this.#duePackets, this.packetStream.capacity)
        for (; this.#duePackets >= 1; this.#duePackets--) this.emitPacket()
      }
    }
    // Comes after the sending, so that new packets are moved and drawn in the same step, and runs
    // in the other states too, so that packets in flight go on. A shared stream isn't stepped
    // here, as each of its conduits would move it once more.
    this.#ownStream?.step(seconds)
    this.#redraw()
  }

  get #style(): ConduitStyle {
    const { rgba, corePx, glowPx, light } = this.#options
    return conduitStyleForState(this.#state, rgba, corePx, glowPx, light)
  }

  #sample(t: number): Float32Array {
    // Floats 0 to 2 are the position, 3 to 5 the direction.
    const sample = new Float32Array(6)
    sampleConduitPath(this.#path, t, sample)
    return sample
  }

  #redraw(): void {
    this.strokeBatch.clear()
    writeConduitStrokes(this.strokeBatch, this.#path, this.#style, this.#pulsePhase, this.#segments)
    this.strokeBatch.markDirty()
  }
}
