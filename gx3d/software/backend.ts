/*
 * Implements the rendering backend on the processor: it keeps uploaded resources in maps, charges
 * their bytes to a ledger, and lets a frame renderer draw snapshots into a pixel array. Resources
 * live as long as the scope they were made in, and the renderer looks them up in the same maps.
 * Picking reads the ids that the last frame left in the pixel buffers. Changes of size or render
 * settings are charged first and take effect only when the budget allows them, so a refusal leaves
 * the backend as it was.
 */
import { Effect, type Scope } from 'effect'
import {
  type Backend,
  type BackendOptions,
  DEFAULT_VRAM_BUDGET_BYTES,
  emptyFrameTimings,
  type FrameTimings,
  type GeometryHandle,
  type InstanceBufferHandle,
  type PickResult,
  type RenderResult,
  type ShaderHandle,
  type StrokeBufferHandle,
} from '../core/backend.ts'
import { nonFinitePick, type OutOfVramError, type PickingError, ShaderCompileError } from '../core/errors.ts'
import type { BackendKind, FrameSnapshot } from '../core/frame-snapshot.ts'
import { type Geometry, VERTEX_FLOATS } from '../core/geometry.ts'
import { clampInt } from '../core/numbers.ts'
import {
  bloomMipChain,
  DEFAULT_RENDER_GRAPH_CONFIG,
  hdrBytes,
  isBloomActive,
  normalizeRenderGraphConfig,
  type RenderGraphConfig,
  type RenderGraphPatch,
} from '../core/render-graph.ts'
import { MAX_STROKE_SEGMENTS } from '../core/stroke-buffer.ts'
import { VramLedger } from '../core/vram-ledger.ts'
import { validateWgslSource } from '../core/wgsl-check.ts'
import { getGlyphAtlas } from '../text/glyph-atlas.ts'
import { FrameRenderer } from './frame-renderer.ts'
import { HeldStrokes, InstanceBuffer, instanceBufferSize, strokeBufferBytes } from './held-buffers.ts'
import { makePixelBuffers, type PixelBuffers } from './pixel-buffers.ts'

type Pixels = Uint8ClampedArray<ArrayBuffer>

/** Where the picture goes when it isn't only kept in memory. */
export interface PixelSink {
  /** Shows the pixels of a finished frame. */
  readonly present: () => void
  /** Takes a new size, and gives the pixels to draw into. */
  readonly resize: (width: number, height: number) => Pixels
}

/** Draws on the processor, into `pixels`: for pages without a usable graphics card, and without any page. */
export const makeSoftwareBackend = (
  kind: Exclude<BackendKind, 'webgpu'>,
  width: number,
  height: number,
  pixels: Pixels,
  options: BackendOptions = {},
  sink?: PixelSink,
): Backend => new SoftwareBackend(kind, wholeSide(width), wholeSide(height), pixels, options, sink)

/** Pictures have whole pixels, and at least one. */
export const wholeSide = (length: number): number => Math.max(1, Math.floor(length))

class SoftwareBackend implements Backend {
  readonly kind: Exclude<BackendKind, 'webgpu'>
  readonly #sink: PixelSink | undefined
  readonly #geometries = new Map<number, Geometry>()
  readonly #shaders = new Map<number, ShaderHandle>()
  readonly #instanceBuffers = new Map<number, InstanceBuffer>()
  readonly #strokeBuffers = new Map<number, HeldStrokes>()
  readonly #ledger: VramLedger
  readonly #renderer: FrameRenderer
  /**
   * One counter serves all four maps, so an id isn't used twice, not even for things of different
   * kinds or after a release. It begins at 1, so no resource has the id 0.
   */
  #nextId = 1
  /**
   * Replaced together with `#pixels` on a resize; both must have the same width and height.
   */
  #buffers: PixelBuffers
  #pixels: Pixels
  #config: RenderGraphConfig
  /** What a card would need for the picture itself. */
  #targetBytes = 0
  #timings: FrameTimings

  constructor(
    kind: Exclude<BackendKind, 'webgpu'>,
    width: number,
    height: number,
    pixels: Pixels,
    { vramBudgetBytes = DEFAULT_VRAM_BUDGET_BYTES, renderGraph, glyphAtlas }: BackendOptions,
    sink: PixelSink | undefined,
  ) {
    this.kind = kind
    this.#sink = sink
    this.#pixels = pixels
    this.#buffers = makePixelBuffers(width, height)
    this.#ledger = new VramLedger(vramBudgetBytes)
    // HDR stays off unless the options ask for it, whatever the general defaults say.
    this.#config = normalizeRenderGraphConfig(renderGraph, { ...DEFAULT_RENDER_GRAPH_CONFIG, hdrEnabled: false })
    this.#timings = emptyFrameTimings(vramBudgetBytes, isBloomActive(this.#config))
    // The renderer gets the maps themselves, so what is added or released later counts from the
    // next frame on without telling it.
    this.#renderer = new FrameRenderer(kind, {
      geometries: this.#geometries,
      instanceBuffers: this.#instanceBuffers,
      strokeBuffers: this.#strokeBuffers,
      // A function, so that the shared atlas is fetched only when the renderer asks for it and the
      // options brought none.
      glyphAtlas: () => glyphAtlas ?? getGlyphAtlas(),
    })
  }

  get width(): number {
    return this.#buffers.width
  }

  get height(): number {
    return this.#buffers.height
  }

  get vramBudgetBytes(): number {
    return this.#ledger.budgetBytes
  }

  vramAllocatedBytes(): number {
    return this.#ledger.allocatedBytes
  }

  liveResourceCount(): number {
    // Counts what callers hold in their scopes; the picture's own targets aren't among them.
    return this.#geometries.size + this.#shaders.size + this.#instanceBuffers.size + this.#strokeBuffers.size
  }

  uploadGeometry(geometry: Geometry): Effect.Effect<GeometryHandle, OutOfVramError, Scope.Scope> {
    const { label, vertices, indices } = geometry
    const bytes = vertices.byteLength + indices.byteLength
    // The map keeps the caller's geometry itself, not a copy of its arrays.
    return Effect.map(
      this.#hold(this.#geometries, label, bytes, () => geometry),
      ({ id }) => {
        // Floats left over after the last whole vertex aren't counted as one.
        const vertexCount = Math.floor(vertices.length / VERTEX_FLOATS)
        return { id, label, vertexCount, indexCount: indices.length, bytes }
      },
    )
  }

  /** Checks the program and keeps it; the processor lights all meshes alike. */
  compileShader(label: string, wgsl: string): Effect.Effect<ShaderHandle, ShaderCompileError, Scope.Scope> {
    return Effect.suspend(() => {
      const diagnostics = validateWgslSource(label, wgsl)
      if (diagnostics.length > 0) return Effect.fail(new ShaderCompileError({ label, diagnostics }))
      const held = this.#hold(this.#shaders, label, 0, (id) => ({ id, label, wgsl }))
      // A program is charged 0 bytes. Should the ledger refuse even so, `orDie` makes that a
      // defect, which leaves ShaderCompileError as the only error in the type.
      return Effect.map(Effect.orDie(held), ({ item }) => item)
    })
  }

  createInstanceBuffer(
    label: string,
    capacity: number,
    strideFloats?: number,
  ): Effect.Effect<InstanceBufferHandle, OutOfVramError, Scope.Scope> {
    const size = instanceBufferSize(capacity, strideFloats)
    return Effect.map(
      this.#hold(this.#instanceBuffers, label, size.bytes, (id) => new InstanceBuffer(id, label, size)),
      ({ item }) => item,
    )
  }

  createStrokeBuffer(
    label: string,
    maxSegments: number,
  ): Effect.Effect<StrokeBufferHandle, OutOfVramError, Scope.Scope> {
    // Clamped before the bytes are worked out, so the charge matches the buffer that is made. A
    // request for 0 segments gets room for 1.
    const segments = clampInt(maxSegments, 1, MAX_STROKE_SEGMENTS)
    return Effect.map(
      this.#hold(this.#strokeBuffers, label, strokeBufferBytes(segments), (id) => new HeldStrokes(id, label, segments)),
      ({ item }) => item,
    )
  }

  setRenderGraphConfig(patch: RenderGraphPatch): Effect.Effect<RenderGraphConfig, OutOfVramError> {
    return Effect.suspend(() => {
      // The patch is laid over the current settings, so switching bloom off, for example, leaves
      // HDR as it is.
      const next = normalizeRenderGraphConfig(patch, this.#config)
      const { width, height } = this
      return Effect.map(this.#chargeTargets('gx3d.render-graph-targets', next, width, height), () => {
        this.#config = next
        return next
      })
    })
  }

  resize(width: number, height: number): Effect.Effect<void, OutOfVramError> {
    return Effect.suspend(() => {
      const [w, h] = [wholeSide(width), wholeSide(height)]
      // Compared after rounding: going from 100 to 100.7 changes nothing and keeps the picture and
      // its ids.
      if (w === this.width && h === this.height) return Effect.void
      return Effect.map(this.#chargeTargets('gx3d.software-resize', this.#config, w, h), () => {
        // Runs only once the charge has gone through. With a sink the pixels must be the ones it
        // hands out, since those are what it presents; an array from an earlier frame's result is
        // no longer drawn into.
        this.#pixels = this.#sink?.resize(w, h) ?? new Uint8ClampedArray(w * h * 4)
        this.#buffers = makePixelBuffers(w, h)
      })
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
      if (!Number.isFinite(x) || !Number.isFinite(y)) return Effect.fail(nonFinitePick(this.kind, x, y))
      const { width, height } = this.#buffers
      // Rounding down puts -0.5 into column -1 and so outside; cutting off the fraction would make
      // it column 0.
      const [column, row] = [Math.floor(x), Math.floor(y)]
      const isInside = column >= 0 && row >= 0 && column < width && row < height
      const id = isInside ? this.#renderer.idAt(this.#buffers, column, row) : 0
      // The buffers hold entity ids raised by one, so that 0 can mean that nothing is there: a
      // stored 8 is entity 7, and a stored 1 is entity 0.
      const entityId = id === 0 ? null : id - 1
      return Effect.succeed({ entityId, xPx: x, yPx: y, backend: this.kind, method: 'cpu-projection' })
    })
  }

  renderFrame(snapshot: FrameSnapshot): RenderResult {
    const start = performance.now()
    const counts = this.#renderer.draw(this.#buffers, this.#pixels, snapshot, this.#config)
    // Comes after drawing, so the sink shows a finished frame, and before the time is taken, so
    // showing it counts towards `cpuEncodeMs`.
    this.#sink?.present()
    const { frame } = snapshot
    this.#timings = {
      ...counts,
      frame,
      cpuEncodeMs: Math.max(0, performance.now() - start),
      gpuPassMs: 0,
      bloomActive: isBloomActive(this.#config),
      vramAllocatedBytes: this.#ledger.allocatedBytes,
      vramBudgetBytes: this.#ledger.budgetBytes,
    }
    // These pixels are the live array that the next frame draws into. A caller who wants to keep
    // the picture has to copy it or use `readbackRgba`.
    return { ...counts, frame, backend: this.kind, width: this.width, height: this.height, pixels: this.#pixels }
  }

  readbackRgba(): Effect.Effect<Pixels> {
    // The copy is made when the effect runs, not when this method is called.
    return Effect.sync(() => this.#pixels.slice())
  }

  /** Keeps something for as long as the caller's scope is open. */
  #hold<A>(
    registry: Map<number, A>,
    label: string,
    bytes: number,
    make: (id: number) => A,
  ): Effect.Effect<{ readonly id: number; readonly item: A }, OutOfVramError, Scope.Scope> {
    // The charge comes first, so a refusal makes nothing and uses up no id. Taking and registering
    // form one acquire step, which can't be interrupted halfway, so charged bytes don't stay
    // behind without an entry to release them.
    return Effect.acquireRelease(
      Effect.map(this.#ledger.charge(label, bytes), () => {
        const id = this.#nextId++
        const item = make(id)
        registry.set(id, item)
        return { id, item }
      }),
      ({ id }) =>
        Effect.sync(() => {
          // Bytes go back only if the entry was still there, so the same charge can't be returned
          // twice.
          if (registry.delete(id)) this.#ledger.release(bytes)
        }),
    )
  }

  #chargeTargets(
    label: string,
    config: RenderGraphConfig,
    width: number,
    height: number,
  ): Effect.Effect<void, OutOfVramError> {
    const mips = isBloomActive(config) ? bloomMipChain(width, height, config.bloom.levels) : []
    // Without HDR the targets count as 0 bytes, bloom levels included. With HDR, 100 by 100 pixels
    // take 80000 bytes, plus the bytes of each bloom level when bloom is active.
    const bytes = config.hdrEnabled ? mips.reduce((sum, mip) => sum + mip.bytes, hdrBytes(width, height)) : 0
    // The bytes of the old targets are passed along because the new ones replace them: going from
    // 80000 to 80800 needs room for 800 more, not for both at once. The new amount is noted only
    // after success, since the next change is reckoned from it.
    return Effect.map(this.#ledger.charge(label, bytes, this.#targetBytes), () => {
      this.#targetBytes = bytes
    })
  }
}
