import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import { pickableEntityOf } from '../core/instanced-batch.ts'
import { MAT4_FLOATS, type Mat4, mat4LookAt, mat4MultiplyInto, mat4Perspective } from '../core/matrix.ts'
import type { Vec3 } from '../core/numbers.ts'
import type { Scene } from '../core/world.ts'

export interface Ray {
  readonly origin: Vec3
  /** Of the length 1. */
  readonly direction: Vec3
}

/** A box along the world's axes that stands for an entity, in place of its mesh. */
export interface PickBounds {
  readonly entityId: number
  readonly min: Vec3
  readonly max: Vec3
}

export interface RayHit {
  readonly entityId: number
  readonly distance: number
  readonly worldPos: Vec3
}

export interface RayCamera {
  readonly eye: Vec3
  readonly target: Vec3
  readonly up?: Vec3
  readonly fovYDegrees: number
  readonly near?: number
  readonly far?: number
}

type SeenFrame = Pick<FrameSnapshot, 'viewProjMatrix' | 'cameraEye'>

/**
 * All entities on the ray through a pixel, the nearest first. Geometry isn't looked at: an entity is the box that its
 * matrix makes of a unit cube, or its `bounds`.
 */
export function pickEntitiesAlongRay(
  source: Scene | FrameSnapshot | null,
  camera: SeenFrame | RayCamera | null,
  xPx: number,
  yPx: number,
  width: number,
  height: number,
  bounds: readonly PickBounds[] = [],
): RayHit[] {
  const snapshot = source && ('drawPackets' in source ? source : source.getLastSnapshot())
  const seenFrom = camera ?? snapshot
  const ray = seenFrom && screenPointToRay(seenFrom, xPx, yPx, width, height)
  if (!ray) return []

  const hits: RayHit[] = []
  const covered = new Set(bounds.map(({ entityId }) => entityId))
  const test = (entityId: number, min: Vec3, max: Vec3) => {
    const distance = rayAabbDistance(ray, min, max)
    if (distance !== null) hits.push({ entityId, distance, worldPos: pointAt(ray, distance) })
  }
  for (const { entityId, min, max } of bounds) test(entityId, min, max)
  for (const { entityId, matrixOffset } of snapshot?.drawPackets ?? []) {
    if (!covered.has(entityId)) test(entityId, ...aabbFromMatrix(snapshot!.worldMatrices, matrixOffset))
  }
  for (const { data, count, strideFloats } of snapshot?.instancedBatches ?? []) {
    for (let at = 0; at < count * strideFloats; at += strideFloats) {
      const entityId = pickableEntityOf(data, at)
      if (entityId >= 0 && !covered.has(entityId)) test(entityId, ...aabbFromMatrix(data, at))
    }
  }
  return hits.sort((a, b) => a.distance - b.distance)
}

/** The ray from the eye through a pixel, as a frame or a camera sees it. */
export function screenPointToRay(
  source: SeenFrame | RayCamera,
  xPx: number,
  yPx: number,
  width: number,
  height: number,
): Ray | null {
  if (!Number.isFinite(xPx) || !Number.isFinite(yPx) || !(width > 0) || !(height > 0)) return null
  const isFrame = 'viewProjMatrix' in source
  const inverse = new Float32Array(MAT4_FLOATS)
  if (!invertMat4(inverse, isFrame ? source.viewProjMatrix : viewProjOf(source, width / height))) return null
  const ndcX = (xPx / width) * 2 - 1
  const ndcY = 1 - (yPx / height) * 2
  const near = mat4TransformPointDivide(inverse, ndcX, ndcY, 0)
  const far = mat4TransformPointDivide(inverse, ndcX, ndcY, 1)
  if (!near || !far) return null
  const [dx, dy, dz] = [far[0] - near[0], far[1] - near[1], far[2] - near[2]]
  const length = Math.hypot(dx, dy, dz)
  if (length < 1e-8) return null
  const origin = isFrame ? source.cameraEye : source.eye
  return { origin, direction: [dx / length, dy / length, dz / length] }
}

/** Where the ray enters the box, or leaves it when it starts inside. */
export function rayAabbDistance({ origin, direction }: Ray, min: Vec3, max: Vec3): number | null {
  let enter = Number.NEGATIVE_INFINITY
  let leave = Number.POSITIVE_INFINITY
  for (const axis of [0, 1, 2] as const) {
    const speed = direction[axis]
    if (Math.abs(speed) < 1e-10) {
      if (origin[axis] < min[axis] || origin[axis] > max[axis]) return null
      continue
    }
    const a = (min[axis] - origin[axis]) / speed
    const b = (max[axis] - origin[axis]) / speed
    enter = Math.max(enter, Math.min(a, b))
    leave = Math.min(leave, Math.max(a, b))
    if (leave < enter) return null
  }
  if (leave < 0) return null
  return enter >= 0 ? enter : leave
}

/** The box around a unit cube that the matrix has moved. */
export function aabbFromMatrix(matrices: Float32Array, offset: number): readonly [min: Vec3, max: Vec3] {
  const half = (row: number) =>
    (Math.abs(matrices[offset + row]!) +
      Math.abs(matrices[offset + row + 4]!) +
      Math.abs(matrices[offset + row + 8]!)) /
    2
  const [hx, hy, hz] = [half(0), half(1), half(2)]
  const x = matrices[offset + 12]!
  const y = matrices[offset + 13]!
  const z = matrices[offset + 14]!
  return [
    [x - hx, y - hy, z - hz],
    [x + hx, y + hy, z + hz],
  ]
}

/** False, with `out` as it was, when there is no inverse. */
export function invertMat4(out: Mat4, m: Mat4): boolean {
  // Each row of the matrix with one of the identity behind it. What turns the one into the identity makes the inverse
  // of the other.
  const rows = [0, 1, 2, 3].map((r) => [...[0, 4, 8, 12].map((c) => m[r + c]!), ...[0, 1, 2, 3].map((c) => +(c === r))])
  let determinant = 1
  for (let column = 0; column < 4; column++) {
    const below = rows.slice(column).map((row) => Math.abs(row[column]!))
    const pivotAt = column + below.indexOf(Math.max(...below))
    const pivotRow = rows[pivotAt]
    const pivot = pivotRow?.[column] ?? Number.NaN
    determinant *= pivotAt === column ? pivot : -pivot
    if (!pivotRow || !Number.isFinite(determinant) || determinant === 0) return false
    rows[pivotAt] = rows[column]!
    rows[column] = pivotRow.map((value) => value / pivot)
    for (const [r, row] of rows.entries()) {
      if (r === column) continue
      const share = row[column]!
      rows[r] = row.map((value, i) => value - share * rows[column]![i]!)
    }
  }
  if (Math.abs(determinant) < 1e-12) return false
  rows.forEach((row, r) => {
    for (let c = 0; c < 4; c++) out[r + 4 * c] = row[4 + c]!
  })
  return true
}

/** The moved point, divided by its w. */
export function mat4TransformPointDivide(m: Mat4, x: number, y: number, z: number): Vec3 | null {
  const row = (r: number) => m[r]! * x + m[r + 4]! * y + m[r + 8]! * z + m[r + 12]!
  const w = row(3)
  if (!Number.isFinite(w) || Math.abs(w) < 1e-10) return null
  return [row(0) / w, row(1) / w, row(2) / w]
}

function viewProjOf({ eye, target, up, fovYDegrees, near = 0.1, far = 320 }: RayCamera, aspect: number): Mat4 {
  const view = mat4LookAt(new Float32Array(MAT4_FLOATS), eye, target, up)
  const projection = mat4Perspective(new Float32Array(MAT4_FLOATS), (fovYDegrees * Math.PI) / 180, aspect, near, far)
  mat4MultiplyInto(projection, 0, projection, 0, view, 0)
  return projection
}

const pointAt = ({ origin, direction }: Ray, distance: number): Vec3 => [
  origin[0] + direction[0] * distance,
  origin[1] + direction[1] * distance,
  origin[2] + direction[2] * distance,
]
