import { set } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import type { ChatInfoPreviewState } from '../model/chat-info.ts'
import { choosePreview, fillPreview, switchPreview } from '../model/chat-info-preview.ts'
import { LoadAppChatInfoFile } from '../model/commands/chat-info.ts'
import type { ChatInfoMessages } from '../model/messages/chat-info.ts'
import { isChatShown, showChat } from '../model/show-conversation.ts'
import { shownViz } from '../model/shown-viz.ts'

/** The panel beside the conversation, and the approvals drawer. */
export const chatInfoHandlers: AppHandlers<ChatInfoMessages> = {
  ToggledChatInfoSidebar: (model, _, { page }) => {
    if (!isSignedInOrLocal(model.authState)) return model
    // Open behind another pane or the sidebar, it can't be seen.
    const isFree = model.rightPaneMode === 'closed' || (model.rightPaneMode === 'qwen4_inference' && !shownViz(model))
    const sidebarOpen = model.sidebarOpen && !page.narrow()
    const isSeen = model.chatInfoOpen && isFree && sidebarOpen === model.sidebarOpen
    return set(model, { chatInfoOpen: !isSeen, rightPaneMode: 'closed', sidebarOpen })
  },
  ClosedChatInfoSidebar: (model) => set(model, { chatInfoOpen: false }),
  ChatInfoToggledConnectors: (model) => set(model, { chatInfoConnectorsOpen: !model.chatInfoConnectorsOpen }),
  ChatInfoToggledFilesExpanded: (model) => set(model, { chatInfoFilesExpanded: !model.chatInfoFilesExpanded }),
  ChatInfoDiffLoaded: (model, { branch, files }) => {
    const { chatInfoPreview: open } = model
    const changed = files.find(({ path }) => path === open?.path)
    const { additions, deletions } = changed ?? {}
    const chatInfoPreview = open && { ...open, additions, deletions, patch: changed ? open.patch : null }
    return [
      set(model, { chatInfoGitBranch: branch, chatInfoDiffFiles: files, chatInfoPreview }),
      // What is shown of a file may be older than its changes.
      open && LoadAppChatInfoFile({ path: open.path, mode: open.mode, hasChanges: changed !== undefined }),
    ]
  },
  McpConnectorsReceived: (model, { connectors }) => set(model, { mcpConnectors: connectors }),

  ChatInfoSelectedFile: (model, file) => {
    const changed = model.chatInfoDiffFiles.find(({ path }) => path === file.path)
    return showPreview(model, choosePreview(model.chatInfoPreview, file, changed), changed !== undefined)
  },
  ChatInfoSwitchedPreviewMode: (model, { mode }) =>
    model.chatInfoPreview ? showPreview(model, switchPreview(model.chatInfoPreview, mode)) : model,
  ChatInfoClosedPreview: (model) => set(model, { chatInfoPreview: null }),
  ChatInfoFilePreviewLoaded: (model, file) => set(model, { chatInfoPreview: fillPreview(model.chatInfoPreview, file) }),

  ToggledApprovalsDrawer: (model, _, { page }) => {
    const isSeen = model.rightPaneMode === 'approvals' && isChatShown(model)
    return set(showChat(model, page), { rightPaneMode: isSeen ? 'closed' : 'approvals', rightPaneExpanded: false })
  },
}

function showPreview(model: AppModel, chatInfoPreview: ChatInfoPreviewState | null, hasChanges = false): AppStep {
  const { loading, mode = 'file', path = '' } = chatInfoPreview ?? {}
  return [set(model, { chatInfoPreview }), loading && LoadAppChatInfoFile({ path, mode, hasChanges })]
}
