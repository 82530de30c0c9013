import type { Vec3 } from './numbers.ts'

// A matrix is 16 floats, column by column: row r of column c stands at 4c + r, the translation at 12 to 14. Points are
// multiplied on its right. It may lie anywhere in a longer array, hence the offsets. The world is right-handed with +Y
// up; the camera looks along its −Z; what it shows has a depth from 0 (near) to 1 (far).

export type Mat4 = Float32Array

export const MAT4_FLOATS = 16

const DEFAULT_UP: Vec3 = [0, 1, 0]

export function mat4Identity(out: Mat4 = new Float32Array(MAT4_FLOATS), offset = 0): Mat4 {
  out.fill(0, offset, offset + MAT4_FLOATS)
  out[offset] = out[offset + 5] = out[offset + 10] = out[offset + 15] = 1
  return out
}

/** `out` = `a` × `b`. It may be either of them. */
export function mat4MultiplyInto(out: Mat4, at: number, a: Mat4, aAt: number, b: Mat4, bAt: number): void {
  const a0 = a[aAt]!
  const a1 = a[aAt + 1]!
  const a2 = a[aAt + 2]!
  const a3 = a[aAt + 3]!
  const a4 = a[aAt + 4]!
  const a5 = a[aAt + 5]!
  const a6 = a[aAt + 6]!
  const a7 = a[aAt + 7]!
  const a8 = a[aAt + 8]!
  const a9 = a[aAt + 9]!
  const a10 = a[aAt + 10]!
  const a11 = a[aAt + 11]!
  const a12 = a[aAt + 12]!
  const a13 = a[aAt + 13]!
  const a14 = a[aAt + 14]!
  const a15 = a[aAt + 15]!
  for (let column = 0; column < MAT4_FLOATS; column += 4) {
    const b0 = b[bAt + column]!
    const b1 = b[bAt + column + 1]!
    const b2 = b[bAt + column + 2]!
    const b3 = b[bAt + column + 3]!
    out[at + column] = a0 * b0 + a4 * b1 + a8 * b2 + a12 * b3
    out[at + column + 1] = a1 * b0 + a5 * b1 + a9 * b2 + a13 * b3
    out[at + column + 2] = a2 * b0 + a6 * b1 + a10 * b2 + a14 * b3
    out[at + column + 3] = a3 * b0 + a7 * b1 + a11 * b2 + a15 * b3
  }
}

/** The view from `eye` to `target`; the identity when they are the same. */
export function mat4LookAt(out: Mat4, eye: Vec3, target: Vec3, up: Vec3 = DEFAULT_UP): Mat4 {
  let zx = eye[0] - target[0]
  let zy = eye[1] - target[1]
  let zz = eye[2] - target[2]
  const distance = Math.hypot(zx, zy, zz)
  if (distance < 1e-8) return mat4Identity(out)
  zx /= distance
  zy /= distance
  zz /= distance

  let xx = up[1] * zz - up[2] * zy
  let xy = up[2] * zx - up[0] * zz
  let xz = up[0] * zy - up[1] * zx
  const width = Math.hypot(xx, xy, xz)
  if (width < 1e-8) {
    // Straight up or down: no direction is "up" in the picture, so the world's X points right.
    xx = 1
    xy = xz = 0
  } else {
    xx /= width
    xy /= width
    xz /= width
  }
  const yx = zy * xz - zz * xy
  const yy = zz * xx - zx * xz
  const yz = zx * xy - zy * xx

  out[0] = xx
  out[1] = yx
  out[2] = zx
  out[3] = 0
  out[4] = xy
  out[5] = yy
  out[6] = zy
  out[7] = 0
  out[8] = xz
  out[9] = yz
  out[10] = zz
  out[11] = 0
  out[12] = -(xx * eye[0] + xy * eye[1] + xz * eye[2])
  out[13] = -(yx * eye[0] + yy * eye[1] + yz * eye[2])
  out[14] = -(zx * eye[0] + zy * eye[1] + zz * eye[2])
  out[15] = 1
  return out
}

/** `fovY` is the whole angle between the upper and the lower edge, in radians. */
export function mat4Perspective(out: Mat4, fovY: number, aspect: number, near: number, far: number): Mat4 {
  const f = 1 / Math.tan(fovY / 2)
  out.fill(0, 0, MAT4_FLOATS)
  out[0] = f / aspect
  out[5] = f
  out[10] = far / (near - far)
  out[11] = -1
  out[14] = (near * far) / (near - far)
  return out
}

/** Translation × rotation × scale. The angles are radians, applied about X, then Y, then Z. */
export function mat4FromTrs(
  out: Mat4,
  at: number,
  tx: number,
  ty: number,
  tz: number,
  rx: number,
  ry: number,
  rz: number,
  sx: number,
  sy: number,
  sz: number,
): void {
  if (rx === 0 && ry === 0 && rz === 0) {
    // Most pieces of a scene are never turned, and sines are what this function spends its time on.
    out[at] = sx
    out[at + 1] = 0
    out[at + 2] = 0
    out[at + 4] = 0
    out[at + 5] = sy
    out[at + 6] = 0
    out[at + 8] = 0
    out[at + 9] = 0
    out[at + 10] = sz
  } else {
    const cosX = Math.cos(rx)
    const sinX = Math.sin(rx)
    const cosY = Math.cos(ry)
    const sinY = Math.sin(ry)
    const cosZ = Math.cos(rz)
    const sinZ = Math.sin(rz)
    out[at] = cosY * cosZ * sx
    out[at + 1] = cosY * sinZ * sx
    out[at + 2] = -sinY * sx
    out[at + 4] = (sinX * sinY * cosZ - cosX * sinZ) * sy
    out[at + 5] = (sinX * sinY * sinZ + cosX * cosZ) * sy
    out[at + 6] = sinX * cosY * sy
    out[at + 8] = (cosX * sinY * cosZ + sinX * sinZ) * sz
    out[at + 9] = (cosX * sinY * sinZ - sinX * cosZ) * sz
    out[at + 10] = cosX * cosY * sz
  }
  out[at + 3] = 0
  out[at + 7] = 0
  out[at + 11] = 0
  out[at + 12] = tx
  out[at + 13] = ty
  out[at + 14] = tz
  out[at + 15] = 1
}

/** `v` with the length 1; up, when it has none. */
export function normalizeVec3(v: Vec3): Vec3 {
  const length = Math.hypot(v[0], v[1], v[2])
  return length < 1e-8 ? [0, 1, 0] : [v[0] / length, v[1] / length, v[2] / length]
}

/** Writes the three coordinates of the moved point, not divided by w. */
export function mat4TransformPoint(
  out: Float32Array,
  at: number,
  m: Mat4,
  mAt: number,
  x: number,
  y: number,
  z: number,
): void {
  out[at] = m[mAt]! * x + m[mAt + 4]! * y + m[mAt + 8]! * z + m[mAt + 12]!
  out[at + 1] = m[mAt + 1]! * x + m[mAt + 5]! * y + m[mAt + 9]! * z + m[mAt + 13]!
  out[at + 2] = m[mAt + 2]! * x + m[mAt + 6]! * y + m[mAt + 10]! * z + m[mAt + 14]!
}

export interface ScreenPoint {
  /** Pixels from the top left corner. */
  readonly x: number
  readonly y: number
  /** From −1 to 1 where the picture is, `ndcY` upwards, the depth from 0 to 1. */
  readonly ndcX: number
  readonly ndcY: number
  readonly ndcZ: number
  readonly clipW: number
  /** Between the near and the far end of what the camera shows. */
  readonly inFront: boolean
  /** And within the picture. */
  readonly visible: boolean
}

/** Where a point of the world appears in a picture of this size. */
export function projectToScreen(point: Vec3, viewProj: Mat4, width: number, height: number): ScreenPoint {
  const [x, y, z] = point
  const row = (r: number) => viewProj[r]! * x + viewProj[r + 4]! * y + viewProj[r + 8]! * z + viewProj[r + 12]!
  const clipW = row(3)
  if (!(clipW > 0.00001)) {
    return { x: 0, y: 0, ndcX: 0, ndcY: 0, ndcZ: -1, clipW, inFront: false, visible: false }
  }
  const ndcX = row(0) / clipW
  const ndcY = row(1) / clipW
  const ndcZ = row(2) / clipW
  const inFront = ndcZ >= 0 && ndcZ <= 1
  return {
    x: (ndcX * 0.5 + 0.5) * width,
    y: (0.5 - ndcY * 0.5) * height,
    ndcX,
    ndcY,
    ndcZ,
    clipW,
    inFront,
    visible: inFront && Math.abs(ndcX) <= 1 && Math.abs(ndcY) <= 1,
  }
}
