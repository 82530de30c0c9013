import { type Fresh, set } from '#platform/page/index.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { leaveBehind } from '../leave-behind.ts'
import { startTurn } from '../start-turn.ts'
import { type EndedEvent, endsWell } from './end-answer.ts'
import { turnOf } from './turn.ts'

/** Begins the first prompt that has waited for the end of this turn, whether its conversation is shown or not. */
export function startFollowUp(
  model: AppModel,
  conversationId: string,
  { ending }: EndedEvent,
  fresh: Fresh,
): AppStep | null {
  const followUp = model.queuedFollowUps.find((queued) => queued.conversationId === conversationId)
  if (!followUp || !endsWell(ending) || turnOf(model, conversationId).streaming) return null
  const next = set(model, { queuedFollowUps: model.queuedFollowUps.filter((queued) => queued !== followUp) })
  const thread = conversationId === model.conversationId ? undefined : next.backgroundThreads[conversationId]
  if (!thread) return startTurn(next, followUp, fresh)
  const { earlier = '', undone = null } = thread
  const unknown = { heardElsewhere: 0, isArchived: false, newChatProjectId: null }
  const shown = set(next, { ...thread, earlier, undone, ...unknown })
  return leaveBehind(next, startTurn(shown, followUp, fresh))
}
