import { conversationArchive } from '../memory/transcripts/conversation-archive.ts'
import { withSearchIndex } from '../memory/transcripts/with-search-index.ts'

/** Whoever opens an archived conversation, or says something in it, has it in the list again. */
export async function bringBack(id: string): Promise<void> {
  if (!conversationArchive.isArchived(id)) return
  await conversationArchive.settled()
  withSearchIndex(undefined, (index) => index.choose(id, { archived: false }))
}
