import type { GgufMetadata, GgufValue } from './header.ts'

/** Entries of a model file that begin alike, read by the rest of their names. A view of null has none. */
export class MetadataView {
  readonly #metadata: GgufMetadata
  readonly #prefix: string | null

  constructor(metadata: GgufMetadata, prefix: string | null) {
    this.#metadata = metadata
    this.#prefix = prefix
  }

  text(name: string): string | null {
    const value = this.#get(name)
    return typeof value === 'string' && value !== '' ? value : null
  }

  number(name: string): number | null {
    const value = this.#get(name)
    return isNumber(value) ? value : null
  }

  /** A list that is too long to be kept whole counts as none. */
  numbers(name: string): readonly number[] | null {
    const value = this.#get(name)
    return Array.isArray(value) && value.every(isNumber) ? value : null
  }

  booleans(name: string): readonly boolean[] {
    const value = this.#get(name)
    return Array.isArray(value) && value.every((item) => typeof item === 'boolean') ? value : []
  }

  /** A figure that some models have for each layer. */
  largest(name: string): number | null {
    const numbers = this.numbers(name)
    return numbers?.length ? Math.max(...numbers) : this.number(name)
  }

  hasBelow(name: string): boolean {
    const beginning = this.#prefix === null ? null : this.#prefix + name
    return beginning !== null && [...this.#metadata.keys()].some((key) => key.startsWith(beginning))
  }

  #get(name: string): GgufValue | undefined {
    return this.#prefix === null ? undefined : this.#metadata.get(this.#prefix + name)
  }
}

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)
