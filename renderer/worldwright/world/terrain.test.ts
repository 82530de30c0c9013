/*
 * Pins the numbers that a seed leads to, then the landmarks and the mesh made from them. Heights
 * aren't stored, so a changed number here means that existing worlds get other ground.
 */
import { expect, it } from 'vitest'
import { generateTerrainLayout, sampleTerrainHeight, terrainDigest } from './terrain.ts'
import { buildTerrainMesh } from './terrain-mesh.ts'

it('makes the same ground of a seed everywhere', () => {
  expect([1, 2, 3].map((version) => terrainDigest('MARS-42', version))).toEqual(['F33C1D3D', '4E046334', '8F717C9F'])
  expect([terrainDigest('MARS-SOLAR-1'), terrainDigest('Öde')]).toEqual(['296355F0', '5472E12F'])
  expect(sampleTerrainHeight('MARS-42', 20.5, -13.25)).toBe(0.989)
  // 1.9 is cut to 1, and the others are no versions, so all four give the ground of version 1.
  const heights = [1.9, 0, -3, Number.NaN].map((version) => sampleTerrainHeight('MARS-42', 20.5, -13.25, version))
  expect(new Set(heights)).toEqual(new Set([0.989]))
  // About 7.07 from the middle, within the 7.5 that are kept level.
  expect(sampleTerrainHeight('MARS-42', 5, 5, 2)).toBe(0)
})

it('decorates it', () => {
  const { landmarks, roverPose, spawnPoint } = generateTerrainLayout('MARS-42')
  const kinds = Map.groupBy(landmarks, ({ kind }) => kind)
  expect([...kinds].map(([kind, list]) => [kind, list.length])).toEqual([
    ['boulder', 24],
    ['crystal', 10],
    ['solar_row', 3],
  ])
  expect(landmarks[0]).toMatchObject({ x: -14.035, y: 0.916, z: 10.661, scale: 0.798, rotY: 3.543 })
  expect([spawnPoint, roverPose.x]).toEqual([[0, 0, 3.2], 4.87])
})

it('becomes triangles, which only get darker at night', () => {
  const [day, night] = [buildTerrainMesh('MARS-42'), buildTerrainMesh('MARS-42', 32, 2, true)]
  // 64 / 2 = 32 cells a side make 33 corners, and 32 * 32 * 6 = 6144 indices.
  expect([day.vertices.length, day.indices.length, Math.max(...day.indices)]).toEqual([33 * 33 * 10, 6144, 33 * 33 - 1])
  expect(night.indices).toEqual(day.indices)
  expect(night.vertices.slice(0, 6)).toEqual(day.vertices.slice(0, 6))
  expect(night.vertices[6]).toBeCloseTo((day.vertices[6] ?? 0) * 0.42)
  // Beyond 32 the spacing doubles: 32 + 88 / 2 = 76 cells a side, with corners at -120, then -116.
  const { vertices } = buildTerrainMesh('MARS-42', 120)
  expect([vertices.length, vertices[0], vertices[10], vertices.at(-10)]).toEqual([77 * 77 * 10, -120, -116, 120])
})
