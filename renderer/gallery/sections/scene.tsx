/*
 * Draws the kit's pieces in one live 3D scene inside a gallery specimen and tells a caption how it
 * goes. `ScenePane` passes `isOpen` to the `Scene` port, which forks `keepShowing` on the host
 * element and interrupts it on close. That fiber runs `showScene` anew after a device loss; a run
 * builds canvas, world and backend in one scope and hands them to `fillScene`, which spawns the
 * pieces and starts the render loop. News flows the other way: `tell` is the port's `emit`, and
 * `Told` merges the partial records into the model.
 */
import { Cause, Context, Effect, Exit, Fiber, Layer, type Scope } from 'effect'
import type { EntityHandle } from '#gx3d/core/entity-store.ts'
import type { OutOfVramError } from '#gx3d/core/errors.ts'
import type { Vec3 } from '#gx3d/core/numbers.ts'
import {
  attachOrbitControls,
  CYAN_THEME,
  clampNumber,
  drawHudReticle,
  GpuBackend,
  makeCameraRig,
  makePickService,
  runRenderLoop,
  spawnAttentionArcs,
  spawnBarSpectrum,
  spawnCamera,
  spawnComputeNodeGlyph,
  spawnConduit,
  spawnDataPacketStream,
  spawnExpertField,
  spawnGridPlane,
  spawnMonolith,
  spawnRingCylinder,
  spawnTensorMatrix,
  stepCameraRig,
  World,
  webGpuOrCanvas2dLayer,
} from '#gx3d/index.ts'
import { canvas2dBackendLayer } from '#gx3d/software/layer.ts'
import { component, Port, port, set, tagged } from '#platform/page/index.ts'
import { Button } from '../../ui/primitives/button.tsx'
import { type GallerySection, Specimen } from '../section.tsx'

/** What the caption tells of the scene. */
interface SceneNews {
  readonly backend?: string
  readonly frames?: number
  readonly liveResources?: number
  readonly picked?: string
  readonly failure?: string
}

/** Something that can be clicked, and where its ring is drawn. */
interface NamedPiece {
  readonly name: string
  readonly anchor: Vec3
}

const BOOKMARKS = [
  { id: 'all', label: 'All', theta: 0.35, phi: 1.0, radius: 17, target: [0, 0.6, 0] },
  { id: 'fields', label: 'Fields', theta: 0, phi: 0.85, radius: 10, target: [0, 0.6, -4] },
  { id: 'nodes', label: 'Nodes', theta: 0.2, phi: 1.2, radius: 7, target: [-2, 0.8, 5] },
] as const

/**
 * The least that `fillScene` needs of a spawner: an entity whose id can be matched with a pick.
 * The `Scope` requirement ties a piece to the scope of the scene that spawned it.
 */
type Spawned = Effect.Effect<{ readonly entity: EntityHandle }, OutOfVramError, Scope.Scope | World | GpuBackend>

/** Every piece of the kit that can be clicked. */
const pieces: readonly (readonly [name: string, position: Vec3, spawn: (position: Vec3) => Spawned])[] = [
  [
    'Expert field',
    [-5.5, 0, -4],
    (position) =>
      spawnExpertField({
        position,
        onFrame(field, { frame, dt, elapsed }) {
          // True on frames 1, 91, 181 and so on, so the routing changes once in 90 frames while
          // the decay below goes on in every frame.
          if (frame % 90 === 1) {
            // Eight candidates 17 apart, wrapped by `expertCount` so that they stay valid indices.
            // On frame 91 they are 637, 654 and so on up to 756 before wrapping. The weights in
            // the next call pair with them by position, so both lists must keep the length 8.
            const experts = Array.from({ length: 8 }, (_, i) => (frame * 7 + i * 17) % field.expertCount)
            field.updateRouting(experts, [1, 0.8, 0.7, 0.6, 0.5, 0.4, 0.3, 0.2], experts.length)
          }
          field.stepDecay(dt * 1000, elapsed)
        },
      }),
  ],
  [
    'Tensor matrix',
    [0, 0, -4],
    (position) =>
      spawnTensorMatrix({ position, onFrame: (matrix, { elapsed }) => matrix.stepWavefront(elapsed, 'gemm') }),
  ],
  [
    'Ring cylinder',
    [4.5, 0, -4],
    (position) =>
      spawnRingCylinder({
        position,
        initialSnapshots: [0.1, 0.45],
        onFrame: (ring, { elapsed }) => ring.updateRing(0.6, elapsed * 0.05, 0.35),
      }),
  ],
  [
    'Bars on an arc',
    [-5, 0, 2.5],
    (position) =>
      spawnBarSpectrum({
        position,
        initialValues: [0.2, 0.5, 0.9, 0.7, 0.35, 0.6, 0.15],
        initialChosenIndex: 2,
        thresholdValue: 0.45,
      }),
  ],
  [
    'Bars in a line',
    [0, 0, 0.5],
    (position) =>
      spawnBarSpectrum({
        position,
        layout: 'linear',
        maxBarHeight: 1.2,
        initialValues: [0.3, 0.8, 0.55, 0.9, 0.1, 0.4],
        initialChosenIndex: 3,
        thresholdValue: 0.5,
      }),
  ],
  ['Monolith', [7, 0.75, -1], (position) => spawnMonolith({ position, size: [1, 1.5, 1], interiorFill: 0.4 })],
  [
    'Cut monolith',
    [7, 0.75, 1.5],
    (position) =>
      spawnMonolith({
        position,
        size: [1, 1.5, 1],
        cutCorners: true,
        highlighted: true,
        interiorFill: 0.7,
        children: spawnMonolith({ position: [0, 1.1, 0], size: [0.4, 0.4, 0.4] }),
      }),
  ],
  ...(['unified', 'gpu', 'cpu', 'cloud', 'subagent'] as const).map(
    (archetype, index) =>
      [
        `Node ${archetype}`,
        [index * 2 - 6, 0, 5.5],
        (position: Vec3) =>
          spawnComputeNodeGlyph({
            archetype,
            position,
            phaseSeed: index,
            load: 0.25 * index,
            selected: archetype === 'cpu',
            status: (['busy', 'busy', 'draining', 'online', 'offline'] as const)[index],
            plinthRings: [{ fraction: 0.3 + 0.15 * index, highlight: index === 0 }],
          }),
      ] as const,
  ),
]

/** What only glows. */
const spawnStrokes = Effect.gen(function* () {
  const floor = yield* spawnGridPlane({ minorSpacing: 1, pulseRings: [{ x: 3, z: 6, radius: 0.6, alpha: 0.8 }] })
  const world = yield* World
  yield* world.onFrame(({ frame }) => {
    if (frame % 60 === 1) floor.triggerPulseRing(4.5, 6, [1, 0.7, 0.2, 1])
  })
  yield* spawnAttentionArcs({
    position: [3, 0, 3.5],
    railLength: 6,
    slotSpreadZ: 0.8,
    // The first argument climbs from 1000 to just under 4000 and then starts over: at `elapsed` 10
    // it is 3000, at 15 it is 1000 again.
    onFrame: (arcs, { elapsed }) => arcs.setAttentionState(1000 + ((elapsed * 200) % 3000), 0.3, elapsed),
  })
  // One stream serves the four conduits below, so they share its capacity of 64.
  const packetStream = yield* spawnDataPacketStream({ capacity: 64 })
  const links = [
    ['active', 'bezier'],
    ['congested', 'manhattan'],
    ['idle', 'bezier'],
    ['error', 'ground'],
  ] as const
  for (const [index, [state, pathKind]] of links.entries()) {
    // The same spacing as the node glyphs in `pieces`, which stand at x -6, -4, -2, 0 and 2. The
    // four links bridge the gaps between those five: index 1 runs from -4 to -2. Change both
    // formulas together, or the links miss their nodes.
    const x = index * 2 - 6
    const ends = { from: [x, 1, 5.5], to: [x + 2, 1, 5.5] } as const
    yield* spawnConduit({ ...ends, state, pathKind, packetRate: 2, packetStream, packetShape: 'chevron' })
  }
})

/** Shows the scene in an element until it is interrupted. While a lost graphics card starts anew, the processor draws. */
const keepShowing = Effect.fnUntraced(function* (host: HTMLElement, tell: (news: SceneNews) => void) {
  let standIn: Fiber.Fiber<void, unknown> | undefined
  const onShown = Effect.suspend(() => (standIn ? Fiber.interrupt(standIn) : Effect.void))
  while (true) {
    // Comes back normally when the device is lost. A failure while building or filling the scene
    // leaves the loop instead and ends the whole fiber, which the port then reports.
    yield* showScene(host, tell, webGpuOrCanvas2dLayer, onShown)
    const onProcessor = showScene(host, tell, canvas2dBackendLayer)
    standIn = yield* Effect.forkChild(onProcessor, { startImmediately: true }) // its canvas is the first, which is seen
  }
})

/** Shows the scene until it is interrupted, or the graphics card is gone. */
const showScene = (
  host: HTMLElement,
  tell: (news: SceneNews) => void,
  backendLayer: typeof webGpuOrCanvas2dLayer,
  onShown: Effect.Effect<void> = Effect.void,
) =>
  Effect.gen(function* () {
    // A promise keeps its result, so a loss reported while the scene is still being filled is not
    // missed: the wait at the end then returns at once.
    const lost = Promise.withResolvers<void>()
    const canvas = yield* Effect.acquireRelease(
      Effect.sync(() => host.appendChild(document.createElement('canvas'))),
      (canvas) => Effect.sync(() => canvas.remove()),
    )
    canvas.style.cssText = 'display:block;width:100%;height:100%'
    let countResources = () => 0
    // Finalizers run in reverse order. This one is added after the canvas and before the engine,
    // so it counts once the engine has been released and just before the canvas goes. The caption
    // thus shows what is still alive after closing.
    yield* Effect.addFinalizer(() => Effect.sync(() => tell({ liveResources: countResources() })))
    const options = { width: host.clientWidth, height: host.clientHeight, onLost: lost.resolve }
    const engine = yield* Layer.build(Layer.merge(World.layer(), backendLayer(canvas, options)))
    const backend = Context.get(engine, GpuBackend)
    // From here on the real count replaces the 0 that stands in while there is no backend, for
    // instance when building it fails.
    countResources = () => backend.liveResourceCount()
    yield* Effect.provideContext(fillScene(canvas, tell), engine)
    yield* onShown
    // Holds the scope open. Once the promise resolves, the scope closes and releases the engine
    // and the canvas.
    yield* Effect.promise(() => lost.promise)
  }).pipe(Effect.scoped)

const fillScene = Effect.fnUntraced(function* (canvas: HTMLCanvasElement, tell: (news: SceneNews) => void) {
  const world = yield* World
  const backend = yield* GpuBackend
  world.setClearColor([0, 0, 0, 1])
  const camera = yield* spawnCamera({ far: 320 })
  const prefersReducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches
  const rig = makeCameraRig({ bookmarks: BOOKMARKS, prefersReducedMotion, world, cameraEntityId: camera.id })
  let lastActivityMs = performance.now()
  const onUserInteraction = () => {
    lastActivityMs = performance.now()
  }
  yield* attachOrbitControls(canvas, rig, { onUserInteraction })

  yield* spawnStrokes
  // Keyed by entity id. The strokes spawned above are left out, so a pick that lands on one of
  // them counts as nothing.
  const named = new Map<number, NamedPiece>()
  for (const [name, position, spawn] of pieces) {
    const { entity } = yield* spawn(position)
    // The ring sits 0.4 above the spawn position: the monolith at height 0.75 gets its anchor at
    // 1.15.
    named.set(entity.id, { name, anchor: [position[0], position[1] + 0.4, position[2]] })
  }

  // Written by the pick handler and read by the frame callback, which draws the ring for as long
  // as it is set.
  let selected: NamedPiece | undefined
  const picking = yield* makePickService(world, backend)
  yield* picking.attachDomPicking(canvas, {
    onPickEvent({ kind, entityId }) {
      // A pick without an entity looks up -1, finds no piece and so clears the selection.
      selected = named.get(entityId ?? -1)
      tell({ picked: selected?.name ?? 'nothing' })
      if (kind === 'double_click' && selected) rig.focusPoint(selected.anchor, 5)
    },
  })

  const hud = yield* world.createHudDrawList()
  yield* world.onFrame(({ dt, elapsed }) => {
    // Must come first, since the viewport below is worked out from the size and ratio set here.
    fitPicture(backend, canvas)
    stepCameraRig(rig, dt)
    // Cleared before the early return, so that the ring vanishes once nothing is selected.
    hud.clear()
    const { dpr } = backend.getRenderGraphConfig()
    // Back from device pixels to CSS pixels: a backend 1600 wide at ratio 2 gives a viewport 800
    // wide.
    const viewport = { width: backend.width / dpr, height: backend.height / dpr }
    const viewProj = world.getLastSnapshot()?.viewProjMatrix
    if (!selected || !viewProj) return
    const { name: label, anchor: worldPos } = selected
    drawHudReticle(hud, { worldPos, viewProj, viewport, label, rotationRad: elapsed, locked: true, theme: CYAN_THEME })
  })
  // Belongs to this run, so the count starts again at 1 when the scene is shown anew.
  let frames = 0
  yield* runRenderLoop({
    lastActivityMs: () => lastActivityMs,
    onFrameRendered() {
      tell({ backend: backend.kind, frames: ++frames, liveResources: backend.liveResourceCount() })
    },
  })
})

/** The processor has four times the work with twice the ratio, so it draws plainly. */
function fitPicture(backend: GpuBackend['Service'], canvas: HTMLCanvasElement): void {
  // On WebGPU a ratio of 3 is cut to 2 and one of 0.8 raised to 1.
  const dpr = backend.kind === 'webgpu' ? clampNumber(devicePixelRatio, 1, 2) : 1
  // Rounded down to whole pixels, and at least 1 even when the host has collapsed to no width.
  const width = Math.max(1, Math.floor(canvas.clientWidth * dpr))
  const height = Math.max(1, Math.floor(canvas.clientHeight * dpr))
  if (width === backend.width && height === backend.height) return
  // The frame callback is synchronous, so both effects have to finish without waiting; `runSync`
  // throws on one that does not.
  Effect.runSync(Effect.andThen(backend.resize(width, height), backend.setRenderGraphConfig({ dpr })))
}

const Scene = port<SceneNews, { isOpen: boolean }>('gallery/Scene', (host, first, emit) => {
  const open = () => {
    const running = Effect.runFork(keepShowing(host, emit))
    running.addObserver((exit) => {
      // Closing interrupts the fiber, so a pure interruption is the normal end and is not told as
      // a failure.
      if (Exit.isFailure(exit) && !Cause.hasInterruptsOnly(exit.cause)) emit({ failure: Cause.pretty(exit.cause) })
    })
    return running
  }
  let running = first.isOpen ? open() : null
  const close = () => {
    // The interruption is started but not awaited, so the old scene may still be cleaning up when
    // the caller goes on.
    if (running) Effect.runFork(Fiber.interrupt(running))
    running = null
  }
  return {
    change({ isOpen }) {
      // Closing first also covers a change that leaves `isOpen` true: the scene starts afresh
      // instead of running twice in the same host.
      close()
      if (isOpen) running = open()
    },
    detach: close,
  }
})

interface SceneShape {
  props: {}
  model: { isOpen: boolean; news: SceneNews }
  messages: { Toggled: {}; Told: { news: SceneNews } }
  events: {}
}
const Msg = tagged<SceneShape['messages']>()

const ScenePane = component<SceneShape>('ScenePane', {
  init: () => ({ isOpen: true, news: {} }),
  update: {
    Toggled: (model) => set(model, { isOpen: !model.isOpen }),
    // News comes in parts, so it is laid over what is known. A lone `liveResources` on closing
    // keeps the backend, the frame count and the pick in the caption.
    Told: (model, { news }) => set(model, { news: { ...model.news, ...news } }),
  },
  view: ({ model: { isOpen, news }, send }) => (
    <Specimen name="All pieces">
      <div style="display:grid;gap:8px;width:100%">
        <Port of={Scene} args={{ isOpen }} on={(news) => send(Msg.Told({ news }))}>
          <div data-testid="scene" style="width:100%;height:480px;resize:both;overflow:hidden;background:#000" />
        </Port>
        <p data-testid="scene-news">
          {news.failure ??
            `${news.backend ?? 'starting'}, ${news.frames ?? 0} frames, ${news.liveResources ?? 0} live resources, picked: ${news.picked ?? 'nothing'}`}
        </p>
        <Button onClick={() => send(Msg.Toggled())}>{isOpen ? 'Close' : 'Open'}</Button>
      </div>
    </Specimen>
  ),
})

export const section: GallerySection = { title: 'Scene', view: () => <ScenePane /> }
