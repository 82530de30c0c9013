import type { PermissionReply } from '../../contracts/questions.ts'

/** Something that a person has allowed for good. */
export interface SavedPermission {
  readonly id: string
  readonly action: string
  readonly resource: string
}

interface Answering {
  id: string
  /** Of the agent that asked, if not that of the shown conversation. */
  sessionId?: string
  message?: string
}

/** What a person allows agents and their panels to do, and what they answer them. */
export interface PermissionCalls {
  ideReplyPermission(said: Answering & { decision: PermissionReply }): void
  ideReplyQuestion(said: Answering & { answer?: Readonly<Record<string, unknown>>; cancel?: boolean }): void
  ideSavedPermissions(): { permissions: readonly SavedPermission[] }
  ideRemovePermission(said: { id: string }): { permissions: readonly SavedPermission[] }

  mcpPanelRegister(said: { namespace: string; panelId: string; title?: string; htmlBody: string }): { frameUrl: string }
  mcpPanelValidatePostMessage(said: { origin: string; payload: unknown; verifiedFrameSource: boolean }): {
    verdict: object
  }
  computerUseEvaluate(said: Readonly<Record<string, unknown>>): { decision: object }
}
