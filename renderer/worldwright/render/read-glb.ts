/*
 * Flattens a binary glTF file into a single vertex list with 16-bit indices. The container is
 * opened and checked first, which gives the JSON document and the binary chunk that the accessors
 * read from. The placements found in the document then decide which meshes are read and which
 * matrix moves them. The primitives of a mesh are appended to the same two lists, and counts and
 * bounds are taken from the joined result. Helpers throw, and `loadGlbMesh` turns that into a
 * failed effect.
 */
import { Effect } from 'effect'
import { AssetLoadError } from '#gx3d/core/errors.ts'
import { type Geometry, VERTEX_FLOATS } from '#gx3d/core/geometry.ts'
import type { Rgba, Vec3 } from '#gx3d/core/numbers.ts'
import { type JsonRecord, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { entryOf, GlbAccessors } from './glb-accessors.ts'
import { CHUNK, CHUNK_HEADER_BYTES, GLB_MAGIC, GLB_VERSION, HEADER_BYTES, TRIANGLES } from './glb-format.ts'
import { findPlacements, type Matrix, numbersOf } from './glb-placements.ts'

export interface GlbMesh {
  readonly label: string
  /** The program that wrote the file. */
  readonly generator: string
  /** How often the scene places a mesh. */
  readonly meshCount: number
  /**
   * Counted after placing: a mesh of 24 vertices that two nodes place adds 48.
   */
  readonly vertexCount: number
  readonly triangleCount: number
  readonly geometry: Geometry
  readonly boundsMin: Vec3
  readonly boundsMax: Vec3
}

/**
 * Indices end up in a `Uint16Array`, which would silently wrap larger numbers. With this limit the
 * highest index is 65,534.
 */
const MAX_VERTICES = 65_535
const DEFAULT_COLOR: Rgba = [0.85, 0.85, 0.88, 1]

/** Reads a model's triangles and colours into one mesh. Fails with an `AssetLoadError`. */
export const loadGlbMesh = (
  bytes: Uint8Array,
  label = 'glb-mesh',
  color?: Rgba,
): Effect.Effect<GlbMesh, AssetLoadError> =>
  Effect.try({
    try: () => readGlbMesh(bytes, label, color),
    // Errors thrown with `fail` keep their reason. Anything else, such as a `RangeError` from
    // reading beyond a buffer, is wrapped with the label as its `uri`.
    catch: (error) =>
      error instanceof AssetLoadError ? error : new AssetLoadError({ uri: label, reason: messageOf(error) }),
  })

function readGlbMesh(bytes: Uint8Array, label: string, defaultColor: Rgba = DEFAULT_COLOR): GlbMesh {
  const fail = (reason: string) => new AssetLoadError({ uri: label, reason })
  const { document, binary } = openContainer(bytes, fail)
  if (!Array.isArray(document.meshes) || document.meshes.length === 0) throw fail('GLB contains zero meshes')

  const accessors = new GlbAccessors(document, binary)
  const vertices: number[] = []
  const indices: number[] = []
  const placements = findPlacements(document)
  // A mesh that is placed twice is read and copied twice, since its vertices are stored already
  // moved by the matrix.
  for (const { mesh, matrix } of placements) {
    const { primitives } = entryOf(document.meshes, mesh) ?? {}
    for (const described of Array.isArray(primitives) ? primitives : []) {
      const primitive = readPrimitive(recordOf(described) ?? {}, document, accessors, defaultColor)
      if (!primitive) continue
      // `vertices` is flat, so its length is divided by the numbers per vertex. With 240 numbers
      // at ten each, 24 vertices are there already, and index 3 of this primitive becomes 27.
      const before = vertices.length / VERTEX_FLOATS
      const count = primitive.positions.length / 3
      if (before + count > MAX_VERTICES) throw fail('GLB exceeds Uint16 vertex budget (65,535 vertices)')
      for (let vertex = 0; vertex < count; vertex++) vertices.push(...placedVertex(primitive, vertex, matrix))
      for (const index of primitive.indices) {
        // Compared before the shift, against this primitive alone. Afterwards a wrong index could
        // point at a vertex of another primitive and go unnoticed.
        if (index >= count) throw fail('GLB refers to a vertex that it does not have')
        indices.push(before + index)
      }
    }
  }
  // Reached when no placement led to a readable list of triangles. It also guarantees `boundsOf`
  // at least one vertex.
  if (vertices.length === 0 || indices.length === 0) throw fail('GLB decoded zero renderable triangles')

  return {
    label,
    generator: textOf(recordOf(document.asset)?.generator) ?? 'unknown',
    meshCount: placements.length,
    vertexCount: vertices.length / VERTEX_FLOATS,
    triangleCount: Math.floor(indices.length / 3),
    geometry: { label, vertices: new Float32Array(vertices), indices: new Uint16Array(indices) },
    ...boundsOf(vertices),
  }
}

type Fail = (reason: string) => AssetLoadError

function openContainer(bytes: Uint8Array, fail: Fail): { document: JsonRecord; binary: Uint8Array } {
  if (bytes.length < HEADER_BYTES + CHUNK_HEADER_BYTES) throw fail('GLB buffer shorter than 20-byte header')
  // `bytes` may be a window into a larger buffer, so the view has to start at its offset.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const [magic, version, length] = [0, 4, 8].map((at) => view.getUint32(at, true)) as [number, number, number]
  if (magic !== GLB_MAGIC) throw fail(`Invalid GLB magic 0x${magic.toString(16)}`)
  if (version !== GLB_VERSION) throw fail(`Unsupported glTF version ${version}`)
  // A file may be longer than it declares. The loop below stops at the declared length, so bytes
  // after it are ignored.
  if (length > bytes.length) throw fail('Truncated GLB payload')

  const chunks = new Map<number, Uint8Array>()
  let at = HEADER_BYTES
  // A chunk header holds the length, then the type. Even an empty chunk moves `at` past its
  // header, so the loop ends. Of two chunks with the same type the later one wins, and types other
  // than the two looked up below have no effect.
  while (at + CHUNK_HEADER_BYTES <= length) {
    const start = at + CHUNK_HEADER_BYTES
    const end = start + view.getUint32(at, true)
    if (end > length) throw fail('GLB chunk exceeds declared file length')
    chunks.set(view.getUint32(at + 4, true), bytes.subarray(start, end))
    at = end
  }
  const json = chunks.get(CHUNK.json)
  const binary = chunks.get(CHUNK.bin)
  // An empty JSON chunk counts as missing, while a BIN chunk may be empty as long as it is there.
  if (!json?.length) throw fail('Missing JSON chunk in GLB')
  if (!binary) throw fail('Missing BIN chunk in GLB')
  try {
    return { document: recordOf(JSON.parse(new TextDecoder().decode(json))) ?? {}, binary }
  } catch (error) {
    throw fail(`Invalid GLB JSON chunk: ${messageOf(error)}`)
  }
}

interface Primitive {
  readonly positions: Float64Array
  readonly normals: Float64Array
  readonly colors?: Float64Array
  readonly colorSize: number
  readonly baseColor: Rgba
  readonly indices: Float64Array
}

/** Nothing for what is no list of triangles. */
function readPrimitive(
  described: JsonRecord,
  document: JsonRecord,
  accessors: GlbAccessors,
  defaultColor: Rgba,
): Primitive | undefined {
  const attributes = recordOf(described.attributes) ?? {}
  const positions = accessors.read(attributes.POSITION, 3)
  // A primitive without a `mode` is a list of triangles, as glTF defines it.
  if (!positions || (described.mode ?? TRIANGLES) !== TRIANGLES) return undefined
  const count = positions.length / 3
  // Without indices the vertices are used in their order: six of them give 0 to 5, two triangles.
  // Indices that are named but can't be read make the caller skip the primitive.
  const indices =
    described.indices === undefined
      ? Float64Array.from({ length: count }, (_, at) => at)
      : accessors.read(described.indices, 1)
  if (!indices) return undefined

  const material = recordOf(entryOf(document.materials, described.material)?.pbrMetallicRoughness)
  const [red, green, blue, alpha] = numbersOf(material?.baseColorFactor)
  const colorSize = accessors.sizeOf(attributes.COLOR_0)
  return {
    positions,
    normals: accessors.read(attributes.NORMAL, 3) ?? smoothNormals(positions, indices),
    colors: accessors.read(attributes.COLOR_0, colorSize),
    colorSize,
    baseColor: red === undefined ? defaultColor : [red, green ?? 1, blue ?? 1, alpha ?? 1],
    indices,
  }
}

/** The larger a triangle, the more it turns the normals of its corners. */
function smoothNormals(positions: Float64Array, indices: Float64Array): Float64Array {
  // The cross product of two edges is twice as long as the triangle's area. It is added unscaled
  // for that reason, and `placedVertex` brings the sum to length one. An index beyond the
  // positions does no harm here, as writes outside a typed array are dropped; `readGlbMesh`
  // refuses it later.
  const normals = new Float64Array(positions.length)
  const corner = (index: number): Vec3 => [
    positions[index * 3] ?? 0,
    positions[index * 3 + 1] ?? 0,
    positions[index * 3 + 2] ?? 0,
  ]
  for (let at = 0; at + 2 < indices.length; at += 3) {
    const corners = [...indices.subarray(at, at + 3)]
    const [a, b, c] = corners.map(corner) as [Vec3, Vec3, Vec3]
    const [ux, uy, uz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]]
    const [vx, vy, vz] = [c[0] - a[0], c[1] - a[1], c[2] - a[2]]
    const normal = [uy * vz - uz * vy, uz * vx - ux * vz, ux * vy - uy * vx]
    for (const index of corners) {
      for (const [axis, turn] of normal.entries()) normals[index * 3 + axis] = (normals[index * 3 + axis] ?? 0) + turn
    }
  }
  return normals
}

/** The ten numbers of a vertex, at its place in the model. */
function placedVertex(primitive: Primitive, vertex: number, m: Matrix): number[] {
  // The matrix is stored by columns, so a row's factors lie four apart and the shift is in 12 to
  // 14. With 5 in `m[12]`, x grows by 5. Normals are directions and don't get the shift.
  const { positions, normals, colors, colorSize, baseColor } = primitive
  const turned = (list: Float64Array, row: number) =>
    [0, 1, 2].reduce((sum, axis) => sum + (m[row + 4 * axis] ?? 0) * (list[vertex * 3 + axis] ?? 0), 0)
  const normal = [0, 1, 2].map((row) => turned(normals, row))
  const length = Math.hypot(...normal)
  // Colours of three channels leave alpha untinted, and without colours the base colour stays as
  // it is.
  const tint = (channel: number) => (colors && channel < colorSize ? (colors[vertex * colorSize + channel] ?? 1) : 1)
  // Position, normal, colour: `boundsOf` relies on the position being first. A normal of nearly no
  // length can't be scaled to one, so it points up instead.
  return [
    ...[0, 1, 2].map((row) => turned(positions, row) + (m[12 + row] ?? 0)),
    ...(length < 1e-7 ? [0, 1, 0] : normal.map((part) => part / length)),
    ...baseColor.map((part, channel) => part * tint(channel)),
  ]
}

function boundsOf(vertices: readonly number[]): { boundsMin: Vec3; boundsMax: Vec3 } {
  const min: [number, number, number] = [Infinity, Infinity, Infinity]
  const max: [number, number, number] = [-Infinity, -Infinity, -Infinity]
  for (let at = 0; at < vertices.length; at += VERTEX_FLOATS) {
    for (const axis of [0, 1, 2] as const) {
      min[axis] = Math.min(min[axis], vertices[at + axis] ?? 0)
      max[axis] = Math.max(max[axis], vertices[at + axis] ?? 0)
    }
  }
  return { boundsMin: min, boundsMax: max }
}
