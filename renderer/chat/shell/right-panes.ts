/*
 * Lists the panes that can stand beside the conversation, each with its test, its closing message
 * and its view. The order is the priority: with approvals and chat info both open, approvals is
 * shown, and chat info appears once that is closed.
 */
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { shownViz } from '../../app/model/shown-viz.ts'
import { ApprovalsPane } from '../approvals/approvals-pane.tsx'
import { AppChatInfoSidebar } from '../chat-info/app-chat-info-sidebar.tsx'
import type { AppPart } from './app-part.ts'
import { loadedPart } from './loaded-part.tsx'

/** What stands beside the conversation. */
export interface RightPane {
  /** Style sheets know it by this name. */
  readonly id: string
  readonly isOpen: (model: AppModel) => boolean
  /** Closes it. */
  readonly closed: AppMsg
  /**
   * The list is built once, so each loadedPart is one lasting component; its import waits until
   * the pane is drawn.
   */
  readonly view: AppPart
}

/** The first that is open is shown. */
export const rightPanes: readonly RightPane[] = [
  {
    id: 'approvals',
    isOpen: ({ rightPaneMode }) => rightPaneMode === 'approvals',
    closed: AppMsg.ToggledApprovalsDrawer(),
    view: ApprovalsPane,
  },
  {
    id: 'surgery_studio',
    // shownViz gives one value, so this pane and the next can't be open together.
    isOpen: (model) => shownViz(model) === 'surgery_studio',
    closed: AppMsg.ClosedViz({ pane: 'surgery_studio' }),
    view: loadedPart(async () => (await import('../../rsi/studio/studio-pane.tsx')).SurgeryStudioPane),
  },
  {
    id: 'qwen4_inference',
    isOpen: (model) => shownViz(model) === 'qwen4_inference',
    closed: AppMsg.ClosedViz({ pane: 'qwen4_inference' }),
    view: loadedPart(async () => (await import('../../rsi/viz/pane/qwen4-pane.tsx')).Qwen4InferencePane),
  },
  {
    id: 'chat_info',
    isOpen: ({ chatInfoOpen }) => chatInfoOpen,
    closed: AppMsg.ClosedChatInfoSidebar(),
    view: AppChatInfoSidebar,
  },
]

/**
 * Undefined when no pane is open.
 */
export const openPane = (model: AppModel) => rightPanes.find(({ isOpen }) => isOpen(model))
