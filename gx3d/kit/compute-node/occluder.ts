/*
 * Builds the solid body that lies inside a node's strokes, as one geometry made of a plinth and
 * the parts of its archetype. The measures repeat those of the strokes in draw-node.ts, and the
 * table of tops tells that code where its beam starts, so the three have to be kept in step.
 */
import { type Geometry, type GeometryPart, mergeGeometries } from '../../core/geometry.ts'
import { BoxGeometry, ChamferBoxGeometry, OctahedronCapGeometry, PlinthGeometry } from '../../core/mesh-shapes.ts'
import type { Rgba } from '../../core/numbers.ts'

export type NodeArchetype = 'unified' | 'gpu' | 'cpu' | 'cloud' | 'subagent'

/** Where the body ends and the beam begins. */
export const computeNodeMachineTop = (archetype: NodeArchetype): number => TOPS[archetype]

/**
 * The first is the tip of the cap, 0.95 + 0.27. The last lies above the solid box, which ends at
 * 0.62, and meets the end of a drawn line.
 */
const TOPS: Readonly<Record<NodeArchetype, number>> = {
  unified: 1.22,
  gpu: 0.86,
  cpu: 0.62,
  cloud: 1.56,
  subagent: 0.78,
}

const color: Rgba = [1, 1, 1, 1]

/** The solid body of a node, which hides the strokes behind it. */
export const computeNodeOccluderGeometry = (archetype: NodeArchetype): Geometry =>
  mergeGeometries(`StobaOccluder(${archetype})`, [{ geometry: plinthOf(archetype) }, ...BODIES[archetype]()])

const plinthOf = (archetype: NodeArchetype): Geometry => {
  // Full widths, so twice the half widths that the strokes use.
  const [bottom, top] = archetype === 'subagent' ? [0.56, 0.44] : [0.88, 0.72]
  const sides = { bottomWidth: bottom, bottomDepth: bottom, topWidth: top, topDepth: top }
  return PlinthGeometry.create({ ...sides, height: 0.12, color })
}

const BODIES: Readonly<Record<NodeArchetype, () => readonly GeometryPart[]>> = {
  unified: () => [
    box(0.28, 0.83, 0.28, 0.535),
    {
      geometry: OctahedronCapGeometry.create({
        radius: 0.13,
        height: 0.27,
        midFraction: 0.11 / 0.27,
        sides: 4,
        rotationY: Math.PI / 4,
        color,
      }),
      offset: [0, 0.95, 0],
    },
  ],
  gpu: () => [box(0.6, 0.74, 0.44, 0.49)],
  cpu: () => [box(0.64, 0.4, 0.6, 0.32)],
  cloud: () => [
    {
      geometry: OctahedronCapGeometry.create({
        radius: 0.24,
        height: 1.26,
        midFraction: 0.56 / 1.26,
        sides: 6,
        rotationY: Math.PI / 6,
        color,
      }),
      offset: [0, 0.3, 0],
    },
  ],
  subagent: () => [
    {
      geometry: ChamferBoxGeometry.create({ width: 0.36, height: 0.44, depth: 0.36, chamfer: 0.1, color }),
      offset: [0, 0.4, 0],
    },
  ],
}

/**
 * The y is that of the middle: 0.535 with a height of 0.83 reaches from 0.12, the top of the
 * plinth, to 0.95.
 */
const box = (width: number, height: number, depth: number, y: number): GeometryPart => ({
  geometry: BoxGeometry.create(width, height, depth, [color]),
  offset: [0, y, 0],
})
