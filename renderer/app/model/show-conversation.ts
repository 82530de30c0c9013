import { set } from '#platform/page/index.ts'
import type { AppModel } from './app-model.ts'
import type { AppStep } from './app-shape.ts'
import { removeBackgroundThread, snapshotBackgroundThread } from './background-threads.ts'
import { collectChildSessionIds } from './child-sessions.ts'
import { LoadAppConversation, SetAppConversation } from './commands/conversations.ts'
import { FocusComposer, FollowThread } from './commands/page.ts'
import { noDraft } from './composer-fields.ts'
import type { PageFacts } from './page-facts.ts'
import { noWork } from './work.ts'

export interface ConversationTarget {
  /** Empty for a new chat. */
  readonly id: string
  /** The project that a new chat begins in. */
  readonly projectId?: string | null
}

/**
 * Shows another conversation, or an empty one. Whatever runs in the one that is left goes on in the background, and
 * comes back with it.
 */
export function showConversation(model: AppModel, { id, projectId }: ConversationTarget, page: PageFacts): AppStep {
  const focusChat = FocusComposer({ force: true })
  if (id && id === model.conversationId && !model.loadingConversationId) return [showChat(model, page), focusChat]

  const threads = snapshotBackgroundThread(model)
  const thread = threads[id]
  const running = thread !== undefined && (thread.submitting || thread.streaming)
  // Without an account a conversation in the background is as new as its copy on this machine.
  const isCurrent = running || (thread !== undefined && model.authState === 'local_only')
  const conversationLoadGen = model.conversationLoadGen + 1
  const knownChildIds = collectChildSessionIds(thread?.messages ?? [])

  const shown = set(showChat(leaveConversation(model), page), {
    conversationId: id,
    chatGen: model.chatGen + 1,
    askedFolder: id ? '' : model.askedFolder,
    activeTurnId: thread?.activeTurnId ?? '',
    messages: thread?.messages ?? [],
    earlier: thread?.earlier ?? '',
    undone: thread?.undone ?? null,
    messagesInFront: 0,
    heardElsewhere: 0,
    isArchived: false,
    submitting: thread?.submitting ?? false,
    streaming: thread?.streaming ?? false,
    lastSyncedSeq: thread?.lastSyncedSeq ?? 0,
    loadingConversationId: thread ? '' : id,
    conversationLoadGen,
    newChatProjectId: projectId ?? null,
    backgroundThreads: removeBackgroundThread(threads, id),
  })
  return [
    shown,
    SetAppConversation({ conversationId: id, ...(knownChildIds.length > 0 && { knownChildIds }) }),
    id !== '' &&
      !isCurrent &&
      LoadAppConversation({ accountId: model.authAccountId, conversationId: id, gen: conversationLoadGen }),
    FollowThread(),
    focusChat,
  ]
}

/** Brings the chat to the front. Where there is room for one column only, the sidebar makes way. */
export const showChat = (model: AppModel, page: PageFacts): AppModel =>
  set(model, { settingsOpen: false, activeView: 'chat', sidebarOpen: model.sidebarOpen && !page.narrow() })

/** Nothing stands in its place. */
export const isChatShown = ({ activeView, settingsOpen }: AppModel): boolean => activeView === 'chat' && !settingsOpen

/** Without what belongs to the shown conversation besides its transcript. What is written in it stays there. */
function leaveConversation(model: AppModel): AppModel {
  const { subagentClockMs } = model
  const showedWork = model.rightPaneMode === 'subagent' || model.rightPaneMode === 'jobs'
  return set(model, {
    ...noWork,
    subagentClockMs,
    rightPaneMode: showedWork ? 'closed' : model.rightPaneMode,
    chatInfoPreview: null,
    sessionModelExplicitlyChanged: false,
    ...noDraft,
    unsent: 'wanted',
    processingImages: false,
    attachmentError: null,
    attachmentGen: model.attachmentGen + 1,
    draggingImages: false,
    lastDeliveryAt: -1,
    idleTimerArmed: false,
    idleFlushDueAt: 0,
    flushGen: model.flushGen + 1,
  })
}
