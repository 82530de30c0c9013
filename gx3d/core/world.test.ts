/*
 * Checks a scene through the snapshots of `stepFrame`: where entities land, which camera is used
 * and what is listed for drawing. Each test builds a world of its own, so ids start at 0 and
 * frames at 1, and the expected numbers lean on that.
 */
import { Effect, Exit, Scope } from 'effect'
import { expect, test } from 'vitest'
import { spawnCamera } from './spawn-camera.ts'
import { ParentEntity, World } from './world.ts'

/**
 * Gives each effect its own scope, so that one thing can be closed while the others live on. What
 * a test does not close stays in its world.
 */
const opened = <A, E>(effect: Effect.Effect<A, E, Scope.Scope>) => {
  const scope = Scope.makeUnsafe()
  const value = Effect.runSync(Scope.provide(effect, scope))
  return { value, close: () => Effect.runSync(Scope.close(scope, Exit.void)) }
}
const mesh = { geometryHandleId: 0, shaderHandleId: -1, tint: [1, 0, 0, 1] } as const

test('the id that was freed last is used first, and a full world stays as it was', () => {
  const world = World.make({ maxEntities: 3 })
  const [a, b, c] = [1, 2, 3].map(() => opened(world.spawnScoped({})))
  expect(() => opened(world.spawnScoped({}))).toThrow('World capacity (3) exceeded')
  expect(world.activeEntityCount).toBe(3)
  b!.close()
  a!.close()
  // `a` was freed last, so the next two spawns get 0 and then 1. The spawn that failed took no id.
  expect([1, 2].map(() => opened(world.spawnScoped({})).value.id)).toEqual([a!.value.id, b!.value.id])
  expect(c!.value.id).toBe(2)
})

test('entities with a mesh are drawn where their parents are', () => {
  const world = World.make()
  // Ids go 0, 1, 2, so the first two entities name parents that do not exist yet. The child's x of
  // 1 is doubled by its parent's scale, and the third entity adds 5 to y.
  const child = opened(world.spawnScoped({ transform: { position: [1, 0, 0], parent: 1 }, mesh })).value
  const parent = opened(world.spawnScoped({ transform: { scale: [2, 2, 2], parent: 2 } }))
  opened(world.spawnScoped({ transform: { position: [0, 5, 0] } }))
  const placeOfChild = () => {
    const { drawPackets, worldMatrices } = world.stepFrame(0.1)
    expect(drawPackets).toEqual([{ ...packet(0), entityId: child.id }])
    return [...worldMatrices.slice(12, 15)]
  }
  expect(placeOfChild()).toEqual([2, 5, 0])
  parent.close()
  // With the parent gone, only the child's own position counts; the third entity no longer reaches
  // it.
  expect(placeOfChild()).toEqual([1, 0, 0])
})

const packet = (id: number) => ({ geometryHandleId: 0, shaderHandleId: -1, matrixOffset: id * 16, tintOffset: id * 4 })

test('entities that are each other’s parents end somewhere', () => {
  const world = World.make()
  // Following the loop without end would never return, and multiplying by 1e9 at each turn would
  // soon leave the finite numbers.
  opened(world.spawnScoped({ transform: { parent: 1, scale: [1e9, 1, 1] } }))
  opened(world.spawnScoped({ transform: { parent: 0, scale: [1e9, 1, 1] } }))
  expect(world.stepFrame(0.1).worldMatrices.every(Number.isFinite)).toBe(true)
})

test('people look through the first camera, also while it moves with its parent', () => {
  const world = World.make()
  // A NaN aspect is taken as 1. This is frame 1, so the callbacks below first see frame 2.
  expect(world.stepFrame(0.1, Number.NaN)).toMatchObject({
    cameraEye: [0, expect.closeTo(1.8), expect.closeTo(4.2)],
    cameraNear: 0.1,
  })
  const rail = opened(world.spawnScoped({ transform: { position: [0, 1, 0] } })).value
  const seen: number[] = []
  const spawn = (near: number) =>
    opened(
      spawnCamera({ position: [0, 0, 9], near, onFrame: (_, { frame }) => seen.push(frame) }).pipe(
        Effect.provideService(World, world),
        Effect.provideService(ParentEntity, rail.id),
      ),
    )
  const first = spawn(1)
  spawn(2)
  expect(world.stepFrame(0.1)).toMatchObject({ cameraEye: [0, 1, 9], cameraNear: 1 })
  world.updateCamera(first.value.id, { position: [3, 0, 0], far: 50 })
  // The rail is no camera, so this changes nothing; otherwise x would be 102 below.
  world.updateCamera(rail.id, { position: [99, 0, 0] })
  expect(world.stepFrame(0.1)).toMatchObject({ cameraEye: [3, 1, 0], cameraNear: 1, cameraFar: 50 })
  first.close()
  expect(world.stepFrame(0.1).cameraNear).toBe(2)
  expect(seen).toEqual([2, 2, 3, 3, 4])
})

test('a frame has only what is to be seen, the HUD from the lowest list up', () => {
  const world = World.make()
  const [high, low, hidden, empty] = [5, -1, 0, 0].map((zIndex) => opened(world.createHudDrawList({ zIndex })).value)
  for (const list of [high!, low!, hidden!]) list.pushRect(0, 0, 1, 1, [1, 1, 1, 1])
  hidden!.setVisible(false)
  const strokes = opened(world.createStrokeBatch({ label: 'lines', maxSegments: 4 }))
  // What a callback adds is drawn in the same frame.
  opened(world.onFrame(() => strokes.value.writer.push3d([0, 0, 0], [1, 0, 0], [1, 1, 1, 1])))
  const snapshot = world.stepFrame(0.1)
  expect(snapshot.hudDrawLists).toEqual([low, high])
  expect(snapshot.strokeBatches).toEqual([strokes.value])
  // The lists take the ids 1 to 4 and the strokes 5; hidden and empty ones count as active too.
  expect([empty!.label, world.activeBatchCount]).toEqual(['hud.4', 5])
  strokes.close()
  expect(world.stepFrame(0.1).strokeBatches).toEqual([])
})

test('the floor goes with its scope', () => {
  const world = World.make()
  const floor = opened(world.registerGridPlane({ minorSpacing: 0, majorEvery: 2.5 }))
  floor.value.update({ yOffset: 1 })
  expect(world.stepFrame(0.1).gridPlane).toMatchObject({ minorSpacing: 0.05, majorEvery: 2, yOffset: 1 })
  floor.close()
  // An update after the close must do nothing, or it would bring the plane back.
  floor.value.update({ yOffset: 2 })
  expect(world.stepFrame(0.1).gridPlane).toBeNull()
})
