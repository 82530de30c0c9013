import { INSTANCE, INSTANCE_FLOATS, type InstancedBatch } from '../core/instanced-batch.ts'
import type { Rgba } from '../core/numbers.ts'
import { intensityToRgba } from './palette.ts'
import type { RootFrame } from './root-frame.ts'

/** Places and colours the boxes of a piece. A click on any of them finds the piece's entity. */
export class Boxes {
  readonly batch: InstancedBatch
  readonly #root: RootFrame
  readonly #entityId: number

  constructor(batch: InstancedBatch, root: RootFrame, entityId: number) {
    this.batch = batch
    this.#root = root
    this.#entityId = entityId
  }

  /** Puts the middle of a box somewhere within the piece, turned about the upright axis. */
  place(index: number, x: number, y: number, z: number, width: number, height: number, depth: number, turn = 0): void {
    this.#root.writeInstanceMatrix(
      ...([this.batch.data, index * INSTANCE_FLOATS + INSTANCE.model] as const),
      ...([x, y, z, 0, turn, 0, width, height, depth] as const),
    )
  }

  /** `code` is the piece's own number for the box. */
  paint(index: number, rgba: Rgba, intensity: number, stateFlags: number, code: number): void {
    const at = index * INSTANCE_FLOATS
    this.batch.data.set(rgba, at + INSTANCE.color)
    this.#setState(at, intensity, stateFlags, code)
  }

  /** Paints it in a grey of this brightness that `accentMix` turns towards the accent. */
  shade(
    index: number,
    brightness: number,
    accentMix: number,
    accent: Rgba,
    intensity: number,
    stateFlags: number,
    code: number,
  ): void {
    const at = index * INSTANCE_FLOATS
    intensityToRgba(this.batch.data, at + INSTANCE.color, brightness, accentMix, 1, accent)
    this.#setState(at, intensity, stateFlags, code)
  }

  /** Shows the first boxes, as they have been written. */
  show(count: number): void {
    this.batch.setCount(count)
    this.batch.markDirty()
  }

  /** Tells that one box has been written. */
  touch(index: number): void {
    this.batch.markDirty(index * INSTANCE_FLOATS, INSTANCE_FLOATS)
  }

  #setState(at: number, intensity: number, stateFlags: number, code: number): void {
    const { data } = this.batch
    data[at + INSTANCE.intensity] = intensity
    data[at + INSTANCE.stateFlags] = stateFlags
    data[at + INSTANCE.entityId] = this.#entityId
    data[at + INSTANCE.reserved] = code
  }
}
