import { type Fresh, set } from '#platform/page/index.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { leaveBehind } from '../leave-behind.ts'
import { startTurn } from '../start-turn.ts'
import { type EndedEvent, endsWell } from './end-answer.ts'
import { turnOf } from './turn.ts'

/**
 * Begins the first prompt that has waited for the end of this turn, whether its conversation is shown or not. The others wait
 * with one that is being edited.
 */
export function startFollowUp(
  model: AppModel,
  conversationId: string,
  { ending }: EndedEvent,
  fresh: Fresh,
): AppStep | null {
  const followUp = model.queuedFollowUps.find((queued) => queued.conversationId === conversationId)
  if (!followUp || followUp.isEdited || !endsWell(ending) || turnOf(model, conversationId).streaming) return null
  const next = set(model, { queuedFollowUps: model.queuedFollowUps.filter((queued) => queued !== followUp) })
  // Another window may be in front, with a new chat that this doesn't begin.
  const prompt = { ...followUp, traits: { isBehind: true } }
  const thread = conversationId === model.conversationId ? undefined : next.backgroundThreads[conversationId]
  if (!thread) return startTurn(next, prompt, fresh)
  const { earlier = '', undone = null } = thread
  const unknown = { heardElsewhere: 0, isArchived: false, newChatProjectId: null }
  const shown = set(next, { ...thread, earlier, undone, ...unknown })
  return leaveBehind(next, startTurn(shown, prompt, fresh))
}

/** Marks the follow-up that is edited in the shown conversation. Once none is, those that have waited for it go on. */
export function followEdit(model: AppModel, before: AppModel['editing'], fresh: Fresh): AppStep {
  const { conversationId, editing, loadingConversationId, messages, queuedFollowUps, submitting } = model
  if (editing?.id === before?.id) return [model]
  const marked = set(model, {
    queuedFollowUps: queuedFollowUps.map((queued) =>
      queued.id === editing?.id || queued.id === before?.id
        ? { ...queued, isEdited: queued.id === editing?.id }
        : queued,
    ),
  })
  const { errorText = '', stopped = false } = messages.at(-1) ?? {}
  if (!before || editing || submitting || loadingConversationId || errorText || stopped) return [marked]
  return startFollowUp(marked, conversationId, { kind: 'ended', ending: 'finished', text: '' }, fresh) ?? [marked]
}
