import { normalizeVec3 } from './matrix.ts'
import type { Rgba, Vec3 } from './numbers.ts'

/** A mesh. What a backend has taken over stays unchanged while it holds it. */
export interface Geometry {
  readonly label: string
  /** Ten floats a vertex: position, normal, colour. */
  readonly vertices: Float32Array
  /** Three a triangle, counter-clockwise seen from outside. */
  readonly indices: Uint16Array
}

export const VERTEX_FLOATS = 10

/** Where each field stands among a vertex's floats. */
export const VERTEX = { position: 0, normal: 3, color: 6 } as const

export interface GeometryPart {
  readonly geometry: Geometry
  readonly offset?: Vec3
}

/** One mesh of several. Together they may have 65536 vertices. */
export function mergeGeometries(label: string, parts: readonly GeometryPart[]): Geometry {
  const total = (field: 'vertices' | 'indices') => parts.reduce((sum, part) => sum + part.geometry[field].length, 0)
  const vertices = new Float32Array(total('vertices'))
  const indices = new Uint16Array(total('indices'))
  let vertexAt = 0
  let indexAt = 0
  for (const { geometry, offset = [0, 0, 0] } of parts) {
    vertices.set(geometry.vertices, vertexAt)
    for (let at = vertexAt; at < vertexAt + geometry.vertices.length; at += VERTEX_FLOATS) {
      vertices[at] = vertices[at]! + offset[0]
      vertices[at + 1] = vertices[at + 1]! + offset[1]
      vertices[at + 2] = vertices[at + 2]! + offset[2]
    }
    const firstVertex = vertexAt / VERTEX_FLOATS
    indices.set(
      geometry.indices.map((index) => index + firstVertex),
      indexAt,
    )
    vertexAt += geometry.vertices.length
    indexAt += geometry.indices.length
  }
  return { label, vertices, indices }
}

export function writeVertex(
  vertices: Float32Array,
  index: number,
  x: number,
  y: number,
  z: number,
  nx: number,
  ny: number,
  nz: number,
  rgba: Rgba,
): void {
  vertices.set([x, y, z, nx, ny, nz, ...rgba], index * VERTEX_FLOATS)
}

/** The direction that a face looks in; up, when its corners lie on a line. */
export function faceNormal(p0: Vec3, p1: Vec3, p2: Vec3): Vec3 {
  const [ax, ay, az] = [p1[0] - p0[0], p1[1] - p0[1], p1[2] - p0[2]]
  const [bx, by, bz] = [p2[0] - p0[0], p2[1] - p0[1], p2[2] - p0[2]]
  return normalizeVec3([ay * bz - az * by, az * bx - ax * bz, ax * by - ay * bx])
}

/** Writes four corners, counter-clockwise, and their two triangles. */
export function writeQuad(
  vertices: Float32Array,
  indices: Uint16Array,
  firstVertex: number,
  firstIndex: number,
  p0: Vec3,
  p1: Vec3,
  p2: Vec3,
  p3: Vec3,
  rgba: Rgba,
  normal: Vec3 = faceNormal(p0, p1, p2),
): void {
  const v = firstVertex
  writeVertex(vertices, v, ...p0, ...normal, rgba)
  writeVertex(vertices, v + 1, ...p1, ...normal, rgba)
  writeVertex(vertices, v + 2, ...p2, ...normal, rgba)
  writeVertex(vertices, v + 3, ...p3, ...normal, rgba)
  indices.set([v, v + 1, v + 2, v, v + 2, v + 3], firstIndex)
}
