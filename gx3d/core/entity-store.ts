import type { DrawPacket } from './frame-snapshot.ts'
import { MAT4_FLOATS, mat4FromTrs, mat4MultiplyInto } from './matrix.ts'
import type { Rgba, Vec3 } from './numbers.ts'

export interface CameraSettings {
  readonly fovYDegrees: number
  readonly near: number
  readonly far: number
  /** The point that it looks at. Kept as it is given, so that a caller may move it. */
  readonly target: Vec3
}

export interface SpawnOptions {
  readonly transform?: {
    readonly position?: Vec3
    /** Radians about X, then Y, then Z. */
    readonly rotation?: Vec3
    readonly scale?: Vec3
    /** The entity that this one moves with. */
    readonly parent?: number
  }
  readonly mesh?: { readonly geometryHandleId: number; readonly shaderHandleId: number; readonly tint: Rgba }
  readonly camera?: Partial<CameraSettings>
}

export const DEFAULT_CAMERA: CameraSettings = { fovYDegrees: 50, near: 0.1, far: 100, target: [0, 0, 0] }

/** Chains of parents that stand behind their children are followed so far. */
const MAX_PARENT_DEPTH = 64

const NO_PARENT = -1

/** How far an entity's world matrix is in this frame. */
const OPEN = 0
const BEGUN = 1
const DONE = 2

/** The entities of a world, their fields in one array each. An id is free again after its entity. */
export class EntityStore {
  readonly capacity: number
  readonly positions: Float32Array
  readonly rotations: Float32Array
  readonly scales: Float32Array
  readonly tints: Float32Array
  readonly worldMatrices: Float32Array
  /** By entity, the one in use first. */
  readonly cameras = new Map<number, CameraSettings>()
  readonly #localMatrices: Float32Array
  readonly #alive: Uint8Array
  readonly #parents: Int32Array
  readonly #progress: Uint8Array
  readonly #packets: (DrawPacket | undefined)[] = []
  readonly #freeIds: number[] = []
  /** The lowest id that no entity has had yet. */
  #unusedId = 0
  #count = 0
  #drawPackets: readonly DrawPacket[] | null = []

  constructor(capacity: number) {
    this.capacity = capacity
    this.positions = new Float32Array(capacity * 3)
    this.rotations = new Float32Array(capacity * 3)
    this.scales = new Float32Array(capacity * 3)
    this.tints = new Float32Array(capacity * 4)
    this.worldMatrices = new Float32Array(capacity * MAT4_FLOATS)
    this.#localMatrices = new Float32Array(capacity * MAT4_FLOATS)
    this.#alive = new Uint8Array(capacity)
    this.#parents = new Int32Array(capacity)
    this.#progress = new Uint8Array(capacity)
  }

  get count(): number {
    return this.#count
  }

  /** The entities with a mesh, by ascending id. */
  get drawPackets(): readonly DrawPacket[] {
    this.#drawPackets ??= this.#packets.filter((packet) => packet !== undefined)
    return this.#drawPackets
  }

  isAlive(id: number): boolean {
    return this.#alive[id] === 1
  }

  spawn({ transform = {}, mesh, camera }: SpawnOptions): EntityHandle {
    const id = this.#freeIds.pop() ?? this.#unusedId
    if (id >= this.capacity) throw new RangeError(`World capacity (${this.capacity}) exceeded`)
    if (id === this.#unusedId) this.#unusedId++
    this.#alive[id] = 1
    this.#count++
    this.#parents[id] = transform.parent ?? NO_PARENT
    this.positions.set(transform.position ?? [0, 0, 0], id * 3)
    this.rotations.set(transform.rotation ?? [0, 0, 0], id * 3)
    this.scales.set(transform.scale ?? [1, 1, 1], id * 3)
    this.tints.set(mesh?.tint ?? [1, 1, 1, 1], id * 4)
    if (mesh && mesh.geometryHandleId >= 0) {
      const { geometryHandleId, shaderHandleId } = mesh
      const offsets = { matrixOffset: id * MAT4_FLOATS, tintOffset: id * 4 }
      this.#packets[id] = { entityId: id, geometryHandleId, shaderHandleId, ...offsets }
      this.#drawPackets = null
    }
    if (camera) {
      const { fovYDegrees, near, far, target } = camera
      this.cameras.set(id, {
        fovYDegrees: fovYDegrees ?? DEFAULT_CAMERA.fovYDegrees,
        near: near ?? DEFAULT_CAMERA.near,
        far: far ?? DEFAULT_CAMERA.far,
        target: target ?? DEFAULT_CAMERA.target,
      })
    }
    return new EntityHandle(this, id)
  }

  release(id: number): void {
    if (!this.isAlive(id)) return
    this.#alive[id] = 0
    this.#count--
    if (this.#packets[id]) {
      this.#packets[id] = undefined
      this.#drawPackets = null
    }
    this.cameras.delete(id)
    this.#freeIds.push(id)
  }

  /** Places every entity in the world anew. */
  updateMatrices(): void {
    const { positions, rotations, scales, worldMatrices } = this
    const end = this.#unusedId
    const children: number[] = []
    for (let id = 0, i = 0; id < end; id++, i += 3) {
      if (this.#alive[id] === 0) continue
      const hasParent = this.#hasParent(id)
      mat4FromTrs(
        hasParent ? this.#localMatrices : worldMatrices,
        id * MAT4_FLOATS,
        positions[i]!,
        positions[i + 1]!,
        positions[i + 2]!,
        rotations[i]!,
        rotations[i + 1]!,
        rotations[i + 2]!,
        scales[i]!,
        scales[i + 1]!,
        scales[i + 2]!,
      )
      this.#progress[id] = hasParent ? OPEN : DONE
      if (hasParent) children.push(id)
    }
    for (const id of children) this.#placeChild(id, 0)
  }

  #hasParent(id: number): boolean {
    const parent = this.#parents[id]!
    return parent >= 0 && parent !== id && this.isAlive(parent)
  }

  #placeChild(id: number, depth: number): void {
    if (this.#progress[id] !== OPEN) return
    this.#progress[id] = BEGUN
    const at = id * MAT4_FLOATS
    const parent = this.#parents[id]!
    if (depth < MAX_PARENT_DEPTH) this.#placeChild(parent, depth + 1)
    if (this.#progress[parent] === DONE) {
      mat4MultiplyInto(this.worldMatrices, at, this.worldMatrices, parent * MAT4_FLOATS, this.#localMatrices, at)
    } else {
      // Too long a chain, or one that leads back here.
      this.worldMatrices.set(this.#localMatrices.subarray(at, at + MAT4_FLOATS), at)
    }
    this.#progress[id] = DONE
  }
}

/** Moves one entity. It must not be used after the entity's scope: its id may belong to another one by then. */
export class EntityHandle {
  readonly id: number
  readonly #store: EntityStore

  constructor(store: EntityStore, id: number) {
    this.#store = store
    this.id = id
  }

  setPosition(x: number, y: number, z: number): void {
    write3(this.#store.positions, this.id, x, y, z)
  }

  /** Radians about X, then Y, then Z. */
  setRotation(x: number, y: number, z: number): void {
    write3(this.#store.rotations, this.id, x, y, z)
  }

  rotateBy(dx: number, dy: number, dz: number): void {
    const [x, y, z] = this.getRotation()
    this.setRotation(x + dx, y + dy, z + dz)
  }

  setScale(x: number, y: number, z: number): void {
    write3(this.#store.scales, this.id, x, y, z)
  }

  setTint(r: number, g: number, b: number, a = 1): void {
    this.#store.tints.set([r, g, b, a], this.id * 4)
  }

  getPosition(): Vec3 {
    return read3(this.#store.positions, this.id)
  }

  getRotation(): Vec3 {
    return read3(this.#store.rotations, this.id)
  }
}

function write3(values: Float32Array, id: number, x: number, y: number, z: number): void {
  values[id * 3] = x
  values[id * 3 + 1] = y
  values[id * 3 + 2] = z
}

const read3 = (values: Float32Array, id: number): Vec3 => [values[id * 3]!, values[id * 3 + 1]!, values[id * 3 + 2]!]
