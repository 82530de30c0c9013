import { readFile } from 'node:fs/promises'
import { Effect } from 'effect'
import { messageOf } from '#shared/text/message-of.ts'
import { WalletPolicyLoadError } from '../wallet-records.ts'

const ABI_VERSION = 1

type Value = number | bigint
type Exports = Readonly<Record<string, (...args: Value[]) => Value>>

/** Whole numbers of 64 bits, as the module takes them. */
export const i64 = (value: number) => BigInt(Math.trunc(value))

/** The module that decides about money. Texts go in through its memory, and answers of several parts come out of it. */
export class PolicyModule {
  readonly #memory: WebAssembly.Memory
  readonly #exports: Exports
  readonly #scratch: number
  readonly #scratchBytes: number
  readonly #numbers: number
  readonly #bytes: number

  constructor(instance: WebAssembly.Instance) {
    this.#memory = instance.exports.memory as WebAssembly.Memory
    this.#exports = instance.exports as Exports
    const version = this.call('vx_wallet_core_version')
    if (version !== ABI_VERSION) throw new Error(`Unsupported wallet-policy.wasm ABI version: ${version}`)
    this.#scratch = this.call('vx_wasm_scratch_ptr')
    this.#scratchBytes = this.call('vx_wasm_scratch_cap')
    this.#numbers = this.call('vx_wasm_out_s64_ptr')
    this.#bytes = this.call('vx_wasm_out_u8_ptr')
  }

  call(name: string, ...args: readonly Value[]): number {
    return Number(this.#exports[name]!(...args))
  }

  /** Lays texts end to end. Gives the place and length of each, or nothing when they don't fit. */
  write(...texts: readonly string[]): number[] | undefined {
    const bytes = Buffer.from(texts.join(''))
    if (bytes.length > this.#scratchBytes) return
    new Uint8Array(this.#memory.buffer, this.#scratch).set(bytes)
    let offset = 0
    return texts.flatMap((text) => {
      const length = Buffer.byteLength(text)
      offset += length
      return [offset - length, length]
    })
  }

  writeOrThrow(...texts: readonly string[]): number[] {
    const places = this.write(...texts)
    if (places) return places
    throw new Error(`Input exceeds WASM scratch buffer (${this.#scratchBytes} bytes)`)
  }

  /** The memory may have grown with the last call, so it's looked at anew. */
  readNumbers(count: number): number[] {
    return Array.from(new BigInt64Array(this.#memory.buffer, this.#numbers, count), Number)
  }

  readBytes(count: number): Buffer {
    return Buffer.from(new Uint8Array(this.#memory.buffer, this.#bytes, count))
  }
}

export const loadPolicyModule = Effect.fnUntraced(function* (file: string) {
  const fail = (message: string) => new WalletPolicyLoadError({ message })
  const code = yield* Effect.tryPromise({
    try: () => readFile(file),
    catch: (error) => fail(`Failed to read wallet-policy.wasm at ${file}: ${messageOf(error)}`),
  })
  return yield* Effect.tryPromise({
    try: async () => new PolicyModule((await WebAssembly.instantiate(code, surroundings)).instance),
    catch: (error) => fail(messageOf(error)),
  })
})

/** Whatever a module tries to print is dropped. */
const nothing = () => 0
const surroundings = { wasi_snapshot_preview1: { fd_fdstat_get: nothing, fd_seek: nothing, fd_write: nothing } }
