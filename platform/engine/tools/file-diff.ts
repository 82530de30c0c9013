import { statSync } from 'node:fs'
import { Effect } from 'effect'
import { fromThread } from './from-thread.ts'
import { refusal } from './refusal.ts'
import { readText } from './text-file.ts'
import { type ChangedFile, unifiedDiff } from './unified-diff.ts'

/** Characters of all texts together. To compare more would hold everything else up. */
const comparedHere = 500_000
/** In bytes. */
const largestFile = 10 * 1024 * 1024

/** What a call is to change, for people: the unified diffs of its files. None when there is nothing to see. */
export async function diffOf(files: readonly ChangedFile[]): Promise<string | undefined> {
  const size = files.reduce((sum, { after, before }) => sum + (before?.length ?? 0) + (after?.length ?? 0), 0)
  return size > comparedHere ? fromThread(new URL('./diff-thread.ts', import.meta.url), files) : unifiedDiff(files)
}

/** The same of a call that has changed them. That has worked, whatever becomes of the diff. */
export const diffAfter = (files: readonly ChangedFile[]): Effect.Effect<string | undefined> =>
  Effect.tryPromise(() => diffOf(files)).pipe(
    Effect.catch((error) => Effect.as(Effect.logWarning('What has changed could not be shown.', error), undefined)),
  )

/** What a file holds before a change, if that can be read. */
export function peekText(path: string): ChangedFile['before'] {
  try {
    const stats = statSync(path, { throwIfNoEntry: false })
    if (!stats) return null
    return stats.isFile() && stats.size <= largestFile ? readText(path) : undefined
  } catch {
    return undefined
  }
}

/**
 * What a person was shown of files that are to be replaced or deleted. While a question waits, a colleague may save: what
 * nobody has seen stays.
 */
export class ShownFiles {
  readonly #shown = new Map<string, unknown>()

  note(place: string, file: ChangedFile): void {
    this.#shown.set(place, stateOf(place, file))
  }

  /** Refuses what has changed since. Where nobody was asked, all goes. */
  check(place: string, file: ChangedFile): void {
    if (!this.#shown.has(place) || this.#shown.get(place) === stateOf(place, file)) return
    throw refusal(`${file.path} has changed since the person was asked. Read it again before you replace or delete it.`)
  }
}

/** Its text, or the time of its last change where that can't be read. */
const stateOf = (place: string, { before }: ChangedFile) =>
  before === undefined ? statSync(place, { throwIfNoEntry: false })?.ctimeMs : before
