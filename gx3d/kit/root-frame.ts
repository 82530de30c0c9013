/*
 * Turns a position, rotation and scale into a frame that carries a piece's own coordinates into
 * the world, for instance matrices as well as for the ends of strokes. The root matrix is built
 * once; later calls either add the origin, when the piece is only moved, or go through that
 * matrix. Both ways must give the same result, so a change to one needs the matching change to the
 * other.
 */
import { MAT4_FLOATS, type Mat4, mat4FromTrs, mat4MultiplyInto, mat4TransformPoint } from '../core/matrix.ts'
import type { Vec3 } from '../core/numbers.ts'
import type { StrokeBuffer } from '../core/stroke-buffer.ts'
import { DEFAULT_DASH_PERIOD_PX, STROKE, STROKE_FLOATS } from '../core/strokes.ts'

/** Where a piece of the scene stands. It puts the piece's own places into the world. */
export interface RootFrame {
  /**
   * Filled when the frame is made. A frame that is only moved doesn't read it afterwards, so
   * writing into it later would shift turned or scaled pieces and leave the others where they are.
   */
  readonly rootMat: Mat4
  /** Room for one matrix of the piece. */
  readonly localMat: Mat4
  /** The piece is only moved, neither turned nor scaled. */
  readonly isIdentityRotScale: boolean
  readonly ox: number
  readonly oy: number
  readonly oz: number
  /** Writes the world matrix of a place within the piece. */
  writeInstanceMatrix(
    out: Float32Array,
    offset: number,
    lx: number,
    ly: number,
    lz: number,
    rx: number,
    ry: number,
    rz: number,
    sx: number,
    sy: number,
    sz: number,
  ): void
  transformPoint(out: Float32Array, offset: number, x: number, y: number, z: number): void
  /**
   * Appends a segment of the world; false when the buffer is full. `mode` is one of `STROKE_MODE_CODE`. The caller marks
   * the buffer as changed when all are written.
   */
  pushStroke3d(
    strokes: StrokeBuffer,
    ax: number,
    ay: number,
    az: number,
    bx: number,
    by: number,
    bz: number,
    r: number,
    g: number,
    b: number,
    a: number,
    corePx: number,
    glowPx: number,
    lightA: number,
    lightB: number,
    mode: number,
    pulsePhase?: number,
    dashPeriodPx?: number,
    featherPx?: number,
  ): boolean
}

export function makeRootFrame(
  position: Vec3 = [0, 0, 0],
  rotation: Vec3 = [0, 0, 0],
  scale: Vec3 = [1, 1, 1],
): RootFrame {
  const [ox, oy, oz] = position
  const rootMat = new Float32Array(MAT4_FLOATS)
  const localMat = new Float32Array(MAT4_FLOATS)
  // The comparison is exact: a full turn of 2π isn't 0, so such a frame goes through the matrix.
  const isIdentityRotScale = rotation.every((angle) => angle === 0) && scale.every((factor) => factor === 1)
  mat4FromTrs(rootMat, 0, ox, oy, oz, ...rotation, ...scale)

  const transformPoint: RootFrame['transformPoint'] = (out, offset, x, y, z) => {
    if (!isIdentityRotScale) return mat4TransformPoint(out, offset, rootMat, 0, x, y, z)
    out[offset] = ox + x
    out[offset + 1] = oy + y
    out[offset + 2] = oz + z
  }

  return {
    rootMat,
    localMat,
    isIdentityRotScale,
    ox,
    oy,
    oz,
    transformPoint,
    writeInstanceMatrix(out, offset, lx, ly, lz, rx, ry, rz, sx, sy, sz) {
      if (isIdentityRotScale) {
        mat4FromTrs(out, offset, ox + lx, oy + ly, oz + lz, rx, ry, rz, sx, sy, sz)
      } else {
        // localMat is scratch space that the next such call overwrites. The root matrix stands on
        // the left of the product, so the instance's own turn and scale act before those of the
        // piece.
        mat4FromTrs(localMat, 0, lx, ly, lz, rx, ry, rz, sx, sy, sz)
        mat4MultiplyInto(out, offset, rootMat, 0, localMat, 0)
      }
    },
    pushStroke3d(
      strokes,
      ax,
      ay,
      az,
      bx,
      by,
      bz,
      r,
      g,
      b,
      a,
      corePx,
      glowPx,
      lightA,
      lightB,
      mode,
      pulsePhase = 0,
      dashPeriodPx = DEFAULT_DASH_PERIOD_PX,
      featherPx = 0,
    ) {
      const { count, data } = strokes
      // Checked before anything is written, so a full buffer keeps its segments and its count.
      if (count >= strokes.capacity) return false
      // The count is also the index of the new segment: with 3 held, it starts at 3 *
      // STROKE_FLOATS, and the count then becomes 4.
      const at = count * STROKE_FLOATS
      transformPoint(data, at + STROKE.ax, ax, ay, az)
      transformPoint(data, at + STROKE.bx, bx, by, bz)
      data[at + STROKE.corePx] = corePx
      data[at + STROKE.glowPx] = glowPx
      data[at + STROKE.red] = r
      data[at + STROKE.green] = g
      data[at + STROKE.blue] = b
      data[at + STROKE.alpha] = a
      data[at + STROKE.lightA] = lightA
      data[at + STROKE.lightB] = lightB
      data[at + STROKE.mode] = mode
      data[at + STROKE.pulsePhase] = pulsePhase
      data[at + STROKE.dashPeriodPx] = dashPeriodPx
      data[at + STROKE.featherPx] = featherPx
      data[at + STROKE.space] = 0
      data[at + STROKE.modelIndex] = 0
      strokes.setCount(count + 1)
      return true
    },
  }
}
