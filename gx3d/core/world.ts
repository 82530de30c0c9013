import { Context, Effect, Layer, Option, type Scope } from 'effect'
import {
  type CameraSettings,
  DEFAULT_CAMERA,
  type EntityHandle,
  EntityStore,
  type SpawnOptions,
} from './entity-store.ts'
import type { CustomRenderPass, FrameSnapshot, RenderPassContext, RenderStage } from './frame-snapshot.ts'
import { DEFAULT_GRID_PLANE, type GridPlaneSettings, type PulseRing, resolveGridPlane } from './grid-plane.ts'
import { HudDrawList, type HudDrawListOptions } from './hud-draw-list.ts'
import { InstancedBatch, type InstancedBatchOptions } from './instanced-batch.ts'
import { MAT4_FLOATS, mat4LookAt, mat4MultiplyInto, mat4Perspective, normalizeVec3 } from './matrix.ts'
import type { Rgba, Vec3 } from './numbers.ts'
import { StrokeBatch, type StrokeBatchOptions } from './stroke-batch.ts'

export interface WorldOptions {
  /** How many entities there can be at once. */
  readonly maxEntities?: number
  readonly clearColor?: Rgba
}

export interface FrameContext {
  readonly frame: number
  /** Seconds since the last frame. */
  readonly dt: number
  /** Seconds of all frames together. */
  readonly elapsed: number
}

export interface DirectionalLight {
  /** Towards the light. */
  readonly direction: Vec3
  readonly intensity?: number
  readonly color?: Rgba
}

export type CameraPatch = Partial<CameraSettings> & { readonly position?: Vec3 }

export interface GridPlaneHandle {
  getState(): GridPlaneSettings
  update(patch: Partial<GridPlaneSettings>): void
  setPulseRings(rings: readonly PulseRing[]): void
}

/** What a scope has made and gives back when it closes. */
type Scoped<A> = Effect.Effect<A, never, Scope.Scope>

const DEFAULT_MAX_ENTITIES = 4096
const DEFAULT_CLEAR_COLOR: Rgba = [0.05, 0.07, 0.11, 1]
const DEFAULT_LIGHT_COLOR: Rgba = [1, 0.98, 0.94, 1]
const DEFAULT_EYE: Vec3 = [0, 1.8, 4.2]

/**
 * A scene: its entities and all that is drawn beside them. Setters work at once; what is created belongs to the caller's
 * scope. `stepFrame` moves the scene and gives what a backend draws.
 */
export class Scene {
  readonly #entities: EntityStore
  readonly #instancedBatches = new Set<InstancedBatch>()
  readonly #strokeBatches = new Set<StrokeBatch>()
  readonly #hudDrawLists = new Set<HudDrawList>()
  readonly #customPasses = new Set<CustomRenderPass>()
  readonly #systems = new Set<{ run: (context: FrameContext) => void }>()
  readonly #viewMatrix = new Float32Array(MAT4_FLOATS)
  readonly #projMatrix = new Float32Array(MAT4_FLOATS)
  readonly #viewProjMatrix = new Float32Array(MAT4_FLOATS)
  #nextBatchId = 1
  #frame = 0
  #elapsed = 0
  #clearColor: Rgba
  #ambientIntensity = 0.28
  #lightDirection: Vec3 = normalizeVec3([0.6, 0.85, 0.75])
  #lightColor: Rgba = DEFAULT_LIGHT_COLOR
  #gridPlane: GridPlaneSettings | null = null
  #lastSnapshot: FrameSnapshot | null = null

  constructor({ maxEntities = DEFAULT_MAX_ENTITIES, clearColor = DEFAULT_CLEAR_COLOR }: WorldOptions = {}) {
    this.#entities = new EntityStore(maxEntities)
    this.#clearColor = clearColor
  }

  get capacity(): number {
    return this.#entities.capacity
  }

  get activeEntityCount(): number {
    return this.#entities.count
  }

  get activeSystemCount(): number {
    return this.#systems.size
  }

  get activeBatchCount(): number {
    return this.#instancedBatches.size + this.#strokeBatches.size + this.#hudDrawLists.size
  }

  setClearColor(color: Rgba): void {
    this.#clearColor = color
  }

  setAmbientLight(intensity: number): void {
    this.#ambientIntensity = intensity
  }

  setDirectionalLight({ direction, intensity = 1, color = DEFAULT_LIGHT_COLOR }: DirectionalLight): void {
    const [r, g, b, a] = color
    this.#lightDirection = normalizeVec3(direction)
    this.#lightColor = [r * intensity, g * intensity, b * intensity, a]
  }

  /** Dies when the world is full. */
  spawnScoped(options: SpawnOptions): Scoped<EntityHandle> {
    return Effect.acquireRelease(
      Effect.sync(() => this.spawn(options)),
      (entity) => Effect.sync(() => this.release(entity)),
    )
  }

  /** For callers with thousands of entities that come and go one by one: the caller releases each. Throws when it is full. */
  spawn(options: SpawnOptions): EntityHandle {
    return this.#entities.spawn(options)
  }

  /** The handle must not be used afterwards. */
  release({ id }: EntityHandle): void {
    this.#entities.release(id)
  }

  /** Changes an entity that is a camera, and no other. */
  updateCamera(entityId: number, { position, ...patch }: CameraPatch): void {
    const camera = this.#entities.cameras.get(entityId)
    if (!camera) return
    const { fovYDegrees = camera.fovYDegrees, near = camera.near, far = camera.far, target = camera.target } = patch
    this.#entities.cameras.set(entityId, { fovYDegrees, near, far, target })
    if (position) this.#entities.positions.set(position, entityId * 3)
  }

  createInstancedBatch(options: InstancedBatchOptions): Scoped<InstancedBatch> {
    return this.#register(this.#instancedBatches, (id) => new InstancedBatch(id, options))
  }

  createStrokeBatch(options: StrokeBatchOptions): Scoped<StrokeBatch> {
    return this.#register(this.#strokeBatches, (id) => new StrokeBatch(id, options))
  }

  createHudDrawList(options: HudDrawListOptions = {}): Scoped<HudDrawList> {
    return this.#register(this.#hudDrawLists, (id) => new HudDrawList(id, options))
  }

  /** Takes the record as it is; null removes the plane. */
  setGridPlane(settings: GridPlaneSettings | null): void {
    this.#gridPlane = settings
  }

  /** The world has one plane: the latest counts, and closing any of their scopes removes it. */
  registerGridPlane(patch: Partial<GridPlaneSettings> = {}): Scoped<GridPlaneHandle> {
    let isActive = true
    const handle: GridPlaneHandle = {
      getState: () => this.#gridPlane ?? DEFAULT_GRID_PLANE,
      update: (change) => {
        if (isActive) this.#gridPlane = resolveGridPlane(change, handle.getState())
      },
      setPulseRings: (pulseRings) => {
        if (isActive && this.#gridPlane) this.#gridPlane = { ...this.#gridPlane, pulseRings }
      },
    }
    return Effect.acquireRelease(
      Effect.sync(() => {
        this.#gridPlane = resolveGridPlane(patch)
        return handle
      }),
      () =>
        Effect.sync(() => {
          isActive = false
          this.#gridPlane = null
        }),
    )
  }

  /** Adds drawing of the caller's own to a stage of each frame. */
  onRenderPass(stage: RenderStage, callback: (context: RenderPassContext) => void): Scoped<void> {
    return Effect.asVoid(this.#register(this.#customPasses, (id) => ({ id, stage, callback })))
  }

  /** Calls back in each step, before the scene is looked at, in the order of the registrations. */
  onFrame(callback: (context: FrameContext) => void): Scoped<void> {
    return Effect.asVoid(this.#hold(this.#systems, () => ({ run: callback })))
  }

  /** `dt` is in seconds, `aspect` the picture's width by its height: a function where a callback may change the size. */
  stepFrame(dt: number, aspect: number | (() => number) = 1): FrameSnapshot {
    this.#frame++
    this.#elapsed += dt
    const context = { frame: this.#frame, dt, elapsed: this.#elapsed }
    for (const { run } of this.#systems) run(context)
    const ratio = typeof aspect === 'function' ? aspect() : aspect
    this.#lastSnapshot = this.#look(Number.isFinite(ratio) && ratio > 0 ? ratio : 1)
    return this.#lastSnapshot
  }

  getLastSnapshot(): FrameSnapshot | null {
    return this.#lastSnapshot
  }

  #look(aspect: number): FrameSnapshot {
    this.#entities.updateMatrices()
    const { worldMatrices, tints, drawPackets, cameras } = this.#entities
    const [active] = cameras
    const [cameraId, camera] = active ?? [null, DEFAULT_CAMERA]
    const eyeAt = (cameraId ?? 0) * MAT4_FLOATS + 12
    const cameraEye: Vec3 =
      cameraId === null ? DEFAULT_EYE : [worldMatrices[eyeAt]!, worldMatrices[eyeAt + 1]!, worldMatrices[eyeAt + 2]!]
    mat4LookAt(this.#viewMatrix, cameraEye, camera.target)
    mat4Perspective(this.#projMatrix, (camera.fovYDegrees * Math.PI) / 180, aspect, camera.near, camera.far)
    mat4MultiplyInto(this.#viewProjMatrix, 0, this.#projMatrix, 0, this.#viewMatrix, 0)
    const hudDrawLists = [...this.#hudDrawLists].filter(
      (list) => list.isVisible && (list.quadCount > 0 || list.strokeCount > 0),
    )
    return {
      frame: this.#frame,
      elapsed: this.#elapsed,
      clearColor: this.#clearColor,
      ambientIntensity: this.#ambientIntensity,
      lightDirection: this.#lightDirection,
      lightColor: this.#lightColor,
      viewProjMatrix: this.#viewProjMatrix,
      viewMatrix: this.#viewMatrix,
      projMatrix: this.#projMatrix,
      cameraEye,
      cameraTarget: camera.target,
      cameraNear: camera.near,
      cameraFar: camera.far,
      worldMatrices,
      tints,
      drawPackets,
      instancedBatches: [...this.#instancedBatches].filter((batch) => batch.isVisible && batch.count > 0),
      strokeBatches: [...this.#strokeBatches].filter(
        (batch) => batch.isVisible && (batch.count > 0 || batch.gpuBufferHandleId !== undefined),
      ),
      hudDrawLists: hudDrawLists.sort((a, b) => a.zIndex - b.zIndex),
      gridPlane: this.#gridPlane?.enabled ? this.#gridPlane : null,
      customPasses: [...this.#customPasses],
    }
  }

  /** What is drawn shares one row of ids. */
  #register<A>(registry: Set<A>, make: (id: number) => A): Scoped<A> {
    return this.#hold(registry, () => make(this.#nextBatchId++))
  }

  #hold<A>(registry: Set<A>, make: () => A): Scoped<A> {
    return Effect.acquireRelease(
      Effect.sync(() => {
        const item = make()
        registry.add(item)
        return item
      }),
      (item) => Effect.sync(() => registry.delete(item)),
    )
  }
}

/** The scene that is being built and drawn. */
export class World extends Context.Service<World, Scene>()('@vantrelinc/gx3d/World') {
  static make(options?: WorldOptions): Scene {
    return new Scene(options)
  }

  static layer(options?: WorldOptions): Layer.Layer<World> {
    return Layer.sync(World, () => World.make(options))
  }
}

/** The entity under which the pieces of a scene are placed that name no parent of their own. */
export class ParentEntity extends Context.Service<ParentEntity, number>()('@vantrelinc/gx3d/ParentEntity') {}

/** The parent that is given, else the one around the caller, if there is one. */
export const resolveParentEntity = (parent?: number): Effect.Effect<number | undefined> =>
  parent === undefined ? Effect.map(Effect.serviceOption(ParentEntity), Option.getOrUndefined) : Effect.succeed(parent)
