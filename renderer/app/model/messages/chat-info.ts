import type { McpConnector } from '#shared/contracts/mcp-connector.ts'
import type { ChatInfoDiffFile } from '../chat-info.ts'
import type { AppMessage } from '../transcript.ts'

/** The panel beside the conversation, the approvals drawer, and forks of a conversation. */
export interface ChatInfoMessages {
  ToggledChatInfoSidebar: {}
  ClosedChatInfoSidebar: {}
  ChatInfoToggledConnectors: {}
  ChatInfoToggledFilesExpanded: {}
  ChatInfoDiffLoaded: { branch: string | null; files: readonly ChatInfoDiffFile[] }
  ChatInfoSelectedFile: { path: string; name: string; source: 'diff' | 'message' }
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
  }
  McpConnectorsReceived: { connectors: readonly McpConnector[] }
  ToggledApprovalsDrawer: {}

  /** The last turn, with what it did to files. */
  RequestedUndoTurn: {}
  SettledUndoTurn: {
    conversationId: string
    prompt: AppMessage
    error: string | null
    /** What it hasn't taken back: changes of these files, and what these commands did. */
    skippedFiles?: readonly string[]
    commands?: readonly string[]
  }
  /** The turn that was taken back last. */
  RequestedPutBack: {}
  SettledPutBack: { conversationId: string; error: string | null }

  /** Without an account the whole conversation is forked. `replySeq` is the place of the reply in the transcript, from 1. */
  RequestedForkFromTurn: { sessionId: string; replySeq: number; turnId: string }
  SettledForkFromTurn: {
    /** The conversation that was to be forked. */
    sessionId: string
    ok: boolean
    forkedSessionId: string
    forkedTitle: string
    /** As the cloud counts them. */
    copiedTurns?: number
    error: string | null
  }
}
