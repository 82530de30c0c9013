/*
 * Closes the turn of a session once the engine reports that its execution succeeded, failed or was
 * interrupted. endTurn uses up the marks left on the session, drops an end that belongs to a turn
 * which goes on, and hands one ending to endActiveTurn. Mirroring the conversation follows in the
 * background.
 */
import type { EngineEvent } from '#platform/engine/index.ts'
import { cloudProviderId } from '#shared/models/cloud-models.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'
import { runInBackground } from '../background.ts'
import type { EngineHostContext, HostSession } from '../context.ts'
import { sessionModel } from '../models.ts'
import { syncConversationMirror } from '../operations/conversation-mirror.ts'
import { endActiveTurn } from '../turns/active-turn.ts'
import { ofConversation } from './of-conversation.ts'
import { isPreemption } from './transcript.ts'

type EndEvent = Extract<
  EngineEvent,
  { type: 'session.execution.succeeded' | 'session.execution.interrupted' | 'session.execution.failed' }
>

const sessionExpired = 'Your session expired. Log in again.'

export function endTurn(ctx: EngineHostContext, session: HostSession, event: EndEvent): void {
  const failure = event.type === 'session.execution.failed' ? event.data.error : undefined
  const isOvertaken = session.stop === 'overtaken'
  // Cleared before the return below, so that a stop counts for one end event, even one that is
  // dropped.
  session.stop = null
  // The failure of what was cut off for a steer may come after the steer has gone on.
  if (isOvertaken || session.preempted || isPreemption(failure?.message)) return
  const { authLost, id } = session
  session.authLost = false

  const acknowledged = event.type === 'session.execution.succeeded' && session.turn?.acknowledged === true
  if (event.type === 'session.execution.succeeded') {
    endActiveTurn(ctx, id, acknowledged ? 'acknowledged' : 'finished')
  } else if (authLost) {
    endActiveTurn(ctx, id, 'auth_required', sessionExpired)
  } else if (failure?.status === 401 && toEngineModelRef(sessionModel(ctx, id)).providerID === cloudProviderId) {
    // A 401 means a lost login only when the session's model is one of `cloudProviderId`; with
    // another provider it ends as a plain error.
    const loss = { status: 401, reason: 'session_failed_401', sessionId: id }
    ctx.emit({ kind: 'auth_lost', ...loss, ...ofConversation(ctx, id) })
    endActiveTurn(ctx, id, 'auth_required', sessionExpired)
  } else if (failure) {
    endActiveTurn(ctx, id, 'error', failure.message)
  } else {
    endActiveTurn(ctx, id, 'interrupted')
  }
  // A turn that only took note of something leaves nothing to mirror.
  if (!acknowledged) runInBackground(ctx, 'mirror-conversation', syncConversationMirror(ctx, id))
}
