/*
 * Owns the textures that depend on the size of the picture: depth, the HDR scene with its glow
 * levels, and the picking targets. `resize` replaces depth and light and drops the picking
 * targets, `configure` replaces only the light, and `forPicking` makes its pair on demand. Each
 * plans first, then takes memory, and changes fields only after that succeeds. `resize` must
 * succeed once before `depth` is read.
 */
import { Effect } from 'effect'
import type { OutOfVramError } from '../core/errors.ts'
import { bloomMipChain, isBloomActive, type RenderGraphConfig } from '../core/render-graph.ts'
import { BUFFER_USE, type GpuMemory, type Planned, TEXTURE_USE } from './gpu-memory.ts'
import { HDR_FORMAT } from './programs.ts'

/** The scene in light of any brightness, and its glow. */
export interface LightTargets {
  readonly scene: GPUTextureView
  /** Each half as wide and high as the one before; none without bloom. */
  readonly glow: readonly { readonly view: GPUTextureView; readonly width: number; readonly height: number }[]
}

export interface PickTargets {
  readonly ids: GPUTexture
  /** Takes the one pixel that is asked for. */
  readonly readback: GPUBuffer
}

/** The pictures that a frame is drawn into on its way to the canvas. */
export class RenderTargets {
  readonly #memory: GpuMemory
  width = 0
  height = 0
  /** Without HDR, a scene is drawn onto the canvas itself. */
  light: LightTargets | null = null
  #depth: GPUTexture | null = null
  #depthView: GPUTextureView | null = null
  #lightTextures: readonly GPUTexture[] = []
  #pick: PickTargets | null = null

  constructor(memory: GpuMemory) {
    this.#memory = memory
  }

  get depth(): GPUTextureView {
    if (!this.#depthView) throw new Error('The first size has not been set')
    return this.#depthView
  }

  /** After a failure everything stays as it was. */
  resize(label: string, width: number, height: number, config: RenderGraphConfig): Effect.Effect<void, OutOfVramError> {
    const usage = TEXTURE_USE.target
    const depth = this.#memory.planTexture('gx3d.depth', width, height, 'depth24plus', usage)
    // Picking targets are listed as well, since their texture has the old size; `forPicking` makes
    // new ones when next asked.
    const old = [
      ...(this.#depth ? [this.#depth] : []),
      ...this.#lightTextures,
      ...(this.#pick ? [this.#pick.ids, this.#pick.readback] : []),
    ]
    const planned = [depth, ...this.#planLight(width, height, config)]
    return Effect.map(this.#memory.take(label, planned, old), ([depth, ...light]) => {
      this.width = width
      this.height = height
      this.#depth = depth!
      this.#depthView = depth!.createView()
      this.#pick = null
      this.#setLight(light)
    })
  }

  /** Follows a configuration. After a failure everything stays as it was. */
  configure(config: RenderGraphConfig): Effect.Effect<void, OutOfVramError> {
    // Suspended so that size and textures are read when the effect runs, not when it is created.
    return Effect.suspend(() => {
      const planned = this.#planLight(this.width, this.height, config)
      // At an unchanged size the count tells the sets apart: 0 without HDR, 1 without bloom, 1 + n
      // with n glow levels. Equal counts also keep the same `light` object, so `PostProcessing`
      // needn't rebuild its bind groups.
      if (planned.length === this.#lightTextures.length) return Effect.void
      const taken = this.#memory.take('gx3d.render-graph-targets', planned, this.#lightTextures)
      return Effect.map(taken, (light) => this.#setLight(light))
    })
  }

  /** Made when something is first picked. */
  forPicking(): Effect.Effect<PickTargets, OutOfVramError> {
    return Effect.suspend(() => {
      if (this.#pick) return Effect.succeed(this.#pick)
      const usage = TEXTURE_USE.target | TEXTURE_USE.copySrc
      const ids = this.#memory.planTexture('gx3d.pick-r32uint', this.width, this.height, 'r32uint', usage)
      const readback = this.#memory.planBuffer('gx3d.pick-staging', 256, BUFFER_USE.mapRead | BUFFER_USE.copyDst)
      return Effect.gen({ self: this }, function* () {
        const [texture] = yield* this.#memory.take('gx3d.pick-r32uint', [ids])
        // If the buffer can't be had, the texture just taken is given back. `#pick` stays null, so
        // a later call starts afresh.
        const [buffer] = yield* this.#memory
          .take('gx3d.pick-staging', [readback])
          .pipe(Effect.tapError(() => Effect.sync(() => this.#memory.release(texture!))))
        this.#pick = { ids: texture!, readback: buffer! }
        return this.#pick
      })
    })
  }

  /**
   * The scene comes first and the glow levels follow from large to small; `#setLight` tells them
   * apart by this order alone.
   */
  #planLight(width: number, height: number, config: RenderGraphConfig): Planned<GPUTexture>[] {
    if (!config.hdrEnabled) return []
    const usage = TEXTURE_USE.target | TEXTURE_USE.binding
    const glow = isBloomActive(config) ? bloomMipChain(width, height, config.bloom.levels) : []
    return [
      this.#memory.planTexture('gx3d.hdr-color', width, height, HDR_FORMAT, usage),
      ...glow.map((mip) =>
        this.#memory.planTexture(`gx3d.bloom-mip-${mip.level}`, mip.width, mip.height, HDR_FORMAT, usage),
      ),
    ]
  }

  /**
   * Makes a new `LightTargets` object on each call, which is how `PostProcessing` notices that its
   * bindings are out of date. An empty list gives null, meaning no HDR.
   */
  #setLight(textures: readonly GPUTexture[]): void {
    this.#lightTextures = textures
    const [scene, ...glow] = textures
    this.light = scene
      ? {
          scene: scene.createView(),
          glow: glow.map((texture) => ({ view: texture.createView(), width: texture.width, height: texture.height })),
        }
      : null
  }
}
