import { Effect } from 'effect'
import type { Backend, GeometryHandle } from '#gx3d/core/backend.ts'
import type { EntityHandle } from '#gx3d/core/entity-store.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import type { Scene } from '#gx3d/core/world.ts'
import type { Landmark, Pose } from '../world/landmarks.ts'
import type { WorldManifest } from '../world/model.ts'
import { generateTerrainLayout } from '../world/terrain.ts'
import { buildTerrainMesh } from '../world/terrain-mesh.ts'
import type { Models } from './models.ts'

export const WHITE: Rgba = [1, 1, 1, 1]
/** Of the engine: it shades by the light alone. */
export const DEFAULT_SHADER = 0

/** As far as one can walk. */
const HALF_SIZE = 120
const CELL = 2
const BOT_SCALE = 1.15

/** What changes of the ground between frames. */
export interface Ground {
  readonly rover: EntityHandle
  readonly bot: EntityHandle
  /** Where the bot stands when it rests. */
  readonly botPose: Pose
}

/** The ground of a world, with what stands on it from the beginning. */
export const spawnGround = Effect.fn('WorldwrightViewportRenderer.syncTerrain')(function* (
  scene: Scene,
  backend: Backend,
  models: Models,
  { seed, nightMode, generatorVersion }: WorldManifest,
) {
  const spawn = (geometry: GeometryHandle, { x, y, z, rotY }: Pose, size = 1, tint = WHITE) =>
    scene.spawnScoped({
      transform: { position: [x, y, z], rotation: [0, rotY, 0], scale: [size, size, size] satisfies Vec3 },
      mesh: { geometryHandleId: geometry.id, shaderHandleId: DEFAULT_SHADER, tint },
    })

  const mesh = buildTerrainMesh(seed, HALF_SIZE, CELL, nightMode, generatorVersion)
  yield* spawn(yield* backend.uploadGeometry(mesh), { x: 0, y: 0, z: 0, rotY: 0 })
  const layout = generateTerrainLayout(seed, generatorVersion)
  for (const landmark of layout.landmarks) {
    const { kind, scale, color } = landmark
    if (kind === 'solar_row') {
      const panel = models.pieces.get('solar_panel')
      if (panel) yield* spawn(panel, landmark, scale)
    } else yield* spawn(models[kind], restingPose(landmark), scale, color)
  }
  const ground: Ground = {
    botPose: layout.botPose,
    bot: yield* spawn(models.bot, layout.botPose, BOT_SCALE),
    rover: yield* spawn(models.rover, layout.roverPose),
  }
  return ground
})

/** A boulder's origin is its middle. */
const restingPose = (landmark: Landmark): Pose =>
  landmark.kind === 'boulder' ? { ...landmark, y: landmark.y + 0.35 * landmark.scale } : landmark
