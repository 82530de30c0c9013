/*
 * Puts the three sections together into one scene and gives it its camera positions, light and
 * limits. The trunk is built first because it makes the packet stream on which the other two
 * depend. Focus names tie the rest together: a bookmark has one as its id, and calloutOf uses it
 * to find the entity to label.
 */
import { Effect } from 'effect'
import type { CameraBookmark } from '#gx3d/interact/camera-rig.ts'
import { type Qwen4TelemetryFrame, type Qwen4VizFocus, qwen4ModelCard } from '#shared/contracts/qwen4-telemetry.ts'
import type { SceneConfiguration } from '../scene-section.ts'
import { buildHybridStack } from './hybrid-stack.ts'
import { buildMtpAndVision } from './mtp-and-vision.ts'
import { isWorking, type Qwen4SceneEntity } from './section.ts'
import { buildTrunk } from './trunk.ts'

/**
 * Takes the camera numbers as a tuple, so their order matters: two angles, distance, then field of
 * view in degrees.
 */
const bookmark = (
  id: Qwen4VizFocus,
  label: string,
  [theta, phi, radius, fovYDegrees]: readonly [theta: number, phi: number, radius: number, fovYDegrees: number],
  target: CameraBookmark['target'],
) => ({ id, label, theta, phi, radius, fovYDegrees, target })

/**
 * The local Qwen4 model at work. Its trunk runs along Z, from the words that come in to those that go out, through forty
 * layers; beside it stands what the layers work with.
 */
export const qwen4Scene: SceneConfiguration<Qwen4TelemetryFrame, Qwen4VizFocus, Qwen4SceneEntity> = {
  testId: 'app-qwen4-viz-canvas',
  build: Effect.gen(function* () {
    // These steps run in sequence, and a failure in one ends the build before the next begins.
    const trunk = yield* buildTrunk
    const hybridStack = yield* buildHybridStack(trunk.packetStream)
    return [trunk, hybridStack, yield* buildMtpAndVision(trunk.packetStream)]
  }),
  bookmarks: [
    bookmark('overview', 'Overview', [0.56, 0.94, 22.8, 42], [0.35, 0.35, 0.45]),
    bookmark('hc_streams', '4-Stream HC', [0.46, 1.12, 11.4, 40], [0, 1.15, 0]),
    bookmark('ple_ngram', '0-VRAM PLE', [-0.74, 1, 8.2, 38], [-4.6, 0.75, 4.4]),
    bookmark('hybrid_stack', '30 GDN + 10 QSA', [-1.02, 0.98, 9.8, 40], [-2.4, 0.9, -1.2]),
    bookmark('moe_256', '256+1 MoE', [0.76, 0.96, 8.6, 38], [4.9, 1, 0.15]),
    bookmark('mtp_nextn', 'MTP Rollback', [0.86, 1.02, 7.9, 38], [3.8, 0.92, -5.85]),
    bookmark('vision_mmproj', '27L Vision', [0.74, 1, 8.1, 38], [4.7, 0.85, 4.9]),
  ],
  lastLayer: qwen4ModelCard.trunkLayers,
  clearColor: [0.014, 0.018, 0.026, 1],
  ambientLight: 0.34,
  light: { direction: [0.58, 0.94, 0.56], intensity: 1.18 },
  idleOrbitRadPerSec: 0.036,
  maxRadius: 48,
  far: 240,
  bloom: { threshold: 1.08, mix: 0.14 },
  freezesParts: true,
  isBusy: isWorking,
  // The overview has no entity of its own in these sections and borrows the word table. Where
  // several share a focus the first wins, and without a match the result is undefined.
  calloutOf: (entities, focus) =>
    entities.find((entity) => entity.focus === (focus === 'overview' ? 'ple_ngram' : focus)),
}
