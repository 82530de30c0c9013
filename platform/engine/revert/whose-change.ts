import type { FileContent } from '../contract/plugin.ts'
import { type Found, isDatabase, isFile } from './found-file.ts'

export interface UnnamedChange {
  readonly before: FileContent
  readonly now: Found
  /** Git has what the file held. */
  readonly isCommitted: boolean
  /** The command was so quick that hardly anybody else can have done it. */
  readonly isQuick: boolean
  /** Somebody else has written to the file earlier in the turn. */
  readonly isShared: boolean
}

/**
 * What is to become of a change that a command doesn't name: people, servers and other chats work beside it. "own": it's led
 * back. "left": the file stays, and what it held comes beside it. "named": it stays, and that is told.
 */
export function whoseChange(change: UnnamedChange): 'own' | 'left' | 'named' | 'none' {
  const { before, isCommitted, isQuick, isShared, now } = change
  const isOwn = isQuick && !isShared
  if (now === 'not covered') return 'named'
  // To bring back what is gone takes nothing from anybody.
  if (now === undefined || now === 'folder') return isOwn || !isCommitted ? 'own' : 'named'
  if (isFile(now)) {
    if (Buffer.compare(now.data, before.data) === 0) return 'none'
    // As a log does. Who writes there would go on in a file that is gone.
    if (hasOnlyGrown(before.data, now.data) && !(isOwn && isCommitted)) return 'none'
    // A server that runs would lose its data.
    if (isDatabase(before.data)) return isCommitted ? 'named' : 'left'
  }
  if (isOwn) return 'own'
  return isCommitted ? 'named' : 'left'
}

const hasOnlyGrown = (before: Uint8Array, now: Uint8Array) =>
  before.length > 0 && Buffer.compare(now.subarray(0, before.length), before) === 0
