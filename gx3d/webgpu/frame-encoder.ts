/*
 * Records a frame into one command buffer and submits it: solids, strokes in the world,
 * post-processing if there is a light target, then the HUD. It draws by the counts and places that
 * the packer returned, so the same snapshot must have been packed before. With a light target the
 * world is drawn into its scene texture and post-processing carries it to the canvas; without one
 * it goes to the canvas directly. One object of counts is passed through the steps, which add to
 * it, and is returned at the end.
 */
import type { FrameCounts } from '../core/backend.ts'
import { type FrameSnapshot, type RenderStage, runCustomRenderPasses } from '../core/frame-snapshot.ts'
import type { RenderGraphConfig } from '../core/render-graph.ts'
import type { FrameBuffers } from './frame-buffers.ts'
import type { PackedFrame } from './frame-packer.ts'
import type { GpuStrokes, HeldGeometry, HeldResources } from './held-resources.ts'
import { PostProcessing } from './post-processing.ts'
import type { Programs } from './programs.ts'
import type { RenderTargets } from './render-targets.ts'

/**
 * The same counts without `readonly`, so that the passes can add to them.
 */
type Counts = { -readonly [Name in keyof FrameCounts]: number }

/** Has the card draw what its buffers hold, in the order that all backends share. */
export class FrameEncoder {
  readonly #device: GPUDevice
  readonly #programs: Programs
  readonly #buffers: FrameBuffers
  readonly #held: HeldResources
  readonly #targets: RenderTargets
  readonly #postProcessing: PostProcessing

  constructor(
    device: GPUDevice,
    programs: Programs,
    buffers: FrameBuffers,
    held: HeldResources,
    targets: RenderTargets,
  ) {
    this.#device = device
    this.#programs = programs
    this.#buffers = buffers
    this.#held = held
    this.#targets = targets
    this.#postProcessing = new PostProcessing(device, programs, buffers)
  }

  draw(snapshot: FrameSnapshot, packed: PackedFrame, config: RenderGraphConfig, canvas: GPUTextureView): FrameCounts {
    const { width, height, light } = this.#targets
    const counts = { drawCalls: 0, triangles: 0, strokeSegments: 0, instanceCount: 0, hudQuads: packed.quads }
    const encoder = this.#device.createCommandEncoder({ label: `gx3d.frame.${snapshot.frame}` })
    this.#drawSolids(encoder, light?.scene ?? canvas, snapshot, packed, counts)
    this.#drawWorldStrokes(encoder, light?.scene ?? canvas, snapshot, packed, counts)
    if (light) {
      // Gives the number of passes it encoded. Each is counted as one draw call of one triangle,
      // so 5 passes add 5 to both.
      const passes = this.#postProcessing.encode(encoder, light, canvas, width, height, config, snapshot.elapsed)
      counts.drawCalls += passes
      counts.triangles += passes
    }
    // Goes to the canvas even when there is a light target, so post-processing doesn't touch the
    // HUD.
    this.#drawHud(encoder, canvas, snapshot, packed, counts)
    // Buffer writes queued before this take effect before the commands run, so the passes see the
    // packed data.
    this.#device.queue.submit([encoder.finish()])
    return counts
  }

  #drawSolids(
    encoder: GPUCommandEncoder,
    target: GPUTextureView,
    snapshot: FrameSnapshot,
    { objects, instanced }: PackedFrame,
    counts: Counts,
  ): void {
    const [r, g, b, a] = snapshot.clearColor
    // Opened even when there is nothing to draw, because the later passes load the colour and
    // don't clear it. Depth is stored too, for the strokes that follow.
    const pass = encoder.beginRenderPass({
      label: 'gx3d.pass1.grid-and-opaque',
      colorAttachments: [{ view: target, loadOp: 'clear', storeOp: 'store', clearValue: { r, g, b, a } }],
      depthStencilAttachment: {
        view: this.#targets.depth,
        depthLoadOp: 'clear',
        depthStoreOp: 'store',
        depthClearValue: 1,
      },
    })
    const { lit, instanced: instancedProgram, grid } = this.#programs
    const kind = this.#kind
    if (snapshot.gridPlane) {
      pass.setPipeline(grid[kind])
      pass.setBindGroup(0, this.#buffers.bindings.grid)
      // No vertex buffer is bound, so the shader has only the vertex index to place the six
      // corners of two triangles.
      pass.draw(6)
      counts.drawCalls++
      counts.triangles += 2
    }

    // Remember what is bound, so that neighbours with the same program or mesh don't bind it
    // again. The grid's pipeline isn't noted here, so the first mesh sets its own.
    let pipeline: GPURenderPipeline | undefined
    let geometry: HeldGeometry | undefined
    // `first` is passed as the first instance, which selects the slot in the storage buffer. A
    // mesh of 36 indices drawn 10 times counts as one draw call and 12 * 10 = 120 triangles.
    const drawMesh = (mesh: HeldGeometry, program: GPURenderPipeline, count: number, first: number) => {
      if (program !== pipeline) pass.setPipeline(program)
      if (mesh !== geometry) bindGeometry(pass, mesh)
      pipeline = program
      geometry = mesh
      const { indexCount } = mesh.handle
      pass.drawIndexed(indexCount, count, 0, 0, first)
      counts.drawCalls++
      counts.triangles += Math.floor(indexCount / 3) * count
    }
    // The grid may have left its own group in slot 0, so this has to come before the meshes.
    pass.setBindGroup(0, this.#buffers.bindings.objects)
    // The packer wrote packet `index` into slot `index`. A packet whose geometry is gone is
    // skipped without shifting those after it.
    for (let index = 0; index < objects; index++) {
      const { geometryHandleId, shaderHandleId } = snapshot.drawPackets[index]!
      const mesh = this.#held.geometries.get(geometryHandleId)
      // A shader that isn't held falls back to the `lit` program.
      if (mesh) drawMesh(mesh, (this.#held.shaders.get(shaderHandleId)?.pipelines ?? lit)[kind], 1, index)
    }
    for (const { geometry: mesh, bindings, first, count } of instanced) {
      // Set for each batch, as it may be the shared buffer or the batch's own.
      pass.setBindGroup(0, bindings)
      drawMesh(mesh, instancedProgram[kind], count, first)
      counts.instanceCount += count
    }
    // Custom passes record into the same open pass and may change its pipeline and bindings, so
    // they come after the draws that depend on what is remembered above.
    this.#runCustom(pass, snapshot, 'opaque')
    pass.end()
  }

  #drawWorldStrokes(
    encoder: GPUCommandEncoder,
    target: GPUTextureView,
    snapshot: FrameSnapshot,
    { worldStrokes, heldWorldStrokes }: PackedFrame,
    counts: Counts,
  ): void {
    // The sum is only compared with zero: it adds segments to a number of buffers. A custom pass
    // alone is enough to open the pass.
    if (worldStrokes + heldWorldStrokes.length === 0 && !hasPass(snapshot, 'stroke')) return
    // Loads the colour and depth that the solids left; clearing either would lose them for the
    // strokes.
    const pass = encoder.beginRenderPass({
      label: 'gx3d.pass2.stroke-and-glow',
      colorAttachments: [{ view: target, loadOp: 'load', storeOp: 'store' }],
      depthStencilAttachment: { view: this.#targets.depth, depthLoadOp: 'load', depthStoreOp: 'store' },
    })
    pass.setPipeline(this.#programs.worldStrokes[this.#kind])
    this.#drawStrokes(pass, 0, worldStrokes, heldWorldStrokes, counts)
    this.#runCustom(pass, snapshot, 'stroke')
    pass.end()
  }

  /** All quads, then all strokes over them. */
  #drawHud(
    encoder: GPUCommandEncoder,
    target: GPUTextureView,
    snapshot: FrameSnapshot,
    { quads, worldStrokes, screenStrokes, heldScreenStrokes }: PackedFrame,
    counts: Counts,
  ): void {
    if (quads + screenStrokes + heldScreenStrokes.length === 0 && !hasPass(snapshot, 'hud')) return
    // There is no depth attachment, so pipelines used in this pass, custom ones included, must be
    // made without depth.
    const pass = encoder.beginRenderPass({
      label: 'gx3d.pass5.hud-overlay',
      colorAttachments: [{ view: target, loadOp: 'load', storeOp: 'store' }],
    })
    if (quads > 0) {
      pass.setPipeline(this.#programs.hudQuads)
      pass.setBindGroup(0, this.#buffers.bindings.quads)
      // One instance of six vertices for each quad: 10 quads are one draw call and 20 triangles.
      pass.draw(6, quads)
      counts.drawCalls++
      counts.triangles += 2 * quads
    }
    pass.setPipeline(this.#programs.hudStrokes)
    // Strokes of the screen start where those of the world end. With 30 of the world and 12 of the
    // screen, this draws instances 30 to 41.
    this.#drawStrokes(pass, worldStrokes, screenStrokes, heldScreenStrokes, counts)
    this.#runCustom(pass, snapshot, 'hud')
    pass.end()
  }

  /**
   * Draws the range of the frame's own buffer first, then each held buffer from its start. The
   * caller must have set the pipeline, as only the bindings change here.
   */
  #drawStrokes(
    pass: GPURenderPassEncoder,
    first: number,
    count: number,
    held: readonly GpuStrokes[],
    counts: Counts,
  ): void {
    const draw = (bindings: GPUBindGroup, first: number, count: number) => {
      if (count === 0) return
      pass.setBindGroup(0, bindings)
      pass.draw(6, count, 0, first)
      counts.drawCalls++
      counts.triangles += 2 * count
      counts.strokeSegments += count
    }
    draw(this.#buffers.bindings.strokes, first, count)
    for (const { bindings, count } of held) draw(bindings, 0, count)
  }

  #runCustom(pass: GPURenderPassEncoder, snapshot: FrameSnapshot, stage: RenderStage): void {
    const { width, height } = this.#targets
    runCustomRenderPasses(snapshot, stage, 'webgpu', width, height, pass, this.#device)
  }

  /**
   * Chooses the pipelines made for the target's format. It tests the same `light` by which `draw`
   * chooses the target, and the two must agree, since a pipeline can't be used with another
   * format.
   */
  get #kind(): 'hdr' | 'canvas' {
    return this.#targets.light ? 'hdr' : 'canvas'
  }
}

/**
 * Indices are 16 bits wide, so a mesh can reach vertices 0 to 65535.
 */
export function bindGeometry(pass: GPURenderPassEncoder, { vertexBuffer, indexBuffer }: HeldGeometry): void {
  pass.setVertexBuffer(0, vertexBuffer)
  pass.setIndexBuffer(indexBuffer, 'uint16')
}

const hasPass = ({ customPasses }: FrameSnapshot, stage: RenderStage): boolean =>
  customPasses.some((pass) => pass.stage === stage)
