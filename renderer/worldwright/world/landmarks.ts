/*
 * Lays out what stands on a world's ground: boulders, crystals, rows of solar panels, and the
 * poses of the rover and the bot. One generator, seeded from the world's seed and version, feeds
 * every draw, so the same inputs and height function give the same layout. The digest is only
 * passed through and moves nothing. Since all the draws share that one sequence, adding, removing
 * or reordering one shifts whatever is drawn after it.
 */
import type { GroundHeight } from '../sim/movement.ts'
import { roundToThousandths as round } from '../sim/rounding.ts'
import { hashCombineU64, SeededRng } from '../sim/seed.ts'

/** What stands on the ground of each world besides the pieces. It only decorates. */
export interface Landmark {
  readonly id: string
  readonly kind: 'boulder' | 'crystal' | 'solar_row'
  readonly x: number
  readonly y: number
  readonly z: number
  readonly scale: number
  readonly rotY: number
  readonly color: readonly [number, number, number, number]
}

export interface Pose {
  readonly x: number
  readonly y: number
  readonly z: number
  readonly rotY: number
}

export interface TerrainLayout {
  readonly seed: string
  readonly generatorVersion: number
  readonly terrainDigest: string
  readonly spawnPoint: readonly [number, number, number]
  readonly roverPose: Pose
  readonly botPose: Pose
  readonly landmarks: readonly Landmark[]
}

/** The order of the random numbers decides where everything stands. */
export function placeLandmarks(seed: string, version: number, digest: string, height: GroundHeight): TerrainLayout {
  const random = new SeededRng(hashCombineU64(seed, 'mars-landmarks', version))
  const draw = (min: number, max: number) => round(random.range(min, max))
  const turn = () => draw(0, 2 * Math.PI)
  // The height is taken at coordinates that are already rounded, so y belongs to exactly the x and
  // z that are kept.
  const at = (x: number, z: number) => ({ x, y: height(x, z), z })
  function around(nearest: number, farthest: number) {
    // The angle is drawn before the radius. Swapping these two lines would move every boulder and
    // crystal.
    const angle = random.range(0, 2 * Math.PI)
    const radius = random.range(nearest, farthest)
    return at(round(Math.cos(angle) * radius), round(Math.sin(angle) * radius))
  }
  const row = <Thing>(count: number, make: (index: number) => Thing) => Array.from({ length: count }, (_, i) => make(i))

  const boulders = row(24, (index): Landmark => {
    const place = around(11, 34)
    // One shade scales all three channels, so boulders differ in brightness but not in hue: 0.5
    // gives 0.46, 0.21, 0.14.
    const shade = random.range(0.45, 0.72)
    const color = [0.92 * shade, 0.42 * shade, 0.28 * shade, 1] as const
    return { id: `rock-${index}`, kind: 'boulder', ...place, scale: draw(0.65, 2.1), rotY: turn(), color }
  })
  const crystals = row(10, (index): Landmark => {
    const place = around(12, 28)
    const color = [0.22, 0.88, 0.92, 1] as const
    return { id: `crystal-${index}`, kind: 'crystal', ...place, scale: draw(0.55, 1.25), rotY: turn(), color }
  })
  // Drawn once, outside the callback, so that the three rows share one x. Their z values are fixed
  // at -8, -4.8 and -1.6.
  const rowX = draw(-10, -7)
  const solarRows = row(3, (index): Landmark => {
    const place = at(rowX, round(-8 + 3.2 * index))
    const color = [0.14, 0.36, 0.72, 1] as const
    return { id: `gen-solar-${index}`, kind: 'solar_row', ...place, scale: 1, rotY: 0.25, color }
  })
  const rover = at(draw(4.2, 6.2), draw(-3.5, -1.5))
  const bot = at(draw(-5.5, -3.5), draw(-2.5, 0.5))

  return {
    seed,
    generatorVersion: version,
    terrainDigest: digest,
    spawnPoint: [0, height(0, 0), 3.2],
    roverPose: { ...rover, rotY: draw(-0.6, 0.6) },
    botPose: { ...bot, rotY: draw(-0.5, 0.8) },
    landmarks: [...boulders, ...crystals, ...solarRows],
  }
}
