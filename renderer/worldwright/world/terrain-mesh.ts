import { sampleTerrainHeight } from './terrain.ts'

/** The ground as triangles, in the form that the 3D engine takes. */
export interface TerrainMesh {
  readonly label: string
  /** Position, normal and colour of each corner: ten numbers. */
  readonly vertices: Float32Array<ArrayBuffer>
  readonly indices: Uint16Array<ArrayBuffer>
}

const NUMBERS_PER_VERTEX = 10
const LANDING_PAD_RADIUS = 6.8
/** From here on, lines of the grid are further apart: without a graphics card each triangle takes time. */
const FINE_HALF_SIZE = 32
const COARSENESS = 2

/** A square grid around the middle. It may have no more than 65,536 corners. */
export function buildTerrainMesh(seed: string, halfSize = 32, step = 2, night = false, version = 1): TerrainMesh {
  const halfGrid = Math.min(halfSize, FINE_HALF_SIZE) + Math.max(0, halfSize - FINE_HALF_SIZE) / COARSENESS
  const cells = Math.floor((2 * halfGrid) / step)
  const side = cells + 1
  const place = (index: number) => stretched(-halfGrid + index * step)
  const heights = new Float64Array(side * side)
  for (let row = 0; row < side; row++) {
    for (let column = 0; column < side; column++) {
      heights[row * side + column] = sampleTerrainHeight(seed, place(column), place(row), version)
    }
  }
  const inGrid = (index: number) => Math.min(cells, Math.max(0, index))
  const heightAt = (row: number, column: number) => heights[inGrid(row) * side + inGrid(column)] ?? 0

  const vertices = new Float32Array(side * side * NUMBERS_PER_VERTEX)
  for (let row = 0; row < side; row++) {
    for (let column = 0; column < side; column++) {
      const [x, y, z] = [place(column), heightAt(row, column), place(row)]
      const slopeX = (heightAt(row, column - 1) - heightAt(row, column + 1)) / (place(column + 1) - place(column - 1))
      const slopeZ = (heightAt(row - 1, column) - heightAt(row + 1, column)) / (place(row + 1) - place(row - 1))
      const length = Math.sqrt(slopeX * slopeX + 1 + slopeZ * slopeZ) || 1
      const light = ((row + column) % 2 === 1 ? 0.94 : 1) * (night ? 0.42 : 1)
      const [red, green, blue] = Math.sqrt(x * x + z * z) < LANDING_PAD_RADIUS ? [0.34, 0.25, 0.24] : soil(y)
      vertices.set(
        [x, y, z, slopeX / length, 1 / length, slopeZ / length, red * light, green * light, blue * light, 1],
        (row * side + column) * NUMBERS_PER_VERTEX,
      )
    }
  }

  const indices = new Uint16Array(cells * cells * 6)
  for (let cell = 0; cell < cells * cells; cell++) {
    const corner = Math.floor(cell / cells) * side + (cell % cells)
    indices.set([corner, corner + side, corner + 1, corner + 1, corner + side, corner + side + 1], cell * 6)
  }
  return { label: `terrain-${seed}`, vertices, indices }
}

function stretched(place: number): number {
  const beyond = Math.abs(place) - FINE_HALF_SIZE
  return beyond > 0 ? Math.sign(place) * (FINE_HALF_SIZE + beyond * COARSENESS) : place
}

/** Hills are brighter than hollows. */
function soil(height: number): [number, number, number] {
  const rise = Math.min(1, Math.max(-1, height / 3))
  return [0.72 + 0.14 * rise, 0.33 + 0.08 * rise, 0.21 + 0.04 * rise]
}
