/*
 * Turns two events from outside programs into the next model and the requests that go with it. One
 * switches the selected model or the shown conversation. The other puts a prompt and its waiting
 * reply into a conversation, which is first listed and then handled either as a background thread
 * or as the shown one. Both of those ways share `started` and `save`, and `save` gets the turn as
 * it was before the prompt was added, because it asks whether a reply was already growing then.
 */
import { type Fresh, set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { shouldBypassCloudAuthForSubmit } from '#shared/models/model-selection.ts'
import { isKeptInCloud } from '../../model/account.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { SaveAppUserMessage } from '../../model/commands/turns.ts'
import { upsertConversationSummary } from '../../model/conversations.ts'
import type { PageFacts } from '../../model/page-facts.ts'
import { showConversation } from '../../model/show-conversation.ts'
import { addPrompt } from '../../model/transcript.ts'
import { enterLocalOnly } from '../account.ts'
import { newThread, putThread } from './reduce-background-turn.ts'
import { noHeldText } from './show-text.ts'
import { growingReply, newHostTurnId } from './turn.ts'

type EventOf<Kind> = Extract<AgentWorkerEvent, { kind: Kind }>

/** A program outside has chosen a model or a conversation for the person, or they have clicked on news of one. */
export function followControl(
  model: AppModel,
  { conversationId, selectedModel = model.selectedModel }: EventOf<'programmatic_ui_sync'>,
  page: PageFacts,
): AppStep {
  const [entered, ...requests] = model.authState === 'signed_out' ? enterLocalOnly(model) : [model]
  const next = set(entered, { selectedModel })
  if (!conversationId) return [next, ...requests]
  const [shown, ...further] = showConversation(next, { id: conversationId }, page)
  return [shown, ...requests, ...further]
}

/** A program outside has sent a prompt, which shows as if the person had. Where it isn't shown, it runs out of sight. */
export function addProgrammaticPrompt(
  model: AppModel,
  event: EventOf<'programmatic_prompt'>,
  at: number,
  fresh: Fresh,
  page: PageFacts,
): AppStep {
  const { conversationId, cwd, text } = event
  const known = model.conversations.find(({ id }) => id === conversationId)
  const title = known?.title.trim() ? known.title : event.title
  const accountId = model.authAccountId || model.awaitedAccountId
  // The order of the spreads decides: a listed conversation keeps its own `sourceDevice`, while
  // its workspace and time are replaced by those of this event.
  const summary = {
    sourceDevice: accountId && 'programmatic',
    ...known,
    ...(accountId && { accountId }),
    id: conversationId,
    title,
    workspace: cwd,
    updatedMs: at,
  }
  const listed = set(model, { conversations: upsertConversationSummary(model.conversations, summary) })
  // One id links the stored message, the turn and, when another reply is still growing, the reply
  // that waits.
  const turnId = newHostTurnId(fresh)
  /** What is said into a running turn is stored once the agent has read it. */
  const save = (turn: Pick<AppModel, 'messages'>) =>
    isKeptInCloud(model) &&
    growingReply(turn) < 0 &&
    SaveAppUserMessage({
      conversationId,
      turnId,
      text,
      cwd,
      ...(!known?.accountId && { title }),
      model: event.model,
      startedByHost: true,
    })
  const started = (turn: Pick<AppModel, 'activeTurnId' | 'messages' | 'nextSeq'>) => {
    // With a reply still growing, the running turn keeps its `activeTurnId` and the new id goes to
    // `awaitedTurnId`; otherwise the new id becomes the active one.
    const isAtWork = growingReply(turn) >= 0
    const status = { statusPhase: 'Starting', statusDetail: event.model }
    const reply = {
      startedAtMs: at,
      model: event.model,
      ...status,
      ...(isAtWork && { awaitedTurnId: turnId }),
      ...(!isKeptInCloud(model) && { staysHere: true as const }),
    }
    return {
      ...addPrompt(turn, { text }, reply),
      activeTurnId: isAtWork ? turn.activeTurnId : turnId,
      submitting: false,
      streaming: true,
    }
  }

  if (!event.focusConversation && conversationId !== model.conversationId) {
    // `newThread` needs `listed`, not `model`, since it looks up the workspace in the summary that
    // was just put there.
    const thread = model.backgroundThreads[conversationId] ?? newThread(listed, conversationId)
    // Without a thread only the list changes, and nothing is saved from here.
    if (!thread) return [listed]
    // `nextSeq` is counted for the whole model, so it is lent to the thread and taken out again
    // before the thread is stored.
    const { nextSeq, ...turn } = started({ ...thread, nextSeq: model.nextSeq })
    return [set(putThread(listed, { ...thread, ...turn }), { nextSeq }), save(thread)]
  }

  const entersLocal = model.authState === 'signed_out' && shouldBypassCloudAuthForSubmit(event.model)
  const [entered, ...requests] = entersLocal ? enterLocalOnly(listed) : [listed]
  const [shown, ...further] =
    conversationId === model.conversationId ? [entered] : showConversation(entered, { id: conversationId }, page)
  // `started` must read `shown`, as `showConversation` may have changed the messages and the
  // counter.
  const next = set(shown, {
    ...started(shown),
    ...noHeldText(shown),
    cwd,
    // What was said before comes once the turn has ended; now it would push the prompt aside.
    loadingConversationId: '',
    conversationLoadGen: shown.conversationLoadGen + 1,
  })
  return [next, ...requests, ...further, save(shown)]
}
