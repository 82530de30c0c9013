import { existsSync, lstatSync } from 'node:fs'
import { type FileChange, notKept } from '../store/file-changes.ts'
import { identityOf, isBehindLink } from './found-file.ts'
import type { Source } from './put-file.ts'

/**
 * Files that nobody has kept, such as films: they can still come back if they were only moved. The changes have their
 * identities in the place of hashes.
 */
export class MovedFiles {
  /** Where each of them was, before a change or after it. */
  readonly #places: ReadonlyMap<string, readonly { readonly path: string; readonly isNew: boolean }[]>

  constructor(changes: readonly FileChange[]) {
    const places = changes.flatMap(({ after, before, path }) => [
      { identity: before, path, isNew: false },
      { identity: after, path, isNew: true },
    ])
    const known = places.filter(({ identity }) => identity?.startsWith(notKept))
    this.#places = Map.groupBy(known, ({ identity }) => identity!)
  }

  /** Where it lies now, if it may be moved from there. */
  find(identity: string | undefined, mayMove: (path: string) => boolean): Source | undefined {
    for (const { path } of this.#at(identity)) {
      if (!mayMove(path) || isBehindLink(path)) continue
      const stats = lstatSync(path, { throwIfNoEntry: false })
      if (stats && identityOf(stats) === identity) return { path, hash: identity }
    }
    return undefined
  }

  /** What was moved and then changed can't go back, but isn't lost. */
  livesOn = (identity: string): boolean => this.#at(identity).some(({ isNew, path }) => isNew && existsSync(path))

  /** Whether this was moved here from one of these places. */
  isFrom = (identity: string | undefined, isPlace: (path: string) => boolean): boolean =>
    this.#at(identity).some(({ isNew, path }) => !isNew && isPlace(path))

  #at = (identity: string | undefined) => (identity && this.#places.get(identity)) || []
}
