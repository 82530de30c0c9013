import type { ChatMessage } from '../../contracts/chat-session.ts'

/** A conversation of this computer in a person's list. */
export interface LocalConversation {
  readonly id: string
  readonly title: string
  readonly workspace: string
  readonly updatedMs: number
  readonly pinned?: true
}

/** The conversations that this computer keeps. */
export interface ConversationCalls {
  ideListLocalConversations(): { conversations: readonly LocalConversation[] }
  ideLoadLocalConversation(said: { id: string }): { messages: readonly ChatMessage[] }
  ideUpdateLocalConversation(said: { id: string; title?: string; pinned?: boolean; archived?: boolean }): void
}
