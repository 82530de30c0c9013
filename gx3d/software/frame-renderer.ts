/*
 * Turns one snapshot into finished bytes in a fixed order. Meshes first settle which face a pixel
 * shows, shading then fills the colour buffer, and the grid and world strokes go over it. Tone
 * mapping writes the result to `output`, and the HUD is laid on those bytes. The steps of `draw`
 * add to one shared counts object, which it returns. Geometry and buffers are looked up by handle
 * id while drawing, so the maps may change between frames. `idAt` reads what the last `draw` left
 * behind and needs the same buffers.
 */
import type { FrameCounts } from '../core/backend.ts'
import { type BackendKind, type FrameSnapshot, runCustomRenderPasses } from '../core/frame-snapshot.ts'
import type { Geometry } from '../core/geometry.ts'
import { INSTANCE, type InstancedBatch } from '../core/instanced-batch.ts'
import { MAT4_FLOATS } from '../core/matrix.ts'
import type { RenderGraphConfig } from '../core/render-graph.ts'
import type { StrokeBatch } from '../core/stroke-batch.ts'
import { STROKE_FLOATS } from '../core/strokes.ts'
import type { GlyphAtlas } from '../text/glyph-atlas.ts'
import { rasterizeGridPlane } from './grid-plane.ts'
import { rasterizeHudQuads } from './hud-rasterizer.ts'
import { MeshRasterizer } from './mesh-rasterizer.ts'
import type { PixelBuffers } from './pixel-buffers.ts'
import { StrokeRasterizer } from './stroke-rasterizer.ts'
import { ToneMapper } from './tone-mapper.ts'

/** What a frame draws from beside the snapshot. */
export interface FrameResources {
  readonly geometries: ReadonlyMap<number, Geometry>
  readonly instanceBuffers: ReadonlyMap<number, InstanceSource>
  readonly strokeBuffers: ReadonlyMap<number, StrokeSource>
  /**
   * A function, so that the atlas is asked for just when a glyph quad is drawn.
   */
  readonly glyphAtlas: () => GlyphAtlas
}

export interface InstanceSource {
  readonly data: Float32Array
  /**
   * Floats from the start of one instance to the start of the next.
   */
  readonly strideFloats: number
  writeRange(floats: Float32Array, offsetFloats: number): void
}

export interface StrokeSource {
  readonly data: Float32Array
  readonly count: number
}

/** Draws a snapshot, in the order that all backends share. */
export class FrameRenderer {
  readonly #kind: BackendKind
  readonly #resources: FrameResources
  /**
   * Keeps the last frame's face table after `draw` returns, which `idAt` depends on.
   */
  readonly #meshes = new MeshRasterizer()
  readonly #strokes = new StrokeRasterizer()
  readonly #toneMapper = new ToneMapper()

  constructor(kind: BackendKind, resources: FrameResources) {
    this.#kind = kind
    this.#resources = resources
  }

  draw(
    buffers: PixelBuffers,
    output: Uint8ClampedArray<ArrayBuffer>,
    snapshot: FrameSnapshot,
    config: RenderGraphConfig,
  ): FrameCounts {
    const counts = { drawCalls: 0, triangles: 0, strokeSegments: 0, instanceCount: 0, hudQuads: 0 }
    const { width, height } = buffers
    const runPasses = (stage: 'opaque' | 'stroke' | 'hud') =>
      runCustomRenderPasses(snapshot, stage, this.#kind, width, height)

    // Resets depth and faces. Without this, the last frame's meshes would still hide the new ones.
    this.#meshes.begin(buffers)
    this.#drawEntities(buffers, snapshot, config, counts)
    for (const batch of snapshot.instancedBatches) this.#drawBatch(buffers, snapshot, config, batch, counts)
    // Must follow the last mesh, because it colours from the final faces, and precede grid and
    // strokes, because it first fills the whole colour buffer with the clear colour.
    this.#meshes.shade(buffers, snapshot.clearColor)
    if (snapshot.gridPlane) {
      rasterizeGridPlane(buffers, this.#strokes, config.dpr, snapshot, snapshot.gridPlane)
      counts.drawCalls++
      counts.triangles += 2 // as the card draws it
    }
    runPasses('opaque')
    this.#drawWorldStrokes(buffers, snapshot, config, counts)
    runPasses('stroke')
    // From here on the picture is in `output`, so what comes later must draw there and not into
    // the colour buffer.
    this.#toneMapper.resolve(buffers, output, config, snapshot.clearColor[3])
    this.#drawHud(buffers, output, snapshot, config, counts)
    runPasses('hud')
    return counts
  }

  /** The entity that the last frame shows at a pixel, counted from 1; 0 is none. */
  idAt({ faces, width }: PixelBuffers, column: number, row: number): number {
    // Faces lie row by row: in a picture 160 wide, column 3 of row 2 is pixel 323. Column and row
    // must be whole numbers inside the picture.
    return this.#meshes.idOf(faces[row * width + column]!)
  }

  #drawEntities(buffers: PixelBuffers, snapshot: FrameSnapshot, config: RenderGraphConfig, counts: Counts): void {
    const { worldMatrices: matrices, tints } = snapshot
    for (const { entityId, geometryHandleId, matrixOffset, tintOffset } of snapshot.drawPackets) {
      const geometry = this.#resources.geometries.get(geometryHandleId)
      // A packet without geometry adds neither triangles nor a draw call.
      if (!geometry) continue
      const placed = { geometry, matrices, matrixOffset, tints, tintOffset, intensity: 1, stateFlags: 0 }
      // Shifted by one because 0 means that no entity is there: entity 0 is stored as 1.
      const mesh = { ...placed, pixelId: entityId + 1 }
      // Without HDR, corner colours are capped at white. The count takes in triangles that face
      // the camera, even those hidden behind others.
      counts.triangles += this.#meshes.draw(buffers, snapshot, mesh, !config.hdrEnabled)
      counts.drawCalls++
    }
  }

  /**
   * Draws a batch's instances from the held buffer when there is one, after bringing that up to
   * date, and otherwise from the batch's own data.
   */
  #drawBatch(
    buffers: PixelBuffers,
    snapshot: FrameSnapshot,
    config: RenderGraphConfig,
    batch: InstancedBatch,
    counts: Counts,
  ): void {
    const geometry = this.#resources.geometries.get(batch.geometryHandleId)
    if (!geometry) return
    const buffer = this.#resources.instanceBuffers.get(batch.gpuBufferHandleId ?? 0)
    // The short circuit leaves `consumeDirty` uncalled while there is no buffer to write the
    // change to.
    const changed = buffer && batch.consumeDirty()
    if (changed) {
      const { offsetFloats, floatCount } = changed
      // The changed floats go to the same offset that they have in the batch: with offset 40 and
      // count 20, floats 40 to 59 are copied. `subarray` is a view, so nothing is copied twice.
      buffer.writeRange(batch.data.subarray(offsetFloats, offsetFloats + floatCount), offsetFloats)
    }
    const { data, strideFloats } = buffer ?? batch
    // Keeps reads inside the data: 100 floats with a stride of 20 hold 5 instances, even if the
    // batch claims 8.
    const count = Math.min(batch.count, Math.floor(data.length / strideFloats))
    for (let at = 0; at < count * strideFloats; at += strideFloats) {
      // Matrix, tint, intensity, flags and id all come from the same run of floats, the matrix at
      // its very start. Flags and id are stored as floats and so are rounded first. An id of -1
      // becomes pixel id 0, which picks as nothing, while 6 becomes 7.
      const mesh = {
        geometry,
        matrices: data,
        matrixOffset: at,
        tints: data,
        tintOffset: at + INSTANCE.color,
        intensity: data[at + INSTANCE.intensity]!,
        stateFlags: Math.round(data[at + INSTANCE.stateFlags]!),
        pixelId: Math.max(0, Math.round(data[at + INSTANCE.entityId]!) + 1),
      }
      counts.triangles += this.#meshes.draw(buffers, snapshot, mesh, !config.hdrEnabled)
    }
    // A batch is one draw call however many instances it has. Hidden instances still count as
    // instances, though they add no triangles.
    counts.drawCalls++
    counts.instanceCount += count
  }

  #drawWorldStrokes(buffers: PixelBuffers, snapshot: FrameSnapshot, config: RenderGraphConfig, counts: Counts): void {
    let drawn = 0
    for (const batch of snapshot.strokeBatches) {
      // Strokes in screen space wait for `#drawHud`, after tone mapping.
      if (batch.space !== 'world3d') continue
      const { data, count } = this.#segmentsOf(batch)
      const { entityId } = batch
      // A stroke tied to an entity moves with that entity's world matrix; others use the batch's
      // own matrix, or null. The test is against undefined because entity 0 is a valid one.
      const model = entityId === undefined ? (batch.modelMatrix ?? null) : snapshot.worldMatrices
      // World matrices lie one after another by entity id, so entity 3 begins at float 48. A
      // batch's own matrix is read from 0.
      const modelAt = (entityId ?? 0) * MAT4_FLOATS
      for (let at = 0; at < count * STROKE_FLOATS; at += STROKE_FLOATS) {
        this.#strokes.drawInWorld(buffers, config.dpr, snapshot.viewProjMatrix, model, modelAt, data, at)
      }
      drawn += count
    }
    counts.strokeSegments += drawn
    // World strokes of all batches together count as one draw call, and as none when there are no
    // segments.
    if (drawn > 0) counts.drawCalls++
  }

  /** All quads, then all strokes over them. */
  #drawHud(
    buffers: PixelBuffers,
    output: Uint8ClampedArray,
    snapshot: FrameSnapshot,
    { dpr }: RenderGraphConfig,
    counts: Counts,
  ): void {
    for (const { quadData, quadCount } of snapshot.hudDrawLists) {
      // Skips just the quads. A list without quads still has its strokes drawn below.
      if (quadCount === 0) continue
      rasterizeHudQuads(buffers.width, buffers.height, dpr, output, quadData, quadCount, this.#resources.glyphAtlas)
      counts.hudQuads += quadCount
    }
    // Both kinds of source offer `data` and `count`, so one loop draws them: first the strokes of
    // the HUD lists, then the batches in screen space.
    const sources = [
      ...snapshot.hudDrawLists.map(({ strokeWriter }) => strokeWriter),
      ...snapshot.strokeBatches.filter(({ space }) => space === 'screen2d').map((batch) => this.#segmentsOf(batch)),
    ]
    let drawn = 0
    for (const { data, count } of sources) {
      for (let at = 0; at < count * STROKE_FLOATS; at += STROKE_FLOATS) {
        this.#strokes.drawOnScreen(buffers, output, dpr, data, at)
      }
      drawn += count
    }
    counts.strokeSegments += drawn
    // Quads and strokes count as one call each: 30 quads and 12 segments add two.
    counts.drawCalls += (counts.hudQuads > 0 ? 1 : 0) + (drawn > 0 ? 1 : 0)
  }

  /**
   * The held buffer brings its own count along with its data, so the batch's count matters just
   * when the batch itself is used.
   */
  #segmentsOf(batch: StrokeBatch): StrokeSource {
    return this.#resources.strokeBuffers.get(batch.gpuBufferHandleId ?? 0) ?? batch
  }
}

/**
 * `FrameCounts` without its readonly marks, so that the steps can add to it.
 */
type Counts = { -readonly [Name in keyof FrameCounts]: number }
