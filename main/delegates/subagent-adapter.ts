import type { SubagentState } from '#shared/contracts/agent-work.ts'
import type { PermissionReply } from '#shared/contracts/questions.ts'

/** How an outside coding agent shows its runs as subagents of a conversation. */
export interface ExternalSubagentAdapter {
  /** Every id of its subagents begins with it. */
  readonly idPrefix: string
  /** Without a conversation: all of them. */
  readonly listForConversation: (conversationId: string) => Promise<readonly SubagentState[]>
  readonly getDetail: (id: string) => Promise<SubagentState | null>
  readonly stop: (id: string) => Promise<OperationResult>
  readonly sendMessage: (id: string, text: string) => Promise<OperationResult>
  /** Settles when that subagent is idle. */
  readonly awaitIdle?: (id: string) => Promise<void>

  /** The next three tell whether the request was the adapter's own and is answered now. */
  readonly replyPermission?: (
    requestId: string,
    reply: PermissionReply,
    sessionId?: string,
    message?: string,
  ) => Promise<boolean>
  readonly replyQuestion?: (
    formId: string,
    answers: Readonly<Record<string, string | readonly string[]>>,
    sessionId?: string,
  ) => Promise<boolean>
  readonly cancelQuestion?: (formId: string, sessionId?: string, message?: string) => Promise<boolean>

  /** Stops all runs. */
  readonly close?: () => Promise<void>
}

/** What became of something that a person or a program asked for. */
export interface OperationResult {
  readonly ok: boolean
  /** Why not, for people. */
  readonly error?: string
}
