import type { LocalConversationPlace } from '#shared/ipc/calls/conversations.ts'
import type { ConversationSummary } from '../../cloud/sync/conversation-summaries.ts'
import { isKeptInCloud } from './account.ts'
import type { AppModel } from './app-model.ts'

/** What the host's search gives. Opening an archived conversation brings it back into the list. */
export interface FoundConversation extends ConversationSummary {
  readonly archived?: boolean
  /** What was said around the words that were looked for. */
  readonly excerpt: string
}

export interface SidebarFields {
  /** Newest first. */
  conversations: readonly ConversationSummary[]
  /** Where the list that the host has given ends, as long as there is more of it. */
  listedUntil: LocalConversationPlace | null
  conversationsLoading: boolean
  sidebarOpen: boolean
  sidebarSearchOpen: boolean
  sidebarSearchQuery: string
  /** By all that was said in them, the best first. Those of the query before, until the host has answered. */
  foundConversations: readonly FoundConversation[]
  expandedProjectIds: readonly string[]
  renamingConversationId: string | null
  renameConversationDraft: string
  recentCollapsed: boolean
  /** How many of the older conversations are listed too. */
  olderConversationsRevealed: number
  /** What a narrow window has closed, and not the person: it opens again when there is room. */
  closedByWidth: readonly ('sidebar' | 'chat info')[]
  /** Only the conversation is shown. */
  focusMode: boolean
  preFocusSidebarOpen: boolean
}

export const initialSidebar: Readonly<SidebarFields> = {
  conversations: [],
  listedUntil: null,
  conversationsLoading: false,
  sidebarOpen: true,
  sidebarSearchOpen: false,
  sidebarSearchQuery: '',
  foundConversations: [],
  expandedProjectIds: [],
  renamingConversationId: null,
  renameConversationDraft: '',
  recentCollapsed: false,
  olderConversationsRevealed: 0,
  closedByWidth: [],
  focusMode: false,
  preFocusSidebarOpen: true,
}

/**
 * Nobody can tell yet which conversation opens. It isn't called a new chat then: what is begun there would be said in
 * another one. Who types nevertheless begins a new one.
 */
export const isOpeningFirst = ({ conversationId, conversationsLoading, draft, messages }: AppModel): boolean =>
  conversationsLoading && conversationId === '' && messages.length === 0 && draft.trim() === ''

/** Begun without an account, and no cloud knows it. Whoever logs in still has it, on this computer. */
export const isOnlyHere = ({ accountId, sourceDevice }: Partial<ConversationSummary>): boolean =>
  !accountId && sourceDevice === ''

/** Whether a cloud has turns of a conversation, which it can't forget. */
export function isInCloud(model: AppModel, conversationId: string): boolean {
  const summary = model.conversations.find(({ id }) => id === conversationId)
  return Boolean(summary?.accountId) || (isKeptInCloud(model) && !(summary && isOnlyHere(summary)))
}
export const isShownInCloud = (model: AppModel): boolean => isInCloud(model, model.conversationId)

/** Whether the host alone tells what was said in the shown conversation. */
export const isReadHere = (model: AppModel): boolean => model.authState === 'local_only' || !isShownInCloud(model)

export const conversationDisplayTitle = ({ title, undoneTitle }: ConversationSummary): string =>
  title.trim() || undoneTitle || 'New chat'

/** The list with a conversation added or replaced. */
export function upsertConversationSummary(
  list: readonly ConversationSummary[],
  summary: ConversationSummary,
): readonly ConversationSummary[] {
  return newestFirst([summary, ...list.filter(({ id }) => id !== summary.id)])
}

/** Of such a one only a prompt is known yet, that was said in another window. The host has its name and folder. */
export const OTHER_WINDOW = 'other window'

/** The list that is shown with what has arrived; of two states of a conversation the newer one stays. */
export function mergeConversationSummaries(
  shown: readonly ConversationSummary[],
  incoming: readonly ConversationSummary[],
): readonly ConversationSummary[] {
  const merged = new Map(shown.map((summary) => [summary.id, summary]))
  let changed = false
  for (const summary of incoming) {
    const known = merged.get(summary.id)
    if (known && known.updatedMs >= summary.updatedMs && known.sourceDevice !== OTHER_WINDOW) continue
    merged.set(summary.id, summary)
    changed = true
  }
  return changed ? newestFirst([...merged.values()]) : shown
}

const newestFirst = (list: readonly ConversationSummary[]) => list.toSorted((a, b) => b.updatedMs - a.updatedMs)
