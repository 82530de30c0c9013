import { readFileSync } from 'node:fs'
import path from 'node:path'
import { type JsonRecord, parseRecord } from '#shared/json/fields.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { statsOf } from '../../base/files/stats-of.ts'

/** Which model files the person gives to others, and which they keep. Stands in a file beside the models. */
export class SharingChoices {
  readonly #rootDir: string
  readonly #file: string
  /** By their place in the models folder. Of a shared one its size and age are kept: what replaces it is another model. */
  readonly #choices: Map<string, unknown>

  constructor(rootDir: string) {
    this.#rootDir = rootDir
    this.#file = path.join(rootDir, 'sharing.json')
    this.#choices = new Map(Object.entries(readKept(this.#file)))
  }

  /** Files that the person has chosen, as they were then. */
  get shared(): readonly string[] {
    const files = [...this.#choices].map(([place, mark]) => ({ file: path.resolve(this.#rootDir, place), mark }))
    return files.filter(({ file, mark }) => typeof mark === 'string' && mark === markOf(file)).map(({ file }) => file)
  }

  isRefused(file: string): boolean {
    return this.#choices.get(this.#placeOf(file)) === false
  }

  /** Fails when it can't be written down; it holds until the program ends all the same. */
  choose(file: string, isShared: boolean): void {
    this.#choices.set(this.#placeOf(file), isShared && markOf(file))
    for (const place of this.#choices.keys()) {
      if (!markOf(path.resolve(this.#rootDir, place))) this.#choices.delete(place)
    }
    writeFileAtomicSync(this.#file, `${JSON.stringify(Object.fromEntries(this.#choices), null, 2)}\n`)
  }

  #placeOf(file: string): string {
    return path.relative(this.#rootDir, file)
  }
}

/** What an earlier run of the program has written down. */
export function readKept(file: string): JsonRecord {
  try {
    return parseRecord(readFileSync(file, 'utf8')) ?? {}
  } catch {
    return {} // nothing yet
  }
}

/** Empty when it's gone. */
function markOf(file: string): string {
  const found = statsOf(file)
  return found?.isFile() ? `${found.size} ${found.mtimeMs}` : ''
}
