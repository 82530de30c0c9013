import { Context, type Effect, type Scope } from 'effect'
import type { GlyphAtlas } from '../text/glyph-atlas.ts'
import type {
  GpuUnavailableError,
  OutOfVramError,
  PickingError,
  PipelineCompileError,
  ShaderCompileError,
} from './errors.ts'
import type { BackendKind, FrameSnapshot } from './frame-snapshot.ts'
import type { Geometry } from './geometry.ts'
import type { RenderGraphConfig, RenderGraphPatch } from './render-graph.ts'
import type { StrokeSegment } from './strokes.ts'

/**
 * What draws the frames. Whatever runs in each of them is a plain function. What it creates lives as long as the scope
 * that asked for it; `resize`, `setRenderGraphConfig` and uploads finish at once, so that a frame may run them, too.
 */
export interface Backend {
  readonly kind: BackendKind
  /** Size of the picture in device pixels. */
  readonly width: number
  readonly height: number
  readonly vramBudgetBytes: number
  vramAllocatedBytes(): number
  /** What has been created and not yet released; for tests and the gallery. */
  liveResourceCount(): number
  uploadGeometry(geometry: Geometry): Effect.Effect<GeometryHandle, OutOfVramError, Scope.Scope>
  compileShader(
    label: string,
    wgsl: string,
  ): Effect.Effect<ShaderHandle, ShaderCompileError | PipelineCompileError, Scope.Scope>
  createInstanceBuffer(
    label: string,
    capacity: number,
    strideFloats?: number,
  ): Effect.Effect<InstanceBufferHandle, OutOfVramError, Scope.Scope>
  createStrokeBuffer(label: string, maxSegments: number): Effect.Effect<StrokeBufferHandle, OutOfVramError, Scope.Scope>
  /** Gives what is in force from now on. After a failure the old configuration stays. */
  setRenderGraphConfig(patch: RenderGraphPatch): Effect.Effect<RenderGraphConfig, OutOfVramError>
  /** Whoever resizes also sets the configuration's `dpr`. */
  resize(width: number, height: number): Effect.Effect<void, OutOfVramError>
  getRenderGraphConfig(): RenderGraphConfig
  getFrameTimings(): FrameTimings
  /** Which entity the last frame shows at a pixel. */
  pickEntityAt(x: number, y: number): Effect.Effect<PickResult, PickingError>
  renderFrame(snapshot: FrameSnapshot): RenderResult
  /** A copy of the last frame, four bytes a pixel. */
  readbackRgba(): Effect.Effect<Uint8ClampedArray<ArrayBuffer>, GpuUnavailableError>
}

export class GpuBackend extends Context.Service<GpuBackend, Backend>()('@vantrelinc/gx3d/GpuBackend') {}

export interface BackendOptions {
  /** In device pixels. Without them, the canvas's own. */
  readonly width?: number
  readonly height?: number
  readonly vramBudgetBytes?: number
  readonly renderGraph?: RenderGraphPatch
  /** The letters of the HUD, in place of the engine's own. */
  readonly glyphAtlas?: GlyphAtlas
}

export interface WebGpuBackendOptions extends BackendOptions {
  /** In place of the page's `navigator.gpu`. Its pictures are then trusted to arrive. */
  readonly gpu?: GPU
  readonly powerPreference?: GPUPowerPreference
  /** How many entities with a mesh are drawn; more are left out. */
  readonly maxObjects?: number
  readonly maxStrokeSegments?: number
  readonly maxDynamicInstances?: number
  readonly maxHudQuads?: number
  /** The device is gone, and nothing is drawn any more. Called once; the caller builds a new backend on a new canvas. */
  readonly onLost?: () => void
}

export const DEFAULT_VRAM_BUDGET_BYTES = 64 * 1024 * 1024

export interface GeometryHandle {
  readonly id: number
  readonly label: string
  readonly vertexCount: number
  readonly indexCount: number
  readonly bytes: number
}

export interface ShaderHandle {
  readonly id: number
  readonly label: string
  readonly wgsl: string
}

export interface InstanceBufferHandle {
  readonly id: number
  readonly label: string
  readonly capacity: number
  readonly strideFloats: number
  readonly bytes: number
  /** Copies what fits. */
  writeRange(floats: Float32Array, offsetFloats?: number): void
}

export interface StrokeBufferHandle {
  readonly id: number
  readonly label: string
  readonly maxSegments: number
  readonly bytes: number
  /** How many segments it holds. */
  readonly count: number
  /** Takes records or their floats, and gives the number that fitted. */
  writeSegments(segments: Float32Array | readonly StrokeSegment[], startSegment?: number): number
}

/** What a frame consisted of. */
export interface FrameCounts {
  readonly drawCalls: number
  readonly triangles: number
  readonly strokeSegments: number
  readonly instanceCount: number
  readonly hudQuads: number
}

export interface FrameTimings extends FrameCounts {
  readonly frame: number
  /** What the frame took of the page's thread. */
  readonly cpuEncodeMs: number
  /** What it took of the graphics card; 0 when that isn't measured. */
  readonly gpuPassMs: number
  readonly bloomActive: boolean
  readonly vramAllocatedBytes: number
  readonly vramBudgetBytes: number
}

export interface RenderResult extends FrameCounts {
  readonly backend: BackendKind
  readonly frame: number
  readonly width: number
  readonly height: number
  /** Where the processor draws: the picture, four bytes a pixel. The next frame overwrites it. */
  readonly pixels?: Uint8ClampedArray<ArrayBuffer>
}

export interface PickResult {
  readonly entityId: number | null
  readonly xPx: number
  readonly yPx: number
  readonly backend: BackendKind
  /** Read from the card's picture of ids, or from the processor's. */
  readonly method: 'gpu-r32uint' | 'cpu-projection'
}

/** The figures before the first frame. */
export const emptyFrameTimings = (vramBudgetBytes: number, bloomActive: boolean): FrameTimings => ({
  frame: 0,
  cpuEncodeMs: 0,
  gpuPassMs: 0,
  drawCalls: 0,
  triangles: 0,
  strokeSegments: 0,
  instanceCount: 0,
  hudQuads: 0,
  bloomActive,
  vramAllocatedBytes: 0,
  vramBudgetBytes,
})
