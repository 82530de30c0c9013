/*
 * Shows the open permissions and questions of one conversation as cards and turns the answers into
 * messages. Permissions come first, and the model tells which card is being submitted and which
 * question has an error.
 */
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { requestsIn } from '../../app/model/requests.ts'
import { PermissionCard } from '../cards/permission-card.tsx'
import { QuestionCard } from '../cards/question-card.tsx'
import { wantedCall } from '../cards/wanted-call.ts'

/** What agents of the shown conversation wait for, above the composer. */
export const Requests = ({ model, onMessage }: { model: AppModel; onMessage: (message: AppMsg) => void }) => {
  const permissions = requestsIn(model.conversationId, model.pendingPermissions)
  const questions = requestsIn(model.conversationId, model.pendingQuestions)
  if (permissions.length + questions.length === 0) return null
  // Exactly one card is in front, the first of both lists together. With two permissions and one
  // question, behind is false, true, and for the question 2 + 0 > 0, so true. The prefixes in the
  // keys keep a permission and a question with the same id apart.
  return (
    <div class="vx-requests" data-testid="app-pending-questions">
      {permissions.map((permission, index) => (
        <PermissionCard
          key={`permission-${permission.id}`}
          permission={permission}
          wanted={wantedCall(permission)}
          behind={index > 0}
          submitting={model.permissionSubmittingId === permission.id}
          onAnswer={(decision) => {
            // The answer names the session of the request itself, not the conversation that is
            // shown.
            const { id, sessionId } = permission
            onMessage(AppMsg.PermissionAnswered({ id, sessionId, decision }))
          }}
        />
      ))}
      {questions.map(({ id, sessionId, title, fields }, index) => (
        <QuestionCard
          key={`question-${id}`}
          questionId={id}
          sessionId={sessionId}
          title={title}
          behind={permissions.length + index > 0}
          fields={fields}
          submitting={model.questionSubmittingId === id}
          error={model.questionErrors[id]}
          testId={`app-question-card-${id}`}
          onSubmitted={({ answerJson }) => onMessage(AppMsg.QuestionSubmitted({ id, sessionId, answerJson }))}
          onCancelled={() => onMessage(AppMsg.QuestionCancelled({ id, sessionId }))}
        />
      ))}
    </div>
  )
}
