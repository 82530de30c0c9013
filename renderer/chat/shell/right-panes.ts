import type { AppModel } from '../../app/model/app-model.ts'
import type { AppPart } from '../app-part.ts'
import { ApprovalsPane } from '../approvals/approvals-pane.tsx'
import { AppChatInfoSidebar } from '../chat-info/app-chat-info-sidebar.tsx'

/** What stands beside the conversation. */
export interface RightPane {
  /** Style sheets know it by this name. */
  readonly id: string
  readonly isOpen: (model: AppModel) => boolean
  readonly view: AppPart
}

/** The first that is open is shown. */
export const rightPanes: readonly RightPane[] = [
  { id: 'approvals', isOpen: ({ rightPaneMode }) => rightPaneMode === 'approvals', view: ApprovalsPane },
  { id: 'chat_info', isOpen: ({ chatInfoOpen }) => chatInfoOpen, view: AppChatInfoSidebar },
]

export const openPane = (model: AppModel) => rightPanes.find(({ isOpen }) => isOpen(model))
