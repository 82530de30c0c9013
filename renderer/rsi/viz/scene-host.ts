import { Cause, Effect, Exit, Scope } from 'effect'
import type { Backend } from '#gx3d/core/backend.ts'
import { clampNumber } from '#gx3d/core/numbers.ts'
import type { FrameContext } from '#gx3d/core/world.ts'
import { type CameraRig, stepCameraRig } from '#gx3d/interact/camera-rig.ts'
import type { PickEvent } from '#gx3d/interact/pick-service.ts'
import { pickEntitiesAlongRay } from '#gx3d/interact/ray.ts'
import type { Qwen4TelemetryFrame, Qwen4VizFocus } from '#shared/contracts/qwen4-telemetry.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { maxRatioOf } from './choose-backend.ts'
import { type PictureSize, pictureSize } from './picture-size.ts'
import { qwen4Scene } from './qwen4/scene.ts'
import type { Qwen4SceneEntity } from './qwen4/section.ts'
import type { SceneConfiguration, SceneEntity } from './scene-section.ts'
import { openStage, type Stage } from './stage.ts'
import type { SurgeryMode } from './surgery/modes.ts'
import { surgeryScene } from './surgery/scene.ts'
import type { SurgerySceneEntity } from './surgery/section.ts'

/** What a scene shows. `Data` drives it, and `Focus` names the views that its camera flies to. */
export interface SceneView<Data, Focus> {
  readonly data: Data
  readonly focus: Focus
  readonly selectedLayer: number
  readonly accent: 'cyan' | 'monochrome'
  readonly isFrozen: boolean
  readonly showsLabels: boolean
}

/** What people do in the scene itself. It has done so already when these are called. */
export interface SceneCallbacks<Focus, Entity> {
  /** Another view, or a part that was clicked in it. */
  onSelect?(focus: Focus, entity?: Entity): void
  onToggleAccent?(): void
  onToggleFreeze?(): void
}

export interface SceneOptions {
  /** Draws with the processor even where there is a graphics card. */
  readonly forceCanvas2d?: boolean
}

/** A scene that stands in the page. */
export interface SceneHandle<Data, Focus> {
  /** Changes only what is given, and flies there when it is another focus. */
  show(view: Partial<SceneView<Data, Focus>>): void
  dispose(): Promise<void>
}

/** The local Qwen4 model at work. */
export const mountQwen4VizScene = (
  container: HTMLElement,
  view: SceneView<Qwen4TelemetryFrame, Qwen4VizFocus>,
  callbacks: SceneCallbacks<Qwen4VizFocus, Qwen4SceneEntity> = {},
  options?: SceneOptions,
): Promise<SceneHandle<Qwen4TelemetryFrame, Qwen4VizFocus>> =>
  mountScene(qwen4Scene, container, view, callbacks, options)

/** What an adapter changes in a model, and the evidence that admits it. */
export const mountSurgeryVizScene = (
  container: HTMLElement,
  view: SceneView<SurgeryStudioSnapshot, SurgeryMode>,
  callbacks: SceneCallbacks<SurgeryMode, SurgerySceneEntity> = {},
  options?: SceneOptions,
): Promise<SceneHandle<SurgeryStudioSnapshot, SurgeryMode>> =>
  mountScene(surgeryScene, container, view, callbacks, options)

/** So long after somebody has moved it, a scene is drawn less often. */
const IDLE_AFTER_MS = 10_000
const FLIGHT_MS = 420

/** While the model is at work, it needs the graphics card more than the picture does. */
const MAX_RATIO_WHEN_BUSY = 1.5

/** The views are made for pictures that are at least so much wider than high. */
const LEAST_ASPECT = 1.15

/** What a person changes. Data comes all the time, and tells itself whether it moves the scene. */
const SETTINGS = ['selectedLayer', 'accent', 'isFrozen', 'showsLabels'] as const

/** Where the container has no size yet, in CSS pixels. */
const DEFAULT_SIZE = { width: 540, height: 420 }

async function mountScene<Data, Focus extends string, Entity extends SceneEntity<Data, Focus>>(
  scene: SceneConfiguration<Data, Focus, Entity>,
  container: HTMLElement,
  view: SceneView<Data, Focus>,
  callbacks: SceneCallbacks<Focus, Entity>,
  options?: SceneOptions,
): Promise<SceneHandle<Data, Focus>> {
  const host = new SceneHost(scene, container, view, callbacks)
  try {
    await host.open(options)
    return host
  } catch (error) {
    await host.dispose()
    throw error
  }
}

class SceneHost<Data, Focus extends string, Entity extends SceneEntity<Data, Focus>>
  implements SceneHandle<Data, Focus>
{
  readonly #scene: SceneConfiguration<Data, Focus, Entity>
  readonly #container: HTMLElement
  readonly #callbacks: SceneCallbacks<Focus, Entity>
  readonly #observer: ResizeObserver
  /** Of the container, in CSS pixels. */
  #size: { readonly width: number; readonly height: number }
  #view: SceneView<Data, Focus>
  #selectedKey: string | null = null
  #scope = Scope.makeUnsafe()
  #canvas: HTMLCanvasElement | null = null
  #stage: Stage<Data, Entity> | null = null
  #hasShownParts = false
  #isDisposed = false
  #lastActivityMs = performance.now()
  #frames = 0

  constructor(
    scene: SceneConfiguration<Data, Focus, Entity>,
    container: HTMLElement,
    view: SceneView<Data, Focus>,
    callbacks: SceneCallbacks<Focus, Entity>,
  ) {
    this.#scene = scene
    this.#container = container
    this.#callbacks = callbacks
    this.#view = { ...view, selectedLayer: this.#layerOf(view.selectedLayer) }
    this.#size = container.getBoundingClientRect()
    this.#observer = new ResizeObserver((entries) => {
      this.#size = entries.at(-1)?.contentRect ?? this.#size
      this.#markActivity()
    })
    this.#observer.observe(container)
  }

  /** Builds the scene on a new canvas, which takes the place of the one before when it is ready. */
  async open({ forceCanvas2d = false }: SceneOptions = {}): Promise<void> {
    const canvas = this.#container.ownerDocument.createElement('canvas')
    canvas.dataset.testid = this.#scene.testId
    canvas.ariaLabel = 'Picture of the model'
    canvas.tabIndex = -1 // after a click, keys are meant for the scene
    // Until the picture has followed its container, it is cut off rather than stretched.
    canvas.style.cssText = 'display:block;width:100%;height:100%;object-fit:cover'
    const scope = Scope.makeUnsafe()
    const opened = await Effect.runPromiseExit(Scope.provide(this.#fill(canvas, scope, forceCanvas2d), scope))
    if (Exit.isSuccess(opened) && !this.#isDisposed) return
    await Effect.runPromise(Scope.close(scope, Exit.void))
    if (Exit.isFailure(opened)) throw Cause.squash(opened.cause)
  }

  show({ focus, selectedLayer, ...view }: Partial<SceneView<Data, Focus>>): void {
    const before = this.#view
    this.#view = { ...before, ...view, selectedLayer: this.#layerOf(selectedLayer ?? before.selectedLayer) }
    if (focus !== undefined && focus !== before.focus) {
      this.#selectedKey = null
      this.#flyTo(focus)
    }
    this.#colorize()
    if (SETTINGS.some((name) => this.#view[name] !== before[name])) this.#markActivity()
  }

  async dispose(): Promise<void> {
    if (this.#isDisposed) return
    this.#isDisposed = true
    this.#observer.disconnect()
    await this.#close()
    this.#container.replaceChildren()
  }

  #fill(canvas: HTMLCanvasElement, scope: Scope.Closeable, forceCanvas2d: boolean) {
    const { matches: reducedMotion } = matchMedia('(prefers-reduced-motion: reduce)')
    return openStage(this.#scene, canvas, {
      backend: {
        bloom: this.#scene.bloom,
        reducedMotion,
        forceCanvas2d,
        sizeAt: (maxRatio) => this.#pictureSize(maxRatio),
        onLost: () => this.#startAgain(),
      },
      controls: {
        flyDurationMs: FLIGHT_MS,
        onUserInteraction: () => this.#markActivity(),
        onBookmarkSelect: (_, index) => this.#lookAt(this.#scene.bookmarks[index]!.id),
        onReset: () => this.#lookAt(this.#scene.bookmarks[0]!.id),
        onToggleAccent: () => {
          this.show({ accent: this.#view.accent === 'cyan' ? 'monochrome' : 'cyan' })
          this.#callbacks.onToggleAccent?.()
        },
        onToggleFreeze: () => {
          this.show({ isFrozen: !this.#view.isFrozen })
          this.#callbacks.onToggleFreeze?.()
        },
      },
      isIdle: () => !this.#isBusy() && performance.now() - this.#lastActivityMs >= IDLE_AFTER_MS,
      onPick: (event) => this.#pick(event),
      onReady: (stage) => {
        if (this.#isDisposed) return
        stage.rig.flyTo(this.#view.focus, { instant: true })
        if (this.#stage) stage.rig.setTargetPose({ ...this.#stage.rig.getState(), instant: true })
        void this.#close()
        this.#scope = scope
        this.#stage = stage
        this.#hasShownParts = false
        this.#canvas = canvas
        this.#colorize()
        this.#container.replaceChildren(canvas)
      },
      onFrame: (frame) => this.#update(frame),
      onDrawn: ({ backend, drawCalls }) => {
        const frames = String(++this.#frames)
        const kind = backend === 'software' ? 'headless' : backend
        Object.assign(canvas.dataset, { backend: kind, frames, drawCalls: String(drawCalls) })
      },
    })
  }

  #update({ dt, elapsed }: FrameContext): void {
    if (!this.#stage) return
    const { backend, drawHud, entities, rig, sections, world } = this.#stage
    const { data, focus, isFrozen, selectedLayer, showsLabels } = this.#view
    this.#fit(backend)
    if (isFrozen) rig.pauseIdleOrbit() // each time, since a reset lets it go on
    stepCameraRig(rig, dt)
    showSides(rig, backend.width / backend.height)

    const selectedKey = this.#selectedKey
    if (!isFrozen || !this.#scene.freezesParts || !this.#hasShownParts) {
      for (const section of sections) section.update(data, { dt, elapsed, selectedKey, selectedLayer })
      this.#hasShownParts = true
    }

    const viewProj = world.getLastSnapshot()?.viewProjMatrix
    if (!viewProj) return
    const selected = entities.find(({ key }) => key === selectedKey)
    const named = showsLabels ? (selected ?? this.#scene.calloutOf(entities, focus)) : undefined
    const { dpr } = backend.getRenderGraphConfig()
    drawHud({
      viewProj,
      elapsed,
      width: backend.width / dpr,
      height: backend.height / dpr,
      selected: selected?.anchor ?? null,
      callout: named ? { ...named, summary: named.summarize(data) } : null,
    })
  }

  #pick({ entityId, xPx, yPx }: PickEvent): void {
    if (!this.#stage) return
    const { backend, entities, world } = this.#stage
    const entityOf = (id: number | null) => entities.find((entity) => entity.entityId === id)
    // Whoever clicks on a plate means what stands on it.
    const around = () => pickEntitiesAlongRay(world, null, xPx, yPx, backend.width, backend.height, entities)
    const picked = entityOf(entityId) ?? around().flatMap((hit) => entityOf(hit.entityId) ?? [])[0]
    this.#markActivity()
    this.#selectedKey = picked?.key ?? null
    if (!picked) return
    this.#view = { ...this.#view, selectedLayer: picked.layerIndex ?? this.#view.selectedLayer }
    if (picked.focus !== this.#view.focus) this.#flyTo(picked.focus)
    this.#callbacks.onSelect?.(picked.focus, picked)
  }

  /** The controls have the camera on its way already. */
  #lookAt(focus: Focus): void {
    this.#selectedKey = null
    this.#view = { ...this.#view, focus }
    this.#callbacks.onSelect?.(focus)
  }

  #flyTo(focus: Focus): void {
    this.#view = { ...this.#view, focus }
    this.#stage?.rig.flyTo(focus, { durationMs: FLIGHT_MS })
    this.#markActivity()
  }

  #fit(backend: Backend): void {
    if (backend.kind === 'software') return
    const ratio = this.#isBusy() ? MAX_RATIO_WHEN_BUSY : Number.POSITIVE_INFINITY
    const { width, height, dpr } = this.#pictureSize(Math.min(ratio, maxRatioOf(backend)))
    if (width === backend.width && height === backend.height) return
    // Without the memory for it, the picture stays as it was.
    Effect.runSync(Effect.ignore(Effect.andThen(backend.resize(width, height), backend.setRenderGraphConfig({ dpr }))))
  }

  #pictureSize(maxRatio: number): PictureSize {
    const { width, height } = this.#size
    return pictureSize(width || DEFAULT_SIZE.width, height || DEFAULT_SIZE.height, devicePixelRatio, maxRatio)
  }

  /** Without colours, the whole picture is: each part would have to know of it else. */
  #colorize(): void {
    if (this.#canvas) this.#canvas.style.filter = this.#view.accent === 'monochrome' ? 'grayscale(1)' : ''
  }

  #layerOf(layer: number): number {
    return clampNumber(Math.round(layer), 0, this.#scene.lastLayer)
  }

  #isBusy(): boolean {
    return this.#scene.isBusy(this.#view.data)
  }

  #markActivity(): void {
    this.#lastActivityMs = performance.now()
  }

  /** The graphics card is gone, and the canvas with it. Until it can draw again, which takes seconds, the processor does. */
  async #startAgain(): Promise<void> {
    try {
      for (const forceCanvas2d of [true, false]) if (!this.#isDisposed) await this.open({ forceCanvas2d })
    } catch (error) {
      logNonFatalError('web/viz', error, 'draw again')
    }
  }

  async #close(): Promise<void> {
    const scope = this.#scope
    this.#stage = null
    this.#scope = Scope.makeUnsafe()
    await Effect.runPromise(Scope.close(scope, Exit.void))
  }
}

/** In a narrow picture the camera sees more above and below, so that nothing is missing at the sides. */
function showSides(rig: CameraRig, aspect: number): void {
  const camera = rig.getBoundCamera()
  if (!camera) return
  const half = Math.tan((rig.getState().fovYDegrees * Math.PI) / 360) * Math.max(1, LEAST_ASPECT / aspect)
  camera.world.updateCamera(camera.cameraEntityId, { fovYDegrees: (Math.atan(half) * 360) / Math.PI })
}
