/*
 * Answers which entity lies under a pixel by drawing the remembered frame again with numbers in
 * place of colours. `pick` packs one record per mesh or instance into an array whose bytes are
 * seen both as floats and as integers, uploads it, draws through a one-pixel scissor and waits for
 * the card to hand back the number. Numbers are the entity's id plus one, so that 0 can mean
 * nothing. When the records don't fit or the targets get no memory, the processor does the search,
 * and the result's `method` tells which way was taken.
 */
import { Effect } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import type { PickResult } from '../core/backend.ts'
import { PickingError } from '../core/errors.ts'
import { type FrameSnapshot, runCustomRenderPasses } from '../core/frame-snapshot.ts'
import { INSTANCE } from '../core/instanced-batch.ts'
import { MAT4_FLOATS } from '../core/matrix.ts'
import { pickEntitySoftware } from '../software/pick.ts'
import type { FrameBuffers, FrameCapacity } from './frame-buffers.ts'
import { bindGeometry } from './frame-encoder.ts'
import type { HeldGeometry, HeldResources } from './held-resources.ts'
import { PICK_OBJECT_UNIFORMS } from './layouts.ts'
import type { Programs } from './programs.ts'
import type { PickTargets, RenderTargets } from './render-targets.ts'

interface PickDraw {
  readonly geometry: HeldGeometry
  /**
   * Index of the first record, handed to the draw as its first instance. Two meshes and a batch of
   * three give 0, 1 and 2, with counts 1, 1 and 3.
   */
  readonly first: number
  readonly count: number
}

const RECORD_FLOATS = PICK_OBJECT_UNIFORMS.bytes / 4

/** Draws the meshes of a frame once more, each pixel with the number of its entity, and reads the one that is asked for. */
export class EntityPicker {
  readonly #device: GPUDevice
  readonly #programs: Programs
  readonly #buffers: FrameBuffers
  readonly #held: HeldResources
  readonly #targets: RenderTargets
  readonly #capacity: number
  readonly #floats: Float32Array<ArrayBuffer>
  /** The same bytes as whole numbers. */
  readonly #integers: Uint32Array<ArrayBuffer>

  constructor(
    device: GPUDevice,
    programs: Programs,
    buffers: FrameBuffers,
    held: HeldResources,
    targets: RenderTargets,
    { picks }: FrameCapacity,
  ) {
    this.#device = device
    this.#programs = programs
    this.#buffers = buffers
    this.#held = held
    this.#targets = targets
    this.#capacity = picks
    this.#floats = new Float32Array(picks * RECORD_FLOATS)
    // Shares the memory of the floats, so a record can hold a matrix and exact integers side by
    // side, and one upload carries both.
    this.#integers = new Uint32Array(this.#floats.buffer)
  }

  pick(snapshot: FrameSnapshot | null, x: number, y: number): Effect.Effect<PickResult, PickingError> {
    const { width, height } = this.#targets
    const found = (method: PickResult['method'], entityId: number | null): PickResult => {
      return { entityId, xPx: x, yPx: y, backend: 'webgpu', method }
    }
    // The far edges are outside: in a picture 100 wide, 99.9 is the last column and 100 is a miss.
    // The scissor relies on this, since it must lie within the target.
    const isInside = x >= 0 && y >= 0 && x < width && y < height
    if (!snapshot || !isInside) return Effect.succeed(found('gpu-r32uint', null))
    const draws = this.#pack(snapshot)
    // Wrapped in an effect, so this search costs nothing unless one of the two fallbacks below is
    // taken.
    const onProcessor = Effect.sync(() => {
      const { geometries, instanceBuffers } = this.#held
      return found('cpu-projection', pickEntitySoftware(width, height, x, y, snapshot, geometries, instanceBuffers))
    })
    if (!draws) return onProcessor
    return this.#targets.forPicking().pipe(
      Effect.matchEffect({
        onFailure: () => onProcessor,
        onSuccess: (targets) => {
          this.#draw(snapshot, draws, targets, Math.floor(x), Math.floor(y))
          // Undoes the shift made in packing: 8 is entity 7, and 0, the cleared value, is no
          // entity.
          return Effect.map(readNumber(targets.readback), (id) => found('gpu-r32uint', id === 0 ? null : id - 1))
        },
      }),
    )
  }

  /** Nothing, when there are more meshes than fit. */
  #pack({ drawPackets, worldMatrices, instancedBatches }: FrameSnapshot): PickDraw[] | null {
    const draws: PickDraw[] = []
    let used = 0
    const add = (matrices: Float32Array, offset: number, id: number, flags: number) => {
      // Records lie end to end: record 2 starts at float 2 × `RECORD_FLOATS`.
      const at = used++ * RECORD_FLOATS
      for (let i = 0; i < MAT4_FLOATS; i++) this.#floats[at + i] = matrices[offset + i]!
      this.#integers[at + PICK_OBJECT_UNIFORMS.idAndFlags] = id
      this.#integers[at + PICK_OBJECT_UNIFORMS.idAndFlags + 1] = flags
    }
    for (const { geometryHandleId, entityId, matrixOffset } of drawPackets) {
      const geometry = this.#held.geometries.get(geometryHandleId)
      // A geometry whose scope has closed is no longer held, so its meshes are passed over.
      if (!geometry) continue
      if (used >= this.#capacity) return null
      // Must come before `add`, which moves `used` on to the next record.
      draws.push({ geometry, first: used, count: 1 })
      add(worldMatrices, matrixOffset, entityId + 1, 0)
    }
    for (const batch of instancedBatches) {
      const geometry = this.#held.geometries.get(batch.geometryHandleId)
      if (!geometry) continue
      // Handles start at 1, so 0 finds nothing and a batch without a buffer of its own, or with
      // one already released, is read from its own data.
      const { data, strideFloats, capacity } = this.#held.instanceBuffers.get(batch.gpuBufferHandleId ?? 0) ?? batch
      // A count above the capacity would read beyond the data.
      const count = Math.min(batch.count, capacity)
      if (used + count > this.#capacity) return null
      draws.push({ geometry, first: used, count })
      for (let at = 0; at < count * strideFloats; at += strideFloats) {
        // Instance data are floats, hence the rounding. Entity -1 becomes 0 and is read back as
        // nothing.
        const id = Math.max(0, Math.round(data[at + INSTANCE.entityId]!) + 1)
        add(data, at, id, Math.round(data[at + INSTANCE.stateFlags]!))
      }
    }
    // Only the records in use are uploaded. An early return above leaves the card's buffer
    // untouched.
    this.#device.queue.writeBuffer(this.#buffers.picks, 0, this.#floats, 0, used * RECORD_FLOATS)
    return draws
  }

  #draw(snapshot: FrameSnapshot, draws: readonly PickDraw[], { ids, readback }: PickTargets, x: number, y: number) {
    const { width, height, depth } = this.#targets
    // The camera of the remembered snapshot, so the pick matches the picture even if the world has
    // moved on.
    this.#device.queue.writeBuffer(this.#buffers.pickFrame, 0, snapshot.viewProjMatrix)
    const encoder = this.#device.createCommandEncoder({ label: 'gx3d.pick-pass' })
    const pass = encoder.beginRenderPass({
      label: 'gx3d.pick-r32uint-pass',
      colorAttachments: [{ view: ids.createView(), loadOp: 'clear', storeOp: 'store', clearValue: [0, 0, 0, 0] }],
      depthStencilAttachment: { view: depth, depthLoadOp: 'clear', depthStoreOp: 'store', depthClearValue: 1 },
    })
    pass.setScissorRect(x, y, 1, 1) // nobody looks at the other pixels
    pass.setPipeline(this.#programs.pick)
    pass.setBindGroup(0, this.#buffers.bindings.picks)
    for (const { geometry, first, count } of draws) {
      bindGeometry(pass, geometry)
      pass.drawIndexed(geometry.handle.indexCount, count, 0, 0, first)
    }
    // Custom passes draw into the same target before the pass ends, so they can put in numbers of
    // their own, under the same scissor and depth test.
    runCustomRenderPasses(snapshot, 'pick', 'webgpu', width, height, pass, this.#device)
    pass.end()
    // WebGPU wants the row length in multiples of 256 bytes, though only the 4 bytes of one pixel
    // are copied.
    encoder.copyTextureToBuffer({ texture: ids, origin: [x, y] }, { buffer: readback, bytesPerRow: 256 }, [1, 1])
    this.#device.queue.submit([encoder.finish()])
  }
}

/** Fails when the buffer is gone before the card has written it: the scene was closed, or has another size. */
const readNumber = (buffer: GPUBuffer): Effect.Effect<number, PickingError> =>
  Effect.tryPromise({
    try: async () => {
      // Resolves only after the card has finished the submitted work that uses the buffer, so the
      // copy is complete.
      await buffer.mapAsync(GPUMapMode.READ, 0, 4)
      // The number is taken out before `unmap`, which detaches the mapped memory and would leave
      // the array empty.
      const [value = 0] = new Uint32Array(buffer.getMappedRange(0, 4))
      buffer.unmap()
      return value
    },
    catch: (error) => new PickingError({ backend: 'webgpu', reason: `GPU pick readback failed: ${messageOf(error)}` }),
  })
