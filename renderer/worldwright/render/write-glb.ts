/*
 * Packs a mesh into a binary glTF file in memory. The interleaved vertices are split into separate
 * lists for position, normal and colour, and with the indices they form `parts`. The order of
 * `parts` ties the file together: it numbers the buffer views and the accessors and sets where the
 * data lies. Header, JSON chunk and binary chunk are then written into one array whose size is
 * worked out beforehand.
 */
import { type Geometry, VERTEX, VERTEX_FLOATS } from '#gx3d/core/geometry.ts'
import { CHUNK, CHUNK_HEADER_BYTES, COMPONENT, GLB_MAGIC, GLB_VERSION, HEADER_BYTES, TRIANGLES } from './glb-format.ts'

const VERTEX_BUFFER = 34_962
const INDEX_BUFFER = 34_963

/** A mesh as a file that any program for 3D models opens. */
export function writeGlb(geometry: Geometry, generator = '@vantrelinc/gx3d/gltf-lite'): Uint8Array<ArrayBuffer> {
  const { label, vertices, indices } = geometry
  const count = vertices.length / VERTEX_FLOATS
  const field = (first: number, size: number) =>
    Float32Array.from({ length: count * size }, (_, at) => {
      // For positions, entry 7 belongs to vertex 2 (7 / 3, rounded down) and is its y (7 % 3 = 1).
      return vertices[Math.floor(at / size) * VERTEX_FLOATS + first + (at % size)] ?? 0
    })
  const positions = field(VERTEX.position, 3)
  const axes = [0, 1, 2].map((axis) => positions.filter((_, at) => at % 3 === axis))
  // glTF demands bounds for positions. An empty mesh gives 0, since JSON has no infinity.
  const extreme = (pick: (a: number, b: number) => number) => axes.map((values) => values.reduce(pick, values[0] ?? 0))
  const float = { componentType: COMPONENT.float, count }
  const min = extreme((a, b) => Math.min(a, b))
  const max = extreme((a, b) => Math.max(a, b))
  const parts = [
    { data: positions, target: VERTEX_BUFFER, accessor: { ...float, type: 'VEC3', min, max } },
    { data: field(VERTEX.normal, 3), target: VERTEX_BUFFER, accessor: { ...float, type: 'VEC3' } },
    { data: field(VERTEX.color, 4), target: VERTEX_BUFFER, accessor: { ...float, type: 'VEC4' } },
    {
      data: indices,
      target: INDEX_BUFFER,
      accessor: { componentType: COMPONENT.ushort, count: indices.length, type: 'SCALAR' },
    },
  ]

  // Parts start at multiples of four. Three indices take 6 bytes and the next offset grows by 8,
  // but the view still declares 6.
  let byteLength = 0
  const bufferViews = parts.map(({ data, target }) => {
    const byteOffset = byteLength
    byteLength += padded(data.byteLength)
    return { buffer: 0, byteOffset, byteLength: data.byteLength, target }
  })
  // These numbers, and the 3 for the indices below, are places in `parts` and must change with its
  // order.
  const attributes = { POSITION: 0, NORMAL: 1, COLOR_0: 2 }
  const document = {
    asset: { version: '2.0', generator },
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [{ name: label, mesh: 0 }],
    meshes: [{ name: label, primitives: [{ attributes, indices: 3, mode: TRIANGLES }] }],
    buffers: [{ byteLength }],
    bufferViews,
    accessors: parts.map(({ accessor }, bufferView) => ({ bufferView, ...accessor })),
  }
  const json = new TextEncoder().encode(JSON.stringify(document))

  const binaryStart = HEADER_BYTES + CHUNK_HEADER_BYTES + padded(json.length)
  const file = new Uint8Array(binaryStart + CHUNK_HEADER_BYTES + byteLength)
  const words = new DataView(file.buffer)
  const write = (at: number, ...values: number[]) => {
    for (const [index, value] of values.entries()) words.setUint32(at + index * 4, value, true)
  }
  write(0, GLB_MAGIC, GLB_VERSION, file.length)
  write(HEADER_BYTES, padded(json.length), CHUNK.json)
  // The gap up to the next multiple of four must be spaces, which JSON parsers skip. So the chunk
  // is filled first and the text laid over it.
  file.fill(0x20, HEADER_BYTES + CHUNK_HEADER_BYTES, binaryStart).set(json, HEADER_BYTES + CHUNK_HEADER_BYTES)
  write(binaryStart, byteLength, CHUNK.bin)
  for (const [index, { data }] of parts.entries()) {
    // Looks at the same memory as bytes; offset and length matter when `data` is a window into a
    // larger buffer.
    const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength)
    file.set(bytes, binaryStart + CHUNK_HEADER_BYTES + (bufferViews[index]?.byteOffset ?? 0))
  }
  return file
}

const padded = (bytes: number) => Math.ceil(bytes / 4) * 4
