/*
 * Shows the queue bar once there is an action scope and a conversation id; its key names account
 * and conversation, so switching either starts a fresh bar without the old draft or notice.
 */
import type { AppModel } from '../../app/model/app-model.ts'
import { actionScopeOf } from '../../cloud/invoke-action.ts'
import { WaitingQueueBar } from './waiting-queue-bar.tsx'

/** Below the composer: what waits for the shown conversation in the cloud. */
export const WaitingQueue = ({ model }: { readonly model: AppModel }) => {
  const { authAccountId, conversationId, streaming, tp } = model
  const scope = actionScopeOf(authAccountId, tp.activeProjectId)
  return (
    scope &&
    conversationId !== '' && (
      <WaitingQueueBar
        key={`waiting-${authAccountId}-${conversationId}`}
        {...scope}
        sessionId={conversationId}
        streaming={streaming}
      />
    )
  )
}
