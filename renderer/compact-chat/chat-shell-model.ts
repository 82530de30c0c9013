/*
 * Describes the chat shell as types: what the page passes in, the state it keeps, the messages
 * that can change that state and the event it sends out. Loads report back as messages, where a
 * null snapshot or id stands for a failure, so there are no separate error messages. `Msg` is the
 * one value made here.
 */
import { tagged } from '#platform/page/index.ts'
import type { AccountAction } from '../chat/shell/account-menu.tsx'
import type { ChatVoiceNews, ChatVoiceView, VoiceMode } from '../voice/chat/chat-voice.ts'
import type {
  ChatConversationSummary,
  ChatExecutionContext,
  ChatIndexSnapshot,
  ChatProjectSummary,
  ChatThreadSnapshot,
  ChatTransportMessage,
  ChatTransportPlatform,
  SentMessage,
} from './chat-transport.ts'

export interface ChatAppShellShape {
  props: {
    initialConversationId?: string
    userLabel?: string
    userEmail?: string
    creditsBadge?: string
    signedIn?: boolean
    /** Whose recovery key the person can make. */
    accountId?: string
  }
  /**
   * `conversationId` ties the state together: `messages`, `streaming` and `rightRail` belong to
   * that conversation, so they have to change along with it.
   */
  model: {
    platform: ChatTransportPlatform
    loadingSidebar: boolean
    conversations: readonly ChatConversationSummary[]
    projects: readonly ChatProjectSummary[]
    expandedProjectIds: readonly string[]
    sidebarOpen: boolean
    sidebarSearchOpen: boolean
    sidebarSearchQuery: string
    focusMode: boolean
    recoveryModalOpen: boolean

    /** Empty for a new conversation. */
    conversationId: string
    loadingConversation: boolean
    title: string
    messages: readonly ChatTransportMessage[]
    streaming: boolean

    chatInfoOpen: boolean
    chatInfoConnectorsOpen: boolean
    chatInfoFilesExpanded: boolean
    rightRail: ChatExecutionContext

    /** Null where nothing hears or speaks. */
    voice: ChatVoiceView | null
  }
  messages: {
    Started: {}
    /**
     * The platform comes with the answer even when the snapshot is null, so it is known after a
     * failed load too.
     */
    SidebarLoaded: { platform: ChatTransportPlatform; snapshot: ChatIndexSnapshot | null }
    SelectedConversation: { conversationId: string }
    /**
     * Names the conversation that was asked for, so an answer can be told apart from the one now
     * open.
     */
    ConversationLoaded: { conversationId: string; snapshot: ChatThreadSnapshot | null }
    RightRailLoaded: { rightRail: ChatExecutionContext }
    StartedNewConversation: { projectId: string | null }
    ConversationCreated: { conversationId: string | null; projectId: string | null }
    SubmittedPrompt: { prompt: string }
    /**
     * `to` is where the prompt was written and `conversationId` is where it went. They differ when
     * `to` was empty and the transport made a new id.
     */
    MessageSent: SentMessage & { to: string }
    RequestedStopTurn: {}
    HeardVoice: { news: ChatVoiceNews }
    ToggledVoice: { what: VoiceMode }
    StoppedVoice: {}
    ToggledSidebar: {}
    ClosedSidebar: {}
    ToggledSidebarSearch: {}
    UpdatedSidebarSearch: { query: string }
    ToggledProjectFolder: { projectId: string }
    ToggledChatInfo: {}
    ToggledChatInfoConnectors: {}
    ToggledChatInfoFiles: {}
    ToggledFocusMode: {}
    /**
     * Carries the same action as the event `PickedAccountAction`, by which the page around the
     * shell can be told.
     */
    PickedAccountItem: { action: AccountAction }
    ClosedRecoveryModal: {}
  }
  /** The page around it knows the account. */
  events: { PickedAccountAction: { action: AccountAction } }
}

export const Msg = tagged<ChatAppShellShape['messages']>()
