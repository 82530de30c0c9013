import type { GridPlaneSettings } from './grid-plane.ts'
import type { HudDrawList } from './hud-draw-list.ts'
import type { InstancedBatch } from './instanced-batch.ts'
import type { Mat4 } from './matrix.ts'
import type { Rgba, Vec3 } from './numbers.ts'
import type { StrokeBatch } from './stroke-batch.ts'

/** All that a backend draws in a frame. Arrays and matrices are the world's own: it is valid until the next step. */
export interface FrameSnapshot {
  readonly frame: number
  /** Seconds of all steps together. */
  readonly elapsed: number
  readonly clearColor: Rgba
  readonly ambientIntensity: number
  /** Towards the light. */
  readonly lightDirection: Vec3
  readonly lightColor: Rgba
  readonly viewProjMatrix: Mat4
  readonly viewMatrix: Mat4
  readonly projMatrix: Mat4
  readonly cameraEye: Vec3
  readonly cameraTarget: Vec3
  readonly cameraNear: number
  readonly cameraFar: number
  /** 16 floats for each place of an entity. */
  readonly worldMatrices: Float32Array
  /** Four for each. */
  readonly tints: Float32Array
  readonly drawPackets: readonly DrawPacket[]
  readonly instancedBatches: readonly InstancedBatch[]
  readonly strokeBatches: readonly StrokeBatch[]
  /** The lowest first. */
  readonly hudDrawLists: readonly HudDrawList[]
  readonly gridPlane: GridPlaneSettings | null
  readonly customPasses: readonly CustomRenderPass[]
}

/** One entity with a mesh. */
export interface DrawPacket {
  readonly entityId: number
  readonly geometryHandleId: number
  /** The default lit program draws it when this names no other. */
  readonly shaderHandleId: number
  /** Into `worldMatrices`. */
  readonly matrixOffset: number
  /** Into `tints`. */
  readonly tintOffset: number
}

/** `canvas2d` and `software` draw on the processor: the first onto a canvas, the other into memory. */
export type BackendKind = 'webgpu' | 'canvas2d' | 'software'

/** Where in a frame a pass of the caller's own runs. `pick` is only drawn by WebGPU. */
export type RenderStage = 'opaque' | 'stroke' | 'hud' | 'pick'

export interface CustomRenderPass {
  readonly id: number
  readonly stage: RenderStage
  readonly callback: (context: RenderPassContext) => void
}

export interface RenderPassContext {
  readonly stage: RenderStage
  readonly backend: BackendKind
  readonly width: number
  readonly height: number
  readonly snapshot: FrameSnapshot
  /** Only WebGPU has these two. */
  readonly passEncoder?: GPURenderPassEncoder
  readonly device?: GPUDevice
}

/** Calls the passes of a stage, in their order. */
export function runCustomRenderPasses(
  snapshot: FrameSnapshot,
  stage: RenderStage,
  backend: BackendKind,
  width: number,
  height: number,
  passEncoder?: GPURenderPassEncoder,
  device?: GPUDevice,
): void {
  const passes = snapshot.customPasses.filter((pass) => pass.stage === stage)
  if (passes.length === 0) return
  const context: RenderPassContext = { stage, backend, width, height, snapshot, passEncoder, device }
  for (const { callback } of passes) callback(context)
}
