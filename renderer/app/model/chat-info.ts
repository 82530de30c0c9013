import type { McpConnector } from '#shared/contracts/mcp-connector.ts'

export interface ChatInfoDiffFile {
  path: string
  additions: number
  deletions: number
  /** Null where it is read only when somebody opens the file. */
  patch: string | null
}

/** A file of the working folder, or its changes, opened in the panel. */
export interface ChatInfoPreviewState {
  path: string
  name: string
  mode: 'diff' | 'file'
  loading: boolean
  error: string | null
  /** It is there all the same, so the file manager can show it. */
  canReveal?: true
  additions?: number
  deletions?: number
  patch: string | null
  content: string | null
  truncated: boolean
}

/** The panel beside the conversation that tells what belongs to it. */
export interface ChatInfoFields {
  chatInfoOpen: boolean
  chatInfoConnectorsOpen: boolean
  chatInfoFilesExpanded: boolean
  /** Or why git tells nothing of somebody else's repository. Null outside of one. */
  chatInfoGitBranch: string | null
  chatInfoDiffFiles: readonly ChatInfoDiffFile[]
  chatInfoPreview: ChatInfoPreviewState | null
  mcpConnectors: readonly McpConnector[]
}

export const initialChatInfo: Readonly<ChatInfoFields> = {
  chatInfoOpen: true,
  chatInfoConnectorsOpen: true,
  chatInfoFilesExpanded: false,
  chatInfoGitBranch: null,
  chatInfoDiffFiles: [],
  chatInfoPreview: null,
  mcpConnectors: [],
}

/** What is shown of the working folder, as long as nothing is known of it. */
export const noFilesShown: Pick<ChatInfoFields, 'chatInfoGitBranch' | 'chatInfoDiffFiles' | 'chatInfoPreview'> = {
  chatInfoGitBranch: null,
  chatInfoDiffFiles: [],
  chatInfoPreview: null,
}
