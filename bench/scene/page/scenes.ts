/*
 * Builds the same kind of scene on whichever backend the given layer provides. The backend comes
 * first, because its geometry handle goes into every mesh and batch; then come the camera, the
 * grid, the single meshes, the batches and the strokes. All that is acquired belongs to the
 * caller's scope, so world and backend are usable only while that scope is open.
 */
import { Context, Effect, Layer, type Scope } from 'effect'
import { type Backend, GpuBackend } from '#gx3d/core/backend.ts'
import { DEFAULT_GRID_PLANE } from '#gx3d/core/grid-plane.ts'
import { INSTANCE_STATE } from '#gx3d/core/instanced-batch.ts'
import { BoxGeometry } from '#gx3d/core/mesh-shapes.ts'
import type { Vec3 } from '#gx3d/core/numbers.ts'
import { type Scene, World } from '#gx3d/core/world.ts'

export const width = 1000
export const height = 800

interface Contents {
  /** Entities with a mesh of their own. */
  readonly meshes: number
  readonly batches: number
  readonly boxesEach: number
  readonly strokes: number
}

/** A floor with boxes and short strokes on it, spread evenly over what the camera sees. */
export const buildScene = (
  layer: Layer.Layer<GpuBackend, unknown>,
  { meshes, batches, boxesEach, strokes }: Contents,
): Effect.Effect<{ readonly world: Scene; readonly backend: Backend }, unknown, Scope.Scope> =>
  Effect.gen(function* () {
    const backend = Context.get(yield* Layer.build(layer), GpuBackend)
    const world = World.make()
    const { id: geometryHandleId } = yield* backend.uploadGeometry(BoxGeometry.create(0.1, 0.1, 0.1))
    yield* world.spawnScoped({ transform: { position: [0, 5, 9] }, camera: {} })
    world.setGridPlane(DEFAULT_GRID_PLANE)
    for (let i = 0; i < meshes; i++) {
      const mesh = { geometryHandleId, shaderHandleId: 0, tint: [1, 1, 1, 1] } as const
      yield* world.spawnScoped({ transform: { position: placeOf(i, meshes) }, mesh })
    }
    for (let b = 0; b < batches; b++) {
      const batch = yield* world.createInstancedBatch({ label: `boxes ${b}`, geometryHandleId, capacity: boxesEach })
      for (let i = 0; i < boxesEach; i++) {
        // Numbered across all batches, so that they share one square instead of lying on top of
        // each other: with 4 batches of 250, box 3 of batch 1 takes place 253 of 1000.
        batch.setInstanceTransform(i, ...placeOf(b * boxesEach + i, batches * boxesEach))
        batch.setInstanceState(i, 1, INSTANCE_STATE.unlit, i)
      }
    }
    const { writer } = yield* world.createStrokeBatch({ label: 'strokes', maxSegments: strokes })
    for (let i = 0; i < strokes; i++) {
      const [x, y, z] = placeOf(i, strokes)
      writer.push3d([x, y, z], [x + 0.1, y + 0.1, z], [0.2, 0.8, 0.8, 1])
    }
    return { world, backend }
  })

/** On a square of 8 by 8 units. */
function placeOf(index: number, count: number): Vec3 {
  // The smallest square grid that holds them all. For 1000 the side is 32, so index 253 is in
  // column 29 and row 7, which gives x = 3.25 and z = -2.25. Both stay from -4 to just below 4.
  const side = Math.ceil(Math.sqrt(count))
  return [((index % side) / side - 0.5) * 8, 0.2, (Math.floor(index / side) / side - 0.5) * 8]
}
