import type { FileChange, Held } from '../store/file-changes.ts'
import { type Found, isDatabase, isFile } from './found-file.ts'

export interface UnnamedChange {
  readonly before: Held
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
 * A file that a command names may have two authors, too. What it held at `own` is the command's work, and what was written
 * after `from` may be anybody's. Both are hashes, as is `now`, and equal to it where the command was alone.
 */
export function ownPart(
  now: string | undefined,
  /** What the file held after the command's first seconds, if it took longer. */
  early: { readonly hash: string | undefined } | undefined,
  /** Changes that other chats have begun meanwhile. */
  theirs: readonly Pick<FileChange, 'before' | 'after' | 'isOpen'>[],
): { readonly own: string | undefined; readonly from: string | undefined } {
  const last = theirs.at(-1)
  if (last) return { own: theirs[0]!.before, from: last.isOpen ? now : last.after }
  return early ? { own: early.hash, from: early.hash } : { own: now, from: now }
}
