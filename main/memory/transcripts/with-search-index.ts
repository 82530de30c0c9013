import { ConversationSearchIndex } from './conversation-search-index.ts'

/**
 * Opens the list of conversations, works and closes it. Without a path it is the usual one. When the work meets damage, the
 * file is put aside for a new one, and the work is done once more.
 */
export function withSearchIndex<Result>(
  dbPath: string | undefined,
  work: (index: ConversationSearchIndex) => Result,
): Result {
  using index = new ConversationSearchIndex(dbPath)
  try {
    return work(index)
  } catch (error) {
    using another = index.reopen(error)
    return work(another)
  }
}
