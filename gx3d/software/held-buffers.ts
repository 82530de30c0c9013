/*
 * Holds instance and stroke data in ordinary arrays behind the backend's handle interfaces. Sizes
 * are worked out once, at creation, and the arrays don't grow: writes past the end are cut short.
 * A renderer reads `data` directly, so a write shows in the next frame drawn from it.
 */
import type { InstanceBufferHandle, StrokeBufferHandle } from '../core/backend.ts'
import { INSTANCE_FLOATS } from '../core/instanced-batch.ts'
import { clampInt } from '../core/numbers.ts'
import { StrokeBuffer } from '../core/stroke-buffer.ts'
import { STROKE_FLOATS, type StrokeSegment, writeStrokeSegment } from '../core/strokes.ts'
import { alignBufferBytes } from '../core/vram-ledger.ts'

// Buffers that scenes ask a backend for. Here they are plain memory.

export class InstanceBuffer implements InstanceBufferHandle {
  readonly id: number
  readonly label: string
  readonly capacity: number
  readonly strideFloats: number
  /**
   * The aligned size for memory accounting, handed in and not measured from `data`.
   */
  readonly bytes: number
  readonly data: Float32Array

  constructor(id: number, label: string, size: InstanceBufferSize) {
    this.id = id
    this.label = label
    this.capacity = size.capacity
    this.strideFloats = size.strideFloats
    this.bytes = size.bytes
    this.data = new Float32Array(size.capacity * size.strideFloats)
  }

  writeRange(floats: Float32Array, offsetFloats = 0): void {
    const start = clampInt(offsetFloats, 0, this.data.length)
    // Cut to the room that is left, because `set` throws when the source doesn't fit. Writing 20
    // floats at offset 90 of 100 stores the first 10.
    this.data.set(floats.subarray(0, this.data.length - start), start)
  }
}

export interface InstanceBufferSize {
  readonly capacity: number
  readonly strideFloats: number
  readonly bytes: number
}

/**
 * Rounds down and raises both numbers to their minimum, so a capacity of 0 still gives one
 * instance and the stride has room for every instance field. A float takes 4 bytes.
 */
export function instanceBufferSize(capacity: number, strideFloats = INSTANCE_FLOATS): InstanceBufferSize {
  const size = {
    capacity: Math.max(1, Math.floor(capacity)),
    strideFloats: Math.max(INSTANCE_FLOATS, Math.floor(strideFloats)),
  }
  return { ...size, bytes: alignBufferBytes(size.capacity * size.strideFloats * 4) }
}

export class HeldStrokes implements StrokeBufferHandle {
  readonly id: number
  readonly label: string
  readonly maxSegments: number
  readonly bytes: number
  readonly #strokes: StrokeBuffer

  constructor(id: number, label: string, maxSegments: number) {
    this.id = id
    this.label = label
    this.maxSegments = maxSegments
    this.bytes = strokeBufferBytes(maxSegments)
    this.#strokes = new StrokeBuffer(maxSegments)
  }

  /**
   * Read through to the inner buffer at each access, as is `count`, so callers see the latest
   * writes.
   */
  get data(): Float32Array {
    return this.#strokes.data
  }

  get count(): number {
    return this.#strokes.count
  }

  writeSegments(segments: Float32Array | readonly StrokeSegment[], startSegment = 0): number {
    // Raw floats are already laid out and go on as they are.
    if (segments instanceof Float32Array) return this.#strokes.writeRaw(segments, startSegment)
    const start = clampInt(startSegment, 0, this.maxSegments)
    // Segments beyond the capacity are dropped before packing: with room for 10 and a start at 8,
    // two of five are kept.
    const fitting = segments.slice(0, this.maxSegments - start)
    const floats = new Float32Array(fitting.length * STROKE_FLOATS)
    fitting.forEach((segment, index) => {
      writeStrokeSegment(floats, index, segment)
    })
    return this.#strokes.writeRaw(floats, start)
  }
}

export const strokeBufferBytes = (maxSegments: number): number => alignBufferBytes(maxSegments * STROKE_FLOATS * 4)
