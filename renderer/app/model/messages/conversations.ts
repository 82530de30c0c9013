import type { ConversationSummary } from '../../../cloud/sync/conversation-summaries.ts'
import type { ConversationLoadResult, ConvexHydrateResult, LiveConversationSnapshot } from '../results.ts'

/** Which conversation is shown, and the sidebar that lists them. */
export interface ConversationMessages {
  ConvexHydrated: { result: ConvexHydrateResult }
  ConversationsSynced: { accountId: string; conversations: readonly ConversationSummary[] }
  ConversationSynced: { snapshot: LiveConversationSnapshot }
  SelectedConversation: { id: string }
  ConversationLoaded: { result: ConversationLoadResult }
  StartedNewConversation: {}
  StartedNewProjectConversation: { projectId: string }

  ToggledSidebar: {}
  ClosedSidebar: {}
  /** So many have room side by side, from one to three. */
  ChangedColumns: { columns: number }
  ToggledSidebarSearch: {}
  FocusedSidebarSearch: {}
  UpdatedSidebarSearch: { value: string }
  ToggledProjectFolder: { projectId: string }
  ToggledRecentGroup: {}
  ClickedLoadMoreConversations: {}
  ToggledFocusMode: {}

  ToggledPinConversation: { id: string }
  StartedRenameConversation: { id: string; title: string }
  UpdatedRenameConversationDraft: { value: string }
  SubmittedRenameConversation: {}
  CancelledRenameConversation: {}
  ArchivedConversation: { id: string }
  SidebarMetaSettled: { id: string; ok: boolean }
}
