/*
 * Turns a scene configuration and a canvas into a running picture. It chooses a backend, makes a
 * world, and builds the camera, sections, picking, controls and HUD in it. The host gets all of
 * this through onReady, changes the scene in onFrame and hears of the result in onDrawn. What is
 * built belongs to the caller's scope, and closing that ends the drawing.
 */
import { Effect } from 'effect'
import { type Backend, GpuBackend, type RenderResult } from '#gx3d/core/backend.ts'
import { spawnCamera } from '#gx3d/core/spawn-camera.ts'
import { type FrameContext, type Scene, World } from '#gx3d/core/world.ts'
import { type CameraRig, makeCameraRig } from '#gx3d/interact/camera-rig.ts'
import { renderOneFrame, runRenderLoop } from '#gx3d/interact/frame-loop.ts'
import { attachOrbitControls, type OrbitControlsOptions } from '#gx3d/interact/orbit-controls.ts'
import { makePickService, type PickEvent } from '#gx3d/interact/pick-service.ts'
import { type BackendWishes, chooseBackend } from './choose-backend.ts'
import { type HudView, makeSceneHud } from './scene-hud.ts'
import type { SceneConfiguration, SceneEntity, SceneSection } from './scene-section.ts'

/** A scene that stands on a canvas. */
export interface Stage<Data, Entity> {
  readonly world: Scene
  readonly backend: Backend
  readonly rig: CameraRig
  readonly sections: readonly SceneSection<Data, Entity>[]
  /**
   * Those of all sections in one list, in the order of the sections. Picking takes its bounds from
   * the same list.
   */
  readonly entities: readonly Entity[]
  readonly drawHud: (view: HudView) => void
}

/** Who shows the scene. */
export interface StageHost<Data, Entity> {
  readonly backend: BackendWishes
  readonly controls: OrbitControlsOptions
  isIdle(): boolean
  onPick(event: PickEvent): void
  /** The stage is built. It is drawn for the first time after this. */
  onReady(stage: Stage<Data, Entity>): void
  /** Before each picture: the time to change what it shows. */
  onFrame(frame: FrameContext): void
  /**
   * After a picture, the very first included.
   */
  onDrawn(result: RenderResult): void
}

/** Builds a scene and draws it again and again, for as long as the caller's scope is open. */
export const openStage = Effect.fnUntraced(function* <
  Data,
  Focus extends string,
  Entity extends SceneEntity<Data, Focus>,
>(scene: SceneConfiguration<Data, Focus, Entity>, canvas: HTMLCanvasElement, host: StageHost<Data, Entity>) {
  const backend = yield* chooseBackend(canvas, host.backend)
  const world = World.make({ clearColor: scene.clearColor })
  world.setAmbientLight(scene.ambientLight)
  world.setDirectionalLight(scene.light)

  // One effect around all that needs the world or the backend, so that both are provided in a
  // single place, for scene.build too.
  const show = Effect.gen(function* () {
    const { id: cameraEntityId } = yield* spawnCamera()
    const { bookmarks, idleOrbitRadPerSec, maxRadius, far } = scene
    const rig = makeCameraRig({
      bookmarks,
      idleOrbitRadPerSec,
      minRadius: 3.4,
      maxRadius,
      near: 0.15,
      far,
      world,
      cameraEntityId,
      prefersReducedMotion: host.backend.reducedMotion,
    })
    const sections = yield* scene.build
    const entities = sections.flatMap((section) => section.entities)
    const picking = yield* makePickService(world, backend, { bounds: entities })
    yield* attachOrbitControls(canvas, rig, host.controls)
    yield* picking.attachDomPicking(canvas, { onPickEvent: host.onPick })
    // Reached only when all before it is built, the HUD included, so a build that fails leaves the
    // host with the stage it had.
    host.onReady({ world, backend, rig, sections, entities, drawHud: yield* makeSceneHud })
    // After onReady, as the host's update returns at once while it has no stage, and before the
    // first picture, which would otherwise lack the data.
    yield* world.onFrame(host.onFrame)

    // Drawn before the loop starts, so that a mounted scene has its picture and its dataset
    // already.
    host.onDrawn(yield* renderOneFrame(1 / 60))
    if (backend.kind === 'software') return // nobody sees it
    // Only webgpu gets 60 pictures a second; canvas2d draws with the processor and gets 30.
    const maxFps = backend.kind === 'webgpu' ? 60 : 30
    yield* runRenderLoop({ maxFps, isIdle: host.isIdle, onFrameRendered: host.onDrawn })
  })
  yield* show.pipe(Effect.provideService(World, world), Effect.provideService(GpuBackend, backend))
})
