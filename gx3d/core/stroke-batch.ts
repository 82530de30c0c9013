import type { Mat4 } from './matrix.ts'
import { StrokeBuffer } from './stroke-buffer.ts'
import type { StrokeSpace } from './strokes.ts'

export interface StrokeBatchOptions {
  readonly label: string
  readonly maxSegments: number
  readonly space?: StrokeSpace
  readonly visible?: boolean
  /** The entity in whose space the segments lie; it goes before `modelMatrix`. */
  readonly entityId?: number
  /** The matrix in whose space they lie. */
  readonly modelMatrix?: Mat4
  /** A stroke buffer of the backend that is drawn in place of the batch's own segments. */
  readonly gpuBufferHandleId?: number
}

/** Segments that are drawn together. The scene pushes them into `writer`. */
export class StrokeBatch {
  readonly id: number
  readonly label: string
  readonly space: StrokeSpace
  readonly entityId: number | undefined
  readonly modelMatrix: Mat4 | undefined
  readonly gpuBufferHandleId: number | undefined
  readonly writer: StrokeBuffer
  #isVisible: boolean

  constructor(id: number, options: StrokeBatchOptions) {
    this.id = id
    this.label = options.label
    this.space = options.space ?? 'world3d'
    this.entityId = options.entityId
    this.modelMatrix = options.modelMatrix
    this.gpuBufferHandleId = options.gpuBufferHandleId
    this.writer = new StrokeBuffer(options.maxSegments, this.space)
    this.#isVisible = options.visible ?? true
  }

  get data(): Float32Array {
    return this.writer.data
  }

  get count(): number {
    return this.writer.count
  }

  get isVisible(): boolean {
    return this.#isVisible
  }

  setVisible(visible: boolean): void {
    this.#isVisible = visible
  }

  clear(): void {
    this.writer.reset()
  }

  /** For whoever has rewritten segments in `data`. */
  markDirty(): void {
    this.writer.markDirty()
  }
}
