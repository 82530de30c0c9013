/*
 * Draws small scenes with the software backend and compares single pixels and picked entities with
 * values worked out by hand. A shared helper sets up a world, a camera and a backend in one scope;
 * a test adds its pieces, draws, and then reads colours or asks what lies at a pixel. Picking
 * answers from the last frame drawn, so a change to the world shows only after another draw. The
 * later tests cover buffers, memory accounting, resizing and the check of shader sources.
 */
import { Effect, Exit, Scope } from 'effect'
import { expect, test } from 'vitest'
import type { Backend, BackendOptions } from '../core/backend.ts'
import type { RenderStage } from '../core/frame-snapshot.ts'
import { resolveGridPlane } from '../core/grid-plane.ts'
import { BoxGeometry } from '../core/mesh-shapes.ts'
import type { Rgba } from '../core/numbers.ts'
import { World } from '../core/world.ts'
import { drawText } from '../text/draw-text.ts'
import { makeSoftwareBackend } from './backend.ts'
import { pickEntitySoftware } from './pick.ts'

const size = 100
const white: Rgba = [1, 1, 1, 1]

/** A black world that a camera looks at from the front; a unit is 20 pixels at the origin. */
function stage(options: BackendOptions = {}) {
  const scope = Scope.makeUnsafe()
  const run = <A, E>(effect: Effect.Effect<A, E, Scope.Scope>) => Effect.runSync(Scope.provide(effect, scope))
  const world = World.make({ clearColor: [0, 0, 0, 1] })
  world.setDirectionalLight({ direction: [0, 0, 1], color: white })
  world.setAmbientLight(0)
  const backend = makeSoftwareBackend('software', size, size, new Uint8ClampedArray(size * size * 4), options)
  // The camera stands 10 units away, so half the picture's height is 10 * 0.25 = 2.5 units; 5
  // units on 100 pixels give the 20 pixels per unit.
  const fovYDegrees = (2 * Math.atan(0.25) * 180) / Math.PI
  run(world.spawnScoped({ transform: { position: [0, 0, 10] }, camera: { fovYDegrees } }))
  const draw = () => {
    const result = backend.renderFrame(world.stepFrame(0.1))
    // Reads the backend's own pixel array at the time of the call. The next draw fills the same
    // array, so colours of an earlier frame must be read before it.
    const at = (x: number, y: number) => [...result.pixels!.slice((y * size + x) * 4, (y * size + x) * 4 + 4)]
    return { at, ...result }
  }
  const idAt = (x: number, y: number) => Effect.runSync(backend.pickEntityAt(x, y)).entityId
  return { run, world, backend, draw, idAt, close: () => Effect.runSync(Scope.close(scope, Exit.void)) }
}

test('meshes are lit, hide each other and can be picked', () => {
  const { run, world, backend, draw, idAt } = stage()
  const box = run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [white])))
  const mesh = { geometryHandleId: box.id, shaderHandleId: 0 }
  // This mesh covers columns 30 to 70. The next one, centred a unit to the right and a unit
  // further back, reaches to about column 78, so only a strip of it shows, and column 73 lies in
  // that strip.
  run(world.spawnScoped({ transform: { scale: [2, 2, 0.1] }, mesh: { ...mesh, tint: [0.5, 0, 0, 1] } }))
  run(world.spawnScoped({ transform: { position: [1, 0, -1] }, mesh: { ...mesh, tint: [0, 1, 0, 1] } }))
  // No geometry has the handle 99, so nothing is drawn for it. A box of this size would have its
  // front at z 0.5 and turn the middle of the picture white.
  run(world.spawnScoped({ mesh: { ...mesh, geometryHandleId: 99, tint: white } }))

  const batch = run(world.createInstancedBatch({ label: 'boxes', geometryHandleId: box.id, capacity: 3 }))
  // The first instance is tinted by its flags and can be picked, the second is neither drawn nor
  // picked because of flag 4, and the third is drawn but belongs to no entity. They stand 1.7 * 20
  // = 34 pixels apart, near columns 16, 50 and 84.
  const states: [x: number, flags: number, entityId: number][] = [
    [-1.7, 1 + 2, 7],
    [0, 4, 8],
    [1.7, 0, -1],
  ]
  for (const [index, [x, flags, entityId]] of states.entries()) {
    batch.setInstanceTransform(index, x, 1.7, 0, 0, 0, 0, 0.5, 0.5, 0.5)
    batch.setInstanceColor(index, 0.5, 0.5, 0.5)
    batch.setInstanceState(index, 1, flags, entityId)
  }

  const { at, triangles, drawCalls, instanceCount } = draw()
  // The camera was spawned first, so the meshes are entities 1 and 2.
  expect([at(50, 50), idAt(50, 50)]).toEqual([[128, 0, 0, 255], 1])
  expect([at(73, 50), idAt(73.7, 50.2)]).toEqual([[0, 255, 0, 255], 2])
  expect([at(5, 50), idAt(5, 50), idAt(-1, 50)]).toEqual([[0, 0, 0, 255], null, null])
  expect([at(15, 15), idAt(15, 15)]).toEqual([[147, 204, 204, 255], 7])
  expect([at(50, 15), idAt(50, 15)]).toEqual([[0, 0, 0, 255], null])
  expect([at(84, 15), idAt(84, 15)]).toEqual([[128, 128, 128, 255], null])
  expect({ drawCalls, instanceCount }).toEqual({ drawCalls: 3, instanceCount: 3 })
  // Four boxes are seen, with 12 triangles each. Fewer than 24 of these 48 may be counted, so more
  // than half must have been dropped.
  expect(triangles).toBeLessThan(24)

  // The way that needs no picture finds the same.
  const geometries = new Map([[box.id, BoxGeometry.create()]])
  // The map knows only the box, so this way too has to pass over the mesh with the handle 99.
  const found = (x: number, y: number) => pickEntitySoftware(size, size, x, y, world.getLastSnapshot(), geometries)
  const places = [50, 73, 5, 15, 84].flatMap((x) => [50, 15].map((y) => [x, y] as const))
  expect(places.map(([x, y]) => found(x, y))).toEqual(places.map(([x, y]) => idAt(x, y)))
})

test('strokes add light where no mesh hides them, and the HUD lies over everything', () => {
  const { run, world, backend, draw } = stage()
  const box = run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [[0.2, 0, 0, 1]])))
  run(world.spawnScoped({ mesh: { geometryHandleId: box.id, shaderHandleId: 0, tint: white } }))
  const { writer } = run(world.createStrokeBatch({ label: 'lines', maxSegments: 2, modelMatrix: moved(0, 0.25) }))
  // With the batch's matrix this line lies at y 0.25, level with the front of the box, and appears
  // in row 44. The next one lies at y -0.25 behind the box and appears in row 54, where the box
  // hides its middle but not its ends.
  writer.push3d([-2, 0, 0.5], [2, 0, 0.5], [0, 0.5, 0, 1], 2, 1)
  writer.push3d([-2, -0.5, -2], [2, -0.5, -2], [0, 0, 0.5, 1], 2, 1)
  const hud = run(world.createHudDrawList())
  hud.pushStroke2d(0, 80, 100, 80, white, 2, 1)
  hud.pushRect(10, 75, 20, 10, [0, 0, 1, 0.5])
  drawText(hud, '□', 70, 10, { sizePx: 20, rgba: [1, 0, 0, 1] })

  const { at, strokeSegments, hudQuads } = draw()
  // Red 51 is the box's own 0.2 * 255; the green of the line is added to it and doesn't replace
  // it.
  expect(at(50, 44)).toEqual([51, expect.toSatisfy((green) => green > 127), 0, 255])
  expect(at(20, 44)[1]).toBeGreaterThan(127)
  expect([at(50, 54)[2], at(20, 54)[2]]).toEqual([0, expect.toSatisfy((blue) => blue > 127)])
  // The line stays white although the rectangle was pushed after it. A half transparent blue laid
  // over white would give 128, 128, 255.
  expect([at(20, 76), at(20, 80), at(9, 76)]).toEqual([
    [0, 0, 128, 255],
    [255, 255, 255, 255],
    [0, 0, 0, 255],
  ])
  // The letter's frame is drawn, its inside isn't.
  expect([at(76, 11)[0], at(76, 17)]).toEqual([expect.toSatisfy((red) => red > 200), [0, 0, 0, 255]])
  // Two segments in the world and one in the HUD make 3; the rectangle and the one letter make 2
  // quads.
  expect({ strokeSegments, hudQuads }).toEqual({ strokeSegments: 3, hudQuads: 2 })
})

/**
 * Matrices are stored column by column, so the shift stands at the indices 12 to 14. The test
 * above can use this constant because its body runs only after the module has been loaded.
 */
const moved = (x: number, y: number) => new Float32Array([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, 0, 1])

test('the floor lies behind all meshes', () => {
  const { run, world, backend, draw } = stage()
  world.setGridPlane(resolveGridPlane({ yOffset: -1, minorSpacing: 1, majorLight: 1, minorLight: 1, fogStart: 50 }))
  const floor = draw()
  // Worked out before the second draw, which overwrites the pixels that `floor` reads.
  const lit = Array.from({ length: size }, (_, y) => y).filter((y) => floor.at(50, y)[0]! > 50)
  expect(lit.length).toBeGreaterThan(10)
  // The camera looks level from above the floor, so the horizon lies at row 50 and the floor can
  // only show below it.
  expect(Math.min(...lit)).toBeGreaterThan(50)
  const box = run(backend.uploadGeometry(BoxGeometry.create(9, 9, 1, [[0, 0, 1, 1]])))
  run(
    world.spawnScoped({
      transform: { position: [0, 0, -5] },
      mesh: { geometryHandleId: box.id, shaderHandleId: 0, tint: white },
    }),
  )
  // The box fills the picture with its front 14.5 units away. Floor seen 40 pixels below the
  // middle is only 5 units away, so by distance alone it would win; the box must cover it all the
  // same.
  expect(draw().at(50, lit.at(-1)!)).toEqual([0, 0, 255, 255])
})

test('with HDR, black is lifted and bright things glow', () => {
  const { run, world, backend, draw } = stage({ renderGraph: { hdrEnabled: true } })
  const box = run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [white])))
  const batch = run(world.createInstancedBatch({ label: 'lamp', geometryHandleId: box.id, capacity: 1 }))
  batch.setInstanceState(0, 4, 1, 0)
  const glowing = draw()
  expect(glowing.at(5, 5)).toEqual([4, 4, 4, 255])
  expect(glowing.at(50, 50)[0]).toBeGreaterThan(250)
  // The first column from the left that is brighter than the lifted black. With bloom off it must
  // fall back to 4, so its light came from the glow and not from the box.
  const beside = Array.from({ length: size }, (_, x) => x).find((x) => glowing.at(x, 50)[0]! > 4)!
  Effect.runSync(backend.setRenderGraphConfig({ bloom: { enabled: false } }))
  expect(draw().at(beside, 50)[0]).toBe(4)
})

test('passes of the caller’s own run in the order of the stages', () => {
  const { run, world, draw } = stage()
  const seen: string[] = []
  // Registered out of order, to show that the stage decides when a pass runs. Drawing a frame
  // doesn't run the pick stage.
  for (const name of ['pick', 'hud', 'opaque', 'stroke'] satisfies RenderStage[]) {
    run(world.onRenderPass(name, ({ stage, backend, width }) => seen.push(`${stage} ${backend} ${width}`)))
  }
  draw()
  expect(seen).toEqual(['opaque software 100', 'stroke software 100', 'hud software 100'])
})

test('batches are drawn from the buffers that they name', () => {
  const { run, world, backend, draw, idAt } = stage()
  const box = run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [white])))
  const buffer = run(backend.createInstanceBuffer('mirror', 1))
  const options = { label: 'mirrored', geometryHandleId: box.id, capacity: 1, gpuBufferHandleId: buffer.id }
  const batch = run(world.createInstancedBatch(options))
  batch.setInstanceState(0, 1, 0, 5)
  draw()
  expect(idAt(50, 50)).toBe(5)
  // Index 12 is the x of the instance's matrix. Two units are 40 pixels, so the box moves from
  // column 50 to column 90, but the backend goes on drawing what it took over before until the
  // batch is marked.
  batch.data[12] = 2 // without `markDirty`
  draw()
  expect(idAt(50, 50)).toBe(5)
  batch.markDirty()
  draw()
  expect([idAt(50, 50), idAt(90, 50)]).toEqual([null, 5])

  const strokes = run(backend.createStrokeBuffer('route', 4))
  run(world.createStrokeBatch({ label: 'route', maxSegments: 1, gpuBufferHandleId: strokes.id }))
  const ends = { ax: -2, ay: -1, az: 0, bx: 2, by: -1, bz: 0 }
  const style = { rgba: white, corePx: 2, glowPx: 1, lightA: 1, lightB: 1, mode: 'solid' } as const
  // The second argument is the index of the first segment to write: one segment at index 1 makes
  // the count 2. From index 3 a buffer of 4 has room for just one more, and from index 9 nothing
  // is written.
  expect([strokes.writeSegments([{ ...ends, ...style }], 1), strokes.count]).toEqual([1, 2])
  expect([strokes.writeSegments(new Float32Array(100), 3), strokes.writeSegments([], 9)]).toEqual([1, 0])
  expect(draw().at(20, 69)[0]).toBeGreaterThan(200)
})

test('memory is counted, refused beyond the budget, and given back', () => {
  // Exactly enough for one box, 24 vertices of 40 bytes and 36 indices of 2 bytes, and for HDR
  // targets of 8 bytes a pixel.
  const { run, backend, close } = stage({ vramBudgetBytes: 1032 + 100 * 100 * 8 })
  const box = BoxGeometry.create()
  expect(run(backend.uploadGeometry(box))).toMatchObject({ bytes: 1032, vertexCount: 24, indexCount: 36 })
  Effect.runSync(backend.setRenderGraphConfig({ hdrEnabled: true, bloom: { enabled: false } }))
  const refusal = { _tag: 'OutOfVramError', budgetBytes: 81032 }
  // Flipping makes the error the result, so an effect that succeeds against expectation fails the
  // test.
  const refused = (effect: ReturnType<Backend['uploadGeometry' | 'resize' | 'setRenderGraphConfig']>) =>
    run(Effect.flip(effect as Effect.Effect<unknown, unknown>))
  expect(refused(backend.uploadGeometry(box))).toMatchObject({ ...refusal, label: box.label, allocatedBytes: 81032 })
  // The 80000 bytes of the old targets are taken off first, since the new ones would replace them;
  // that leaves 1032 allocated.
  expect(refused(backend.resize(101, 100))).toMatchObject({
    ...refusal,
    label: 'gx3d.software-resize',
    requestedBytes: 80800,
    allocatedBytes: 1032,
  })
  expect(refused(backend.setRenderGraphConfig({ bloom: { enabled: true } }))).toMatchObject({
    ...refusal,
    label: 'gx3d.render-graph-targets',
    allocatedBytes: 1032,
  })
  // A refused change leaves the size and the settings as they were.
  expect([backend.width, backend.getRenderGraphConfig().bloom.enabled]).toEqual([100, false])

  expect([backend.vramAllocatedBytes(), backend.liveResourceCount()]).toEqual([81032, 1])
  close()
  // Closing the scope gives back the box. The targets belong to the backend and not to the scope,
  // so their 80000 bytes stay counted.
  expect([backend.vramAllocatedBytes(), backend.liveResourceCount()]).toEqual([80000, 0])
})

test('a new size has whole pixels, and nothing to pick before the next frame', () => {
  const { run, world, backend, draw, idAt } = stage()
  const box = run(backend.uploadGeometry(BoxGeometry.create()))
  run(world.spawnScoped({ mesh: { geometryHandleId: box.id, shaderHandleId: 0, tint: white } }))
  draw()
  Effect.runSync(backend.resize(60.9, 0))
  expect([backend.width, backend.height, idAt(30, 0)]).toEqual([60, 1, null])
  const { pixels } = backend.renderFrame(world.stepFrame(0.1))
  expect([pixels!.length, idAt(30, 0)]).toEqual([240, 1])
})

test.each([
  [' \n', ['lit: WGSL shader source is empty']],
  ['@vertex fn a() {} @fragmented', ['lit: missing @fragment entry point']],
  ['@vertex @fragment {{}', ["lit: unclosed brace '{' (depth=1)"]],
  [
    '} {{',
    ['lit: missing @vertex entry point', 'lit: missing @fragment entry point', "lit: unmatched closing brace '}'"],
  ],
])('the program %j is refused', (source, diagnostics) => {
  const { run, backend } = stage()
  expect(run(Effect.flip(backend.compileShader('lit', source)))).toMatchObject({ label: 'lit', diagnostics })
  // A refused program uses up no id, so the first one accepted gets 1.
  expect(run(backend.compileShader('lit', '@vertex {} @fragment {}')).id).toBe(1)
})
