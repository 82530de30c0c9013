/*
 * Turns a snapshot into the contents of the frame's GPU buffers and reports what is there to draw.
 * Data of varying length is gathered in arrays as large as the buffers, and then the used part is
 * sent in one write. What exceeds the capacity is left out, and the returned counts tell the
 * encoder how far to read. Instances and strokes with buffers of their own are passed on by
 * reference where they can be, and otherwise copied in among the others. Packing must come before
 * the encoder submits the frame.
 */
import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import { HUD_QUAD_FLOATS } from '../core/hud-draw-list.ts'
import { INSTANCE_FLOATS, type InstancedBatch } from '../core/instanced-batch.ts'
import { MAT4_FLOATS, mat4Identity } from '../core/matrix.ts'
import type { RenderGraphConfig } from '../core/render-graph.ts'
import type { StrokeBatch } from '../core/stroke-batch.ts'
import { STROKE, STROKE_FLOATS } from '../core/strokes.ts'
import type { FrameBuffers, FrameCapacity } from './frame-buffers.ts'
import type { GpuStrokes, HeldGeometry, HeldResources } from './held-resources.ts'
import {
  FRAME_UNIFORMS,
  GRID_PLANE_UNIFORMS,
  HUD_UNIFORMS,
  MAX_PULSE_RINGS,
  OBJECT_UNIFORMS,
  STROKE_MODELS,
  STROKE_UNIFORMS,
} from './layouts.ts'

/** What the buffers of a frame hold. */
export interface PackedFrame {
  /**
   * Also the number of leading draw packets that the encoder goes through.
   */
  readonly objects: number
  readonly instanced: readonly InstancedDraw[]
  /** At the start of the frame's strokes. Those of the screen follow. */
  readonly worldStrokes: number
  readonly screenStrokes: number
  /** Drawn from buffers of their own. */
  readonly heldWorldStrokes: readonly GpuStrokes[]
  readonly heldScreenStrokes: readonly GpuStrokes[]
  readonly quads: number
}

/**
 * A range of instances with the group to read them from: the shared buffer from `first` on, or the
 * batch's own buffer from 0.
 */
export interface InstancedDraw {
  readonly geometry: HeldGeometry
  readonly bindings: GPUBindGroup
  readonly first: number
  readonly count: number
}

/** The fog moves away with the camera, once it is farther than this from what it looks at. */
const NEAR_CAMERA = 6

/** Writes a snapshot into the card's buffers, each at most once. */
export class FramePacker {
  readonly #queue: GPUQueue
  readonly #buffers: FrameBuffers
  readonly #held: HeldResources
  readonly #capacity: FrameCapacity
  /**
   * `bytes` counts bytes, hence the division by 4. The other layout entries are used as indices
   * into these arrays, so they count floats.
   */
  readonly #frame = new Float32Array(FRAME_UNIFORMS.bytes / 4)
  readonly #grid = new Float32Array(GRID_PLANE_UNIFORMS.bytes / 4)
  readonly #strokeFrame = new Float32Array(STROKE_UNIFORMS.bytes / 4)
  readonly #hudFrame = new Float32Array(HUD_UNIFORMS.bytes / 4)
  readonly #models = new Float32Array(STROKE_MODELS * MAT4_FLOATS)
  readonly #objects: Float32Array<ArrayBuffer>
  readonly #instances: Float32Array<ArrayBuffer>
  readonly #strokes: Float32Array<ArrayBuffer>
  readonly #quads: Float32Array<ArrayBuffer>
  /**
   * Place 0 is kept for the identity matrix, so batches get theirs from 1 on.
   */
  #usedModels = 1
  #usedStrokes = 0

  constructor(queue: GPUQueue, buffers: FrameBuffers, held: HeldResources, capacity: FrameCapacity) {
    this.#queue = queue
    this.#buffers = buffers
    this.#held = held
    this.#capacity = capacity
    this.#objects = new Float32Array((capacity.objects * OBJECT_UNIFORMS.bytes) / 4)
    this.#instances = new Float32Array(capacity.instances * INSTANCE_FLOATS)
    this.#strokes = new Float32Array(capacity.strokes * STROKE_FLOATS)
    this.#quads = new Float32Array(capacity.quads * HUD_QUAD_FLOATS)
    // Written once and kept, because `#addModel` fills places from 1 upwards. Strokes with model 0
    // rely on it.
    mat4Identity(this.#models, 0)
    // Set once as well; `#packStrokes` refreshes only `viewProj` and `viewport`.
    mat4Identity(this.#strokeFrame, STROKE_UNIFORMS.model)
  }

  /**
   * Strokes and quads share one viewport of four numbers: width, height, pixel ratio and elapsed
   * time. Without a grid plane its buffer keeps the old contents, which does no harm as the
   * encoder then skips the grid.
   */
  pack(snapshot: FrameSnapshot, { dpr }: RenderGraphConfig, width: number, height: number): PackedFrame {
    const viewport = [width, height, dpr, snapshot.elapsed]
    this.#packFrame(snapshot)
    if (snapshot.gridPlane) this.#packGrid(snapshot, snapshot.gridPlane)
    return {
      objects: this.#packObjects(snapshot),
      instanced: this.#packInstances(snapshot),
      ...this.#packStrokes(snapshot, viewport),
      quads: this.#packQuads(snapshot, viewport),
    }
  }

  #packFrame(snapshot: FrameSnapshot): void {
    const frame = this.#frame
    frame.set(snapshot.viewProjMatrix, FRAME_UNIFORMS.viewProj)
    frame.set(snapshot.lightDirection, FRAME_UNIFORMS.lightDirAndAmbient)
    // Goes into the fourth float, after the three of the direction.
    frame[FRAME_UNIFORMS.lightDirAndAmbient + 3] = snapshot.ambientIntensity
    frame.set(snapshot.lightColor, FRAME_UNIFORMS.lightColor)
    this.#queue.writeBuffer(this.#buffers.frame, 0, frame)
  }

  /**
   * Writes a matrix and four floats of tint for each packet, back to back. With 16 floats to a
   * matrix, packet 2 starts at float 40. This step must match the object layout's `bytes`. Packets
   * without a held geometry are written too, so that slots and packet numbers stay the same.
   */
  #packObjects({ drawPackets, worldMatrices, tints }: FrameSnapshot): number {
    const objects = this.#objects
    const count = Math.min(drawPackets.length, this.#capacity.objects)
    let at = 0
    for (let index = 0; index < count; index++) {
      const { matrixOffset, tintOffset } = drawPackets[index]!
      // Faster than making a view for `set` each time.
      for (let i = 0; i < MAT4_FLOATS; i++) objects[at++] = worldMatrices[matrixOffset + i]!
      for (let i = 0; i < 4; i++) objects[at++] = tints[tintOffset + i]!
    }
    this.#send(this.#buffers.objects, objects, at)
    return count
  }

  #packGrid(
    { viewProjMatrix, cameraEye, cameraTarget }: FrameSnapshot,
    grid: NonNullable<FrameSnapshot['gridPlane']>,
  ): void {
    // Cleared first, so that no rings of an earlier frame remain when there are fewer now.
    const data = this.#grid.fill(0)
    // Rings past the limit are dropped from the end of the list.
    const rings = grid.pulseRings.slice(0, MAX_PULSE_RINGS)
    const distance = Math.hypot(...cameraEye.map((value, axis) => value - cameraTarget[axis]!))
    const { minorSpacing, majorEvery, fogStart, fogEnd, minorLight, majorLight, extent, faceShade } = grid
    data.set(viewProjMatrix, GRID_PLANE_UNIFORMS.viewProj)
    data.set([...cameraEye, grid.yOffset], GRID_PLANE_UNIFORMS.cameraEyeAndY)
    // The second value is the distance between major lines: a spacing of 0.5 with `majorEvery` 10
    // gives 5.
    data.set([minorSpacing, minorSpacing * majorEvery, fogStart, fogEnd], GRID_PLANE_UNIFORMS.spacingAndFog)
    data.set([minorLight, majorLight, extent, faceShade], GRID_PLANE_UNIFORMS.lightingAndExtent)
    data.set(grid.color, GRID_PLANE_UNIFORMS.color)
    // The camera's distance beyond `NEAR_CAMERA`, and not below 0: a distance of 10 gives 4, a
    // distance of 5 gives 0.
    data.set([rings.length, Math.max(0, distance - NEAR_CAMERA)], GRID_PLANE_UNIFORMS.ringCountAndReach)
    for (const [index, { x, z, radius, alpha }] of rings.entries()) {
      data.set([x, z, radius, alpha], GRID_PLANE_UNIFORMS.rings + index * 4)
    }
    this.#queue.writeBuffer(this.#buffers.grid, 0, data)
  }

  /**
   * Batches with a buffer of their own in the engine's stride are drawn straight from it and take
   * no room in the shared one. The rest are copied one behind the other, and `used` is where the
   * next begins.
   */
  #packInstances({ instancedBatches }: FrameSnapshot): InstancedDraw[] {
    const draws: InstancedDraw[] = []
    let used = 0
    for (const batch of instancedBatches) {
      const geometry = this.#held.geometries.get(batch.geometryHandleId)
      // Leaves before `#updateBuffer`, so the batch's changes stay marked until its geometry is
      // there.
      if (!geometry) continue
      const buffer = this.#updateBuffer(batch)
      if (buffer?.strideFloats === INSTANCE_FLOATS) {
        draws.push({ geometry, bindings: buffer.bindings, first: 0, count: Math.min(batch.count, buffer.capacity) })
        continue
      }
      // A buffer with another stride can't be bound to this program, so its copy in memory is read
      // instead.
      const source = buffer ?? batch
      // With room for 2048 and 2000 used, a batch of 100 gets 48.
      const count = Math.min(batch.count, source.capacity, this.#capacity.instances - used)
      // Goes on rather than stopping, because a later batch may have a buffer of its own and need
      // no room here.
      if (count <= 0) continue
      this.#copyInstances(source.data, source.strideFloats, count, used)
      draws.push({ geometry, bindings: this.#buffers.bindings.instances, first: used, count })
      used += count
    }
    this.#send(this.#buffers.instances, this.#instances, used * INSTANCE_FLOATS)
    return draws
  }

  /** Brings what has changed to the batch's own buffer, if it has one. */
  #updateBuffer(batch: InstancedBatch) {
    // A batch without a handle looks up 0, which counts on no buffer being held under that id.
    const buffer = this.#held.instanceBuffers.get(batch.gpuBufferHandleId ?? 0)
    // The changes are consumed only when there is a buffer to receive them.
    const changed = buffer && batch.consumeDirty()
    if (changed) {
      const { offsetFloats, floatCount } = changed
      // The range has the same offset in the batch and in the buffer, so both must lay out their
      // records alike.
      buffer.writeRange(batch.data.subarray(offsetFloats, offsetFloats + floatCount), offsetFloats)
    }
    return buffer
  }

  /** The programs read no more than the engine's own floats of each. */
  #copyInstances(data: Float32Array, stride: number, count: number, first: number): void {
    const out = first * INSTANCE_FLOATS
    if (stride === INSTANCE_FLOATS) {
      this.#instances.set(data.subarray(0, count * stride), out)
      return
    }
    for (let index = 0; index < count; index++) {
      const record = data.subarray(index * stride, index * stride + INSTANCE_FLOATS)
      this.#instances.set(record, out + index * INSTANCE_FLOATS)
    }
  }

  /**
   * The order matters: strokes of the world first, then those of the HUD lists, then the screen
   * batches. The encoder draws the world from 0 and the screen from `worldStrokes`, so the two
   * must not mix. That is why the batches are gone through twice.
   */
  #packStrokes(snapshot: FrameSnapshot, viewport: readonly number[]) {
    this.#usedStrokes = 0
    this.#usedModels = 1
    const heldWorldStrokes: GpuStrokes[] = []
    const heldScreenStrokes: GpuStrokes[] = []
    const heldBy = (batch: StrokeBatch) => {
      const held = this.#held.strokeBuffers.get(batch.gpuBufferHandleId ?? 0)
      // A held buffer without segments counts as none, and the batch's own data is used instead.
      return held && held.count > 0 ? held : undefined
    }
    for (const batch of snapshot.strokeBatches) {
      if (batch.space !== 'world3d') continue
      const held = heldBy(batch)
      const model = this.#addModel(batch, snapshot.worldMatrices)
      // A buffer of its own can't be told of the matrix, which has another place in each frame.
      if (held && model === 0) heldWorldStrokes.push(held)
      else this.#addStrokes(held ?? batch, model)
    }
    const worldStrokes = this.#usedStrokes
    for (const { strokeWriter } of snapshot.hudDrawLists) this.#addStrokes(strokeWriter, 0)
    for (const batch of snapshot.strokeBatches) {
      if (batch.space !== 'screen2d') continue
      const held = heldBy(batch)
      if (held) heldScreenStrokes.push(held)
      else this.#addStrokes(batch, 0)
    }

    // Held strokes need the uniforms and the matrices too, even when no segment was copied.
    if (this.#usedStrokes + heldWorldStrokes.length + heldScreenStrokes.length > 0) {
      this.#strokeFrame.set(snapshot.viewProjMatrix, STROKE_UNIFORMS.viewProj)
      this.#strokeFrame.set(viewport, STROKE_UNIFORMS.viewport)
      this.#queue.writeBuffer(this.#buffers.strokeFrame, 0, this.#strokeFrame)
      // Sends at least place 0, since `#usedModels` starts at 1.
      this.#send(this.#buffers.strokeModels, this.#models, this.#usedModels * MAT4_FLOATS)
      this.#send(this.#buffers.strokes, this.#strokes, this.#usedStrokes * STROKE_FLOATS)
    }
    const screenStrokes = this.#usedStrokes - worldStrokes
    return { worldStrokes, screenStrokes, heldWorldStrokes, heldScreenStrokes }
  }

  /** Gives the place of the batch's matrix; 0 when it has none, or no place is left. */
  #addModel({ entityId, modelMatrix }: StrokeBatch, worldMatrices: Float32Array): number {
    if (this.#usedModels >= STROKE_MODELS || (entityId === undefined && !modelMatrix)) return 0
    const at = (entityId ?? 0) * MAT4_FLOATS
    const matrix = entityId === undefined ? modelMatrix! : worldMatrices.subarray(at, at + MAT4_FLOATS)
    this.#models.set(matrix, this.#usedModels * MAT4_FLOATS)
    return this.#usedModels++
  }

  /**
   * Appends as many segments as still fit and drops the rest. The model index is written into the
   * frame's copy, so the batch's own data isn't changed. Model 0 leaves the index that came with
   * the data.
   */
  #addStrokes({ data, count }: { readonly data: Float32Array; readonly count: number }, model: number): void {
    const added = Math.min(count, this.#capacity.strokes - this.#usedStrokes)
    if (added <= 0) return
    const start = this.#usedStrokes * STROKE_FLOATS
    const end = start + added * STROKE_FLOATS
    this.#strokes.set(data.subarray(0, added * STROKE_FLOATS), start)
    if (model > 0) {
      for (let at = start + STROKE.modelIndex; at < end; at += STROKE_FLOATS) this.#strokes[at] = model
    }
    this.#usedStrokes += added
  }

  /**
   * Joins the quads of all lists in order, so the lists keep their order in the buffer. Once it is
   * full, `added` is 0 for those that follow. With no quads nothing is written, and the encoder
   * draws none.
   */
  #packQuads({ hudDrawLists }: FrameSnapshot, viewport: readonly number[]): number {
    let used = 0
    for (const { quadData, quadCount } of hudDrawLists) {
      const added = Math.min(quadCount, this.#capacity.quads - used)
      this.#quads.set(quadData.subarray(0, added * HUD_QUAD_FLOATS), used * HUD_QUAD_FLOATS)
      used += added
    }
    if (used === 0) return 0
    this.#hudFrame.set(viewport)
    this.#queue.writeBuffer(this.#buffers.hudFrame, 0, this.#hudFrame)
    this.#send(this.#buffers.quads, this.#quads, used * HUD_QUAD_FLOATS)
    return used
  }

  /**
   * Given a typed array, `writeBuffer` counts offset and size in elements, so `floats` isn't
   * turned into bytes.
   */
  #send(buffer: GPUBuffer, data: Float32Array<ArrayBuffer>, floats: number): void {
    if (floats > 0) this.#queue.writeBuffer(buffer, 0, data, 0, floats)
  }
}
