import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import type { ConversationSummary } from '../../../cloud/sync/conversation-summaries.ts'
import type { FoundConversation } from '../conversations.ts'

/** The list of conversations, the search in them, and what stands beside the shown one. */
export interface SidebarMessages {
  /** Of what was said `since` then, these are all. */
  ConversationsSynced: { accountId: string; conversations: readonly ConversationSummary[]; since: number }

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
    listedUntil?: LocalConversationPlace | null
    /** Then it only says where the list goes on if nobody has said that yet. */
    isBeginning?: true
  }
  ToggledFocusMode: {}

  ToggledPinConversation: { id: string }
  StartedRenameConversation: { id: string; title: string }
  UpdatedRenameConversationDraft: { value: string }
  SubmittedRenameConversation: {}
  CancelledRenameConversation: {}
  ArchivedConversation: { id: string }
  RestoredConversation: { summary: ConversationSummary; isOpened: boolean }
  /** In any window, to one that this machine keeps. */
  ConversationChanged: { id: string; title?: string; pinned?: boolean; archived?: boolean }
  /** `accountId` is the one in which it was asked for. */
  SidebarMetaSettled: { accountId: string; ok: boolean }
}
