import type { Effect, Scope } from 'effect'
import type { GpuBackend } from '#gx3d/core/backend.ts'
import type { OutOfVramError } from '#gx3d/core/errors.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import type { World } from '#gx3d/core/world.ts'
import type { CameraBookmark } from '#gx3d/interact/camera-rig.ts'

/** A part of a scene that can be clicked. */
export interface SceneEntity<Data, Focus> {
  readonly key: string
  /** What picking tells of it. */
  readonly entityId: number
  /** The view that it belongs to. */
  readonly focus: Focus
  /** The layer of the model that a click on it selects. */
  readonly layerIndex?: number
  readonly label: string
  /** What its ring and its callout point at. */
  readonly anchor: Vec3
  /** The corners of a box around it. */
  readonly min: Vec3
  readonly max: Vec3
  summarize(data: Data): SceneSummary
}

/** What a callout says below the label. */
export interface SceneSummary {
  readonly subtitle: string
  readonly value: string
}

/** What sections follow besides the data. Times are in seconds. */
export interface SceneMoment {
  readonly elapsed: number
  readonly dt: number
  readonly selectedKey: string | null
  readonly selectedLayer: number
}

/** A few parts of a scene that are built, and change, together. */
export interface SceneSection<Data, Entity> {
  readonly entities: readonly Entity[]
  update(data: Data, moment: SceneMoment): void
}

/** Places the parts in the host's world, for as long as its scope is open. */
export type SceneBuild<A> = Effect.Effect<A, OutOfVramError, Scope.Scope | World | GpuBackend>

/** All in which one scene differs from another. */
export interface SceneConfiguration<Data, Focus extends string, Entity extends SceneEntity<Data, Focus>> {
  /** The canvas's, for tests. */
  readonly testId: string
  readonly build: SceneBuild<readonly SceneSection<Data, Entity>[]>
  /** One for each focus. The first is where the camera returns to. */
  readonly bookmarks: readonly (CameraBookmark & { readonly id: Focus })[]
  readonly lastLayer: number
  readonly clearColor: Rgba
  readonly ambientLight: number
  readonly light: { readonly direction: Vec3; readonly intensity: number }
  readonly idleOrbitRadPerSec: number
  readonly maxRadius: number
  readonly far: number
  readonly bloom: { readonly threshold: number; readonly mix: number }
  /** Freezing holds the parts as well, not only the camera. */
  readonly freezesParts: boolean
  /** What happens moves the scene, which is then drawn at the full rate. */
  isBusy(data: Data): boolean
  /** The part that has a callout while nothing is selected. */
  calloutOf(entities: readonly Entity[], focus: Focus): Entity | undefined
}
