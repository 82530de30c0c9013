import type { FileChange } from '../store/file-changes.ts'
import { type ChangedFile, filesOf } from './changed-files.ts'
import { type Found, isFile, isLarge } from './found-file.ts'
import { MovedFiles } from './moved-files.ts'

/**
 * Tells what has to stay. While something that the agent took away can't come back, any new file of its commands may be the
 * only copy: an archive, or the same under another name.
 */
export class OnlyCopies {
  readonly #moved: MovedFiles
  readonly #back = new Set<string>()
  readonly #missing = new Set<string>()
  #isGone = false

  constructor(moved: MovedFiles) {
    this.#moved = moved
  }

  /** To be told of each file that was there before, ahead of all questions. */
  note(file: ChangedFile, isBack: boolean): void {
    const { before } = file.changes[0]!
    if (before === undefined) return
    if (isBack) this.#back.add(before)
    else this.#missing.add(before)
    if (!isBack && isTakenAway(file, this.#moved)) this.#isGone = true
  }

  /** Of a file that wasn't there before. What a tool for files has written is no copy. */
  mayBe({ changes }: ChangedFile): boolean {
    const [first] = changes
    const { after } = changes.at(-1)!
    if (first!.before !== undefined || first!.whose === 'named' || after === undefined) return false
    return !this.#back.has(after) && (this.#isGone || this.#missing.has(after))
  }

  /** Of a file that was there and goes back to what it held: more may have been packed into it. */
  mayBeIn(now: Found, former: Uint8Array): boolean {
    return isLarge(now) || (this.#isGone && isFile(now) && now.data.length > former.length && now.data.includes(0))
  }
}

/** Changes of files that were left alone though the agent had taken them away. */
export function lostIn(changes: readonly FileChange[], isLeft: (path: string) => boolean): readonly FileChange[] {
  const moved = new MovedFiles(changes)
  return filesOf(changes).flatMap((file) => (isLeft(file.path) && isTakenAway(file, moved) ? file.changes : []))
}

/** Whether the agent took away what git doesn't have. If it doesn't come back, it is gone for good. */
function isTakenAway({ changes }: ChangedFile, moved: MovedFiles): boolean {
  const { before, isCommitted } = changes[0]!
  const { after, isOpen } = changes.at(-1)!
  if (before === undefined || after !== undefined || isCommitted || isOpen) return false
  return !moved.livesOn(before)
}
