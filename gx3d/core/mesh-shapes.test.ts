/*
 * Checks meshes by their raw vertices and indices. For each triangle the normal that follows from
 * the order of its corners is compared with the stored one and with the direction away from the
 * origin; merging is checked by where the second mesh's indices, positions and normals end up.
 */
import { expect, test } from 'vitest'
import { faceNormal, type Geometry, mergeGeometries, VERTEX_FLOATS } from './geometry.ts'
import { BoxGeometry, ChamferBoxGeometry, OctahedronCapGeometry, PlinthGeometry } from './mesh-shapes.ts'
import type { Vec3 } from './numbers.ts'

/**
 * Reads three floats of a vertex: its position from field 0, its normal from field 3.
 */
const point = ({ vertices }: Geometry, index: number, field = 0): Vec3 => {
  const at = index * VERTEX_FLOATS + field
  return [vertices[at]!, vertices[at + 1]!, vertices[at + 2]!]
}

// The outward check measures from the origin, so each shape has to surround it, hence `centeredY`.
// Two sides are raised to three, and a chamfer of 0 gives the counts of a plain box.
test.each([
  [BoxGeometry.create(), 'BoxGeometry(1x1x1)', 24, 36],
  [PlinthGeometry.create({ centeredY: true }), 'PlinthGeometry(0.88x0.12x0.88)', 24, 36],
  [OctahedronCapGeometry.create({ centeredY: true }), 'OctahedronCapGeometry(r=0.13,h=0.27,sides=4)', 24, 24],
  [OctahedronCapGeometry.create({ sides: 2, centeredY: true }), 'OctahedronCapGeometry(r=0.13,h=0.27,sides=3)', 18, 18],
  [ChamferBoxGeometry.create(), 'ChamferBoxGeometry(1x1x1,c=0.140)', 48, 84],
  [ChamferBoxGeometry.create({ chamfer: 0 }), 'ChamferBoxGeometry(1x1x1,c=0.000)', 24, 36],
  [ChamferBoxGeometry.create({ chamfer: 5 }), 'ChamferBoxGeometry(1x1x1,c=5.000)', 48, 84],
])('every face of %j looks outwards', (geometry, label, vertexCount, indexCount) => {
  const { vertices, indices } = geometry
  expect([geometry.label, vertices.length / VERTEX_FLOATS, indices.length]).toEqual([label, vertexCount, indexCount])
  for (let i = 0; i < indices.length; i += 3) {
    const [a, b, c] = [indices[i]!, indices[i + 1]!, indices[i + 2]!]
    const wound = faceNormal(point(geometry, a), point(geometry, b), point(geometry, c))
    const told = point(geometry, a, 3)
    // The sum of two corners is twice the middle of their edge; only the sign of the product
    // matters, so it needs no halving.
    const middle = [0, 1, 2].map((axis) => point(geometry, a)[axis]! + point(geometry, c)[axis]!)
    expect(dot(wound, told)).toBeCloseTo(1, 4)
    expect(dot(wound, middle)).toBeGreaterThan(0)
  }
})

test('merged meshes keep their places and their own corners', () => {
  const box = BoxGeometry.create(1, 1, 1, [[1, 1, 1, 1]])
  const merged = mergeGeometries('two', [{ geometry: box }, { geometry: box, offset: [0, 1, 0] }])
  expect(merged.indices).toHaveLength(72)
  // The first box has 36 indices and 24 vertices, so the second box's indices begin at 36 and are
  // shifted by 24.
  expect(merged.indices[36]).toBe(24)
  expect(point(merged, 0)).toEqual([-0.5, -0.5, 0.5])
  expect(point(merged, 24)).toEqual([-0.5, 0.5, 0.5])
  // The offset moves positions only: the normal still has length 1 and points along +Z.
  expect(point(merged, 24, 3)).toEqual([0, 0, 1])
})

/**
 * A constant may stand below the tests here, because their callbacks run after the whole module
 * has been evaluated.
 */
const dot = (a: readonly number[], b: readonly number[]): number => a.reduce((sum, value, i) => sum + value * b[i]!, 0)
