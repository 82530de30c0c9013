import { Effect } from 'effect'
import { GpuBackend } from '../../core/backend.ts'
import { INSTANCE, INSTANCE_FLOATS, INSTANCE_STATE, type InstancedBatch } from '../../core/instanced-batch.ts'
import { OctahedronCapGeometry } from '../../core/mesh-shapes.ts'
import { clampInt, clampNumber, clampUnit, type Rgba } from '../../core/numbers.ts'
import { World } from '../../core/world.ts'
import { ACCENT_CYAN } from '../palette.ts'
import { type ConduitPathSpec, sampleConduitPath } from './path.ts'

export type PacketShape = 'diamond' | 'square' | 'chevron'

export interface PacketStreamOptions {
  /** How many packets fly at once. */
  readonly capacity?: number
  readonly label?: string
  /** The caller steps it when this is false. */
  readonly autoAnimate?: boolean
}

export interface PacketOptions {
  readonly pathIndex: number
  /** Where it starts, from 0 to 1. */
  readonly initialT?: number
  /** Paths a second; backwards, when it is negative. */
  readonly speed?: number
  readonly size?: number
  readonly rgba?: Rgba
  readonly intensity?: number
  readonly shape?: PacketShape
  /** Begins again at the end of the path. */
  readonly loop?: boolean
}

const MAX_PACKETS = 4096
const SLOT_FLOATS = 16
const DEFAULT_SPEED = 0.7

/** Where each field stands among a packet's floats. */
const SLOT = {
  pathIndex: 0,
  progress: 1,
  speed: 2,
  size: 3,
  color: 4,
  intensity: 8,
  shape: 9,
  isActive: 10,
  loops: 11,
} as const

/** In the order of their codes, with what each makes of the mesh: it is drawn this wide, high and long. */
const SHAPES: readonly { readonly name: PacketShape; readonly scale: readonly [number, number, number] }[] = [
  { name: 'diamond', scale: [1, 1, 1] },
  { name: 'square', scale: [1.18, 0.72, 1.18] },
  { name: 'chevron', scale: [0.72, 0.64, 1.85] },
]

/** Small things that fly along conduits. Any number of conduits can share a stream. */
export const spawnDataPacketStream = Effect.fnUntraced(function* (options: PacketStreamOptions = {}) {
  const { label = 'data-packet-stream', autoAnimate = true } = options
  const capacity = clampInt(options.capacity ?? MAX_PACKETS, 1, MAX_PACKETS)
  const world = yield* World
  const backend = yield* GpuBackend
  const { id: geometryHandleId } = yield* backend.uploadGeometry(
    OctahedronCapGeometry.create({
      radius: 0.5,
      height: 1,
      midFraction: 0.5,
      sides: 4,
      rotationY: Math.PI / 4,
      centeredY: true,
      color: [1, 1, 1, 1],
    }),
  )
  const { id: gpuBufferHandleId } = yield* backend.createInstanceBuffer(`${label}.gpu`, capacity)
  const batch = yield* world.createInstancedBatch({ label, geometryHandleId, capacity, gpuBufferHandleId })
  const stream = new DataPacketStream(batch)
  if (autoAnimate) yield* world.onFrame(({ dt }) => stream.step(dt))
  return stream
})

export class DataPacketStream {
  readonly instancedBatch: InstancedBatch
  /** 16 floats for each packet. */
  readonly buffer: Float32Array
  readonly #paths: ConduitPathSpec[] = []
  readonly #sample = new Float32Array(6)
  #writeHead = 0
  /** No slot from here on has been used. */
  #used = 0
  #activeCount = 0
  #totalEmitted = 0

  constructor(batch: InstancedBatch) {
    this.instancedBatch = batch
    this.buffer = new Float32Array(batch.capacity * SLOT_FLOATS)
  }

  get capacity(): number {
    return this.instancedBatch.capacity
  }

  /** Exact after each step. */
  get activeCount(): number {
    return this.#activeCount
  }

  get totalEmitted(): number {
    return this.#totalEmitted
  }

  /** The slot that the next packet takes. */
  get writeHead(): number {
    return this.#writeHead
  }

  /** Gives the number by which packets name the path. It is never removed. */
  registerPath(spec: ConduitPathSpec): number {
    return this.#paths.push(spec) - 1
  }

  updatePath(index: number, spec: ConduitPathSpec): void {
    if (index in this.#paths) this.#paths[index] = spec
  }

  /** Gives the packet's slot. The oldest packet makes room when all are taken. */
  emit(options: PacketOptions): number {
    const { speed = DEFAULT_SPEED, size = 0.14, rgba = ACCENT_CYAN, intensity = 1.65, shape, loop } = options
    const slot = this.#writeHead
    const at = slot * SLOT_FLOATS
    const { buffer } = this
    if (!this.isSlotActive(slot)) this.#activeCount++
    buffer[at + SLOT.pathIndex] = options.pathIndex
    buffer[at + SLOT.progress] = clampUnit(options.initialT ?? 0)
    buffer[at + SLOT.speed] = Number.isFinite(speed) ? speed : DEFAULT_SPEED
    buffer[at + SLOT.size] = Math.max(0.01, size)
    buffer.set(rgba, at + SLOT.color)
    buffer[at + SLOT.intensity] = Math.max(0, intensity)
    buffer[at + SLOT.shape] = Math.max(
      0,
      SHAPES.findIndex(({ name }) => name === shape),
    )
    buffer[at + SLOT.isActive] = 1
    buffer[at + SLOT.loops] = loop ? 1 : 0
    this.#writeHead = (slot + 1) % this.capacity
    this.#used = Math.max(this.#used, slot + 1)
    this.#totalEmitted++
    return slot
  }

  /** Moves all packets on and gives the number that is drawn. `dt` is in seconds. */
  step(dt: number): number {
    const seconds = clampNumber(dt, 0, Number.MAX_VALUE)
    let drawn = 0
    for (let slot = 0; slot < this.#used; slot++) {
      if (!this.isSlotActive(slot) || !this.#move(slot * SLOT_FLOATS, seconds)) continue
      const path = this.#paths[this.buffer[slot * SLOT_FLOATS + SLOT.pathIndex]!]
      if (path) this.#place(drawn++, slot * SLOT_FLOATS, path)
    }
    this.instancedBatch.setCount(drawn)
    if (drawn > 0) this.instancedBatch.markDirty(0, drawn * INSTANCE_FLOATS)
    this.#activeCount = drawn
    return drawn
  }

  clear(): void {
    this.buffer.fill(0, 0, this.#used * SLOT_FLOATS)
    this.#writeHead = this.#used = this.#activeCount = 0
    this.instancedBatch.setCount(0)
  }

  getPacketShape(slot: number): PacketShape {
    return SHAPES[this.#read(slot, SLOT.shape)]!.name
  }

  getPacketProgress(slot: number): number {
    return this.#read(slot, SLOT.progress)
  }

  isSlotActive(slot: number): boolean {
    return this.#read(slot, SLOT.isActive) > 0.5
  }

  #read(slot: number, field: number): number {
    return slot >= 0 && slot < this.capacity ? this.buffer[Math.floor(slot) * SLOT_FLOATS + field]! : 0
  }

  /** False when the packet has reached its end. */
  #move(at: number, seconds: number): boolean {
    const { buffer } = this
    const progress = buffer[at + SLOT.progress]! + buffer[at + SLOT.speed]! * seconds
    const loops = buffer[at + SLOT.loops]! > 0.5
    const isAlive = loops || (progress >= 0 && progress < 1)
    buffer[at + SLOT.progress] = loops ? progress - Math.floor(progress) : progress
    buffer[at + SLOT.isActive] = isAlive ? 1 : 0
    return isAlive
  }

  /** Turns the packet into the direction of its path. */
  #place(index: number, at: number, path: ConduitPathSpec): void {
    const { buffer, instancedBatch: batch } = this
    sampleConduitPath(path, buffer[at + SLOT.progress]!, this.#sample)
    const [x, y, z, dx, dy, dz] = this.#sample
    const pitch = -Math.atan2(dy!, Math.max(0.000001, Math.hypot(dx!, dz!)))
    const code = buffer[at + SLOT.shape]!
    const size = buffer[at + SLOT.size]!
    const [width, height, length] = SHAPES[code]!.scale
    const turn = [pitch, Math.atan2(dx!, dz!), 0] as const
    batch.setInstanceTransform(index, x!, y!, z!, ...turn, width * size, height * size, length * size)
    const out = index * INSTANCE_FLOATS
    for (let i = 0; i < 4; i++) batch.data[out + INSTANCE.color + i] = buffer[at + SLOT.color + i]!
    batch.data[out + INSTANCE.reserved] = code
    batch.setInstanceState(index, buffer[at + SLOT.intensity]!, INSTANCE_STATE.unlit, -1)
  }
}
