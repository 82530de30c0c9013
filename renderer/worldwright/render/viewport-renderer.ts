/*
 * Runs the life of the drawing engine behind one canvas. `init` builds the backend and the models
 * in a scope that stays open, `renderWorld` draws with them, and `dispose` closes the scope again.
 * Until `init` has finished, and again after `dispose`, frames are silently skipped. Each frame's
 * encoding time goes to `PictureSize`, which may make later pictures smaller. When the graphics
 * device is lost, the canvas is replaced and the same path runs from the start.
 */
import { Context, Effect, Exit, Layer, Scope } from 'effect'
import { type Backend, GpuBackend, type WebGpuBackendOptions } from '#gx3d/core/backend.ts'
import { webGpuOrCanvas2dLayer } from '#gx3d/webgpu/layer.ts'
import type { RendererStatus } from '../client/state.ts'
import { reportWorldwrightNonFatal } from '../files/non-fatal.ts'
import { entitiesOf, GameScene, type GameView } from './game-scene.ts'
import { loadBot } from './load-bot.ts'
import { type Models, uploadModels } from './models.ts'
import { PictureSize } from './picture-size.ts'

/**
 * Room for entities in the first scene; `#draw` replaces the scene when a world has more.
 */
const FIRST_CAPACITY = 512
/** More than any world that can be saved has. */
const MAX_OBJECTS = 32_768

interface Engine {
  readonly backend: Backend
  readonly models: Models
  readonly scope: Scope.Closeable
  scene: GameScene
}

/** Draws the game into a canvas, which follows the window's size. */
export class WorldwrightViewportRenderer {
  #canvas: HTMLCanvasElement
  readonly #size = new PictureSize()
  #engine?: Engine
  /**
   * Goes on counting through a restart, so the time handed to the scene doesn't jump back.
   */
  #seconds = 0
  status: RendererStatus = { backend: 'canvas2d', botGlbLoaded: false, botTriangles: 0, drawCalls: 0, triangles: 0 }

  constructor(canvas: HTMLCanvasElement) {
    this.#canvas = canvas
  }

  /** Fails when there is no way to draw, or when the server's bot can't be read. */
  async init(botPath: string | Promise<string> = '/assets/bot.glb'): Promise<RendererStatus> {
    // Made by hand, because the engine must outlive the effect that starts it. A scope tied to
    // that effect would release the backend as soon as `init` returned.
    const scope = Scope.makeUnsafe()
    const options = {
      ...this.#size.for(this.#canvas),
      maxObjects: MAX_OBJECTS,
      onLost: () => this.#startAgain(botPath),
    }
    const start = Scope.provide(startEngine(this.#canvas, options, botPath), scope)
    const { backend, models, botTriangles } = await Effect.runPromise(start)
    this.#engine = { backend, models, scope, scene: new GameScene(backend, models, FIRST_CAPACITY) }
    const kind = backend.kind === 'webgpu' ? 'webgpu' : 'canvas2d'
    this.status = { ...this.status, backend: kind, botGlbLoaded: true, botTriangles }
    return this.status
  }

  /** Draws a frame, `seconds` after the last one. */
  renderWorld(view: GameView, seconds: number): void {
    const engine = this.#engine
    if (!engine) return
    const draw = Effect.sync(() => this.#draw(engine, view, seconds))
    Effect.runSync(Effect.withSpan(draw, 'WorldwrightViewportRenderer.renderWorld'))
  }

  #draw(engine: Engine, view: GameView, seconds: number): void {
    const { backend, models } = engine
    this.#seconds += seconds
    const { width, height } = this.#size.for(this.#canvas)
    // The size is asked for anew each frame, but the backend is resized only when it differs.
    if (width !== backend.width || height !== backend.height) Effect.runSync(backend.resize(width, height))
    const entities = entitiesOf(view.world)
    if (entities > engine.scene.capacity) {
      engine.scene.dispose()
      // Rounded up to a power of two, so a growing world seldom needs a new scene: 700 entities
      // give room for 1024.
      engine.scene = new GameScene(backend, models, 2 ** Math.ceil(Math.log2(entities)))
    }
    // Taken from the canvas on the page, not from the picture. The picture's sides are limited one
    // by one and may have another ratio, which the page stretches back.
    const aspect = this.#canvas.clientWidth / this.#canvas.clientHeight
    const { drawCalls, triangles } = engine.scene.draw(view, this.#seconds, seconds, aspect)
    this.#size.drawnIn(backend.getFrameTimings().cpuEncodeMs)
    this.status = { ...this.status, drawCalls, triangles }
  }

  async dispose(): Promise<void> {
    const engine = this.#engine
    // Cleared before the first wait, so no frame draws with an engine that is closing, and a
    // second call returns at once.
    this.#engine = undefined
    if (!engine) return
    // The scene was made with the backend, so it goes while the backend is still open.
    engine.scene.dispose()
    const close = Scope.close(engine.scope, Exit.void)
    await Effect.runPromise(Effect.withSpan(close, 'WorldwrightViewportRenderer.disposeScopes'))
  }

  /** The graphics card is gone, and the canvas with it. A new one works at once. */
  async #startAgain(botPath: string | Promise<string>): Promise<void> {
    const canvas = Object.assign(document.createElement('canvas'), { id: this.#canvas.id })
    this.#canvas.replaceWith(canvas)
    this.#canvas = canvas
    try {
      await this.dispose()
      await this.init(botPath)
    } catch (error) {
      // If the new start fails, no engine is set and `renderWorld` draws nothing.
      reportWorldwrightNonFatal('worldwright/render', error, 'start-again')
    }
  }
}

const startEngine = Effect.fn('WorldwrightViewportRenderer.init')(function* (
  canvas: HTMLCanvasElement,
  options: WebGpuBackendOptions,
  botPath: string | Promise<string>,
) {
  // The bot and the backend don't need each other, so they load side by side; the uploads need
  // both.
  const [{ geometry, triangleCount: botTriangles }, services] = yield* Effect.all(
    [
      Effect.flatMap(
        Effect.promise(async () => botPath),
        loadBot,
      ),
      Layer.build(webGpuOrCanvas2dLayer(canvas, options)),
    ],
    { concurrency: 'unbounded' },
  )
  const backend = Context.get(services, GpuBackend)
  return { backend, models: yield* uploadModels(backend, geometry), botTriangles }
})
