import { homedir } from 'node:os'
import path from 'node:path'
import { statsOf } from '../../base/files/stats-of.ts'
import type { SecretSlot } from '../../base/settings/secret-slot.ts'

const SHORTEST_KEY = 8

/** The person's key for the catalogue. Pages ask for it several times a second, so it is read only when it has changed. */
export class DriftmarkKey implements SecretSlot {
  readonly #slot: SecretSlot
  #key: string | null | undefined

  constructor(slot: SecretSlot) {
    this.#slot = slot
  }

  load(): string | null {
    if (this.#key === undefined) this.#key = this.#slot.load()
    return this.#key
  }

  save(key: string): void {
    this.#slot.save(key)
    this.#key = undefined
  }

  clear(): void {
    this.#slot.clear()
    this.#key = undefined
  }

  /** The helper also finds one that other programs have left. */
  get isKnown(): boolean {
    return this.load() !== null || hasKeyFile(process.env)
  }
}

function hasKeyFile({ APPDATA, XDG_CONFIG_HOME }: NodeJS.ProcessEnv): boolean {
  const folder = XDG_CONFIG_HOME?.trim() || APPDATA?.trim() || path.join(homedir(), '.config')
  const found = statsOf(path.join(folder, 'driftmark', 'key'))
  return found?.isFile() === true && found.size >= SHORTEST_KEY
}
