/*
 * Checks the reading of binary models against files made by the project's own writer. The bot goes
 * out and back unchanged; a single triangle is the base for the other files, whose JSON
 * `describedAs` swaps while the binary part stays. The last test looks at the boxes of the pieces
 * themselves.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import { recordOf } from '#shared/json/fields.ts'
import { buildPieceMesh, buildUtilityBotGlb, buildUtilityBotMesh } from './box-models.ts'
import { loadGlbMesh } from './read-glb.ts'
import { writeGlb } from './write-glb.ts'

const read = (bytes: Uint8Array) => Effect.runSync(loadGlbMesh(bytes, 'model', [1, 1, 1, 1]))
/**
 * `flip` makes the error the result, so a file that loads after all throws here and fails its
 * test.
 */
const failure = (bytes: Uint8Array) => Effect.runSync(Effect.flip(loadGlbMesh(bytes, 'model'))).reason

/**
 * Ten numbers for a vertex: position, normal and colour.
 */
const corner = (x: number, y: number) => [x, y, 0, 0, 0, 1, 1, 0.5, 0, 1]
const triangle = writeGlb({
  label: 'triangle',
  vertices: new Float32Array([...corner(0, 0), ...corner(1, 0), ...corner(0, 1)]),
  indices: new Uint16Array([0, 1, 2]),
})

/** The triangle's file with another description of what is in it. */
function describedAs(change: object): Uint8Array {
  const view = new DataView(triangle.buffer)
  // The JSON starts at byte 20, after the file header of 12 bytes and the chunk header of 8, and
  // its length stands at byte 12. What follows is the binary chunk with its own header, which is
  // copied as it is.
  const binary = triangle.subarray(20 + view.getUint32(12, true))
  const document = recordOf(
    JSON.parse(new TextDecoder().decode(triangle.subarray(20, triangle.length - binary.length))),
  )
  // A changed key replaces the whole list of that name; nothing is merged inside it.
  const json = new TextEncoder().encode(JSON.stringify({ ...document, ...change }))
  const file = new Uint8Array(20 + json.length + binary.length)
  file.set(triangle.subarray(0, 20))
  file.set(json, 20)
  file.set(binary, 20 + json.length)
  // Both lengths must fit the new JSON: the whole file's at byte 8 and the chunk's at byte 12.
  new DataView(file.buffer).setUint32(8, file.length, true)
  new DataView(file.buffer).setUint32(12, json.length, true)
  return file
}

test('a written model reads back as it was', () => {
  const bot = buildUtilityBotMesh('model')
  const mesh = read(buildUtilityBotGlb())
  expect(mesh.geometry).toEqual(bot)
  expect(mesh).toMatchObject({
    generator: '@vantrelinc/worlds-glb-v1',
    meshCount: 1,
    vertexCount: 264,
    triangleCount: 132,
  })
})

test('nodes place, turn and colour what is below them', () => {
  const half = Math.SQRT1_2
  const nodes = [
    { translation: [10, 0, 0], children: [1] },
    { mesh: 0, scale: [2, 2, 2], rotation: [0, 0, half, half] }, // a quarter to the left
  ]
  // The material's colour is multiplied with the vertex colour: 1, 0.5, 0 becomes 0.5, 0.25, 0.
  const materials = [{ pbrMetallicRoughness: { baseColorFactor: [0.5, 0.5, 0.5, 1] } }]
  const attributes = { POSITION: 0, COLOR_0: 2 } // the normals come from the triangle
  const meshes = [
    {
      primitives: [
        { attributes, indices: 3, material: 0 },
        { attributes, mode: 1 },
      ],
    },
  ]
  const { geometry, boundsMin, boundsMax } = read(describedAs({ nodes, materials, meshes }))
  // The second corner, 1, 0, 0, is doubled to 2, 0, 0, turned to 0, 2, 0 and moved by the parent
  // to 10, 2, 0. Its normal lies along the axis of the turn and stays.
  expect([...geometry.vertices.slice(10, 20)].map((value) => Math.round(value * 1000) / 1000)).toEqual([
    ...[10, 2, 0, 0, 0, 1],
    ...[0.5, 0.25, 0, 1],
  ])
  // Adding 0 turns -0 into 0, which `toEqual` tells apart.
  expect([boundsMin, boundsMax].flat().map((value) => Math.round(value) + 0)).toEqual([8, 0, 0, 10, 2, 0])
})

// `with` copies the file and `subarray` only looks at it, so the shared triangle stays whole for
// the other cases.
test.each<[string, Uint8Array]>([
  ['GLB buffer shorter than 20-byte header', new Uint8Array(19)],
  ['Invalid GLB magic 0x0', new Uint8Array(20)],
  ['Unsupported glTF version 1', triangle.with(4, 1)],
  ['Truncated GLB payload', triangle.subarray(0, 100)],
  ['GLB contains zero meshes', describedAs({ meshes: [] })],
  ['GLB decoded zero renderable triangles', describedAs({ meshes: [{ primitives: [{ attributes: {} }] }] })],
  ['A node of the model stands below itself', describedAs({ nodes: [{ children: [0] }] })],
  ['An accessor leads out of the binary chunk', describedAs({ bufferViews: [{ byteOffset: 1e9 }] })],
  [
    'GLB refers to a vertex that it does not have',
    describedAs({
      meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 4 }] }],
      accessors: [...accessorsWithWrongIndex()],
    }),
  ],
])('%s', (reason, bytes) => expect(failure(bytes)).toBe(reason))

/** Its indices are read from the coordinates: 0, 0, 16256. */
function accessorsWithWrongIndex() {
  // Indices come last because the primitive asks for accessor 4. Read as 16-bit numbers from byte
  // 10, the third is the upper half of the float 1, 0x3F80 or 16256, far beyond the three
  // vertices.
  const position = { bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }
  return [
    position,
    position,
    position,
    position,
    { bufferView: 0, byteOffset: 10, componentType: 5123, count: 3, type: 'SCALAR' },
  ]
}

test('pieces stand on the ground, and only their accent changes', () => {
  const wall = buildPieceMesh('hab_wall')
  expect([wall.vertices.length / 10, wall.indices.length]).toEqual([72, 108])
  const lowest = ({ vertices }: { vertices: Float32Array }) => Math.min(...vertices.filter((_, at) => at % 10 === 1))
  expect([lowest(wall), lowest(buildPieceMesh('solar_panel'))]).toEqual([expect.closeTo(0), expect.closeTo(0.005)])
  const [plain, red] = [buildPieceMesh('beacon'), buildPieceMesh('beacon', [1, 0, 0, 1])]
  // The first two boxes take 48 vertices of ten numbers. Six more for position and normal lead to
  // the red of the third box, the first value that the accent changes.
  expect(red.vertices.findIndex((value, at) => value !== plain.vertices[at])).toBe(48 * 10 + 6)
})
