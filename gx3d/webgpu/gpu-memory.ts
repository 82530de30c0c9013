/*
 * Makes GPU buffers and textures only after a ledger has accepted their size. A plan works out the
 * bytes without making anything; `take` charges for a group of plans and then makes them. What was
 * charged for each live resource is remembered, so that freeing it gives back the same amount.
 */
import { Effect } from 'effect'
import type { OutOfVramError } from '../core/errors.ts'
import { hdrBytes } from '../core/render-graph.ts'
import { alignBufferBytes, type VramLedger } from '../core/vram-ledger.ts'

/** What a buffer is for. The numbers are WebGPU's own. */
export const BUFFER_USE = {
  mapRead: 1,
  copyDst: 8,
  index: 16,
  vertex: 32,
  uniform: 64,
  storage: 128,
} as const

export const TEXTURE_USE = { copySrc: 1, copyDst: 2, binding: 4, target: 16 } as const

type Resource = GPUBuffer | GPUTexture

/** Something that is made once there is room for it. */
export interface Planned<R extends Resource> {
  readonly bytes: number
  readonly make: () => R
}

/** Gives out buffers and textures within the budget. */
export class GpuMemory {
  readonly #device: GPUDevice
  readonly #ledger: VramLedger
  /**
   * The bytes charged for each resource that hasn't been destroyed yet.
   */
  readonly #live = new Map<Resource, number>()

  constructor(device: GPUDevice, ledger: VramLedger) {
    this.#device = device
    this.#ledger = ledger
  }

  get count(): number {
    return this.#live.size
  }

  planBuffer(label: string, bytes: number, usage: number): Planned<GPUBuffer> {
    // The aligned size is both charged and created, so the ledger and the card agree.
    const size = alignBufferBytes(bytes)
    return { bytes: size, make: () => this.#device.createBuffer({ label, size, usage }) }
  }

  planTexture(
    label: string,
    width: number,
    height: number,
    format: GPUTextureFormat,
    usage: number,
  ): Planned<GPUTexture> {
    // Formats other than `rgba16float` count as 4 bytes a pixel: 100 by 50 makes 20,000.
    const bytes = format === 'rgba16float' ? hdrBytes(width, height) : width * height * 4
    return { bytes, make: () => this.#device.createTexture({ label, size: [width, height], format, usage }) }
  }

  /** Makes all of them, or none. They take the place of `old` ones, which stay when there isn't room. */
  take<R extends Resource>(
    label: string,
    planned: readonly Planned<R>[],
    old: readonly Resource[] = [],
  ): Effect.Effect<R[], OutOfVramError> {
    // Waits with the sums until the effect runs, so they go by what is live then.
    return Effect.suspend(() => {
      const bytes = planned.reduce((sum, plan) => sum + plan.bytes, 0)
      const freed = old.reduce((sum, resource) => sum + (this.#live.get(resource) ?? 0), 0)
      // When the charge fails, the function isn't run: nothing is made and the old ones aren't
      // destroyed.
      return Effect.map(this.#ledger.charge(label, bytes, freed), () => {
        // Not through `release`, because the charge has already been told of the freed bytes and
        // they would be given back twice.
        for (const resource of old) this.#destroy(resource)
        return planned.map((plan) => {
          const resource = plan.make()
          this.#live.set(resource, plan.bytes)
          return resource
        })
      })
    })
  }

  buffer(label: string, bytes: number, usage: number): Effect.Effect<GPUBuffer, OutOfVramError> {
    return Effect.map(this.take(label, [this.planBuffer(label, bytes, usage)]), ([buffer]) => buffer!)
  }

  release(...resources: readonly Resource[]): void {
    for (const resource of resources) {
      // The size must be read before `#destroy` forgets it. Releasing a resource a second time
      // gives back 0.
      this.#ledger.release(this.#live.get(resource) ?? 0)
      this.#destroy(resource)
    }
  }

  releaseAll(): void {
    this.release(...this.#live.keys())
  }

  #destroy(resource: Resource): void {
    // `delete` is true only while the resource is known, so it is destroyed once.
    if (this.#live.delete(resource)) resource.destroy()
  }
}
