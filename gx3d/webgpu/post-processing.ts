/*
 * Records the passes that turn a finished HDR scene into the picture on the canvas. With glow
 * textures, one pass extracts bright light, blur passes carry it down to the smallest texture and
 * back up, and the tonemap pass combines the result with the scene; without them only the tonemap
 * pass runs. Bind groups and blur uniforms are prepared once for a `LightTargets` object and kept
 * until another object arrives, while the other uniforms are written in each `encode`.
 */
import type { RenderGraphConfig } from '../core/render-graph.ts'
import type { FrameBuffers } from './frame-buffers.ts'
import { bindGroup, type Programs } from './programs.ts'
import type { LightTargets } from './render-targets.ts'

/** Light beyond this doesn't glow any stronger. */
const BRIGHTEST_GLOW = 16

interface Pass {
  readonly label: string
  readonly pipeline: GPURenderPipeline
  readonly bindings: GPUBindGroup
  readonly target: GPUTextureView
  /** Adds to what is there. */
  readonly adds: boolean
}

/** Makes bright things glow, and maps the light of a scene to what a screen can show. */
export class PostProcessing {
  readonly #device: GPUDevice
  readonly #programs: Programs
  readonly #buffers: FrameBuffers
  /** Valid for these targets. */
  #light: LightTargets | null = null
  #glowPasses: readonly Pass[] = []
  #tonemapBindings: GPUBindGroup | null = null

  constructor(device: GPUDevice, programs: Programs, buffers: FrameBuffers) {
    this.#device = device
    this.#programs = programs
    this.#buffers = buffers
  }

  /** Gives the number of passes. */
  encode(
    encoder: GPUCommandEncoder,
    light: LightTargets,
    canvas: GPUTextureView,
    width: number,
    height: number,
    config: RenderGraphConfig,
    elapsed: number,
  ): number {
    // Compares identity, not content: new textures must come in a new `LightTargets` object, or
    // the old bind groups stay in use.
    if (light !== this.#light) this.#prepare(light)
    const { bloom, exposure, blackLift, vignetteStrength, reducedMotion, grainStrength } = config
    const hasGlow = this.#glowPasses.length > 0
    if (hasGlow) {
      const extract = [bloom.threshold, bloom.knee, 1 / width, 1 / height, BRIGHTEST_GLOW, 0, 0, 0]
      this.#write(this.#buffers.bloomExtract, extract)
    }
    // Fills `tone`, then `fx`. Queue writes take effect before command buffers submitted later, so
    // two `encode` calls before one submit would both draw with the second call's values.
    this.#write(this.#buffers.tonemap, [
      ...[exposure, blackLift, hasGlow ? bloom.mix : 0, vignetteStrength],
      ...[reducedMotion ? 0 : grainStrength, elapsed, width, height],
    ])
    const toCanvas = { label: 'gx3d.pass4.tonemap-composite', pipeline: this.#programs.tonemap, target: canvas }
    const passes = [...this.#glowPasses, { ...toCanvas, bindings: this.#tonemapBindings!, adds: false }]
    for (const { label, pipeline, bindings, target, adds } of passes) {
      const pass = encoder.beginRenderPass({
        label,
        colorAttachments: [
          { view: target, loadOp: adds ? 'load' : 'clear', storeOp: 'store', clearValue: [0, 0, 0, 1] },
        ],
      })
      pass.setPipeline(pipeline)
      pass.setBindGroup(0, bindings)
      // No vertex buffer is needed: `vs_main` makes the corners (-1, -1), (3, -1) and (-1, 3) from
      // the vertex index, which cover the whole target.
      pass.draw(3)
      pass.end()
    }
    return passes.length
  }

  /** Halves the glow level by level, then adds each level to the one above it. */
  #prepare(light: LightTargets): void {
    this.#light = light
    const { scene, glow } = light
    const { black, sampler, blurs, bloomExtract, tonemap } = this.#buffers
    const { layouts, bloomDown, bloomUp } = this.#programs
    const bind = (label: string, uniforms: GPUBuffer, source: GPUTextureView) =>
      bindGroup(this.#device, `${label}.bg`, layouts.post, uniforms, source, sampler)
    // Each blur gets a uniform buffer of its own, since all writes land before the passes run.
    // With n glow textures, `blurs` must hold at least 2(n - 1) buffers.
    let used = 0
    const blur = (direction: 'down' | 'up', level: number, from: number, to: number): Pass => {
      const label = `gx3d.pass3.bloom-${direction}.${level}`
      const source = glow[from]!
      const uniforms = blurs[used++]!
      const isUp = direction === 'up'
      this.#write(uniforms, [1 / source.width, 1 / source.height, 1, isUp ? 1 : 0])
      const bindings = bind(label, uniforms, source.view)
      return { label, pipeline: isUp ? bloomUp : bloomDown, bindings, target: glow[to]!.view, adds: isUp }
    }
    // With four glow textures this is 1, 2, 3: the blurs go 0→1, 1→2, 2→3, then 3→2, 2→1, 1→0.
    // With extract and tonemap that makes eight passes.
    const levels = glow.slice(1).map((_, index) => index + 1)
    const first = glow[0]
    const label = 'gx3d.pass3.bloom-extract'
    this.#glowPasses = first
      ? [
          {
            label,
            pipeline: this.#programs.bloomExtract,
            bindings: bind(label, bloomExtract, scene),
            target: first.view,
            adds: false,
          },
          ...levels.map((level) => blur('down', level, level - 1, level)),
          ...levels.toReversed().map((level) => blur('up', level, level, level - 1)),
        ]
      : []
    // Binds only the first glow texture, because the upward passes have by then added the smaller
    // levels into it.
    this.#tonemapBindings = bindGroup(
      ...([this.#device, 'gx3d.tonemap.bg', layouts.tonemap] as const),
      ...[tonemap, scene, first?.view ?? black, sampler],
    )
  }

  #write(buffer: GPUBuffer, values: readonly number[]): void {
    this.#device.queue.writeBuffer(buffer, 0, new Float32Array(values))
  }
}
