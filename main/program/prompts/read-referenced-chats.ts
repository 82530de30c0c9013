import type { EngineSessionMessage } from '#platform/engine/index.ts'
import { typedPrompt } from '#shared/text/prompt-context.ts'
import { truncateMiddle } from '../../guards/compaction/truncate-middle.ts'
import { readArchivedTranscript } from '../../memory/transcripts/conversation-archive.ts'
import { ConversationSearchIndex } from '../../memory/transcripts/conversation-search-index.ts'
import type { DesktopRuntime } from '../desktop-runtime.ts'
import { conversationMessages } from '../invokes/conversation-messages.ts'

type Host = Pick<DesktopRuntime, 'engine' | 'transcriptKey' | 'authManager'>

/** As a page writes it below a prompt: only the title says which chat is meant. */
const reference = /(?<=(?:^|\n\n)\[Context: ([^\n]+)\]\n)Conversation thread(?=\n\n|$)/g

/** In characters. A small window has to bear several. */
const longestChat = 4000
const longestMessage = 1000

/** The prompt with the last words of the chats that it refers to. Of chats with the same title the newest counts. */
export async function readReferencedChats(host: Host, text: string, conversationId: string): Promise<string> {
  const titles = new Set([...text.matchAll(reference)].map(([, title = '']) => title.trim()))
  if (titles.size === 0) return text
  const chats = new Map<string, string>()
  for (const title of titles) {
    const id = findChat(host, title, conversationId)
    const said = id && lastWords(await readChat(host, id))
    if (said) chats.set(title, said)
  }
  return text.replace(reference, (whole, title: string) => {
    const said = chats.get(title.trim())
    return said ? `${whole}. It ended so:\n${said}` : whole
  })
}

function findChat({ authManager }: Host, title: string, besides: string): string | undefined {
  using index = new ConversationSearchIndex()
  const { conversations } = index.listLocalConversations(authManager.currentSession?.accountId)
  return conversations.find((chat) => chat.id !== besides && chat.title.trim() === title)?.id
}

async function readChat({ engine, transcriptKey }: Host, id: string): Promise<readonly EngineSessionMessage[]> {
  const stored = await engine.readConversation(id)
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
    if (room < 0) break
    lines.unshift(line)
  }
  return lines.join('\n')
}
