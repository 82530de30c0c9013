import { Context, Data, type Effect } from 'effect'
import type { ChatInfoDiffFile } from '../app/model/chat-info.ts'
import type { E2eeSecurity } from '../e2ee/devices/security-service.ts'
import type { ChatVoice } from '../voice/chat/chat-voice.ts'

/** How a chat program reaches its conversations, whatever shows the page: a browser, the desktop or a phone. */
export interface ChatTransport extends ChatRecovery {
  readonly platform: ChatTransportPlatform
  readonly listSidebar: Effect.Effect<ChatIndexSnapshot, ChatTransportError>
  loadConversation(conversationId: string): Effect.Effect<ChatThreadSnapshot, ChatTransportError>
  /** Gives the id of the new conversation. */
  createConversation(projectId: string | null): Effect.Effect<string, ChatTransportError>
  sendMessage(message: {
    readonly conversationId: string
    readonly prompt: string
    readonly model?: string
  }): Effect.Effect<SentMessage, ChatTransportError>
  stopTurn(conversationId: string): Effect.Effect<void, ChatTransportError>
  /** Where a conversation runs, and what has changed there. */
  loadRightRailInfo(conversationId: string): Effect.Effect<ChatExecutionContext, ChatTransportError>
  /** Null where nothing hears or speaks. */
  openVoice(): ChatVoice | null
}

/** What people do with the recovery key of their account. */
export interface ChatRecovery {
  getRecoveryStatus(accountId?: string): Effect.Effect<ChatRecoveryStatus, ChatTransportError, E2eeSecurity>
  /** A new key, once it opens the account. */
  generateRecoveryKey(
    accountId: string,
  ): Effect.Effect<
    { readonly ok: boolean; readonly recoveryKey: string | null; readonly error: string | null },
    ChatTransportError,
    E2eeSecurity
  >
  unlockWithRecoveryKey(input: {
    readonly accountId: string
    readonly recoveryKey: string
  }): Effect.Effect<{ readonly ok: boolean; readonly error: string | null }, ChatTransportError, E2eeSecurity>
}

export interface ChatRecoveryStatus {
  /** This device can read what is encrypted. */
  readonly unlocked: boolean
  readonly hasRecoveryKey: boolean
  readonly accountId: string | null
  readonly isDesktop: boolean
}

export const ChatTransport = Context.Service<ChatTransport>('@vantrelinc/web/ChatTransport')

export type ChatTransportPlatform = 'web' | 'desktop' | 'mobile'

/** The message is for people. */
export class ChatTransportError extends Data.TaggedError('ChatTransportError')<{ message: string }> {}

export interface ChatIndexSnapshot {
  readonly conversations: readonly ChatConversationSummary[]
  readonly projects: readonly ChatProjectSummary[]
}

export interface ChatConversationSummary {
  readonly id: string
  readonly title: string
  readonly projectId: string | null
  readonly updatedMs: number
  readonly pinned: boolean
  readonly running: boolean
}

export interface ChatProjectSummary {
  readonly id: string
  readonly name: string
  readonly archived: boolean
}

export interface ChatThreadSnapshot {
  readonly conversationId: string
  readonly title: string
  readonly messages: readonly ChatTransportMessage[]
  readonly running: boolean
}

export interface ChatTransportMessage {
  readonly id: string
  readonly role: 'user' | 'assistant'
  readonly text: string
  readonly streaming: boolean
  readonly errorText: string
  readonly createdMs: number
}

export interface SentMessage {
  readonly accepted: boolean
  /** A new one when none was given. */
  readonly conversationId: string
  /** The conversation with the answer, where it came at once. */
  readonly snapshot?: ChatThreadSnapshot
}

export interface ChatExecutionContext {
  readonly executionTarget: 'cloud' | 'desktop'
  readonly environmentName: string
  readonly repoSlug: string | null
  readonly branchName: string | null
  readonly diffFiles: readonly ChatDiffFile[]
  readonly connectors: readonly ChatConnector[]
}

export type ChatDiffFile = ChatInfoDiffFile

export interface ChatConnector {
  readonly id: string
  readonly name: string
  readonly provider: string
  readonly connected: boolean
}

/** What can be said of a place before it has been asked. */
export const emptyExecutionContext = (platform: ChatTransportPlatform): ChatExecutionContext => ({
  ...(platform === 'desktop'
    ? { executionTarget: 'desktop', environmentName: 'This computer' }
    : { executionTarget: 'cloud', environmentName: 'Cloud Sandbox' }),
  repoSlug: null,
  branchName: null,
  diffFiles: [],
  connectors: [],
})
