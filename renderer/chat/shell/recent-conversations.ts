const FRESH_MS = 12 * 60 * 60 * 1000
const OLDER_AT_A_TIME = 10

interface Conversation {
  readonly id: string
  readonly updatedAtMs?: number
  readonly updatedMs?: number
}

export interface PartitionOptions {
  readonly nowMs: number
  /** How many of the older ones the person has asked for. */
  readonly olderRevealed: number
  /** The open one, which is always listed. */
  readonly activeId?: string | null
  /** Lists all of them. */
  readonly bypassCutoff?: boolean
}

export interface ConversationPartition<Item> {
  readonly visible: readonly Item[]
  readonly freshCount: number
  readonly olderTotal: number
  readonly remainingOlder: number
  /** How many more the next request brings. */
  readonly nextLoadCount: number
}

/** Keeps a long list short: conversations of the last twelve hours are listed, older ones a few at a time. */
export function partitionRecentConversations<Item extends Conversation>(
  conversations: readonly Item[],
  { nowMs, olderRevealed, activeId, bypassCutoff }: PartitionOptions,
): ConversationPartition<Item> {
  const isFresh = ({ id, updatedAtMs, updatedMs }: Item) =>
    bypassCutoff === true ||
    (Boolean(activeId) && id === activeId) ||
    (updatedAtMs ?? updatedMs ?? 0) >= nowMs - FRESH_MS
  const fresh = conversations.filter(isFresh)
  const older = conversations.filter((conversation) => !isFresh(conversation))
  const revealed = Math.min(Math.max(0, Math.trunc(olderRevealed)), older.length)
  const remainingOlder = older.length - revealed
  return {
    visible: [...fresh, ...older.slice(0, revealed)],
    freshCount: fresh.length,
    olderTotal: older.length,
    remainingOlder,
    nextLoadCount: Math.min(OLDER_AT_A_TIME, remainingOlder),
  }
}
