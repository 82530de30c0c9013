/*
 * Describes what outlives a frame on the card: geometries, shaders, instances and strokes, found
 * by the id of their handle. The two classes build on buffers that keep their data in memory. Each
 * write goes to that copy first, and the same range is then queued for the GPU buffer, so the two
 * stay alike.
 */
import type { GeometryHandle, ShaderHandle } from '../core/backend.ts'
import type { Geometry } from '../core/geometry.ts'
import { clampInt } from '../core/numbers.ts'
import { STROKE_FLOATS, type StrokeSegment } from '../core/strokes.ts'
import { HeldStrokes, InstanceBuffer, type InstanceBufferSize } from '../software/held-buffers.ts'
import type { ByTarget } from './programs.ts'

// What scenes have asked the backend for. Buffers keep a copy of what the card holds, since it can't be read back.

export interface HeldGeometry extends Pick<Geometry, 'vertices' | 'indices'> {
  readonly handle: GeometryHandle
  readonly vertexBuffer: GPUBuffer
  readonly indexBuffer: GPUBuffer
}

export interface HeldShader {
  readonly handle: ShaderHandle
  readonly pipelines: ByTarget<GPURenderPipeline>
}

export class GpuInstances extends InstanceBuffer {
  readonly buffer: GPUBuffer
  readonly bindings: GPUBindGroup
  readonly #queue: GPUQueue

  constructor(
    id: number,
    label: string,
    size: InstanceBufferSize,
    buffer: GPUBuffer,
    bindings: GPUBindGroup,
    queue: GPUQueue,
  ) {
    super(id, label, size)
    this.buffer = buffer
    this.bindings = bindings
    this.#queue = queue
  }

  /**
   * The parent must store the floats first, because the queue reads them from `data`.
   */
  override writeRange(floats: Float32Array, offsetFloats = 0): void {
    super.writeRange(floats, offsetFloats)
    const start = clampInt(offsetFloats, 0, this.data.length)
    // Cut off at the end of the data: with 100 floats, 20 written at offset 90 send only 10.
    const written = Math.min(floats.length, this.data.length - start)
    // The offset in the buffer is in bytes, those in the array are in floats.
    if (written > 0) this.#queue.writeBuffer(this.buffer, start * 4, this.data, start, written)
  }
}

export class GpuStrokes extends HeldStrokes {
  readonly buffer: GPUBuffer
  readonly bindings: GPUBindGroup
  readonly #queue: GPUQueue

  constructor(
    id: number,
    label: string,
    maxSegments: number,
    buffer: GPUBuffer,
    bindings: GPUBindGroup,
    queue: GPUQueue,
  ) {
    super(id, label, maxSegments)
    this.buffer = buffer
    this.bindings = bindings
    this.#queue = queue
  }

  /**
   * Segments may come as floats or as objects. The parent brings both into `data`, from which they
   * are sent, and tells how many it took, so only those reach the card.
   */
  override writeSegments(segments: Float32Array | readonly StrokeSegment[], startSegment = 0): number {
    const written = super.writeSegments(segments, startSegment)
    // Segments become floats here: segment 2 starts at 2 * `STROKE_FLOATS`.
    const start = clampInt(startSegment, 0, this.maxSegments) * STROKE_FLOATS
    if (written > 0) this.#queue.writeBuffer(this.buffer, start * 4, this.data, start, written * STROKE_FLOATS)
    return written
  }
}

/**
 * Read-only for the packer and the encoder, which look things up and must expect an id to be
 * missing.
 */
export interface HeldResources {
  readonly geometries: ReadonlyMap<number, HeldGeometry>
  readonly shaders: ReadonlyMap<number, HeldShader>
  readonly instanceBuffers: ReadonlyMap<number, GpuInstances>
  readonly strokeBuffers: ReadonlyMap<number, GpuStrokes>
}
