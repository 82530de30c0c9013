/*
 * Drives the render loop with a fake clock and a hand-operated queue of animation frames, so that
 * a test decides when a frame comes and how long a step seems to take. The helper runs the loop in
 * its own scope against the software backend, with a world that records its steps. Tests show
 * frames at chosen times, then read the steps, the backend's configuration or the callbacks. The
 * last two do without the helper: one has no animation frames at all, the other calls the pure
 * rate and ratio functions.
 */
import { Effect, Exit, Scope } from 'effect'
import { afterEach, expect, test, vi } from 'vitest'
import { type Backend, GpuBackend } from '../core/backend.ts'
import type { RenderGraphPatch } from '../core/render-graph.ts'
import { World } from '../core/world.ts'
import { makeSoftwareBackend } from '../software/backend.ts'
import { busyDpr, frameIntervalMs, type RenderLoopOptions, runRenderLoop } from './frame-loop.ts'

afterEach(() => {
  // Takes the fake requestAnimationFrame away again; the test without a screen depends on there
  // being none.
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** A screen whose frames come when the test says so. Each step of the scene takes `stepMs` of the page's time. */
function start(options: RenderLoopOptions, renderGraph?: RenderGraphPatch, frameMs = () => 1, stepMs = 0) {
  let clockMs = 0
  vi.spyOn(performance, 'now').mockImplementation(() => clockMs)
  const waiting = new Map<number, (ms: number) => void>()
  let requests = 0
  // Map.set returns the map, which is truthy, so the stub returns the new id, counted from 1.
  vi.stubGlobal('requestAnimationFrame', (tick: (ms: number) => void) => waiting.set(++requests, tick) && requests)
  vi.stubGlobal('cancelAnimationFrame', (id: number) => waiting.delete(id))
  const backend: Backend = makeSoftwareBackend('software', 4, 2, new Uint8ClampedArray(32), { renderGraph })
  const timings = backend.getFrameTimings()
  backend.getFrameTimings = () => ({ ...timings, cpuEncodeMs: frameMs() })
  const world = World.make()
  const steps: number[] = []
  const scope = Scope.makeUnsafe()
  const loop = Effect.andThen(
    world.onFrame(({ dt }) => {
      clockMs += stepMs
      steps.push(Math.round(dt * 10000) / 10000)
    }),
    runRenderLoop(options),
  )
  const provided = loop.pipe(Effect.provideService(World, world), Effect.provideService(GpuBackend, backend))
  Effect.runSync(Scope.provide(provided, scope))
  const show = (ms: number) => {
    const ticks = [...waiting.values()]
    // The queue is copied and emptied first, because a tick asks for its next frame while it runs,
    // and that request has to wait for the next show.
    waiting.clear()
    for (const tick of ticks) tick(ms)
  }
  return { show, steps, backend, waiting, close: () => Effect.runSync(Scope.close(scope, Exit.void)) }
}

test('draws with the screen, not at all when hidden, and ends with its scope', () => {
  let hidden = false
  const loop = start({ isHidden: () => hidden })
  for (const ms of [1000, 1010, 1020]) loop.show(ms)
  hidden = true
  loop.show(1030)
  hidden = false
  loop.show(3000)
  // The hidden frame at 1030 leaves the last draw at 1020, so the step at 3000 would be 1.98 s and
  // is cut to the default longest step, 0.1.
  expect(loop.steps).toEqual([0.0167, 0.01, 0.01, 0.1])
  loop.close()
  expect(loop.waiting.size).toBe(0)
})

test('a limit halves the rate of a faster screen, and idle scenes go slower still', () => {
  let lastActivity = 0
  const loop = start({ maxFps: 30, idleFps: 10, idleTimeoutMs: 500, lastActivityMs: () => lastActivity })
  const framesUntil = (from: number, to: number) => {
    const before = loop.steps.length
    for (let frame = 0; from + (frame * 1000) / 60 < to; frame++) loop.show(from + (frame * 1000) / 60)
    return loop.steps.length - before
  }
  expect(framesUntil(0, 400)).toBe(12)
  // By 1000 the last activity is more than 500 ms old, so one frame in six is drawn: 1000, 1100
  // and so on up to 1900.
  expect(framesUntil(1000, 2000)).toBe(10)
  lastActivity = 2000
  expect(framesUntil(2000, 2400)).toBe(12)
})

test('a slow scene leaves the page as much time as it takes, and what is typed comes first', () => {
  const input = new EventTarget()
  vi.stubGlobal('addEventListener', input.addEventListener.bind(input))
  const loop = start({}, undefined, undefined, 12)
  const drawsAt = (ms: number) => {
    const before = loop.steps.length
    loop.show(ms)
    return loop.steps.length > before
  }
  // A draw of 12 ms at 0 makes the loop rest until 24, so 16 is skipped and 32 is drawn.
  expect([0, 16, 32].map(drawsAt)).toEqual([true, false, true])
  input.dispatchEvent(new Event('keydown'))
  // The rest after 32 ends at 56, so it is the key that holds back the frame at 64. Asking about
  // the key also clears it, and 80 is drawn.
  expect([64, 80].map(drawsAt)).toEqual([false, true])
  loop.close()
})

test('while busy the picture is coarser, also after somebody has changed its ratio', () => {
  let busy = false
  const loop = start({ isBusy: () => busy, baseDpr: () => 2 }, { dpr: 2 })
  const dprAt = (ms: number) => {
    loop.show(ms)
    return loop.backend.getRenderGraphConfig().dpr
  }
  expect(dprAt(0)).toBe(2)
  busy = true
  expect(dprAt(16)).toBe(1.5)
  Effect.runSync(loop.backend.setRenderGraphConfig({ dpr: 2 }))
  expect(dprAt(32)).toBe(1.5)
  busy = false
  expect(dprAt(48)).toBe(2)
})

test('bloom is turned off once, after ten slow frames in a row', () => {
  let frameMs = 9
  const onBloomShed = vi.fn()
  const loop = start({ onBloomShed }, { hdrEnabled: true }, () => frameMs)
  const frames = (count: number) => {
    for (let i = 0; i < count; i++) loop.show(loop.steps.length * 16)
    return loop.backend.getRenderGraphConfig().bloom.enabled
  }
  expect(frames(9)).toBe(true)
  frameMs = 1
  // One fast frame sets the streak of 9 back to 0, so it takes ten more slow ones to trip.
  frames(1)
  frameMs = 9
  expect(frames(9)).toBe(true)
  expect(frames(1)).toBe(false)
  Effect.runSync(loop.backend.setRenderGraphConfig({ bloom: { enabled: true } }))
  // Frames are still slow here, but the shedder has tripped already and leaves bloom to whoever
  // turned it on again.
  expect(frames(20)).toBe(true)
  expect(onBloomShed.mock.calls).toEqual([[10, 9]])
})

test('without a screen there is one frame', () => {
  const onFrameRendered = vi.fn()
  const backend = makeSoftwareBackend('software', 4, 2, new Uint8ClampedArray(32))
  const loop = runRenderLoop({ onFrameRendered }).pipe(
    Effect.provide(World.layer()),
    Effect.provideService(GpuBackend, backend),
  )
  Effect.runSync(Effect.scoped(loop))
  expect(onFrameRendered).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ frame: 1, width: 4 }))
})

test('rates and ratios', () => {
  const { POSITIVE_INFINITY: never } = Number
  expect([frameIntervalMs(true, false), frameIntervalMs(false, true, 60, 0), frameIntervalMs(false, false, 0)]).toEqual(
    [...[never, never, never]],
  )
  // An idle rate above the limit is held to it: min(15, 10) gives 1000 / 10.
  expect(frameIntervalMs(false, true, 10, 15)).toBe(100)
  expect([busyDpr(2, true), busyDpr(1.25, true), busyDpr(0.5, false), busyDpr(6, false)]).toEqual([1.5, 1.25, 1, 4])
})
