import type { FrameSnapshot } from '../core/frame-snapshot.ts'
import { type Geometry, VERTEX, VERTEX_FLOATS } from '../core/geometry.ts'
import { INSTANCE_STATE, SELECTION_LIGHT } from '../core/instanced-batch.ts'
import { MAT4_FLOATS, mat4MultiplyInto } from '../core/matrix.ts'
import { clampNumber, type Rgba } from '../core/numbers.ts'
import { MOST_LIGHT, type PixelBuffers, toColumn, toRow, WHITE_LIGHT } from './pixel-buffers.ts'

/** Whatever is nearer to the camera's plane than this drops its whole triangle. */
export const NEAREST_W = 0.0001

/** One mesh, placed and coloured. */
export interface MeshInstance {
  readonly geometry: Pick<Geometry, 'vertices' | 'indices'>
  /** Its matrix begins at `matrixOffset`. */
  readonly matrices: Float32Array
  readonly matrixOffset: number
  /** Red, green and blue begin at `tintOffset`. */
  readonly tints: Float32Array
  readonly tintOffset: number
  readonly intensity: number
  readonly stateFlags: number
  /** What picking finds, counted from 1; 0 is nothing. */
  readonly pixelId: number
}

/** Of each face, how its red, green and blue grow from the picture's corner: at it, for each column, for each row. */
const PLANE_FLOATS = 9

/**
 * Draws meshes, lit at their corners. `draw` only finds out which triangle each pixel shows; `shade` then colours the
 * pixels, each once, however many meshes lie behind each other.
 */
export class MeshRasterizer {
  readonly #transform = new Float32Array(MAT4_FLOATS)
  /** Of each vertex: column, row, depth, and whether it lies in front of the camera. */
  #places = new Float64Array(0)
  #colors = new Float64Array(0)
  /** The mesh for which a vertex has been lit: those of hidden sides never are. */
  #litFor = new Uint32Array(0)
  #mesh = 0
  #faceCount = 0
  #planes = new Float64Array(1024 * PLANE_FLOATS)
  #entities = new Uint32Array(1024)

  /** Forgets the last frame. */
  begin({ depth, faces }: PixelBuffers): void {
    depth.fill(1)
    faces.fill(0)
    this.#faceCount = 0
  }

  /** Gives the number of triangles that face the camera. `clamps` keeps colours below white. */
  draw(target: PixelBuffers, snapshot: FrameSnapshot, instance: MeshInstance, clamps: boolean): number {
    const { geometry, stateFlags, pixelId } = instance
    if (stateFlags & INSTANCE_STATE.hidden) return 0
    const { indices } = geometry
    this.#project(target, snapshot, instance)
    this.#mesh = (this.#mesh + 1) >>> 0 || 1
    const places = this.#places
    let drawn = 0
    for (let i = 0; i + 2 < indices.length; i += 3) {
      const a = indices[i]!
      const b = indices[i + 1]!
      const c = indices[i + 2]!
      if (places[a * 4 + 3] === 0 || places[b * 4 + 3] === 0 || places[c * 4 + 3] === 0) continue
      const area =
        (places[b * 4]! - places[a * 4]!) * (places[c * 4 + 1]! - places[a * 4 + 1]!) -
        (places[b * 4 + 1]! - places[a * 4 + 1]!) * (places[c * 4]! - places[a * 4]!)
      if (!(area < 0)) continue // seen from behind
      drawn++
      const face = this.#faceCount + 1
      if (!fillTriangle(target, places, a, b, c, 1 / area, face)) continue
      this.#light(snapshot, instance, clamps, a)
      this.#light(snapshot, instance, clamps, b)
      this.#light(snapshot, instance, clamps, c)
      this.#addFace(a, b, c, 1 / area, pixelId)
    }
    return drawn
  }

  /** Colours each pixel: with the triangle that it shows, or with what is behind everything. */
  shade({ color, faces, width, height }: PixelBuffers, clearColor: Rgba): void {
    // Copying what is already filled, twice as much each time, is far faster than writing pixel by pixel.
    color.set(clearColor.slice(0, 3).map(lightOf))
    for (let filled = 3; filled < color.length; filled *= 2) color.copyWithin(filled, 0, filled)
    if (this.#faceCount === 0) return
    const planes = this.#planes
    for (let row = 0, pixel = 0; row < height; row++) {
      const y = row + 0.5
      for (let column = 0; column < width; column++, pixel++) {
        const face = faces[pixel]!
        if (face === 0) continue
        const x = column + 0.5
        const plane = (face - 1) * PLANE_FLOATS
        const at = pixel * 3
        color[at] = planes[plane]! + planes[plane + 1]! * x + planes[plane + 2]! * y
        color[at + 1] = planes[plane + 3]! + planes[plane + 4]! * x + planes[plane + 5]! * y
        color[at + 2] = planes[plane + 6]! + planes[plane + 7]! * x + planes[plane + 8]! * y
      }
    }
  }

  /** The `pixelId` of the mesh that a pixel shows. */
  idOf(face: number): number {
    return face === 0 ? 0 : this.#entities[face - 1]!
  }

  #addFace(a: number, b: number, c: number, perArea: number, pixelId: number): void {
    const face = this.#faceCount++
    if (face >= this.#entities.length) {
      this.#planes = grown(this.#planes, new Float64Array(this.#planes.length * 2))
      this.#entities = grown(this.#entities, new Uint32Array(this.#entities.length * 2))
    }
    this.#entities[face] = pixelId
    const places = this.#places
    const colors = this.#colors
    const ax = places[a * 4]!
    const ay = places[a * 4 + 1]!
    const bx = places[b * 4]! - ax
    const by = places[b * 4 + 1]! - ay
    const cx = places[c * 4]! - ax
    const cy = places[c * 4 + 1]! - ay
    for (let channel = 0; channel < 3; channel++) {
      const first = colors[a * 3 + channel]!
      const toB = colors[b * 3 + channel]! - first
      const toC = colors[c * 3 + channel]! - first
      const perColumn = (toB * cy - toC * by) * perArea
      const perRow = (toC * bx - toB * cx) * perArea
      const at = face * PLANE_FLOATS + channel * 3
      this.#planes[at] = first - perColumn * ax - perRow * ay + 0.5 // whole numbers are cut off, not rounded
      this.#planes[at + 1] = perColumn
      this.#planes[at + 2] = perRow
    }
  }

  #project({ width, height }: PixelBuffers, snapshot: FrameSnapshot, instance: MeshInstance): void {
    const { vertices } = instance.geometry
    const count = Math.floor(vertices.length / VERTEX_FLOATS)
    if (this.#litFor.length < count) {
      this.#places = new Float64Array(count * 4)
      this.#colors = new Float64Array(count * 3)
      this.#litFor = new Uint32Array(count)
    }
    const m = this.#transform
    mat4MultiplyInto(m, 0, snapshot.viewProjMatrix, 0, instance.matrices, instance.matrixOffset)
    const places = this.#places
    for (let vertex = 0, at = 0; vertex < count; vertex++, at += VERTEX_FLOATS) {
      const x = vertices[at]!
      const y = vertices[at + 1]!
      const z = vertices[at + 2]!
      const w = m[3]! * x + m[7]! * y + m[11]! * z + m[15]!
      const isInFront = w > NEAREST_W
      places[vertex * 4 + 3] = isInFront ? 1 : 0
      if (!isInFront) continue
      places[vertex * 4] = toColumn((m[0]! * x + m[4]! * y + m[8]! * z + m[12]!) / w, width)
      places[vertex * 4 + 1] = toRow((m[1]! * x + m[5]! * y + m[9]! * z + m[13]!) / w, height)
      places[vertex * 4 + 2] = (m[2]! * x + m[6]! * y + m[10]! * z + m[14]!) / w
    }
  }

  #light(snapshot: FrameSnapshot, instance: MeshInstance, clamps: boolean, vertex: number): void {
    if (this.#litFor[vertex] === this.#mesh) return
    this.#litFor[vertex] = this.#mesh
    const { geometry, matrices: m, matrixOffset: o, tints, tintOffset, intensity, stateFlags } = instance
    const { lightDirection: light, lightColor, ambientIntensity } = snapshot
    const at = vertex * VERTEX_FLOATS
    const { vertices } = geometry

    let facing = 0
    const isLit = (stateFlags & INSTANCE_STATE.unlit) === 0
    if (isLit) {
      const x = vertices[at + VERTEX.normal]!
      const y = vertices[at + VERTEX.normal + 1]!
      const z = vertices[at + VERTEX.normal + 2]!
      const nx = m[o]! * x + m[o + 4]! * y + m[o + 8]! * z
      const ny = m[o + 1]! * x + m[o + 5]! * y + m[o + 9]! * z
      const nz = m[o + 2]! * x + m[o + 6]! * y + m[o + 10]! * z
      const length = Math.sqrt(nx * nx + ny * ny + nz * nz) || 1
      facing = Math.max(0, (nx * light[0] + ny * light[1] + nz * light[2]) / length)
    }
    const isSelected = (stateFlags & INSTANCE_STATE.selected) !== 0
    for (let channel = 0; channel < 3; channel++) {
      const received = isLit ? ambientIntensity + lightColor[channel]! * facing : 1
      const own = vertices[at + VERTEX.color + channel]! * tints[tintOffset + channel]! * received * intensity
      const seen = lightOf(isSelected ? own + SELECTION_LIGHT[channel]! : own)
      this.#colors[vertex * 3 + channel] = clamps ? Math.min(WHITE_LIGHT, seen) : seen
    }
  }
}

const lightOf = (value: number): number => clampNumber(value * WHITE_LIGHT, 0, MOST_LIGHT - 1)

/** Pixels whose middle lies on an edge belong to both its triangles, also after rounding. */
const EDGE_SLACK = 1e-7

/** True when a pixel shows the triangle. */
function fillTriangle(
  { width, height, depth, faces }: PixelBuffers,
  places: Float64Array,
  a: number,
  b: number,
  c: number,
  perArea: number,
  face: number,
): boolean {
  const x0 = places[a * 4]!
  const y0 = places[a * 4 + 1]!
  const x1 = places[b * 4]!
  const y1 = places[b * 4 + 1]!
  const x2 = places[c * 4]!
  const y2 = places[c * 4 + 1]!
  const left = Math.max(0, Math.floor(Math.min(x0, x1, x2)))
  const right = Math.min(width - 1, Math.ceil(Math.max(x0, x1, x2)))
  const top = Math.max(0, Math.floor(Math.min(y0, y1, y2)))
  const bottom = Math.min(height - 1, Math.ceil(Math.max(y0, y1, y2)))
  if (left > right || top > bottom) return false

  // How much of each corner a pixel has: 1 at the corner, 0 on the edge across. These shares grow evenly from column to
  // column and from row to row, and so does the depth that is mixed by them.
  const aStep = (y1 - y2) * perArea
  const bStep = (y2 - y0) * perArea
  const cStep = -aStep - bStep
  const aDown = (x2 - x1) * perArea
  const bDown = (x0 - x2) * perArea
  const cDown = -aDown - bDown
  const px = left + 0.5
  const py = top + 0.5
  let aShare = ((x1 - px) * (y2 - py) - (y1 - py) * (x2 - px)) * perArea
  let bShare = ((x2 - px) * (y0 - py) - (y2 - py) * (x0 - px)) * perArea
  let cShare = 1 - aShare - bShare
  // How many columns it takes to get rid of a share. One that stays the same along a row has no such place.
  const aColumns = aStep === 0 ? 0 : -1 / aStep
  const bColumns = bStep === 0 ? 0 : -1 / bStep
  const cColumns = cStep === 0 ? 0 : -1 / cStep
  const aZ = places[a * 4 + 2]!
  const bZ = places[b * 4 + 2]!
  const cZ = places[c * 4 + 2]!
  const zStep = aStep * aZ + bStep * bZ + cStep * cZ
  const zDown = aDown * aZ + bDown * bZ + cDown * cZ
  let zLeft = aShare * aZ + bShare * bZ + cShare * cZ
  let isSeen = false

  for (let row = top; row <= bottom; row++) {
    // The columns in which no share is negative.
    let from = 0
    let to = right - left
    const aZero = aShare * aColumns
    const bZero = bShare * bColumns
    const cZero = cShare * cColumns
    if (aStep > 0) from = Math.max(aZero, from)
    else if (aStep < 0) to = Math.min(aZero, to)
    else if (aShare < 0) to = -1
    if (bStep > 0) from = Math.max(bZero, from)
    else if (bStep < 0) to = Math.min(bZero, to)
    else if (bShare < 0) to = -1
    if (cStep > 0) from = Math.max(cZero, from)
    else if (cStep < 0) to = Math.min(cZero, to)
    else if (cShare < 0) to = -1
    const first = Math.ceil(from - EDGE_SLACK)
    const last = Math.floor(to + EDGE_SLACK)

    let z = zLeft + zStep * first
    const end = row * width + left + last
    for (let pixel = row * width + left + first; pixel <= end; pixel++, z += zStep) {
      if (z < depth[pixel]! && z >= 0) {
        depth[pixel] = z
        faces[pixel] = face
        isSeen = true
      }
    }
    aShare += aDown
    bShare += bDown
    cShare += cDown
    zLeft += zDown
  }
  return isSeen
}

function grown<Floats extends Float64Array | Uint32Array>(full: Floats, larger: Floats): Floats {
  larger.set(full)
  return larger
}
