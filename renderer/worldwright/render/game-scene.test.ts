/*
 * Draws small frames with the software backend and checks that a scene follows the world it is
 * given. Draw calls tell what is on show, and the backend's count of live resources tells whether
 * the ground is given back. Counts are compared with those of the empty world, so the number of
 * landmarks that the seed yields doesn't matter.
 */
import { Context, Effect, Layer, Scope } from 'effect'
import { expect, test } from 'vitest'
import { GpuBackend } from '#gx3d/core/backend.ts'
import { softwareBackendLayer } from '#gx3d/index.ts'
import { createWorldState } from '../world/create-world.ts'
import type { WorldPiece, WorldState } from '../world/model.ts'
import { buildUtilityBotMesh } from './box-models.ts'
import { entitiesOf, GameScene } from './game-scene.ts'
import { uploadModels } from './models.ts'

const empty = createWorldState({
  worldId: 'w',
  name: 'Test',
  seed: 'MARS-42',
  inviteCode: 'TEST',
  ownerActorId: 'ada',
  ownerName: 'Ada',
})
const piece: WorldPiece = {
  id: 'p',
  kind: 'beacon',
  x: 1,
  y: 0,
  z: 1,
  rotY: 0,
  createdAtMs: 0,
  ownerActorId: 'ada',
  ownerName: 'Ada',
}
/**
 * The ids must differ, because the map and the scene both tell pieces apart by them; the place may
 * be the same.
 */
const withPieces = (count: number): WorldState => ({
  ...empty,
  pieces: new Map(Array.from({ length: count }, (_, at) => [`p${at}`, { ...piece, id: `p${at}` }])),
})

test('each frame shows who and what is there now', async () => {
  // Nothing closes this scope during the test: the backend built in it has to outlive
  // `runPromise`.
  const scope = Scope.makeUnsafe()
  const start = Effect.gen(function* () {
    const backend = Context.get(yield* Layer.build(softwareBackendLayer({ width: 64, height: 48 })), GpuBackend)
    return { backend, models: yield* uploadModels(backend, buildUtilityBotMesh()) }
  })
  const { backend, models } = await Effect.runPromise(Scope.provide(start, scope))
  const before = backend.liveResourceCount()
  const scene = new GameScene(backend, models, entitiesOf(withPieces(3)))
  const thingsIn = (world: WorldState) => scene.draw({ world, me: 'ada', yaw: 0, pitch: 0.4 }, 0, 0.02, 1).drawCalls

  const alone = thingsIn(empty)
  expect(thingsIn(withPieces(3))).toBe(alone + 3)
  const [ada] = empty.players.values()
  // Ada is still in the world but not connected, so only her avatar goes.
  const gone = { ...empty, players: new Map(ada && [['ada', { ...ada, connected: false }]]) }
  expect(thingsIn(gone)).toBe(alone - 1)
  // Night changes the ground's key, so this frame builds a second ground with as many landmarks.
  const night = { ...empty, manifest: { ...empty.manifest, nightMode: true } }
  expect(thingsIn(night)).toBe(alone)
  expect(backend.liveResourceCount()).toBe(before + 1) // the old ground is given back
  scene.dispose()
  expect(backend.liveResourceCount()).toBe(before)
})
