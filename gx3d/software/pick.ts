/*
 * Answers which entity lies under a point by testing triangles on the processor at that one pixel.
 * It projects with the same helpers and near limit as the mesh rasterizer and goes through
 * entities first, then batches. One nearest depth is shared by the whole search, so a mesh
 * replaces the find just when it is closer.
 */
import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import { type Geometry, VERTEX_FLOATS } from '../core/geometry.ts'
import { pickableEntityOf } from '../core/instanced-batch.ts'
import { MAT4_FLOATS, mat4MultiplyInto } from '../core/matrix.ts'
import { NEAREST_W } from './mesh-rasterizer.ts'
import { toColumn, toRow } from './pixel-buffers.ts'

/** What a backend's instance buffer holds. */
export interface InstanceMirror {
  readonly data: Float32Array
  readonly strideFloats: number
}

/** The entity that a frame shows at a pixel, found without drawing it: for a backend whose picture of ids can't be read. */
export function pickEntitySoftware(
  width: number,
  height: number,
  x: number,
  y: number,
  snapshot: FrameSnapshot | null,
  geometries: ReadonlyMap<number, Pick<Geometry, 'vertices' | 'indices'>>,
  mirrors?: ReadonlyMap<number, InstanceMirror>,
): number | null {
  // The comparisons are negated as a whole so that NaN also gives null. The right and bottom edges
  // are already outside.
  if (!snapshot || !(x >= 0 && y >= 0 && x < width && y < height)) return null
  const transform = new Float32Array(MAT4_FLOATS)
  // Starts at the far depth, as the depth buffer does, so whatever lies at 1 or beyond is not
  // found.
  let nearest = 1
  let found: number | null = null
  const look = (geometryId: number, entityId: number, matrices: Float32Array, offset: number) => {
    const geometry = geometries.get(geometryId)
    if (!geometry) return
    mat4MultiplyInto(transform, 0, snapshot.viewProjMatrix, 0, matrices, offset)
    // Tests the middle of the pixel, as drawing does: an x of 12.7 becomes 12.5.
    const depth = depthAt(geometry, transform, width, height, Math.floor(x) + 0.5, Math.floor(y) + 0.5, nearest)
    // On equal depth the earlier mesh stays, which matches the order and depth test of drawing.
    if (depth >= nearest) return
    nearest = depth
    found = entityId
  }

  for (const { geometryHandleId, entityId, matrixOffset } of snapshot.drawPackets) {
    look(geometryHandleId, entityId, snapshot.worldMatrices, matrixOffset)
  }
  for (const batch of snapshot.instancedBatches) {
    // A mirror is preferred because it has what the backend's buffer holds; without one, the
    // batch's own data is searched.
    const { data, strideFloats } = mirrors?.get(batch.gpuBufferHandleId ?? 0) ?? batch
    for (let at = 0; at < batch.count * strideFloats; at += strideFloats) {
      const entityId = pickableEntityOf(data, at)
      // Instances with a negative id are passed over entirely, so they don't block what lies
      // behind them.
      if (entityId >= 0) look(batch.geometryHandleId, entityId, data, at)
    }
  }
  return found
}

/** How deep the nearest triangle lies there that faces the camera; `otherwise`, when none is nearer. */
function depthAt(
  { vertices, indices }: Pick<Geometry, 'vertices' | 'indices'>,
  m: Float32Array,
  width: number,
  height: number,
  px: number,
  py: number,
  otherwise: number,
): number {
  const place = (index: number) => {
    const at = index * VERTEX_FLOATS
    const [x, y, z] = [vertices[at]!, vertices[at + 1]!, vertices[at + 2]!]
    // Matrices are stored column by column, so the numbers of one row are four apart.
    const row = (r: number) => m[r]! * x + m[r + 4]! * y + m[r + 8]! * z + m[r + 12]!
    const w = row(3)
    // False for a corner too near or behind the camera, where dividing by w would give a useless
    // place. One such corner drops the triangle.
    return w > NEAREST_W && { x: toColumn(row(0) / w, width), y: toRow(row(1) / w, height), z: row(2) / w }
  }
  let nearest = otherwise
  for (let i = 0; i + 2 < indices.length; i += 3) {
    const [a, b, c] = [place(indices[i]!), place(indices[i + 1]!), place(indices[i + 2]!)]
    if (!a || !b || !c) continue
    const area = (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)
    // Negative means facing the camera, as in the mesh rasterizer. Zero and NaN are dropped too,
    // which keeps the divisions below valid.
    if (!(area < 0)) continue
    // The shares of the corners add up to 1. For a (0, 0), b (0, 10) and c (10, 0) the area is
    // -100, and the point (2, 2) gets 0.6, 0.2 and 0.2.
    const ofA = ((b.x - px) * (c.y - py) - (b.y - py) * (c.x - px)) / area
    const ofB = ((c.x - px) * (a.y - py) - (c.y - py) * (a.x - px)) / area
    const ofC = 1 - ofA - ofB
    const z = ofA * a.z + ofB * b.z + ofC * c.z
    // A share of 0 lies on an edge and counts as inside, so there is no gap between neighbouring
    // triangles.
    if (ofA >= 0 && ofB >= 0 && ofC >= 0 && z >= 0 && z < nearest) nearest = z
  }
  return nearest
}
