/*
 * Puts the five sections together into one scene and gives it its cameras, its light and its
 * limits. build runs the section builders one after another and returns the sections in the order
 * of surgeryModes, and each mode has a bookmark that aims at its section.
 */
import { Effect } from 'effect'
import type { CameraBookmark } from '#gx3d/interact/camera-rig.ts'
import type { SurgeryStudioSnapshot } from '#shared/surgery/snapshot.ts'
import type { SceneConfiguration } from '../scene-section.ts'
import { buildArms } from './arms.ts'
import { buildGates } from './gates.ts'
import type { SurgeryMode } from './modes.ts'
import { buildPipeline } from './pipeline.ts'
import { buildProjection } from './projection.ts'
import type { SurgerySceneEntity } from './section.ts'
import { buildSurface } from './surface.ts'

/**
 * The four camera numbers come as one tuple, so their order matters: theta, phi, radius, and the
 * field of view in degrees.
 */
const bookmark = (
  id: SurgeryMode,
  label: string,
  [theta, phi, radius, fovYDegrees]: readonly [theta: number, phi: number, radius: number, fovYDegrees: number],
  target: CameraBookmark['target'],
) => ({ id, label, theta, phi, radius, fovYDegrees, target })

/** What an adapter changes in a model, how it was trained, and the evidence that admits it: each an island of its own. */
export const surgeryScene: SceneConfiguration<SurgeryStudioSnapshot, SurgeryMode, SurgerySceneEntity> = {
  testId: 'app-surgery-viz-canvas',
  build: Effect.gen(function* () {
    // The surface has to be built first, since the pipeline and the gates need the packet stream
    // that it spawns.
    const surface = yield* buildSurface
    const { packetStream } = surface
    const projection = yield* buildProjection
    const pipeline = yield* buildPipeline(packetStream)
    return [surface, projection, pipeline, yield* buildGates(packetStream), yield* buildArms]
  }),
  bookmarks: [
    bookmark('surface', 'Surface', [0.54, 0.96, 17.8, 42], [1.6, 0.55, -0.3]),
    bookmark('projection', 'Projection', [-0.62, 0.98, 13.2, 40], [-12.6, 0.7, -0.6]),
    bookmark('pipeline', 'Pipeline', [0.14, 0.94, 19.4, 42], [0, 0.7, -14.4]),
    bookmark('gates', 'Gates', [0.64, 0.92, 13, 40], [12.5, 0.85, 0]),
    bookmark('arms', 'Arms', [0.22, 1, 15.8, 42], [0, 1.05, 13]),
  ],
  lastLayer: 61,
  clearColor: [0.008, 0.01, 0.014, 1],
  ambientLight: 0.35,
  light: { direction: [0.55, 0.95, 0.52], intensity: 1.2 },
  idleOrbitRadPerSec: 0.032,
  maxRadius: 56,
  far: 260,
  bloom: { threshold: 1.06, mix: 0.16 },
  freezesParts: false,
  isBusy: () => false,
  // Takes the first entity of the mode, so the order within a section counts: with the sections'
  // own order kept, the gates view calls out gates.core and the arms view the first arm.
  calloutOf: (entities, mode) => entities.find(({ focus }) => focus === mode),
}
