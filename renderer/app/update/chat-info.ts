/*
 * Handles what the person does in the panel beside the conversation, the file preview in it and
 * the approvals drawer. The panel, the drawer and other panes compete for one place, so each
 * toggle first works out whether its pane can really be seen, and closes it only then. The preview
 * goes from choosing or switching through showPreview, which asks for a load when one is needed,
 * to fillPreview, which takes the answer.
 */
import { set } from '#platform/page/index.ts'
import { isSignedInOrLocal } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppStep } from '../model/app-shape.ts'
import type { ChatInfoPreviewState } from '../model/chat-info.ts'
import { choosePreview, fillPreview, pathWithin, switchPreview } from '../model/chat-info-preview.ts'
import { LoadAppChatInfoFile, RevealAppFile } from '../model/commands/chat-info.ts'
import type { ChatInfoMessages } from '../model/messages/chat-info.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { isChatShown, showChat } from '../model/show-conversation.ts'
import { shownViz } from '../model/shown-viz.ts'
import { showToast } from './show-toast.ts'
import { leaveFocusMode } from './sidebar.ts'

/** The panel beside the conversation, and the approvals drawer. */
export const chatInfoHandlers: AppHandlers<ChatInfoMessages> = {
  ToggledChatInfoSidebar: (model, _, { page }) => {
    if (!isSignedInOrLocal(model.authState)) return model
    // Open behind another pane or the sidebar, it can't be seen.
    const isFree = model.rightPaneMode === 'closed' || (model.rightPaneMode === 'qwen4_inference' && !shownViz(model))
    // On a narrow page an open sidebar gives way. That makes this value differ from the model's,
    // so the panel counts as hidden, and the press shows it rather than closing it.
    const sidebarOpen = model.sidebarOpen && !page.narrow()
    const isSeen = model.chatInfoOpen && isFree && sidebarOpen === model.sidebarOpen
    // With chatInfoOpen true behind the approvals drawer, isSeen is false: the panel stays open
    // and the drawer goes.
    return set(model, { chatInfoOpen: !isSeen, rightPaneMode: 'closed', sidebarOpen })
  },
  ClosedChatInfoSidebar: (model) => set(model, { chatInfoOpen: false }),
  ChatInfoToggledConnectors: (model) => set(model, { chatInfoConnectorsOpen: !model.chatInfoConnectorsOpen }),
  ChatInfoToggledFilesExpanded: (model) => set(model, { chatInfoFilesExpanded: !model.chatInfoFilesExpanded }),
  ChatInfoDiffLoaded: (model, { branch, files }) => {
    const { chatInfoPreview: open } = model
    const changed = files.find(({ path }) => path === open?.path)
    const { additions, deletions } = changed ?? {}
    // A file that has no changes any more loses its counts and its patch. One that still has some
    // keeps the old patch until the load below answers.
    const chatInfoPreview = open && { ...open, additions, deletions, patch: changed ? open.patch : null }
    return [
      set(model, { chatInfoGitBranch: branch, chatInfoDiffFiles: files, chatInfoPreview }),
      // What is shown of a file may be older than its changes.
      open && LoadAppChatInfoFile({ path: open.path, mode: open.mode, hasChanges: changed !== undefined }),
    ]
  },
  McpConnectorsReceived: (model, { connectors }) => set(model, { mcpConnectors: connectors }),

  ChatInfoSelectedFile: (model, { isLink, ...file }, { page }) => {
    // The changed files are looked up by this path, so a link with an absolute path has to be
    // shortened first to find its changes.
    const path = pathWithin(model.cwd, file.path)
    const changed = model.chatInfoDiffFiles.find((known) => known.path === path)
    const shown = isLink ? showPanel(model, page) : model
    // A row of the panel that is pressed once more closes its file. A second link may lead to another place in it.
    const open = isLink ? null : model.chatInfoPreview
    return showPreview(shown, choosePreview(open, { ...file, path }, changed), changed !== undefined)
  },
  // hasChanges isn't passed on here, so a load that follows a switch goes out with false, even for
  // a changed file.
  ChatInfoSwitchedPreviewMode: (model, { mode }) =>
    model.chatInfoPreview ? showPreview(model, switchPreview(model.chatInfoPreview, mode)) : model,
  ChatInfoClosedPreview: (model) => set(model, { chatInfoPreview: null }),
  ChatInfoFilePreviewLoaded: (model, file) => set(model, { chatInfoPreview: fillPreview(model.chatInfoPreview, file) }),
  ChatInfoRevealedFile: (model, { path }) => [model, RevealAppFile({ path })],
  ChatInfoRevealSettled: (model, { error }) => (error ? showToast(model, error) : model),

  ToggledApprovalsDrawer: (model, _, { page }) => {
    // The drawer may be open under another screen. Then the toggle brings the chat forward and
    // leaves the drawer open.
    const isSeen = model.rightPaneMode === 'approvals' && isChatShown(model)
    return set(showChat(model, page), { rightPaneMode: isSeen ? 'closed' : 'approvals', rightPaneExpanded: false })
  },
}

/** Wherever the person is, and whatever hides it. */
const showPanel = (model: AppModel, page: PageFacts): AppModel =>
  set(showChat(leaveFocusMode(model), page), { chatInfoOpen: true, rightPaneMode: 'closed' })

function showPreview(model: AppModel, chatInfoPreview: ChatInfoPreviewState | null, hasChanges = false): AppStep {
  const { loading, mode = 'file', path = '' } = chatInfoPreview ?? {}
  // For a closed preview loading is undefined, so no load is asked for, and the defaults of mode
  // and path go unused.
  return [set(model, { chatInfoPreview }), loading && LoadAppChatInfoFile({ path, mode, hasChanges })]
}
