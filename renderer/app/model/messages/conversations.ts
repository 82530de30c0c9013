import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import type { ConversationSummary } from '../../../cloud/sync/conversation-summaries.ts'
import type { FoundConversation } from '../conversations.ts'
import type { ConversationLoadResult, ConvexHydrateResult, LiveConversationSnapshot } from '../results.ts'
import type { AppMessage } from '../transcript.ts'

/** Which conversation is shown, and the sidebar that lists them. */
export interface ConversationMessages {
  ConvexHydrated: { result: ConvexHydrateResult }
  /** Of what was said `since` then, these are all. */
  ConversationsSynced: { accountId: string; conversations: readonly ConversationSummary[]; since: number }
  ConversationSynced: { snapshot: LiveConversationSnapshot }
  SelectedConversation: { id: string }
  ConversationLoaded: { result: ConversationLoadResult }
  /** The person comes near to the first message that is shown. */
  ReachedBeginning: {}
  EarlierMessagesLoaded: { conversationId: string; before: string; messages: readonly AppMessage[]; earlier: string }
  StartedNewConversation: {}
  StartedNewProjectConversation: { projectId: string }

  ToggledSidebar: {}
  ClosedSidebar: {}
  /** So many have room side by side, from one to three. */
  ChangedColumns: { columns: number }
  ToggledSidebarSearch: {}
  FocusedSidebarSearch: {}
  UpdatedSidebarSearch: { value: string }
  ConversationsFound: { query: string; found: readonly FoundConversation[] }
  ToggledProjectFolder: { projectId: string }
  ToggledRecentGroup: {}
  /** `remaining`: so many of those that are known weren't listed yet. */
  ClickedLoadMoreConversations: { remaining: number }
  MoreConversationsListed: {
    accountId: string
    conversations: readonly ConversationSummary[]
    /** Left out for the beginning of the list. */
    listedUntil?: LocalConversationPlace | null
  }
  ToggledFocusMode: {}

  ToggledPinConversation: { id: string }
  StartedRenameConversation: { id: string; title: string }
  UpdatedRenameConversationDraft: { value: string }
  SubmittedRenameConversation: {}
  CancelledRenameConversation: {}
  ArchivedConversation: { id: string }
  RestoredConversation: { summary: ConversationSummary; isOpened: boolean }
  /** `accountId` is the one in which it was asked for. */
  SidebarMetaSettled: { accountId: string; ok: boolean }
}
