import { foldSeedU32, type Seed } from './seed.ts'

/** Smooth hills from -1 to 1: several layers of noise, each finer (`lacunarity`) and weaker (`gain`) than the last. */
export function fbmNoise2d(seed: Seed, x: number, z: number, octaves = 4, lacunarity = 2, gain = 0.5): number {
  const folded = foldSeedU32(seed)
  const layers = Math.max(1, Math.floor(octaves))
  let [sum, amplitude, frequency, norm] = [0, 1, 1, 0]
  for (let layer = 1; layer <= layers; layer++) {
    sum += valueNoise2d((folded + Math.imul(layer, 0x9e3779b1)) >>> 0, x * frequency, z * frequency) * amplitude
    norm += amplitude
    amplitude *= gain
    frequency *= lacunarity
  }
  return norm > 0 ? sum / norm : 0
}

/** One layer: random values at whole coordinates, blended between them. */
export function valueNoise2d(seed: Seed, x: number, z: number): number {
  const folded = foldSeedU32(seed)
  const [left, front] = [Math.floor(x), Math.floor(z)]
  const [u, v] = [fade(x - left), fade(z - front)]
  return blend(
    blend(latticeNoise(folded, left, front), latticeNoise(folded, left + 1, front), u),
    blend(latticeNoise(folded, left, front + 1), latticeNoise(folded, left + 1, front + 1), u),
    v,
  )
}

/** The random value at a point with whole coordinates. */
export function latticeNoise(seed: number, x: number, z: number): number {
  let hash = seed ^ Math.imul(x, 0x27d4eb2d) ^ Math.imul(z, 0x165667b1)
  hash = Math.imul(hash ^ (hash >>> 15), 0x85ebca6b)
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35)
  return (((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32) * 2 - 1
}

const fade = (t: number) => t * t * t * (t * (6 * t - 15) + 10)
const blend = (a: number, b: number, t: number) => a + (b - a) * t
