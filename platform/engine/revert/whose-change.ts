import type { FileContent } from '../contract/plugin.ts'
import type { FileChange } from '../store/file-changes.ts'
import { type Found, isDatabase, isFile } from './found-file.ts'

export interface UnnamedChange {
  /** What the file held, or what stands in the place of its hash. */
  readonly before: FileContent | string
  readonly now: Found
  /** Git has what the file held. */
  readonly isCommitted: boolean
  /** The command was so quick that hardly anybody else can have done it. */
  readonly isQuick: boolean
  /** Somebody else has written to the file earlier in the turn. */
  readonly isShared: boolean
  /** The command has written there, too, and may have gone on. */
  readonly isNamed: boolean
}

/**
 * Whose a change is that a command doesn't name: people, servers and other chats work beside it. "own" is the agent's.
 * "unclear" may be somebody else's, so the file stays until a person wants that taken back, too.
 */
export function whoseChange({
  before,
  isCommitted,
  isNamed,
  isQuick,
  isShared,
  now,
}: UnnamedChange): 'own' | 'unclear' | 'none' {
  const isOwn = isQuick && !isShared
  if (typeof before === 'string') return isOwn ? 'own' : 'unclear'
  // To bring back what is gone takes nothing from anybody.
  if (now === undefined || now === 'folder') return isOwn || !isCommitted ? 'own' : 'unclear'
  if (isFile(now)) {
    if (Buffer.compare(now.data, before.data) === 0) return 'none'
    // As a log does. Who writes there would go on in a file that is gone.
    if (!isCommitted && !isNamed && hasOnlyGrown(before.data, now.data)) return 'none'
    // A server that runs would lose its data.
    if (isDatabase(before.data)) return 'unclear'
  }
  return isOwn ? 'own' : 'unclear'
}

const hasOnlyGrown = (before: Uint8Array, now: Uint8Array) =>
  before.length > 0 && Buffer.compare(now.subarray(0, before.length), before) === 0

/**
 * A file that a command names may have two authors, too. The command's own part ends with `own`, and `from` there on others
 * have written. Both are hashes, as is `now`, and equal where it was alone.
 */
export function ownPart(
  now: string | undefined,
  /** What the file held after the command's first seconds, if it took longer. */
  early: { readonly hash: string | undefined } | undefined,
  /** Changes that other chats have noted meanwhile. */
  theirs: readonly Pick<FileChange, 'before' | 'after'>[],
): { readonly own: string | undefined; readonly from: string | undefined } {
  const [first] = theirs
  if (first) return { own: first.before, from: theirs.at(-1)!.after }
  return early ? { own: early.hash, from: early.hash } : { own: now, from: now }
}
