import { MAT4_FLOATS, type Mat4, mat4FromTrs, mat4Identity } from './matrix.ts'
import { clampInt } from './numbers.ts'

export interface InstancedBatchOptions {
  readonly label: string
  /** What is drawn for each instance: the id of a geometry that the backend holds. */
  readonly geometryHandleId: number
  readonly capacity: number
  /** More than the 24 floats that the engine reads, for the caller's own use. */
  readonly strideFloats?: number
  /** An instance buffer of the backend that takes over what changes here. */
  readonly gpuBufferHandleId?: number
  readonly visible?: boolean
}

export const INSTANCE_FLOATS = 24

/** Where each field stands among an instance's floats. The graphics card reads the same record. */
export const INSTANCE = { model: 0, color: 16, intensity: 20, stateFlags: 21, entityId: 22, reserved: 23 } as const

/** Bits of an instance's state; they may be added. */
export const INSTANCE_STATE = { unlit: 1, selected: 2, hidden: 4 } as const

/** Which entity picking finds in the instance whose floats begin at `at`; a negative one is none. */
export function pickableEntityOf(data: Float32Array, at: number): number {
  const flags = Math.round(data[at + INSTANCE.stateFlags]!)
  return (flags & INSTANCE_STATE.hidden) === 0 ? Math.round(data[at + INSTANCE.entityId]!) : -1
}

/** What the state `selected` adds to the lit colour. */
export const SELECTION_LIGHT = [0.075, 0.3, 0.3] as const

/** A range of floats. */
export interface FloatRange {
  readonly offsetFloats: number
  readonly floatCount: number
}

/**
 * One geometry, drawn many times. An instance's entity id is what picking reports for it; a negative one can't be
 * picked. Setters ignore an index beyond the capacity.
 */
export class InstancedBatch {
  readonly id: number
  readonly label: string
  readonly geometryHandleId: number
  readonly capacity: number
  readonly strideFloats: number
  readonly gpuBufferHandleId: number | undefined
  /** Whoever writes here directly calls `markDirty`, or a backend's buffer keeps the old state. */
  readonly data: Float32Array
  #count = 0
  #isVisible: boolean
  #dirtyStart = 0
  #dirtyEnd = 0

  constructor(id: number, options: InstancedBatchOptions) {
    this.id = id
    this.label = options.label
    this.geometryHandleId = options.geometryHandleId
    this.gpuBufferHandleId = options.gpuBufferHandleId
    this.capacity = Math.max(1, Math.floor(options.capacity))
    this.strideFloats = Math.max(INSTANCE_FLOATS, Math.floor(options.strideFloats ?? INSTANCE_FLOATS))
    this.#isVisible = options.visible ?? true
    this.data = new Float32Array(this.capacity * this.strideFloats)
    for (let at = 0; at < this.data.length; at += this.strideFloats) {
      mat4Identity(this.data, at)
      this.data.fill(1, at + INSTANCE.color, at + INSTANCE.intensity + 1)
    }
  }

  get count(): number {
    return this.#count
  }

  get isVisible(): boolean {
    return this.#isVisible
  }

  setCount(count: number): void {
    this.#count = clampInt(count, 0, this.capacity)
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible
  }

  /** Places an instance; the angles are radians about X, then Y, then Z. */
  setInstanceTransform(
    index: number,
    px: number,
    py: number,
    pz: number,
    rx = 0,
    ry = 0,
    rz = 0,
    sx = 1,
    sy = 1,
    sz = 1,
  ): void {
    if (!this.#has(index)) return
    mat4FromTrs(this.data, index * this.strideFloats, px, py, pz, rx, ry, rz, sx, sy, sz)
    this.#touch(index, INSTANCE.model, MAT4_FLOATS)
  }

  setInstanceMatrix(index: number, matrix: Mat4, offset = 0): void {
    if (!this.#has(index)) return
    const at = index * this.strideFloats
    for (let i = 0; i < MAT4_FLOATS; i++) this.data[at + i] = matrix[offset + i]!
    this.#touch(index, INSTANCE.model, MAT4_FLOATS)
  }

  setInstanceColor(index: number, r: number, g: number, b: number, a = 1, intensity?: number): void {
    if (!this.#has(index)) return
    const at = index * this.strideFloats + INSTANCE.color
    this.data[at] = r
    this.data[at + 1] = g
    this.data[at + 2] = b
    this.data[at + 3] = a
    if (intensity !== undefined) this.data[at + 4] = intensity
    this.#touch(index, INSTANCE.color, intensity === undefined ? 4 : 5)
  }

  setInstanceState(index: number, intensity: number, stateFlags: number, entityId?: number): void {
    if (!this.#has(index)) return
    const at = index * this.strideFloats
    this.data[at + INSTANCE.intensity] = intensity
    this.data[at + INSTANCE.stateFlags] = stateFlags
    if (entityId !== undefined) this.data[at + INSTANCE.entityId] = entityId
    this.#touch(index, INSTANCE.intensity, 4)
  }

  /** Copies what fits of `floats`. */
  writeRange(floats: Float32Array, offsetFloats = 0): void {
    const start = clampInt(offsetFloats, 0, this.data.length)
    const copied = Math.min(floats.length, this.data.length - start)
    if (copied <= 0) return
    this.data.set(floats.subarray(0, copied), start)
    const end = start + copied
    this.#count = Math.max(this.#count, Math.min(this.capacity, Math.ceil(end / this.strideFloats)))
    this.#widenDirty(start, end)
  }

  markDirty(offsetFloats = 0, floatCount = this.#count * this.strideFloats): void {
    const start = clampInt(offsetFloats, 0, this.data.length)
    this.#widenDirty(start, Math.min(this.data.length, start + Math.floor(floatCount)))
  }

  /** What has changed since the last call, or null. */
  consumeDirty(): FloatRange | null {
    const range = { offsetFloats: this.#dirtyStart, floatCount: this.#dirtyEnd - this.#dirtyStart }
    this.#dirtyStart = this.#dirtyEnd = 0
    return range.floatCount > 0 ? range : null
  }

  #has(index: number): boolean {
    return index >= 0 && index < this.capacity
  }

  /** Marks floats of an instance as changed: all of them when the instance is new. */
  #touch(index: number, field: number, floats: number): void {
    const at = index * this.strideFloats
    if (index < this.#count) {
      this.#widenDirty(at + field, at + field + floats)
    } else {
      this.#widenDirty(at, at + this.strideFloats)
      this.#count = index + 1
    }
  }

  #widenDirty(start: number, end: number): void {
    if (end <= start) return
    const isClean = this.#dirtyEnd <= this.#dirtyStart
    if (isClean || start < this.#dirtyStart) this.#dirtyStart = start
    if (isClean || end > this.#dirtyEnd) this.#dirtyEnd = end
  }
}
