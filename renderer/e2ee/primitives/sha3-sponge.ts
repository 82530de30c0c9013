import { Keccak } from '@noble/hashes/sha3.js'

/** Marks the end of what was absorbed, so that the two families never give the same. */
const SHA3 = 0x06
const SHAKE = 0x1f

/**
 * The hash functions of FIPS 202 step by step. `absorb` takes in texts; then `final` gives the digest of a SHA-3, or
 * `squeeze` as much of a SHAKE's output as is wanted. Whoever makes one wipes it.
 */
export class Sha3Sponge {
  static readonly sha3_256 = () => new Sha3Sponge(136, SHA3, 32)
  static readonly sha3_512 = () => new Sha3Sponge(72, SHA3, 64)
  static readonly shake128 = () => new Sha3Sponge(168, SHAKE, 0)
  static readonly shake256 = () => new Sha3Sponge(136, SHAKE, 0)

  readonly #state: Keccak
  readonly #digestBytes: number
  #phase: 'init' | 'squeeze' | 'done' = 'init'

  /** `digestBytes` is 0 when there is no end to the output. */
  private constructor(rate: number, domain: number, digestBytes: number) {
    this.#state = new Keccak(rate, domain, digestBytes || rate, digestBytes === 0)
    this.#digestBytes = digestBytes
  }

  absorb(data: Uint8Array): this {
    if (this.#phase !== 'init') throw new Error('Sha3Sponge cannot absorb after padding/finalization')
    this.#state.update(data)
    return this
  }

  /** Further calls go on where the last one ended. */
  squeezeInto(output: Uint8Array): Uint8Array {
    if (this.#digestBytes > 0) throw new Error('Sha3Sponge fixed-digest mode must call final()')
    if (this.#phase === 'done') throw new Error('Sha3Sponge was wiped')
    this.#phase = 'squeeze'
    return output.length === 0 ? output : this.#state.xofInto(output)
  }

  squeeze(length: number): Uint8Array {
    return this.squeezeInto(new Uint8Array(length))
  }

  final(): Uint8Array {
    if (this.#digestBytes === 0 || this.#phase !== 'init') throw new Error('Sha3Sponge invalid final() call')
    this.#phase = 'done'
    return this.#state.digest()
  }

  wipe(): void {
    this.#state.destroy()
    this.#phase = 'done'
  }
}
