/*
 * Spawns a camera entity in the `World` service, under a parent if one is given, and returns its
 * handle. The parent is resolved first, so a failure there ends the effect before anything is
 * spawned.
 */
import { Effect } from 'effect'
import type { CameraSettings, EntityHandle } from './entity-store.ts'
import type { Vec3 } from './numbers.ts'
import { type FrameContext, resolveParentEntity, World } from './world.ts'

export interface SpawnCameraOptions extends Partial<CameraSettings> {
  readonly position?: Vec3
  readonly rotation?: Vec3
  readonly parent?: number
  readonly onFrame?: (camera: EntityHandle, context: FrameContext) => void
}

/** Adds a camera to the scene. The first one there is what people look through. */
export const spawnCamera = Effect.fnUntraced(function* (options: SpawnCameraOptions = {}) {
  const { position = [0, 1.8, 4.2], rotation, onFrame, fovYDegrees, near, far, target } = options
  const world = yield* World
  const parent = yield* resolveParentEntity(options.parent)
  const camera = yield* world.spawnScoped({
    transform: { position, rotation, parent },
    camera: { fovYDegrees, near, far, target },
  })
  // Comes after spawning because the callback is handed the finished camera in each call.
  if (onFrame) yield* world.onFrame((context) => onFrame(camera, context))
  return camera
})
