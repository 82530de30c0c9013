import type { ChatStates } from '#shared/contracts/chat-state.ts'
import type { PendingPermission, QuestionForm } from '#shared/contracts/questions.ts'

/** What chats want of the person, and what agents ask and wait for. */
export interface RequestFields {
  /** In the order in which they were asked. */
  pendingQuestions: readonly QuestionForm[]
  questionSubmittingId: string | null
  /** Why an answer was not taken, by question. */
  questionErrors: Readonly<Record<string, string>>
  pendingPermissions: readonly PendingPermission[]
  permissionSubmittingId: string | null
  /** As the main process tells it: no page works it out. */
  chatStates: ChatStates
}

export const noRequests: Readonly<RequestFields> = {
  pendingQuestions: [],
  questionSubmittingId: null,
  questionErrors: {},
  pendingPermissions: [],
  permissionSubmittingId: null,
  chatStates: {},
}

/** What is asked in a conversation; a request that names none concerns every one. */
export const requestsIn = <Request extends { readonly conversationId?: string }>(
  conversationId: string,
  requests: readonly Request[],
): readonly Request[] =>
  requests.filter((request) => !request.conversationId || request.conversationId === conversationId)
