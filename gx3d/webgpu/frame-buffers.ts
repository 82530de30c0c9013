/*
 * Sets up what frames are written into: uniform and storage buffers, two textures, a sampler and
 * the bind groups that tie them to the layouts of the programs. The capacity is worked out from
 * the options first and then fixes the size of the storage buffers. Buffers and textures are taken
 * from the memory budget, so the whole set-up fails with the first one that finds no room. Bind
 * groups come last, since they refer to buffers that must exist by then.
 */
import { Effect } from 'effect'
import type { WebGpuBackendOptions } from '../core/backend.ts'
import { HUD_QUAD_FLOATS, MAX_HUD_QUADS } from '../core/hud-draw-list.ts'
import { INSTANCE_FLOATS } from '../core/instanced-batch.ts'
import { MAT4_FLOATS } from '../core/matrix.ts'
import { clampInt } from '../core/numbers.ts'
import { MAX_STROKE_SEGMENTS } from '../core/stroke-buffer.ts'
import { STROKE_FLOATS } from '../core/strokes.ts'
import { getGlyphAtlas } from '../text/glyph-atlas.ts'
import { BUFFER_USE, type GpuMemory, TEXTURE_USE } from './gpu-memory.ts'
import {
  BLOOM_BLUR_UNIFORMS,
  BLOOM_EXTRACT_UNIFORMS,
  FRAME_UNIFORMS,
  GRID_PLANE_UNIFORMS,
  HUD_UNIFORMS,
  OBJECT_UNIFORMS,
  PICK_FRAME_UNIFORMS,
  PICK_OBJECT_UNIFORMS,
  STROKE_MODELS,
  STROKE_UNIFORMS,
  TONEMAP_UNIFORMS,
} from './layouts.ts'
import { bindGroup, HDR_FORMAT, type Programs } from './programs.ts'

/** How much a frame can hold. What exceeds it isn't drawn. */
export interface FrameCapacity {
  readonly objects: number
  readonly strokes: number
  /** Of batches without a buffer of their own. */
  readonly instances: number
  readonly quads: number
  readonly picks: number
}

/**
 * Fills in defaults and keeps each limit within its range: a `maxHudQuads` of 10 becomes 64.
 * `picks` follows from two other limits, so without options 1024 objects and 2048 instances give
 * room for 2048 picks.
 */
export function frameCapacity(options: WebGpuBackendOptions): FrameCapacity {
  const objects = clampInt(options.maxObjects ?? 1024, 1, Number.MAX_SAFE_INTEGER)
  const instances = clampInt(options.maxDynamicInstances ?? 2048, 64, Number.MAX_SAFE_INTEGER)
  return {
    objects,
    instances,
    strokes: clampInt(options.maxStrokeSegments ?? 8192, 64, MAX_STROKE_SEGMENTS),
    quads: clampInt(options.maxHudQuads ?? 2048, 64, MAX_HUD_QUADS),
    picks: Math.max(objects, instances),
  }
}

/** Each pass that blurs needs its own: all writes of a frame reach the card before its passes run. */
const BLUR_PASSES = 8

/**
 * Taken from the function's result, so a buffer added there appears here by itself.
 */
export type FrameBuffers = Effect.Success<ReturnType<typeof makeFrameBuffers>>

/** What the frames are filled into, and what binds it to the programs. */
export const makeFrameBuffers = Effect.fnUntraced(function* (
  device: GPUDevice,
  memory: GpuMemory,
  { layouts }: Programs,
  capacity: FrameCapacity,
  atlas = getGlyphAtlas(),
) {
  // `copyDst` is what allows `writeBuffer` to fill the buffer later. Without it each write would
  // be a validation error.
  const uniform = (label: string, { bytes }: { readonly bytes: number }) =>
    memory.buffer(label, bytes, BUFFER_USE.uniform | BUFFER_USE.copyDst)
  const storage = (label: string, bytes: number) => memory.buffer(label, bytes, BUFFER_USE.storage | BUFFER_USE.copyDst)
  // Makes a texture and fills it at once. Rows must follow each other without padding, because the
  // row length is the byte length divided by the height. `writeTexture` doesn't ask for rows
  // aligned to 256 bytes, as copies from a buffer do.
  const picture = Effect.fnUntraced(function* (
    label: string,
    width: number,
    height: number,
    format: GPUTextureFormat,
    pixels: Uint8ClampedArray<ArrayBuffer> | Uint16Array<ArrayBuffer>,
  ) {
    const usage = TEXTURE_USE.binding | TEXTURE_USE.copyDst
    // One plan gives one texture, which is why the result can be used without a check.
    const [texture] = yield* memory.take(label, [memory.planTexture(label, width, height, format, usage)])
    device.queue.writeTexture({ texture: texture! }, pixels, { bytesPerRow: pixels.byteLength / height }, [
      width,
      height,
    ])
    return texture!.createView()
  })

  const sampler = device.createSampler({
    label: 'gx3d.linear-sampler',
    magFilter: 'linear',
    minFilter: 'linear',
    mipmapFilter: 'linear',
  })
  // One black, opaque pixel of four half floats, 8 bytes in all. `HALF_ONE` is declared further
  // down, which works because it is read only when this runs, after the module has loaded. Its
  // value is the exponent 15 shifted left by 10 bits: 15 * 1024 = 15360.
  const black = yield* picture('gx3d.dummy-black', 1, 1, HDR_FORMAT, new Uint16Array([0, 0, 0, HALF_ONE]))
  const letters = yield* picture('gx3d.hud-glyph-atlas', atlas.width, atlas.height, 'rgba8unorm', atlas.pixels)

  const frame = yield* uniform('gx3d.frame-uniforms', FRAME_UNIFORMS)
  // The packer's array is sized by the same product, so a full frame of objects fits exactly.
  const objects = yield* storage('gx3d.object-storage', capacity.objects * OBJECT_UNIFORMS.bytes)
  // Counted in floats, so times 4 for bytes.
  const instances = yield* storage('gx3d.dynamic-instances', capacity.instances * INSTANCE_FLOATS * 4)
  const grid = yield* uniform('gx3d.grid-uniforms', GRID_PLANE_UNIFORMS)
  const strokeFrame = yield* uniform('gx3d.stroke-uniforms', STROKE_UNIFORMS)
  const strokeModels = yield* storage('gx3d.stroke-models', STROKE_MODELS * MAT4_FLOATS * 4)
  const strokes = yield* storage('gx3d.dynamic-strokes', capacity.strokes * STROKE_FLOATS * 4)
  const hudFrame = yield* uniform('gx3d.hud-uniforms', HUD_UNIFORMS)
  const quads = yield* storage('gx3d.hud-quads', capacity.quads * HUD_QUAD_FLOATS * 4)
  const pickFrame = yield* uniform('gx3d.pick-frame-uniforms', PICK_FRAME_UNIFORMS)
  const picks = yield* storage('gx3d.pick-objects', capacity.picks * PICK_OBJECT_UNIFORMS.bytes)
  const bloomExtract = yield* uniform('gx3d.bloom-extract-uniforms', BLOOM_EXTRACT_UNIFORMS)
  // Made one after another; the first that doesn't fit ends the whole set-up.
  const blurs = yield* Effect.all(
    Array.from({ length: BLUR_PASSES }, (_, i) => uniform(`gx3d.bloom-blur-u.${i}`, BLOOM_BLUR_UNIFORMS)),
  )
  const tonemap = yield* uniform('gx3d.tonemap-uniforms', TONEMAP_UNIFORMS)

  // Objects and instances share the mesh layout and the frame uniforms; only their second buffer
  // differs. Bind groups refer to the buffers and don't copy them, so new contents need no new
  // group, but a replaced buffer would.
  return {
    frame,
    objects,
    instances,
    grid,
    strokeFrame,
    strokeModels,
    strokes,
    hudFrame,
    quads,
    pickFrame,
    picks,
    bloomExtract,
    blurs,
    tonemap,
    black,
    sampler,
    bindings: {
      objects: bindGroup(device, 'gx3d.objects.bg', layouts.mesh, frame, objects),
      instances: bindGroup(device, 'gx3d.instanced.dynamic.bg', layouts.mesh, frame, instances),
      grid: bindGroup(device, 'gx3d.grid.bg', layouts.grid, grid),
      strokes: bindGroup(device, 'gx3d.stroke.dynamic.bg', layouts.strokes, strokeFrame, strokeModels, strokes),
      quads: bindGroup(device, 'gx3d.hud-quad.bindGroup', layouts.hudQuads, hudFrame, quads, letters, sampler),
      picks: bindGroup(device, 'gx3d.pick-id.bindGroup', layouts.mesh, pickFrame, picks),
    },
  }
})

/** The number 1 as a half float. */
const HALF_ONE = 15360
