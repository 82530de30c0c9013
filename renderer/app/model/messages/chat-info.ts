import type { McpConnector } from '#shared/contracts/mcp-connector.ts'
import type { ChatInfoDiffFile } from '../chat-info.ts'

/** The panel beside the conversation, and the approvals drawer. */
export interface ChatInfoMessages {
  ToggledChatInfoSidebar: {}
  ClosedChatInfoSidebar: {}
  ChatInfoToggledConnectors: {}
  ChatInfoToggledFilesExpanded: {}
  ChatInfoDiffLoaded: { branch: string | null; files: readonly ChatInfoDiffFile[] }
  /** `isLink`: by a link in a text, perhaps while the panel isn't seen. */
  ChatInfoSelectedFile: { path: string; name: string; source: 'diff' | 'message'; isLink?: boolean }
  ChatInfoSwitchedPreviewMode: { mode: 'diff' | 'file' }
  ChatInfoClosedPreview: {}
  ChatInfoFilePreviewLoaded: {
    path: string
    ok: boolean
    content: string | null
    truncated: boolean
    error: string | null
    /** When it was asked for and there is one. */
    patch?: string
    canReveal?: true
  }
  /** Shows it in the file manager. */
  ChatInfoRevealedFile: { path: string }
  ChatInfoRevealSettled: { error: string | null }
  McpConnectorsReceived: { connectors: readonly McpConnector[] }
  ToggledApprovalsDrawer: {}
}
