/*
 * Draws small worlds with the card through the WebGPU backend and compares pixels, picks, errors
 * and byte counts with the software backend or with fixed numbers. `stage` gives a world and a
 * scope that ends with the test, `onCard` opens a backend in that scope and returns a `draw` that
 * steps the world, renders and reads the picture back, and `fill` puts the same scene into
 * whichever backend it is given. Handles belong to one backend, so the comparison needs two
 * stages. The last test spies on the browser's WebGPU objects to lose a device and to hide the
 * adapter.
 */
import { Context, Effect, Exit, Layer, Scope } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Backend, GpuBackend, type WebGpuBackendOptions } from '../core/backend.ts'
import { BoxGeometry } from '../core/mesh-shapes.ts'
import type { Rgba } from '../core/numbers.ts'
import { type Scene, World } from '../core/world.ts'
import { makeSoftwareBackend } from '../software/backend.ts'
import { drawText } from '../text/draw-text.ts'
import { makeWebGpuBackend } from './backend.ts'
import { webGpuOrCanvas2dLayer } from './layer.ts'

const size = 100
const white: Rgba = [1, 1, 1, 1]
const plain = { renderGraph: { hdrEnabled: false } }

/**
 * What an effect acquires here stays open until the stage's scope closes, not just until the
 * promise resolves.
 */
type Run = <A, E>(effect: Effect.Effect<A, E, Scope.Scope>) => Promise<A>

/** A world that the camera sees from in front: four units are as wide as the picture. */
async function stage() {
  const scope = Scope.makeUnsafe()
  const close = () => Effect.runPromise(Scope.close(scope, Exit.void))
  onTestFinished(close)
  const run: Run = (effect) => Effect.runPromise(Scope.provide(effect, scope))
  const world = World.make({ clearColor: [0, 0, 0, 1] })
  world.setAmbientLight(1)
  // Half the picture's height is 0.2 of the distance: 10 × 0.2 = 2 units at z = 0. So 100 pixels
  // show 4 units, 25 pixels each, and a point (x, y) lands on pixel (50 + 25x, 50 − 25y).
  const fovYDegrees = (2 * Math.atan(0.2) * 180) / Math.PI
  await run(world.spawnScoped({ transform: { position: [0, 0, 10] }, camera: { fovYDegrees } }))
  return { run, world, close }
}

async function onCard(run: Run, options: WebGpuBackendOptions = {}) {
  const canvas = document.createElement('canvas')
  // The options come last, so a test can override the size. The copy that `draw` reads stays at
  // 100 by 100 either way.
  const backend = await run(makeWebGpuBackend(canvas, { width: size, height: size, ...options }))
  const copy = Object.assign(document.createElement('canvas'), { width: size, height: size })
  const context = copy.getContext('2d', { willReadFrequently: true })!
  const draw = (world: Scene) => {
    const result = backend.renderFrame(world.stepFrame(0.1))
    context.drawImage(canvas, 0, 0) // in the same task: the next one may find the canvas empty
    const { data } = context.getImageData(0, 0, size, size)
    return { ...result, at: pixelOf(data) }
  }
  return { backend, canvas, draw }
}

/**
 * Four bytes a pixel, row by row, and alpha is left out: (25, 25) starts at byte (25 × 100 + 25) ×
 * 4 = 10100.
 */
const pixelOf = (data: Uint8ClampedArray) => (x: number, y: number) => [
  ...data.slice((y * size + x) * 4, (y * size + x) * 4 + 3),
]

/** Boxes, lines and a panel. */
async function fill(run: Run, world: Scene, backend: Backend): Promise<void> {
  const box = await run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [white])))
  const mesh = { geometryHandleId: box.id, shaderHandleId: 0, tint: [0.5, 0.1, 0.1, 1] } as const
  await run(world.spawnScoped({ transform: { position: [-1, 1, 0], rotation: [0.4, 0.5, 0] }, mesh }))
  const buffer = await run(backend.createInstanceBuffer('boxes', 4))
  // The same four instances are drawn twice: at y = 0 from an instance buffer of their own, and at
  // y = -1 from a batch that has none, which the backend must supply with room itself.
  for (const gpuBufferHandleId of [buffer.id, undefined]) {
    const y = gpuBufferHandleId ? 0 : -1
    const options = { label: 'boxes', geometryHandleId: box.id, capacity: 4, gpuBufferHandleId }
    const batch = await run(world.createInstancedBatch(options))
    // By the names of the places tested below, flags 1 are unlit, 3 selected, 4 hidden and 0 lit.
    // Entity -1 stands for none, so a pick on the last instance has to find nothing.
    for (const [index, [flags, entityId]] of [
      [1, 7],
      [3, 8],
      [4, 9],
      [0, -1],
    ].entries()) {
      // Index 0 to 3 gives x from -1.5 to 1.5, so the centres lie near the pixels 12, 37, 62 and
      // 87.
      batch.setInstanceTransform(index, index - 1.5, y, 0, 0, 0, 0, 0.7, 0.7, 0.7)
      batch.setInstanceColor(index, 0.2, 0.4, 0.3)
      batch.setInstanceState(index, 1.2, flags!, entityId)
    }
  }
  const lines = await run(world.createStrokeBatch({ label: 'lines', maxSegments: 3, modelMatrix: moved }))
  lines.writer.push3d([0, 1, 0], [1.5, 1, 0], [0, 0.6, 0, 1], 3, 6)
  lines.writer.push3d([0, 0.5, -3], [1.5, 0.5, 1], [0, 0.3, 0.6, 1], 2, 4, 1, 0.4, 'pulse', 0.5)
  const hud = await run(world.createHudDrawList())
  hud.pushCutRect(5, 80, 40, 15, 5, [0, 0, 0.8, 0.5])
  hud.pushStroke2d(5, 95, 95, 95, white, 1, 2)
  drawText(hud, 'H', 60, 76, { sizePx: 24, rgba: [1, 1, 0, 1] })
}

/**
 * Column by column, so the 0.5 is a shift upwards: a line pushed at y = 1 is drawn at 1.5, near
 * pixel row 12. It may stand below `fill`, which reads it only when a test runs.
 */
const moved = new Float32Array([1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0.5, 0, 1])

test('the card draws and finds the same as the processor', async () => {
  const { run, world } = await stage()
  const other = await stage()
  const { backend, draw } = await onCard(run, plain)
  const software = makeSoftwareBackend('software', size, size, new Uint8ClampedArray(size * size * 4), plain)
  await fill(run, world, backend)
  await fill(other.run, other.world, software)
  const drawn = draw(world)
  // Both worlds take one step of the same length, so that whatever moves with time, such as the
  // pulse, stands at the same point in both pictures.
  const { pixels, ...expected } = software.renderFrame(other.world.stepFrame(0.1))

  const places: Record<string, readonly [x: number, y: number]> = {
    nothing: [98, 2],
    'a turned box': [25, 25],
    'an unlit instance': [12, 50],
    'a selected one': [37, 50],
    'a hidden one': [62, 50],
    'a lit one': [88, 50],
    'a packed one': [12, 72],
    'a line': [70, 13],
    'its glow': [70, 16],
    'a pulse': [69, 25],
    'a panel': [20, 90],
    'its cut corner': [44, 81],
    'a line on the screen': [70, 95],
    'a letter': [67, 85],
    'beside a letter': [67, 78],
  }
  const colours = (at: (x: number, y: number) => number[]) =>
    Object.fromEntries(Object.entries(places).map(([name, [x, y]]) => [name, at(x, y)]))
  // Each channel may differ by 6 of 255, since the card and the processor round and smooth edges
  // differently.
  const near = Object.entries(colours(pixelOf(pixels!))).map(([name, colour]) => [
    name,
    colour.map((value) => expect.toSatisfy((other: number) => Math.abs(other - value) <= 6, `near ${value}`)),
  ])
  expect(colours(drawn.at)).toEqual(Object.fromEntries(near))
  expect(drawn).toMatchObject({ instanceCount: expected.instanceCount, strokeSegments: expected.strokeSegments })

  // The method is compared too: without it, a pick that fell back to the processor would agree
  // with the software backend and prove nothing about the card.
  for (const [name, [x, y]] of Object.entries(places)) {
    const { entityId } = Effect.runSync(software.pickEntityAt(x, y))
    expect(await run(backend.pickEntityAt(x, y)), name).toMatchObject({ entityId, method: 'gpu-r32uint' })
  }
  // `Effect.flip` turns the failure into the result; if the pick succeeded, the promise would
  // reject.
  expect(await run(Effect.flip(backend.pickEntityAt(Number.NaN, 3)))).toMatchObject({ _tag: 'PickingError' })
})

test('with HDR, black is lifted and bright things glow', async () => {
  const { run, world } = await stage()
  // Grain would change single pixels, and the black below is compared exactly.
  const { backend, draw } = await onCard(run, { renderGraph: { grainStrength: 0 } })
  const box = await run(backend.uploadGeometry(BoxGeometry.create(1, 1, 1, [white])))
  const batch = await run(world.createInstancedBatch({ label: 'lamp', geometryHandleId: box.id, capacity: 1 }))
  // Nothing bright is in the picture yet, so this is the background: the clear colour 0 comes out
  // as 4.
  expect(draw(world).at(50, 50)).toEqual([4, 4, 4])
  batch.setInstanceState(0, 4, 1, 0)
  const glowing = draw(world)
  expect(glowing.at(50, 50)[0]).toBeGreaterThan(250)
  // Pixel 34 lies beside the lamp, so its light there comes from the bloom and has to fall once
  // that is off.
  await run(backend.setRenderGraphConfig({ bloom: { enabled: false } }))
  expect(draw(world).at(34, 50)[0]).toBeLessThan(glowing.at(34, 50)[0]! - 4)
})

test('programs of the caller’s own draw meshes, and broken ones are told', async () => {
  const { run, world } = await stage()
  const { backend, draw } = await onCard(run, plain)
  const box = await run(backend.uploadGeometry(BoxGeometry.create()))
  // The vertex program ignores the camera and takes positions as clip coordinates, so the box
  // covers the middle wherever the camera is.
  const red = `
    @vertex fn vs_main(@location(0) position: vec3f) -> @builtin(position) vec4f { return vec4f(position, 1); }
    @fragment fn fs_main() -> @location(0) vec4f { return vec4f(1, 0, 0, 1); }`
  const { id } = await run(backend.compileShader('red', red))
  await run(world.spawnScoped({ mesh: { geometryHandleId: box.id, shaderHandleId: id, tint: white } }))
  expect(draw(world).at(50, 50)).toEqual([255, 0, 0])
  const refused = (source: string) => run(Effect.flip(backend.compileShader('bad', source)))
  expect(await refused(red.replace('vec4f(1,', 'vec5f(1,'))).toMatchObject({
    _tag: 'ShaderCompileError',
    diagnostics: [expect.stringMatching(/^bad:3:\d+: /)],
  })
  // This is valid WGSL, so the module compiles; only the pipeline fails, because it finds no
  // `fs_main`.
  expect(await refused(red.replace('fs_main', 'main'))).toMatchObject({ _tag: 'PipelineCompileError' })
})

test('memory is counted, refused beyond the budget, and given back', async () => {
  const { run, close } = await stage()
  const whole = { width: 640, height: 480 }
  expect(
    await run(Effect.flip(makeWebGpuBackend(document.createElement('canvas'), { vramBudgetBytes: 99 }))),
  ).toMatchObject({ _tag: 'OutOfVramError', label: 'gx3d.depth' })
  const { backend, canvas } = await onCard(run, { ...whole, vramBudgetBytes: 8_000_000 })
  const start = backend.vramAllocatedBytes()
  const { hdrEnabled } = await run(backend.setRenderGraphConfig({ hdrEnabled: false }))
  // Turning HDR off gives back 2,457,600 + 816,000 = 3,273,600 bytes here.
  expect([hdrEnabled, start - backend.vramAllocatedBytes()]).toEqual([false, 640 * 480 * 8 + 816_000])
  await run(backend.setRenderGraphConfig({ hdrEnabled: true }))
  // At 8 bytes a pixel, the HDR part alone would need 8,000,000 bytes, the whole budget. The
  // refusal must leave size, canvas and count as they were.
  expect(await run(Effect.flip(backend.resize(1000, 1000)))).toMatchObject({ label: 'gx3d.webgpu-resize' })
  expect([backend.width, canvas.width, backend.vramAllocatedBytes()]).toEqual([640, 640, start])
  // A side is at least 1 and loses its fraction.
  await run(backend.resize(0, 20.5))
  expect([backend.width, canvas.height]).toEqual([1, 20])
  await close()
  expect([backend.vramAllocatedBytes(), backend.liveResourceCount()]).toEqual([0, 0])
})

test('a card that is lost is told once, and where there is none the processor draws', async () => {
  const requests = vi.spyOn(GPUAdapter.prototype, 'requestDevice')
  const [lost, closed] = [vi.fn(), vi.fn()]
  const { run } = await stage()
  const other = await stage()
  await onCard(run, { onLost: lost })
  await onCard(other.run, { onLost: closed })
  // Closing the scope destroys this device as well, but that is an end the caller asked for, so
  // `closed` must stay silent.
  await other.close()
  // The first request belongs to the first backend. Destroying its device directly goes past the
  // scope's own `close`, so it counts as a loss.
  const [device] = await Promise.all(requests.mock.results.map(({ value }) => value))
  device!.destroy()
  // The browser reports a loss through a promise, so the callback comes some time after `destroy`.
  await expect.poll(() => lost.mock.calls.length).toBe(1)
  expect(closed).not.toHaveBeenCalled()

  // Without an adapter the device can't be opened, and the layer has to fall back on the same
  // canvas.
  vi.spyOn(navigator.gpu, 'requestAdapter').mockResolvedValue(null)
  const canvas = document.createElement('canvas')
  const engine = await run(Layer.build(webGpuOrCanvas2dLayer(canvas)))
  expect(Context.get(engine, GpuBackend).kind).toBe('canvas2d')
})
