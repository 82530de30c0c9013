import { Effect, Scope } from 'effect'
import { GpuBackend } from '#gx3d/core/backend.ts'
import { InstancedBatch } from '#gx3d/core/instanced-batch.ts'
import { mat4FromTrs } from '#gx3d/core/matrix.ts'
import { World } from '#gx3d/core/world.ts'
import { runRenderLoop } from '#gx3d/interact/frame-loop.ts'
import { canvas2dBackendLayer } from '#gx3d/software/layer.ts'
import { webGpuBackendLayer } from '#gx3d/webgpu/layer.ts'
import { median } from '../../figure.ts'
import type { Compared } from '../figures.ts'
import { bareFrames } from './bare-gpu.ts'
import { buildScene, height, width } from './scenes.ts'

declare global {
  /** Measures by name what `run.ts` asks for. */
  var measures: typeof all
}

const entities = 4096
/** Of all scenes: they last as long as the page. */
const pageScope = Scope.makeUnsafe()
const canvas = document.querySelector<HTMLCanvasElement>('#scene')!
const size = { width, height }

const all = {
  /** Moving all entities of a world, beside their matrices alone. */
  step(): Promise<Compared> {
    const world = World.make({ maxEntities: entities })
    for (let i = 0; i < entities; i++) {
      const transform = { position: [i, 1, 2], rotation: [0.1, 0.2, 0.3] } as const
      Effect.runSync(Scope.provide(world.spawnScoped({ transform }), pageScope))
    }
    return compare(() => world.stepFrame(0.016), bareMatrices())
  },

  /** Placing instances, beside the same. */
  instances(): Promise<Compared> {
    const batch = new InstancedBatch(1, { label: 'boxes', geometryHandleId: 1, capacity: entities })
    const place = () => {
      for (let i = 0; i < entities; i++) batch.setInstanceTransform(i, i, 1, 2, 0.1, 0.2, 0.3, 1, 1, 1)
    }
    return compare(place, bareMatrices())
  },

  /** A frame on the processor, beside a picture of the same size that is cleared and turned into bytes. */
  async canvas2d(): Promise<Compared> {
    const contents = { meshes: 0, batches: 1, boxesEach: 1500, strokes: 2500 }
    const { world, backend } = await keep(buildScene(canvas2dBackendLayer(canvas, size), contents))
    const light = new Float32Array(width * height * 4)
    const depth = new Float32Array(width * height)
    const bytes = new Uint8ClampedArray(width * height * 4)
    const clear = () => {
      light.fill(0.05)
      depth.fill(1)
      for (let at = 0; at < light.length; at++) bytes[at] = Math.min(Math.max(light[at]!, 0), 1) * 255
    }
    return compare(() => backend.renderFrame(world.stepFrame(0.016, width / height)), clear)
  },

  /** What a frame of WebGPU takes of the page's thread, beside the same draws without the engine. */
  async webgpu(): Promise<Compared> {
    const contents = { meshes: 1000, batches: 4, boxesEach: 250, strokes: 2500 }
    const { world, backend } = await keep(buildScene(webGpuBackendLayer(canvas, size), contents))
    const snapshot = world.stepFrame(0.016, width / height)
    const drawBare = await bareFrames(contents.meshes, contents.batches, contents.boxesEach, contents.strokes)
    // Cards take a while to draw, and make the page wait when it is too far ahead of them.
    return compare(() => backend.renderFrame(snapshot), drawBare, 40, 150)
  },

  /** Draws a scene in each frame from now on. */
  async run(): Promise<void> {
    const contents = { meshes: 0, batches: 1, boxesEach: 1500, strokes: 2500 }
    const { world, backend } = await keep(buildScene(canvas2dBackendLayer(canvas, size), contents))
    const loop = runRenderLoop().pipe(Effect.provideService(World, world), Effect.provideService(GpuBackend, backend))
    await keep(loop)
  },

  /** From each key that was pressed since the last call until its letter was painted, in the median. */
  keyMs: (): number => median(keyDelays.splice(0)),
}
globalThis.measures = all

const keyDelays: number[] = []
addEventListener('keydown', ({ timeStamp }) => {
  requestAnimationFrame(() => {
    const painted = new MessageChannel()
    painted.port1.onmessage = () => keyDelays.push(performance.now() - timeStamp)
    painted.port2.postMessage(null)
  })
})

const keep = <A>(effect: Effect.Effect<A, unknown, Scope.Scope>): Promise<A> =>
  Effect.runPromise(Scope.provide(effect, pageScope))

function bareMatrices(): () => void {
  const matrices = new Float32Array(entities * 16)
  return () => {
    for (let i = 0; i < entities; i++) mat4FromTrs(matrices, i * 16, i, 1, 2, 0.1, 0.2, 0.3, 1, 1, 1)
  }
}

/** In turns, so that both meet the same machine. */
async function compare(work: () => void, bare: () => void, runs = 200, pauseMs = 0): Promise<Compared> {
  const times: readonly [number[], number[]] = [[], []]
  for (let run = 0; run < runs; run++) {
    for (const [index, once] of [work, bare].entries()) {
      const start = performance.now()
      once()
      times[index]!.push(performance.now() - start)
      if (pauseMs > 0) await new Promise((resolve) => setTimeout(resolve, pauseMs))
    }
  }
  // The first ones are slow, until the code has been compiled.
  const [value, reference] = times.map((all) => median(all.slice(Math.floor(runs / 4))))
  return { value: value!, reference: reference! }
}
