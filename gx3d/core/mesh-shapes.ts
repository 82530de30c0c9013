/*
 * Builds the vertex and index arrays of solid shapes, with a label that names their main sizes.
 * Boxes and plinths list six faces and hand them to `quads`, the double pyramid writes loose
 * triangles, and the chamfered box joins two flat caps to a ring of quads. Corners run
 * counter-clockwise as seen from outside, so that normals taken from them point outwards.
 * Neighbouring faces share no vertices, since each needs its own normal along a common edge.
 * Nothing is kept between calls: each `create` fills new arrays.
 */
import { faceNormal, type Geometry, VERTEX_FLOATS, writeQuad, writeVertex } from './geometry.ts'
import { clampInt, clampNumber, type Rgba, type Vec3 } from './numbers.ts'

/** The near black of solid pieces. */
const DARK_BODY: Rgba = [0.008, 0.008, 0.008, 1]

const BOX_COLORS: readonly Rgba[] = [
  [0.32, 0.72, 1, 1],
  [0.24, 0.52, 0.92, 1],
  [0.45, 0.86, 0.68, 1],
  [0.18, 0.34, 0.58, 1],
  [0.98, 0.58, 0.32, 1],
  [0.86, 0.38, 0.58, 1],
]

/** No side of a solid may vanish. */
const SHORTEST_SIDE = 0.0001

/** A box around the origin. The colours are those of its front, back, top, bottom, right and left, and begin again. */
export const BoxGeometry = {
  create(width = 1, height = 1, depth = 1, faceColors: readonly Rgba[] = BOX_COLORS): Geometry {
    const [x, y, z] = [width / 2, height / 2, depth / 2]
    // The order of the faces decides which colour each gets, and the order of the corners which
    // way it looks. On the front, bottom left, bottom right, top right and top left run
    // counter-clockwise for someone at positive z.
    const faces: readonly Quad[] = [
      [
        [0, 0, 1],
        [-x, -y, z],
        [x, -y, z],
        [x, y, z],
        [-x, y, z],
      ],
      [
        [0, 0, -1],
        [x, -y, -z],
        [-x, -y, -z],
        [-x, y, -z],
        [x, y, -z],
      ],
      [
        [0, 1, 0],
        [-x, y, z],
        [x, y, z],
        [x, y, -z],
        [-x, y, -z],
      ],
      [
        [0, -1, 0],
        [-x, -y, -z],
        [x, -y, -z],
        [x, -y, z],
        [-x, -y, z],
      ],
      [
        [1, 0, 0],
        [x, -y, z],
        [x, -y, -z],
        [x, y, -z],
        [x, y, z],
      ],
      [
        [-1, 0, 0],
        [-x, -y, -z],
        [-x, -y, z],
        [-x, y, z],
        [-x, y, -z],
      ],
    ]
    // With two colours, front, top and right take the first, and back, bottom and left the second.
    return quads(`BoxGeometry(${width}x${height}x${depth})`, faces, (face) => faceColors[face % faceColors.length]!)
  },
}

export interface PlinthOptions {
  readonly bottomWidth?: number
  readonly bottomDepth?: number
  readonly topWidth?: number
  readonly topDepth?: number
  readonly height?: number
  readonly color?: Rgba
  /** Around the origin in place of on it. */
  readonly centeredY?: boolean
}

/** A box whose top is smaller than its bottom. */
export const PlinthGeometry = {
  create(options: PlinthOptions = {}): Geometry {
    const bottomWidth = side(options.bottomWidth, 0.88)
    const bottomDepth = side(options.bottomDepth, 0.88)
    const height = side(options.height, 0.12)
    const [bx, bz] = [bottomWidth / 2, bottomDepth / 2]
    const [tx, tz] = [side(options.topWidth, 0.72) / 2, side(options.topDepth, 0.72) / 2]
    // All heights are counted from `low`, so centring moves the whole solid: a height of 0.12
    // reaches from 0 to 0.12, or from -0.06 to 0.06.
    const low = options.centeredY ? -height / 2 : 0
    const high = low + height
    const { color = DARK_BODY } = options
    // The four sides lean, by 0.08 inwards over a height of 0.12 with the default sizes, so their
    // normals depend on the measures and are left to the corners. Top and bottom stay level and
    // state theirs.
    const faces: readonly Quad[] = [
      [null, [-bx, low, bz], [bx, low, bz], [tx, high, tz], [-tx, high, tz]],
      [null, [bx, low, -bz], [-bx, low, -bz], [-tx, high, -tz], [tx, high, -tz]],
      [null, [bx, low, bz], [bx, low, -bz], [tx, high, -tz], [tx, high, tz]],
      [null, [-bx, low, -bz], [-bx, low, bz], [-tx, high, tz], [-tx, high, -tz]],
      [
        [0, 1, 0],
        [-tx, high, tz],
        [tx, high, tz],
        [tx, high, -tz],
        [-tx, high, -tz],
      ],
      [
        [0, -1, 0],
        [-bx, low, -bz],
        [bx, low, -bz],
        [bx, low, bz],
        [-bx, low, bz],
      ],
    ]
    return quads(`PlinthGeometry(${bottomWidth}x${height}x${bottomDepth})`, faces, () => color)
  },
}

export interface OctahedronCapOptions {
  readonly radius?: number
  readonly height?: number
  /** How high the rim lies, as a share of the height. */
  readonly midFraction?: number
  readonly sides?: number
  readonly rotationY?: number
  readonly color?: Rgba
  readonly centeredY?: boolean
}

/** Two pyramids, one upside down under the other. */
export const OctahedronCapGeometry = {
  create(options: OctahedronCapOptions = {}): Geometry {
    const radius = side(options.radius, 0.13)
    const height = side(options.height, 0.27)
    // Three sides are the fewest that enclose a space. Fractions are rounded down, so 5.8 gives 5.
    const sides = clampInt(options.sides ?? 4, 3, 32)
    // An eighth of a turn puts the first of four rim corners midway between the x and z axes,
    // which makes the rim's edges run parallel to them.
    const { rotationY = Math.PI / 4, color = DARK_BODY } = options
    const low = options.centeredY ? -height / 2 : 0
    // The default puts the rim 0.11 above the bottom of a solid 0.27 high. The bounds keep it off
    // both tips, so that neither pyramid goes flat.
    const rimY = low + height * clampNumber(options.midFraction ?? 0.11 / 0.27, 0.05, 0.95)
    const rim = (index: number): Vec3 => {
      const angle = rotationY + (index * 2 * Math.PI) / sides
      return [radius * Math.cos(angle), rimY, radius * Math.sin(angle)]
    }
    const top: Vec3 = [0, low + height, 0]
    const bottom: Vec3 = [0, low, 0]
    const vertices = new Float32Array(sides * 6 * VERTEX_FLOATS)
    // Each side gives an upper and a lower triangle, six corners in all. For the last side, `rim(s
    // + 1)` has gone a full turn and meets the first corner again.
    const corners = Array.from({ length: sides }, (_, s) => [
      rim(s),
      top,
      rim(s + 1),
      rim(s),
      rim(s + 1),
      bottom,
    ]).flat()
    // The three corners of a triangle get the same normal, which makes it look flat. Sharing them
    // with its neighbours would leave room for one normal only.
    for (let first = 0; first < corners.length; first += 3) {
      const triangle = corners.slice(first, first + 3)
      const normal = faceNormal(triangle[0]!, triangle[1]!, triangle[2]!)
      triangle.forEach((corner, k) => {
        writeVertex(vertices, first + k, ...corner, ...normal, color)
      })
    }
    const label = `OctahedronCapGeometry(r=${radius},h=${height},sides=${sides})`
    // No vertex is used twice, so the indices simply count up: 0 to 23 for four sides.
    return { label, vertices, indices: Uint16Array.from(corners.keys()) }
  },
}

export interface ChamferBoxOptions {
  readonly width?: number
  readonly height?: number
  readonly depth?: number
  /** How much is cut off each upright edge. */
  readonly chamfer?: number
  readonly color?: Rgba
}

/** A box around the origin without its upright edges. */
export const ChamferBoxGeometry = {
  create(options: ChamferBoxOptions = {}): Geometry {
    const width = side(options.width, 1)
    const height = side(options.height, 1)
    const depth = side(options.depth, 1)
    const { chamfer = Math.min(width, depth) * 0.14, color = DARK_BODY } = options
    const outline = chamferOutline(width, depth, chamfer)
    const count = outline.length
    const y = height / 2
    // Each outline corner needs one vertex in the top, one in the bottom and four for the side
    // that starts there. Eight corners make 48 vertices and 36 + 48 = 84 indices.
    const vertices = new Float32Array(count * 6 * VERTEX_FLOATS)
    const indices = new Uint16Array((count - 2) * 6 + count * 6)

    outline.forEach(([x, z], k) => {
      writeVertex(vertices, k, x, y, z, 0, 1, 0, color)
      writeVertex(vertices, count + k, x, -y, z, 0, -1, 0, color)
    })
    // Both caps are fans around their first corner, which works because the outline is convex. The
    // bottom swaps the last two corners of each triangle to face downwards, and its indices follow
    // the `count - 2` triangles of the top.
    for (let k = 1; k < count - 1; k++) {
      indices.set([0, k, k + 1], (k - 1) * 3)
      indices.set([count, count + k + 1, count + k], (count - 2 + k - 1) * 3)
    }
    outline.forEach(([x, z], k) => {
      // The remainder leads from the last corner back to the first and closes the ring.
      const [nextX, nextZ] = outline[(k + 1) % count]!
      const corners: readonly [Vec3, Vec3, Vec3, Vec3] = [
        [x, -y, z],
        [nextX, -y, nextZ],
        [nextX, y, nextZ],
        [x, y, z],
      ]
      // The sides come after both caps: with eight corners, the first one starts at vertex 16 and
      // index 36. No normal is passed, as the cut corners look in slanting directions.
      writeQuad(vertices, indices, 2 * count + 4 * k, (count - 2 + k) * 6, ...corners, color)
    })
    return { label: `ChamferBoxGeometry(${width}x${height}x${depth},c=${chamfer.toFixed(3)})`, vertices, indices }
  },
}

/** Seen from above, counter-clockwise: the corners of a rectangle, each cut off by `chamfer` where there is one. */
export function chamferOutline(width: number, depth: number, chamfer: number): (readonly [x: number, z: number])[] {
  const x = Math.max(SHORTEST_SIDE, width / 2)
  const z = Math.max(SHORTEST_SIDE, depth / 2)
  // A cut stays below half of the shorter side, or the corners of one edge would meet or change
  // places. For 1 by 0.5, a chamfer of 0.5 becomes 0.9 * 0.25 = 0.225.
  const cut = clampNumber(chamfer, 0, 0.9 * Math.min(x, z))
  // Without a cut, eight corners would coincide in pairs and give sides of no length, which have
  // no normal.
  if (cut <= 0.000001) {
    return [
      [-x, z],
      [x, z],
      [x, -z],
      [-x, -z],
    ]
  }
  return [
    [-x + cut, z],
    [x - cut, z],
    [x, z - cut],
    [x, -z + cut],
    [x - cut, -z],
    [-x + cut, -z],
    [-x, -z + cut],
    [-x, z - cut],
  ]
}

/** A face: its normal, or null for the one that its corners give, and the corners. */
type Quad = readonly [normal: Vec3 | null, p0: Vec3, p1: Vec3, p2: Vec3, p3: Vec3]

/**
 * Face `n` owns the four vertices from `4n` and the six indices from `6n`, so face 2 starts at
 * vertex 8 and index 12. A null normal is passed on as undefined, as if the argument were left
 * out.
 */
function quads(label: string, faces: readonly Quad[], colorOf: (face: number) => Rgba): Geometry {
  const vertices = new Float32Array(faces.length * 4 * VERTEX_FLOATS)
  const indices = new Uint16Array(faces.length * 6)
  faces.forEach(([normal, ...corners], face) => {
    writeQuad(vertices, indices, face * 4, face * 6, ...corners, colorOf(face), normal ?? undefined)
  })
  return { label, vertices, indices }
}

/**
 * The default replaces only a missing length. A given 0 or a negative one becomes `SHORTEST_SIDE`.
 */
const side = (length: number | undefined, otherwise: number): number => Math.max(SHORTEST_SIDE, length ?? otherwise)
