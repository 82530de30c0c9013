/*
 * Adds to each chat reference in a prompt the end of the chat that it names. The chats are looked
 * up and read one after the other before the text is rewritten, since a replace callback can't
 * wait for a read. A reference whose chat isn't found or has no words stays as it was.
 */
import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { chatReferences, typedPrompt } from '#shared/text/prompt-context.ts'
import { truncateMiddle } from '../../harness/core/truncate-middle.ts'
import { readArchivedTranscript } from '../../memory/transcripts/conversation-archive.ts'
import { withSearchIndex } from '../../memory/transcripts/with-search-index.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { conversationMessages } from '../invokes/conversation-messages.ts'

type Host = Pick<DesktopRuntime, 'engine' | 'transcriptKey' | 'whoIsHere'>

/** In characters. A small window has to bear several. */
const longestChat = 4000
const longestMessage = 1000

/** The prompt with the last words of the chats that it refers to. */
export async function readReferencedChats(host: Host, text: string, conversationId: string): Promise<string> {
  const references = [...text.matchAll(chatReferences)]
  if (references.length === 0) return text
  const chats = new Map<string, string>()
  for (const [whole, title = '', id] of references) {
    const found = findChat(host, conversationId, title.trim(), id)
    const said = found && lastWords(await readChat(host, found))
    if (said) chats.set(title + whole, said)
  }
  return text.replace(chatReferences, (whole, title: string) => {
    const said = chats.get(title + whole)
    return said ? `${whole}. It ended so:\n${said}` : whole
  })
}

/** Without an id, as older prompts are when they are sent again, the newest chat of that title. */
function findChat({ whoIsHere }: Host, besides: string, title: string, wanted?: string): string | undefined {
  const { conversations } = withSearchIndex(undefined, (index) => index.listLocalConversations(whoIsHere()))
  // With an id the title is ignored, so a renamed chat is still found.
  const isMeant = (chat: { id: string; title: string }) => (wanted ? chat.id === wanted : chat.title.trim() === title)
  // Leaving out besides keeps a prompt from quoting its own conversation.
  return conversations.find((chat) => chat.id !== besides && isMeant(chat))?.id
}

async function readChat({ engine, transcriptKey }: Host, id: string): Promise<readonly EngineSessionMessage[]> {
  const stored = await engine.readConversation(id)
  // A stored conversation without messages counts like a missing one, and the archive is read
  // instead.
  return stored?.messages.length ? stored.messages : readArchivedTranscript(id, { localEncryptionKey: transcriptKey })
}

function lastWords(transcript: readonly EngineSessionMessage[]): string {
  const lines: string[] = []
  let room = longestChat
  for (const { role, text } of conversationMessages(transcript).toReversed()) {
    const said = role === 'user' ? typedPrompt(text) : text.trim()
    if (!said) continue
    const line = `${role === 'user' ? 'User' : 'Assistant'}: ${truncateMiddle(said, longestMessage)}`
    room -= line.length
    // Stops instead of skipping, so that the kept lines are an unbroken end of the chat. Three
    // lines of 1006 characters take 3018, and a fourth would make 4024, over the 4000.
    if (room < 0) break
    lines.unshift(line)
  }
  return lines.join('\n')
}
