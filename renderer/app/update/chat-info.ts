import { set } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import type { ChatInfoPreviewState } from '../model/chat-info.ts'
import { ForkSessionFromTurn, LoadAppChatInfoFile } from '../model/commands/chat-info.ts'
import { upsertConversationSummary } from '../model/conversations.ts'
import type { ChatInfoMessages } from '../model/messages/chat-info.ts'
import { showConversation } from '../model/show-conversation.ts'
import { showToast } from './show-toast.ts'

/** The panel beside the conversation, the approvals drawer, and forks of a conversation. */
export const chatInfoHandlers: AppHandlers<ChatInfoMessages> = {
  ToggledChatInfoSidebar: (model) => {
    if (!isSignedInOrLocal(model.authState)) return model
    // Open behind another pane, it can't be seen.
    const isSeen = model.chatInfoOpen && model.rightPaneMode === 'closed'
    return set(model, { chatInfoOpen: !isSeen, rightPaneMode: 'closed' })
  },
  ClosedChatInfoSidebar: (model) => set(model, { chatInfoOpen: false }),
  ChatInfoToggledConnectors: (model) => set(model, { chatInfoConnectorsOpen: !model.chatInfoConnectorsOpen }),
  ChatInfoToggledFilesExpanded: (model) => set(model, { chatInfoFilesExpanded: !model.chatInfoFilesExpanded }),
  ChatInfoDiffLoaded: (model, { branch, files }) => set(model, { chatInfoGitBranch: branch, chatInfoDiffFiles: files }),
  McpConnectorsReceived: (model, { connectors }) => set(model, { mcpConnectors: connectors }),

  ChatInfoSelectedFile: (model, { path, name, source }) => {
    if (model.chatInfoPreview?.path === path) return set(model, { chatInfoPreview: null })
    const { additions, deletions, patch = null } = model.chatInfoDiffFiles.find((file) => file.path === path) ?? {}
    const preview = { path, name, error: null, additions, deletions, patch, content: null, truncated: false }
    if (source === 'diff' && patch) {
      return set(model, { chatInfoPreview: { ...preview, mode: 'diff', loading: false } })
    }
    return loadFile(model, { ...preview, mode: 'file', loading: true })
  },
  ChatInfoSwitchedPreviewMode: (model, { mode }) => {
    const preview = model.chatInfoPreview
    if (!preview) return model
    if (mode === 'file' && preview.content === null) return loadFile(model, { ...preview, mode, loading: true })
    return set(model, { chatInfoPreview: { ...preview, mode, loading: false, error: null } })
  },
  ChatInfoClosedPreview: (model) => set(model, { chatInfoPreview: null }),
  ChatInfoFilePreviewLoaded: (model, { path, ok, content, truncated, error }) => {
    const preview = model.chatInfoPreview
    if (preview?.path !== path) return model
    const loaded = { loading: false, content: ok ? content : null, truncated, error: ok ? null : error }
    return set(model, { chatInfoPreview: { ...preview, ...loaded } })
  },

  ToggledApprovalsDrawer: (model) =>
    set(model, {
      rightPaneMode: model.rightPaneMode === 'approvals' ? 'closed' : 'approvals',
      rightPaneExpanded: false,
    }),

  RequestedForkFromTurn: (model, { sessionId: given, replySeq, turnId }) => {
    const sessionId = given.trim()
    const projectId = model.tp.activeProjectId?.trim()
    if (!sessionId || !model.authAccountId) return model
    const scope = projectId
      ? ({ scope: 'project', scopeId: projectId } as const)
      : ({ scope: 'account', scopeId: model.authAccountId } as const)
    return [
      set(model, { loadingConversationId: sessionId }),
      ForkSessionFromTurn({ ...scope, sessionId, replySeq, turnId }),
    ]
  },
  SettledForkFromTurn: (model, { sessionId, ok, forkedSessionId: id, forkedTitle, error }, { page }, { now }) => {
    // The person has gone elsewhere meanwhile.
    if (model.conversationId !== sessionId || model.loadingConversationId !== sessionId) return model
    const settled = set(model, { loadingConversationId: '' })
    if (!ok || !id) return showToast(settled, error ?? 'The conversation could not be forked.')
    const summary = { id, title: forkedTitle || 'Forked session', workspace: model.cwd, sourceDevice: 'cloud' }
    const conversations = upsertConversationSummary(model.conversations, { ...summary, updatedMs: now })
    return showConversation(set(settled, { conversations }), { id }, page)
  },
}

const loadFile = (model: AppModel, chatInfoPreview: ChatInfoPreviewState): AppStep => [
  set(model, { chatInfoPreview }),
  LoadAppChatInfoFile({ path: chatInfoPreview.path }),
]
