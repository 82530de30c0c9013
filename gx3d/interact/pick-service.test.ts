/*
 * Runs picks on a small world drawn by the software backend, and checks the ray arithmetic by
 * itself. Most tests build their own world with `scene`, which shares one scope between world,
 * geometry and pick service, so closing that scope ends the service. Times come from a hand-set
 * clock and a slow backend from a promise that the test settles, so the results don't hang on real
 * time.
 */
import { Effect, Exit, Fiber, Scope, Stream } from 'effect'
import { expect, test } from 'vitest'
import { BoxGeometry } from '../core/mesh-shapes.ts'
import { World } from '../core/world.ts'
import { makeSoftwareBackend } from '../software/backend.ts'
import { makePickService, type PickServiceOptions } from './pick-service.ts'
import { rayAabbDistance, screenPointToRay } from './ray.ts'

/**
 * Even, so that pixel 32 is the exact middle: 32 / 64 * 2 - 1 = 0.
 */
const size = 64

/** A box in the middle (entity 1), a hidden one and one that can't be picked left and right of it. */
function scene() {
  // Stays open after the set-up, since what is spawned and uploaded belongs to it. `close` ends it
  // by hand.
  const scope = Scope.makeUnsafe()
  const run = <A, E>(effect: Effect.Effect<A, E, Scope.Scope>) => Effect.runSync(Scope.provide(effect, scope))
  const world = World.make()
  const backend = makeSoftwareBackend('software', size, size, new Uint8ClampedArray(size * size * 4))
  const box = run(backend.uploadGeometry(BoxGeometry.create()))
  // The camera is spawned before the box, and the tests count on the box having id 1.
  run(world.spawnScoped({ transform: { position: [0, 0, 5] }, camera: {} }))
  run(world.spawnScoped({ mesh: { geometryHandleId: box.id, shaderHandleId: 0, tint: [1, 1, 1, 1] } }))
  const batch = run(world.createInstancedBatch({ label: 'boxes', geometryHandleId: box.id, capacity: 2 }))
  batch.setInstanceTransform(0, -1.5, 0, 0)
  batch.setInstanceState(0, 1, 4, 7)
  batch.setInstanceTransform(1, 1.5, 0, 0)
  batch.setInstanceState(1, 1, 0, -1)
  // Needed before any pick: the ray reads the boxes and the camera from the world's last snapshot.
  backend.renderFrame(world.stepFrame(0.1))
  const service = (options?: PickServiceOptions) => run(makePickService(world, backend, options))
  return { service, backend, close: () => Effect.runSync(Scope.close(scope, Exit.void)) }
}

test('tells the entity under a pixel and where it was hit', () => {
  const picking = scene().service()
  const select = (x: number, y: number) => Effect.runSync(picking.pickSelect(x, y))
  // The eye is at z = 5 and the near face of the unit cube at z = 0.5, so the ray meets it after
  // 4.5.
  expect(select(32, 32)).toMatchObject({
    kind: 'select',
    entityId: 1,
    xPx: 32,
    yPx: 32,
    method: 'cpu-projection',
    worldPos: [expect.closeTo(0), expect.closeTo(0), expect.closeTo(0.5)],
  })
  // The fallback is on here, so null also shows that the ray passes over the hidden box.
  expect(select(12, 32).entityId).toBeNull()
  // `toEqual` takes an undefined `worldPos` for a missing one, so this also checks that a miss has
  // no position.
  expect(select(52, 32)).toEqual({ kind: 'select', entityId: null, xPx: 52, yPx: 32, method: 'cpu-projection' })
  expect(() => select(Number.NaN, 3)).toThrow('Non-finite pick coordinates (NaN, 3)')
})

test('what the backend misses, a box on the ray may catch', () => {
  // Covers the left side, where pixel 12 looks: 12 / 64 * 2 - 1 = -0.625.
  const bounds = [{ entityId: 9, min: [-3, -1, -1], max: [-1, 1, 1] }] as const
  const at = [12, 32] as const
  const { service } = scene()
  expect(Effect.runSync(service({ bounds }).pickSelect(...at))).toMatchObject({ entityId: 9, method: 'cpu-ray-aabb' })
  const strict = service({ bounds, cpuFallback: false })
  expect(Effect.runSync(strict.pickSelect(...at))).toMatchObject({ entityId: null, method: 'cpu-projection' })
})

test('hovers come at intervals, and never while the card is asked', async () => {
  let now = 0
  const { service, backend } = scene()
  const picking = service({ nowMs: () => now })
  const hover = () => Effect.runSync(picking.pickHover(32, 32))
  expect(hover()?.entityId).toBe(1)
  // One short of the default interval of 67. The refused hover doesn't start a new interval, so 67
  // passes.
  now = 66
  expect(hover()).toBeNull()
  now = 67
  expect(hover()?.kind).toBe('hover')
  // Far beyond the interval, so that the null below can only come from the pick under way.
  now = 200

  let answer = () => {}
  const asked = new Promise<void>((resolve) => {
    answer = resolve
  })
  // Taken before the method is replaced, so that the delayed pick still ends with the backend's
  // own answer.
  const answered = backend.pickEntityAt(32, 32)
  backend.pickEntityAt = () =>
    Effect.andThen(
      Effect.promise(() => asked),
      answered,
    )
  // Runs at once up to the unsettled promise, so the backend counts as busy on the next line.
  const first = Effect.runFork(picking.pickSelect(32, 32))
  expect(Effect.runSync(picking.pickHover(32, 32))).toBeNull()
  // A select isn't dropped like a hover: the ray answers it.
  expect(Effect.runSync(picking.pickSelect(32, 32))).toMatchObject({ entityId: 1, method: 'cpu-ray-aabb' })
  answer()
  expect(await Effect.runPromise(Fiber.join(first))).toMatchObject({ entityId: 1, method: 'cpu-projection' })
})

test('subscribers hear every event until the service closes', async () => {
  const { service, close } = scene()
  const picking = service()
  const heard = Effect.gen(function* () {
    const events = yield* picking.subscribePickEvents()
    yield* picking.pickSelect(32, 32)
    yield* picking.pickDoubleClick(0, 0)
    close()
    // Still answers after the close but is no longer published. The collecting ends only because
    // the close has ended the queue, and what was already in it is still delivered.
    yield* picking.pickSelect(32, 32)
    return yield* Stream.runCollect(events)
  })
  expect((await Effect.runPromise(Effect.scoped(heard))).map(({ kind }) => kind)).toEqual(['select', 'double_click'])
})

test('rays and boxes', () => {
  const min = [-1, -1, -1] as const
  const max = [1, 1, 1] as const
  const ahead = { origin: [0, 0, 5], direction: [0, 0, -1] } as const
  expect(rayAabbDistance(ahead, min, max)).toBe(4)
  // From inside the box, the distance is that to the way out.
  expect(rayAabbDistance({ ...ahead, origin: [0, 0, 0] }, min, max)).toBe(1)
  expect(rayAabbDistance({ ...ahead, origin: [0, 0, -5] }, min, max)).toBeNull()
  // Parallel to the x faces and outside them, so no distance would help.
  expect(rayAabbDistance({ ...ahead, origin: [2, 0, 5] }, min, max)).toBeNull()
  const camera = { eye: [0, 0, 5], target: [0, 0, 0], fovYDegrees: 50 } as const
  const ray = screenPointToRay(camera, 50, 50, 100, 100)
  expect(ray).toEqual({ origin: [0, 0, 5], direction: [expect.closeTo(0), expect.closeTo(0), expect.closeTo(-1)] })
  expect(screenPointToRay(camera, 50, 50, 0, 100)).toBeNull()
})
