/*
 * Opens a device, claims counted memory for targets and buffers, compiles the programs and only
 * then takes the canvas; closing the scope undoes this in reverse order. For each frame, the
 * packer turns the snapshot into buffer contents, the encoder draws them into the canvas's current
 * texture, and the snapshot is remembered so that a later pick looks at the same frame.
 * Geometries, shaders, instance buffers and stroke buffers go through `#hold`, which registers
 * them under an id for as long as the caller's scope is open. The packer, the encoder and the
 * picker look them up in these shared registries.
 */
import { Effect, type Scope } from 'effect'
import {
  type Backend,
  DEFAULT_VRAM_BUDGET_BYTES,
  emptyFrameTimings,
  type FrameTimings,
  type GeometryHandle,
  type InstanceBufferHandle,
  type PickResult,
  type RenderResult,
  type ShaderHandle,
  type StrokeBufferHandle,
  type WebGpuBackendOptions,
} from '../core/backend.ts'
import {
  type GpuUnavailableError,
  nonFinitePick,
  type OutOfVramError,
  type PickingError,
  type PipelineCompileError,
  type ShaderCompileError,
} from '../core/errors.ts'
import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import { type Geometry, VERTEX_FLOATS } from '../core/geometry.ts'
import { clampInt } from '../core/numbers.ts'
import {
  isBloomActive,
  normalizeRenderGraphConfig,
  type RenderGraphConfig,
  type RenderGraphPatch,
} from '../core/render-graph.ts'
import { MAX_STROKE_SEGMENTS } from '../core/stroke-buffer.ts'
import { alignBufferBytes, VramLedger } from '../core/vram-ledger.ts'
import { wholeSide } from '../software/backend.ts'
import { instanceBufferSize, strokeBufferBytes } from '../software/held-buffers.ts'
import { type OpenDevice, openDevice, showsPictures, unavailable } from './device.ts'
import { EntityPicker } from './entity-picker.ts'
import { type FrameBuffers, frameCapacity, makeFrameBuffers } from './frame-buffers.ts'
import { FrameEncoder } from './frame-encoder.ts'
import { FramePacker } from './frame-packer.ts'
import { BUFFER_USE, GpuMemory, type Planned } from './gpu-memory.ts'
import { GpuInstances, GpuStrokes, type HeldGeometry, type HeldShader } from './held-resources.ts'
import { bindGroup, compileMeshPipelines, makePrograms, type Programs } from './programs.ts'
import { RenderTargets } from './render-targets.ts'

/**
 * Draws on the graphics card for as long as the scope is open. The canvas is taken last: one that has shown WebGPU shows
 * nothing else any more, and a caller may want to draw on it without a card.
 */
export const makeWebGpuBackend = (
  canvas: HTMLCanvasElement,
  options: WebGpuBackendOptions = {},
): Effect.Effect<Backend, GpuUnavailableError | OutOfVramError | PipelineCompileError, Scope.Scope> =>
  Effect.gen(function* () {
    const opened = yield* openDevice(options)
    const { device, format } = opened
    const ledger = new VramLedger(options.vramBudgetBytes ?? DEFAULT_VRAM_BUDGET_BYTES)
    // Acquired after the device, so it is released before the device is destroyed.
    const memory = yield* Effect.acquireRelease(
      Effect.sync(() => new GpuMemory(device, ledger)),
      (memory) => Effect.sync(() => memory.releaseAll()),
    )
    const config = normalizeRenderGraphConfig(options.renderGraph)
    // A canvas side of 0 counts as not given and becomes 640 or 480, but a 0 in the options is
    // kept and becomes 1 in `wholeSide`.
    const width = wholeSide(options.width ?? (canvas.width || 640))
    const height = wholeSide(options.height ?? (canvas.height || 480))
    const targets = new RenderTargets(memory)
    // Sized without HDR first, then configured with what the caller wants. A budget too small even
    // for the plain targets is thus refused under the label `gx3d.depth`.
    yield* targets.resize('gx3d.depth', width, height, { ...config, hdrEnabled: false })
    yield* targets.configure(config)
    // The card compiles while the page stands still and waits for a first picture.
    const [programs, hasShown] = yield* Effect.all(
      [makePrograms(device, format), Effect.sync(() => options.gpu !== undefined || showsPictures(opened))],
      { concurrency: 'unbounded' },
    )
    // A caller who brings a `gpu` skips the trial picture and counts as shown. The canvas is still
    // untouched here, so after this failure it can take another kind of context.
    if (!hasShown) return yield* unavailable('WebGPU pictures don’t reach the page')
    // The buffers, the packer and the picker must share this one value: it sizes the buffers and
    // limits what is written to them.
    const capacity = frameCapacity(options)
    const buffers = yield* makeFrameBuffers(device, memory, programs, capacity, options.glyphAtlas)
    // A lost device goes on taking calls without an error, so a loss during the compiling would go
    // unnoticed without this question.
    if (opened.isLost()) return yield* unavailable('The device was lost at the start')

    const context = yield* Effect.acquireRelease(
      Effect.suspend(() => {
        // Null comes back when the canvas already has a context of another kind, for example 2d.
        const context = canvas.getContext('webgpu')
        return context ? Effect.succeed(context) : unavailable("canvas.getContext('webgpu') returned null")
      }),
      (context) => Effect.sync(() => context.unconfigure()),
    )
    const { onLost } = options
    // Registered last, so a start that fails is told by its error alone. A loss since the check
    // above still reaches the listener, because `whenLost` also tells of one that has already
    // happened.
    if (onLost) opened.whenLost(onLost)
    return new WebGpuBackend(opened, canvas, context, ledger, memory, config, targets, programs, buffers, capacity)
  })

class WebGpuBackend implements Backend {
  readonly kind = 'webgpu'
  readonly #device: GPUDevice
  readonly #format: GPUTextureFormat
  readonly #canvas: HTMLCanvasElement
  readonly #context: GPUCanvasContext
  readonly #ledger: VramLedger
  readonly #memory: GpuMemory
  readonly #targets: RenderTargets
  readonly #programs: Programs
  readonly #buffers: FrameBuffers
  /**
   * The packer, the encoder and the picker hold this same object, so entries are added and deleted
   * but the maps are not replaced.
   */
  readonly #held = {
    geometries: new Map<number, HeldGeometry>(),
    shaders: new Map<number, HeldShader>(),
    instanceBuffers: new Map<number, GpuInstances>(),
    strokeBuffers: new Map<number, GpuStrokes>(),
  }
  readonly #packer: FramePacker
  readonly #encoder: FrameEncoder
  readonly #picker: EntityPicker
  /**
   * One counter serves all four registries, and a number is not used again after its release, so
   * an old handle can't reach a newer resource. It starts at 1 because 0 stands for no handle, as
   * in the picker's lookup of instance buffers.
   */
  #nextId = 1
  #config: RenderGraphConfig
  #timings: FrameTimings
  /**
   * Null until the first frame; a pick before that finds no entity.
   */
  #lastSnapshot: FrameSnapshot | null = null

  constructor(
    { device, format }: OpenDevice,
    canvas: HTMLCanvasElement,
    context: GPUCanvasContext,
    ledger: VramLedger,
    memory: GpuMemory,
    config: RenderGraphConfig,
    targets: RenderTargets,
    programs: Programs,
    buffers: FrameBuffers,
    capacity: ReturnType<typeof frameCapacity>,
  ) {
    this.#device = device
    this.#format = format
    this.#canvas = canvas
    this.#context = context
    this.#ledger = ledger
    this.#memory = memory
    this.#config = config
    this.#targets = targets
    this.#programs = programs
    this.#buffers = buffers
    this.#timings = emptyFrameTimings(ledger.budgetBytes, isBloomActive(config))
    this.#packer = new FramePacker(device.queue, buffers, this.#held, capacity)
    this.#encoder = new FrameEncoder(device, programs, buffers, this.#held, targets)
    this.#picker = new EntityPicker(device, programs, buffers, this.#held, targets, capacity)
    // Has to come last, since it reads the targets, the context, the device and the format set
    // above.
    this.#fitCanvas()
  }

  /**
   * Read from the targets and not stored here, so a refused resize can't leave a size that doesn't
   * match them.
   */
  get width(): number {
    return this.#targets.width
  }

  get height(): number {
    return this.#targets.height
  }

  get vramBudgetBytes(): number {
    return this.#ledger.budgetBytes
  }

  vramAllocatedBytes(): number {
    return this.#ledger.allocatedBytes
  }

  liveResourceCount(): number {
    // Buffers of scenes are part of the memory's count, and a geometry has two.
    return this.#memory.count - this.#held.geometries.size + this.#held.shaders.size
  }

  uploadGeometry(geometry: Geometry): Effect.Effect<GeometryHandle, OutOfVramError, Scope.Scope> {
    const { label, vertices, indices } = geometry
    // Buffers are written in whole words, and an index is half of one.
    const wholeIndices = new Uint16Array(alignBufferBytes(indices.byteLength) / 2)
    wholeIndices.set(indices)
    const buffers = [
      this.#memory.planBuffer(`${label}.vb`, vertices.byteLength, BUFFER_USE.vertex | BUFFER_USE.copyDst),
      this.#memory.planBuffer(`${label}.ib`, wholeIndices.byteLength, BUFFER_USE.index | BUFFER_USE.copyDst),
    ]
    const bytes = buffers.reduce((sum, buffer) => sum + buffer.bytes, 0)
    return Effect.map(
      this.#hold(this.#held.geometries, label, buffers, (id, [vertexBuffer, indexBuffer]) => {
        this.#device.queue.writeBuffer(vertexBuffer!, 0, vertices)
        this.#device.queue.writeBuffer(indexBuffer!, 0, wholeIndices)
        const vertexCount = Math.floor(vertices.length / VERTEX_FLOATS)
        const handle = { id, label, vertexCount, indexCount: indices.length, bytes }
        // The arrays are kept beside the card's buffers because a pick on the processor goes
        // through these geometries. They are the caller's own arrays, not copies.
        return { handle, vertices, indices, vertexBuffer: vertexBuffer!, indexBuffer: indexBuffer! }
      }),
      ({ handle }) => handle,
    )
  }

  compileShader(
    label: string,
    wgsl: string,
  ): Effect.Effect<ShaderHandle, ShaderCompileError | PipelineCompileError, Scope.Scope> {
    // Compiled before anything is registered, so a broken program takes no id. `#hold` gets no
    // buffers to claim here, so its memory error can't be an expected outcome and `orDie` takes it
    // out of the type.
    return compileMeshPipelines(this.#device, this.#programs.layouts, this.#format, label, wgsl).pipe(
      Effect.flatMap((pipelines) =>
        Effect.orDie(this.#hold(this.#held.shaders, label, [], (id) => ({ handle: { id, label, wgsl }, pipelines }))),
      ),
      Effect.map(({ handle }) => handle),
    )
  }

  createInstanceBuffer(
    label: string,
    capacity: number,
    strideFloats?: number,
  ): Effect.Effect<InstanceBufferHandle, OutOfVramError, Scope.Scope> {
    const size = instanceBufferSize(capacity, strideFloats)
    const name = `${label}.instances`
    const planned = this.#memory.planBuffer(name, size.bytes, BUFFER_USE.storage | BUFFER_USE.copyDst)
    return this.#hold(this.#held.instanceBuffers, label, [planned], (id, [buffer]) => {
      // The order of the resources is that of the layout's bindings: the frame first, then the
      // instances. The group is made once and lives as long as its buffer.
      const bindings = bindGroup(this.#device, `${name}.bg`, this.#programs.layouts.mesh, this.#buffers.frame, buffer!)
      return new GpuInstances(id, label, size, buffer!, bindings, this.#device.queue)
    })
  }

  createStrokeBuffer(
    label: string,
    maxSegments: number,
  ): Effect.Effect<StrokeBufferHandle, OutOfVramError, Scope.Scope> {
    // The buffer's size and the held strokes both use the clamped number, so they agree: a request
    // for 0 segments gets room for 1.
    const segments = clampInt(maxSegments, 1, MAX_STROKE_SEGMENTS)
    const name = `${label}.strokes`
    const usage = BUFFER_USE.storage | BUFFER_USE.copyDst
    const planned = this.#memory.planBuffer(name, strokeBufferBytes(segments), usage)
    return this.#hold(this.#held.strokeBuffers, label, [planned], (id, [buffer]) => {
      const { strokeFrame, strokeModels } = this.#buffers
      const { strokes } = this.#programs.layouts
      const bindings = bindGroup(this.#device, `${name}.bg`, strokes, strokeFrame, strokeModels, buffer!)
      return new GpuStrokes(id, label, segments, buffer!, bindings, this.#device.queue)
    })
  }

  setRenderGraphConfig(patch: RenderGraphPatch): Effect.Effect<RenderGraphConfig, OutOfVramError> {
    // Suspended so that the patch is applied to the configuration at the time of running. Two
    // patches made in advance and run one after the other both take effect.
    return Effect.suspend(() => {
      const next = normalizeRenderGraphConfig(patch, this.#config)
      // The new configuration is stored only after the targets have their memory; when that is
      // refused, frames go on with the old one.
      return Effect.map(this.#targets.configure(next), () => {
        this.#config = next
        return next
      })
    })
  }

  resize(width: number, height: number): Effect.Effect<void, OutOfVramError> {
    return Effect.suspend(() => {
      const [w, h] = [wholeSide(width), wholeSide(height)]
      // An unchanged size ends here, since setting a canvas's width or height clears it even when
      // the value is the same.
      if (w === this.width && h === this.height) return Effect.void
      return Effect.map(this.#targets.resize('gx3d.webgpu-resize', w, h, this.#config), () => this.#fitCanvas())
    })
  }

  getRenderGraphConfig(): RenderGraphConfig {
    return this.#config
  }

  getFrameTimings(): FrameTimings {
    return this.#timings
  }

  pickEntityAt(x: number, y: number): Effect.Effect<PickResult, PickingError> {
    return Effect.suspend(() => {
      // A coordinate that is no finite number is an error, while a finite one outside the picture
      // is a normal pick that finds nothing.
      if (!Number.isFinite(x) || !Number.isFinite(y)) return Effect.fail(nonFinitePick(this.kind, x, y))
      return this.#picker.pick(this.#lastSnapshot, x, y)
    })
  }

  /**
   * Packs first, because the encoder draws from what the packer returns and has written.
   */
  renderFrame(snapshot: FrameSnapshot): RenderResult {
    const start = performance.now()
    const { width, height } = this
    this.#lastSnapshot = snapshot
    const packed = this.#packer.pack(snapshot, this.#config, width, height)
    // The canvas hands out a new texture for each frame and this one expires, so the view can't be
    // kept between calls.
    const canvas = this.#context.getCurrentTexture().createView()
    const counts = this.#encoder.draw(snapshot, packed, this.#config, canvas)
    const { frame } = snapshot
    // The milliseconds cover packing and encoding on the processor, not the card's work. That
    // isn't measured, so `gpuPassMs` stays 0.
    this.#timings = {
      ...counts,
      frame,
      cpuEncodeMs: Math.max(0, performance.now() - start),
      gpuPassMs: 0,
      bloomActive: isBloomActive(this.#config),
      vramAllocatedBytes: this.#ledger.allocatedBytes,
      vramBudgetBytes: this.#ledger.budgetBytes,
    }
    return { ...counts, frame, backend: this.kind, width, height }
  }

  /**
   * Fails on every call; no state of the backend makes it succeed.
   */
  readbackRgba(): Effect.Effect<never, GpuUnavailableError> {
    return Effect.fail(unavailable('Use an offscreen staging buffer for WebGPU canvas readback'))
  }

  /** Keeps something and its buffers for as long as the caller's scope is open. */
  #hold<A>(
    registry: Map<number, A>,
    label: string,
    planned: readonly Planned<GPUBuffer>[],
    make: (id: number, buffers: readonly GPUBuffer[]) => A,
  ): Effect.Effect<A, OutOfVramError, Scope.Scope> {
    // When the memory is refused, nothing below runs: no id is used up and no entry is made.
    // `acquireRelease` keeps the acquisition from being interrupted halfway, so a registered item
    // has its release.
    const acquire = Effect.map(this.#memory.take(label, planned), (buffers) => {
      const id = this.#nextId++
      const item = make(id, buffers)
      registry.set(id, item)
      return { id, item, buffers }
    })
    const release = ({ id, buffers }: { readonly id: number; readonly buffers: readonly GPUBuffer[] }) =>
      Effect.sync(() => {
        // The entry goes before the buffers, so what is found in the registry still has its
        // memory.
        registry.delete(id)
        this.#memory.release(...buffers)
      })
    return Effect.map(Effect.acquireRelease(acquire, release), ({ item }) => item)
  }

  /**
   * Called at the start and after each successful resize. The context must be configured before
   * `getCurrentTexture` can be used, and `opaque` keeps the page from showing through where the
   * picture's alpha is below 1.
   */
  #fitCanvas(): void {
    this.#canvas.width = this.width
    this.#canvas.height = this.height
    this.#context.configure({ device: this.#device, format: this.#format, alphaMode: 'opaque' })
  }
}
