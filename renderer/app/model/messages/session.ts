import type { ChatStates } from '#shared/contracts/chat-state.ts'
import type { PendingPermission, PermissionReply, QuestionForm } from '#shared/contracts/questions.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { CloudCreditStatus, CreditsStatus } from '../../../cloud/records/credits.ts'

/** What arrives from the host and from the cloud while the person works. */
export interface SessionMessages {
  /** `at` is when the event arrived, also when it is told again later. */
  WorkerEvent: { event: AgentWorkerEvent; at: number }
  /** `at` is when the timer was due. */
  IdleFlushElapsed: { gen: number; at: number }
  FadeSettled: { messageId: string }
  /** Without `gen` the person has closed the toast. */
  DismissedToast: { gen?: number }

  /** What waited for the cloud won't happen: it has refused. */
  CloudRefused: { notice: string }
  CreditsClickedRefresh: {}
  CreditsStatusLoaded: { credits: CreditsStatus | null }
  CreditsLiveSynced: { accountId: string; credits: CloudCreditStatus }
  CreditsClickedConnectGitHub: {}
  CreditsGitHubConnectSettled: { ok: boolean; message: string | null }
  GitHubStatusLiveSynced: { accountId: string; connected: boolean; login: string | null; needsReauth: boolean }
  AccountProfileLiveSynced: { accountId: string; email: string | null; displayName: string | null }

  QuestionAskedReceived: { question: QuestionForm }
  QuestionResolvedReceived: { id: string; status: 'replied' | 'cancelled' }
  PendingQuestionsHydrated: { questions: readonly QuestionForm[] }
  QuestionSubmitted: { id: string; sessionId: string; answerJson: string }
  QuestionCancelled: { id: string; sessionId: string }
  QuestionReplySettled: { id: string; ok: boolean; error: string | null }

  PermissionAskedReceived: { permission: PendingPermission }
  PermissionResolvedReceived: { id: string }
  ChatStatesReceived: { chatStates: ChatStates }
  PendingPermissionsHydrated: { permissions: readonly PendingPermission[] }
  PermissionAnswered: { id: string; sessionId: string; decision: PermissionReply }
  PermissionReplySettled: { id: string; ok: boolean; error: string | null }
}
