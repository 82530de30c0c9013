/** Anything that chance may start from. The text "7" and the number 7 are different seeds. */
export type Seed = bigint | number | string

const u64 = (value: bigint) => BigInt.asUintN(64, value)

/** The 64-bit FNV-1a hash over a text's UTF-16 code units, as 16 hexadecimal digits. */
export function fnv1a64Hex(text: string): string {
  let hash = 0xcbf29ce484222325n
  for (let index = 0; index < text.length; index++) {
    hash = u64((hash ^ BigInt(text.charCodeAt(index))) * 0x100000001b3n)
  }
  return hash.toString(16).padStart(16, '0')
}

export function toSeedU64(seed: Seed): bigint {
  if (typeof seed === 'bigint') return u64(seed)
  if (typeof seed === 'string') return BigInt(`0x${fnv1a64Hex(seed)}`)
  return Number.isFinite(seed) ? u64(BigInt(Math.trunc(seed))) : 0n
}

/** Derives a seed for one purpose: `hashCombineU64(worldSeed, 'dunes')`. */
export function hashCombineU64(seed: Seed, ...parts: readonly Seed[]): bigint {
  let hash = toSeedU64(seed)
  for (const part of parts) {
    hash ^= u64(toSeedU64(part) + 0x9e3779b97f4a7c15n + u64(hash << 6n) + (hash >> 2n))
  }
  return hash
}

/** Both halves of a seed in one; a number of 32 bits stays itself. */
export function foldSeedU32(seed: Seed): number {
  if (typeof seed === 'number' && seed >>> 0 === seed) return seed // thousands of times for each picture of the ground
  const value = toSeedU64(seed)
  return Number(BigInt.asUintN(32, value ^ (value >> 32n)))
}

/** Chance that gives the same numbers for the same seed everywhere (SplitMix64). */
export class SeededRng {
  #state: bigint

  constructor(seed: Seed) {
    this.#state = toSeedU64(seed)
  }

  getState(): bigint {
    return this.#state
  }

  setState(state: bigint): void {
    this.#state = u64(state)
  }

  nextU64(): bigint {
    this.#state = u64(this.#state + 0x9e3779b97f4a7c15n)
    let mixed = this.#state
    mixed = u64((mixed ^ (mixed >> 30n)) * 0xbf58476d1ce4e5b9n)
    mixed = u64((mixed ^ (mixed >> 27n)) * 0x94d049bb133111ebn)
    return mixed ^ (mixed >> 31n)
  }

  nextU32(): number {
    return Number(this.nextU64() >> 32n)
  }

  /** From 0 to just below 1. */
  nextFloat(): number {
    return Number(this.nextU64() >> 11n) / 2 ** 53
  }

  range(min: number, max: number): number {
    return min + (max - min) * this.nextFloat()
  }

  /** A whole number, both ends included. Without a choice nothing is drawn. */
  int(min: number, max: number): number {
    const [low, high] = [Math.ceil(min), Math.floor(max)]
    return high <= low ? low : low + (this.nextU32() % (high - low + 1))
  }

  pick<Item>(list: readonly Item[]): Item {
    const item = list.length > 0 ? list[this.nextU32() % list.length] : undefined
    if (item === undefined) throw new Error('SeededRng.pick called with empty array')
    return item
  }

  chance(probability: number): boolean {
    return this.nextFloat() < probability
  }

  /** A generator of its own for one purpose. This one goes on as if nothing had happened. */
  fork(label: Seed): SeededRng {
    return new SeededRng(hashCombineU64(this.#state, label))
  }
}
