import { Effect } from 'effect'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { type Backend, GpuBackend, type RenderResult } from '../core/backend.ts'
import type { OutOfVramError } from '../core/errors.ts'
import { clampNumber } from '../core/numbers.ts'
import { MAX_DPR } from '../core/render-graph.ts'
import { type Scene, World } from '../core/world.ts'
import { FrameTimeShedder } from './frame-time-shedder.ts'

export interface RenderLoopOptions {
  /** The longest step of the scene, in seconds, also after a pause. */
  readonly maxDt?: number
  /** Nothing is drawn while it holds. The page's own state without it. */
  readonly isHidden?: () => boolean
  /** After so long without activity, the loop draws at `idleFps`. */
  readonly idleTimeoutMs?: number
  /** Decides that in place of `lastActivityMs`. */
  readonly isIdle?: () => boolean
  readonly lastActivityMs?: () => number
  /** The loop's clock, in place of the frames' own times. */
  readonly nowMs?: () => number
  /** Without it, each frame of the screen is drawn. */
  readonly maxFps?: number
  readonly idleFps?: number
  /** While it holds, the pixel ratio is at most `dprCapWhenBusy`. */
  readonly isBusy?: () => boolean
  /** The ratio at other times. A function, where it may change. */
  readonly baseDpr?: number | (() => number)
  readonly dprCapWhenBusy?: number
  /** When frames take longer than this, bloom is turned off for good. 0 keeps it on. */
  readonly autoShedBloomMs?: number
  readonly autoShedBloomFrames?: number
  readonly onFrameRendered?: (result: RenderResult) => void
  readonly onBloomShed?: (slowFrames: number, frameMs: number) => void
}

const FIRST_STEP_S = 1 / 60
const SHORTEST_STEP_S = 0.0001

/** Steps the scene and draws it once. */
export const renderOneFrame = Effect.fn('gx3d.frame')(function* (dt: number) {
  return drawFrame(yield* World, yield* GpuBackend, dt)
})

/**
 * Draws the scene again and again until the caller's scope closes; only once, where there is no screen. The page's thread
 * has at least as much time for other things as the frames take, and what people type or click is shown first.
 */
export const runRenderLoop = Effect.fnUntraced(function* (options: RenderLoopOptions = {}) {
  const world = yield* World
  const backend = yield* GpuBackend
  if (typeof requestAnimationFrame !== 'function' || typeof cancelAnimationFrame !== 'function') {
    const result = yield* renderOneFrame(FIRST_STEP_S)
    options.onFrameRendered?.(result)
    return
  }
  yield* Effect.acquireRelease(
    Effect.sync(() => startLoop(world, backend, options)),
    (stop) => Effect.sync(stop),
  )
})

/** The least time between two frames; infinite when there are to be none. */
export function frameIntervalMs(hidden: boolean, idle: boolean, maxFps = 60, idleFps = 15): number {
  if (hidden) return Number.POSITIVE_INFINITY
  const cap = Number.isFinite(maxFps) ? Math.max(0, maxFps) : 60
  const rate = Number.isFinite(idleFps) ? Math.max(0, idleFps) : 15
  return 1000 / (idle ? Math.min(rate, cap) : cap)
}

export function busyDpr(base: number, busy: boolean, cap = 1.5): number {
  const ratio = clampNumber(base, 1, 4)
  return busy ? Math.min(ratio, Number.isFinite(cap) ? clampNumber(cap, 1, 4) : 1.5) : ratio
}

function drawFrame(world: Scene, backend: Backend, dt: number): RenderResult {
  return backend.renderFrame(world.stepFrame(dt, () => backend.width / backend.height))
}

function startLoop(world: Scene, backend: Backend, options: RenderLoopOptions): () => void {
  const { maxDt = 0.1, isHidden = isPageHidden, idleTimeoutMs = 4000, nowMs, maxFps, idleFps } = options
  const { isBusy, baseDpr = backend.getRenderGraphConfig().dpr, dprCapWhenBusy } = options
  const { autoShedBloomMs = 4, autoShedBloomFrames, onFrameRendered, onBloomShed } = options
  const shedder = autoShedBloomMs > 0 ? new FrameTimeShedder(autoShedBloomMs, autoShedBloomFrames) : null
  // Screens tell their times with some jitter, which mustn't cost a frame.
  const slackMs = maxFps !== undefined && maxFps >= 60 ? 0.5 : 0.1
  const input = followInput()
  let restsUntilMs = Number.NEGATIVE_INFINITY
  let lastRenderMs: number | null = null
  let isActive = true
  let request = requestAnimationFrame(tick)

  function isIdle(now: number): boolean {
    if (options.isIdle) return options.isIdle()
    return options.lastActivityMs !== undefined && now - options.lastActivityMs() >= idleTimeoutMs
  }

  function isDue(now: number): boolean {
    const hidden = isHidden()
    const idle = !hidden && isIdle(now)
    const interval = frameIntervalMs(hidden, idle, maxFps, idleFps)
    if (interval === Number.POSITIVE_INFINITY) return false
    const isThrottled = idle || maxFps !== undefined
    return !isThrottled || lastRenderMs === null || now - lastRenderMs + slackMs >= interval
  }

  function adjustDpr(busy: boolean): void {
    const base = typeof baseDpr === 'function' ? baseDpr() : baseDpr
    const dpr = Math.min(MAX_DPR, busyDpr(base, busy, dprCapWhenBusy))
    // Compared with what is in force, since whoever resizes the picture sets it, too.
    if (Math.abs(dpr - backend.getRenderGraphConfig().dpr) > 0.001) tryNow(backend.setRenderGraphConfig({ dpr }))
  }

  function shedBloomIfSlow(): void {
    if (!shedder || !backend.getRenderGraphConfig().bloom.enabled) return
    const { gpuPassMs, cpuEncodeMs } = backend.getFrameTimings()
    const frameMs = gpuPassMs > 0 ? gpuPassMs : cpuEncodeMs
    if (!shedder.recordFrame(frameMs)) return
    tryNow(backend.setRenderGraphConfig({ bloom: { enabled: false } }))
    onBloomShed?.(shedder.consecutiveSlowFrames, frameMs)
  }

  function tick(frameMs: number): void {
    if (!isActive) return
    const now = nowMs?.() ?? frameMs
    // This frame shows the letter that was typed; the scene takes the next one.
    if (!input.hasCome() && now >= restsUntilMs && isDue(now)) {
      if (isBusy) adjustDpr(isBusy())
      const dt = lastRenderMs === null ? FIRST_STEP_S : (now - lastRenderMs) / 1000
      lastRenderMs = now
      const startMs = performance.now()
      const result = drawFrame(world, backend, clampNumber(dt, SHORTEST_STEP_S, maxDt))
      restsUntilMs = now + 2 * (performance.now() - startMs)
      shedBloomIfSlow()
      onFrameRendered?.(result)
    }
    if (isActive) request = requestAnimationFrame(tick)
  }

  return () => {
    isActive = false
    input.stop()
    cancelAnimationFrame(request)
  }
}

/** Tells whether somebody has pressed a key or a button since it was last asked. */
function followInput(): { readonly hasCome: () => boolean; readonly stop: () => void } {
  const listeners = new AbortController()
  let has = false
  const note = () => {
    has = true
  }
  for (const kind of ['keydown', 'pointerdown']) {
    globalThis.addEventListener?.(kind, note, { capture: true, passive: true, signal: listeners.signal })
  }
  return {
    hasCome() {
      const had = has
      has = false
      return had
    },
    stop: () => listeners.abort(),
  }
}

const isPageHidden = (): boolean => typeof document !== 'undefined' && document.visibilityState === 'hidden'

/** The next frame is drawn as it was when this fails. */
function tryNow(change: Effect.Effect<unknown, OutOfVramError>): void {
  Effect.runSync(Effect.catch(change, (error) => Effect.sync(() => logNonFatalError('gx3d', error, 'frame loop'))))
}
