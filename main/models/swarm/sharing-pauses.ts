import path from 'node:path'
import { booleanOf, listOf, textOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { writeFileAtomicSync } from '../../base/files/atomic-file.ts'
import { statsOf } from '../../base/files/stats-of.ts'
import { readKept } from './sharing-choices.ts'

/** What the person has paused of all that they share, until they let it go on. Stands in a file beside the models. */
export class SharingPauses {
  readonly #rootDir: string
  readonly #file: string
  readonly #files: Set<string>
  #isAll: boolean

  constructor(rootDir: string) {
    this.#rootDir = rootDir
    this.#file = path.join(rootDir, 'sharing-paused.json')
    const kept = readKept(this.#file)
    this.#isAll = booleanOf(kept.all) ?? false
    this.#files = new Set(listOf(kept.files, textOf).map((place) => path.resolve(rootDir, place)))
  }

  get isAll(): boolean {
    return this.#isAll
  }

  has(file: string): boolean {
    return this.#files.has(file)
  }

  pause(file: string): void {
    this.#files.add(file)
    this.#keep()
  }

  /** It isn't shared any more. */
  forget(file: string): void {
    if (this.#files.delete(file)) this.#keep()
  }

  /** After a pause of all, `shared` are those that stay paused. */
  resume(file: string, shared: Iterable<string>): void {
    if (this.#isAll) for (const other of shared) this.#files.add(other)
    this.#isAll = false
    this.#files.delete(file)
    this.#keep()
  }

  pauseAll(isPaused: boolean): void {
    this.#isAll = isPaused
    if (!isPaused) this.#files.clear()
    this.#keep()
  }

  #keep(): void {
    const files = [...this.#files].filter(statsOf).map((file) => path.relative(this.#rootDir, file))
    try {
      writeFileAtomicSync(this.#file, `${JSON.stringify({ all: this.#isAll, files }, null, 2)}\n`)
    } catch (error) {
      logNonFatalError('swarmSeedManager', error, 'keep-pauses') // they hold until the program ends
    }
  }
}
