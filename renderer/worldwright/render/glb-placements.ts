/*
 * Walks the node tree from the roots of the scene and multiplies each node's own matrix onto its
 * parent's, so that a mesh gets one matrix that takes it straight into the scene. A mesh used by
 * several nodes yields several placements.
 */
import { type JsonRecord, listOf, numberOf } from '#shared/json/fields.ts'
import { entryOf } from './glb-accessors.ts'

/** Column after column, as the file has them. */
export type Matrix = readonly number[]

export interface Placement {
  readonly mesh: number
  readonly matrix: Matrix
}

const identity: Matrix = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1]

/** Where the scene's tree of nodes puts meshes. Without a scene each mesh stands once, where it was modelled. */
export function findPlacements(document: JsonRecord): readonly Placement[] {
  // A file that names no default scene gets its first one.
  const roots = numbersOf(entryOf(document.scenes, document.scene ?? 0)?.nodes)
  const meshes = Array.isArray(document.meshes) ? document.meshes : []
  if (roots.length === 0) return meshes.map((_, mesh) => ({ mesh, matrix: identity }))

  const placements: Placement[] = []
  // Holds only the path from a root down to the present node, hence the `delete` after the
  // children. A node may be reached by two paths, but a loop would recurse without end.
  const above = new Set<number>()
  const walk = (index: number, parent: Matrix) => {
    const node = entryOf(document.nodes, index)
    if (!node) return
    if (above.has(index)) throw new Error('A node of the model stands below itself')
    above.add(index)
    const matrix = multiply(parent, localMatrix(node))
    const mesh = numberOf(node.mesh)
    if (mesh !== undefined) placements.push({ mesh, matrix })
    for (const child of numbersOf(node.children)) walk(child, matrix)
    above.delete(index)
  }
  for (const root of roots) walk(root, identity)
  return placements
}

function localMatrix(node: JsonRecord): Matrix {
  const own = numbersOf(node.matrix)
  // A full matrix wins over translation, rotation and scale.
  if (own.length === 16) return own
  // Scale acts first, then rotation, then translation. The rotation is a quaternion x, y, z, w and
  // has to be of length 1.
  const [tx = 0, ty = 0, tz = 0] = numbersOf(node.translation)
  const [x = 0, y = 0, z = 0, w = 1] = numbersOf(node.rotation)
  const [sx = 1, sy = 1, sz = 1] = numbersOf(node.scale)
  return [
    ...[(1 - 2 * (y * y + z * z)) * sx, 2 * (x * y + z * w) * sx, 2 * (x * z - y * w) * sx, 0],
    ...[2 * (x * y - z * w) * sy, (1 - 2 * (x * x + z * z)) * sy, 2 * (y * z + x * w) * sy, 0],
    ...[2 * (x * z + y * w) * sz, 2 * (y * z - x * w) * sz, (1 - 2 * (x * x + y * y)) * sz, 0],
    ...[tx, ty, tz, 1],
  ]
}

const multiply = (a: Matrix, b: Matrix): Matrix =>
  b.map((_, at) => {
    // Entry 6 has row 2 and a column that starts at 4.
    const [row, column] = [at % 4, at - (at % 4)]
    return [0, 1, 2, 3].reduce((sum, k) => sum + (a[row + 4 * k] ?? 0) * (b[column + k] ?? 0), 0)
  })

export const numbersOf = (list: unknown): readonly number[] => listOf(list, numberOf)
