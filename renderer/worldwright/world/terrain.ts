import { fbmNoise2d } from '../sim/noise.ts'
import { roundToThousandths } from '../sim/rounding.ts'
import { fnv1a64Hex, foldSeedU32, hashCombineU64, SeededRng } from '../sim/seed.ts'
import { placeLandmarks, type TerrainLayout } from './landmarks.ts'

/** The ground of a world isn't stored: its height is a function of the seed, and the same everywhere. */
export interface TerrainGenerator {
  readonly version: number
  readonly sampleHeight: (seed: string, x: number, z: number) => number
  readonly generateLayout: (seed: string) => TerrainLayout
}

/** Versions after the second use its formula with other random numbers. What is no version counts as the first. */
export function terrainGenerator(version = 1): TerrainGenerator {
  const whole = Number.isFinite(version) && version > 1 ? Math.trunc(version) : 1
  const sampleHeight = (seed: string, x: number, z: number) => heightOf(shapeOf(seed, whole), x, z)
  return {
    version: whole,
    sampleHeight,
    generateLayout: (seed) =>
      placeLandmarks(seed, whole, terrainDigest(seed, whole), (x, z) => sampleHeight(seed, x, z)),
  }
}

export const sampleTerrainHeight = (seed: string, x: number, z: number, version = 1) =>
  terrainGenerator(version).sampleHeight(seed, x, z)

export const generateTerrainLayout = (seed: string, version = 1) => terrainGenerator(version).generateLayout(seed)

/** A fingerprint of the ground: eight hexadecimal digits. */
export function terrainDigest(seed: string, version = 1): string {
  const shape = shapeOf(seed, version)
  shape.digest ??= digestOf(seed, version)
  return shape.digest
}

function digestOf(seed: string, version: number): string {
  const steps = [-20, -15, -10, -5, 0, 5, 10, 15, 20]
  const heights = steps.flatMap((x) => steps.map((z) => sampleTerrainHeight(seed, x, z, version)))
  return fnv1a64Hex(`${seed}:v${version}:${heights.join(',')}`)
    .slice(0, 8)
    .toUpperCase()
}

interface Formula {
  readonly hills: {
    readonly scale: number
    readonly lacunarity: number
    readonly gain: number
    readonly height: number
  }
  readonly terraces: boolean
  readonly dunes: { readonly scale: number; readonly height: number }
  readonly crater: { readonly radius: number; readonly depth: number; readonly rim: number }
}

const firstFormula: Formula = {
  hills: { scale: 0.035, lacunarity: 2, gain: 0.5, height: 3.4 },
  terraces: false,
  dunes: { scale: 0.09, height: 0.65 },
  crater: { radius: 11, depth: 1.6, rim: 0.7 },
}
const secondFormula: Formula = {
  hills: { scale: 0.032, lacunarity: 2.05, gain: 0.52, height: 3.8 },
  terraces: true,
  dunes: { scale: 0.085, height: 0.55 },
  crater: { radius: 11.5, depth: 1.75, rim: 0.78 },
}

interface Shape {
  readonly formula: Formula
  readonly hillSeed: number
  readonly duneSeed: number
  readonly craterX: number
  readonly craterZ: number
  /** Made when it is first asked for. */
  digest?: string
}

/** Heights are asked for thousands of times in a row, and deriving the seeds takes longest. */
const shapes = new Map<string, Shape>()
const SHAPES_KEPT = 16

function shapeOf(seed: string, version: number): Shape {
  const key = `${version}:${seed}`
  const known = shapes.get(key)
  if (known) return known
  const base = hashCombineU64(seed, 'mars-terrain', version)
  const random = new SeededRng(hashCombineU64(base, 'crater'))
  const shape: Shape = {
    formula: version === 1 ? firstFormula : secondFormula,
    hillSeed: foldSeedU32(base),
    duneSeed: foldSeedU32(hashCombineU64(base, 'dunes')),
    craterX: random.range(-26, 26),
    craterZ: random.range(-26, 26),
  }
  if (shapes.size >= SHAPES_KEPT) shapes.clear()
  shapes.set(key, shape)
  return shape
}

function heightOf({ formula, hillSeed, duneSeed, craterX, craterZ }: Shape, x: number, z: number): number {
  const { hills, dunes, crater } = formula
  const raw = fbmNoise2d(hillSeed, hills.scale * x, hills.scale * z, 4, hills.lacunarity, hills.gain) * hills.height
  const base = formula.terraces ? raw * 0.65 + (Math.round(raw * 2) / 2) * 0.35 : raw
  const wind = fbmNoise2d(duneSeed, dunes.scale * x, dunes.scale * z, 2, 2.1, 0.45) * dunes.height
  const hole = craterHeight(crater, distance(x - craterX, z - craterZ))
  return roundToThousandths((base + wind + hole) * spawnFlattenMask(x, z))
}

/** A bowl with a rim around it. */
function craterHeight({ radius, depth, rim }: Formula['crater'], away: number): number {
  if (away >= radius * 1.35) return 0
  const ratio = away / radius
  if (ratio < 1) return -depth * (1 - ratio * ratio)
  const fall = 1 - (ratio - 1) / 0.35
  return rim * (fall * fall)
}

/** People arrive on level ground: 0 around the middle, 1 from where the hills are whole. */
function spawnFlattenMask(x: number, z: number): number {
  const away = distance(x, z)
  if (away <= 7.5) return 0
  if (away >= 16) return 1
  const ratio = (away - 7.5) / 8.5
  return ratio * ratio * (3 - 2 * ratio)
}

/** Unlike `Math.hypot`, a square root gives the same last digit in every engine. */
const distance = (x: number, z: number) => Math.sqrt(x * x + z * z)
