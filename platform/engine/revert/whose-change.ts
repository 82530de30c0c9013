import type { FileChange, Held } from '../store/file-changes.ts'
import { type Found, isDatabase, isFile, linkTo } from './found-file.ts'

export interface UnnamedChange {
  readonly before: Held
  readonly now: Found
  /** Git has what the file held. */
  readonly isCommitted: boolean
  /** It is the agent's rather than somebody else's. */
  readonly isLikely: boolean
  /** Programs make the file anew. What they only add there, as to a log, is nobody's work. */
  readonly isLog: boolean
  /** The command has written there, too, and may have gone on. */
  readonly isNamed: boolean
}

/**
 * Whose a change is that a command doesn't name: people, servers and other chats work beside it. "own" is the agent's.
 * "unclear" may be somebody else's, so the file stays until a person wants that taken back, too.
 */
export function whoseChange(change: UnnamedChange): 'own' | 'unclear' | 'none' {
  const { before, isCommitted, isLikely, isLog, isNamed, now } = change
  const isKept = typeof before !== 'string'
  // To bring back what is gone takes nothing from anybody. What nobody has kept would have to go from elsewhere.
  const canComeBack = isKept || before.startsWith(linkTo)
  if (canComeBack && !isCommitted && isGone(now)) return 'own'
  if (isKept && isFile(now)) {
    // Who writes there would go on in a file that is gone.
    if (isLog && !isCommitted && !isNamed && hasOnlyGrown(before.data, now.data)) return 'none'
    // A server that runs would lose its data.
    if (isDatabase(before.data)) return 'unclear'
  }
  return isLikely ? 'own' : 'unclear'
}

/** Also where a folder stands now. */
export const isGone = (now: Found) => now === undefined || now === 'folder'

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
