import { type Fresh, set } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import { isKeptInCloud } from '../../model/account.ts'
import type { AppModel } from '../../model/app-model.ts'
import { isInCloud } from '../../model/conversations.ts'
import type { AppMessage, BackgroundThread } from '../../model/transcript.ts'
import type { EndedEvent } from './end-answer.ts'
import type { ReplyEvent } from './grow-reply.ts'

/** What turns have in common, wherever they run. */

export type TurnEvent = Extract<AgentWorkerEvent, { kind: 'turn_started' | 'steered' }> | ReplyEvent | EndedEvent

/** A conversation and its turn: the shown one, whose fields are the model's own, or one in the background. */
export type Turn = Pick<
  BackgroundThread,
  'conversationId' | 'activeTurnId' | 'submitting' | 'streaming' | 'cwd' | 'messages'
>

/** Of the shown conversation, or of one that the page has in the background. */
export const turnOf = (model: AppModel, conversationId: string): Turn =>
  conversationId === model.conversationId ? model : model.backgroundThreads[conversationId]!

export function setTurn(model: AppModel, conversationId: string, changes: Partial<Turn>): AppModel {
  if (conversationId === model.conversationId) return set(model, changes)
  const thread = { ...model.backgroundThreads[conversationId]!, ...changes }
  return set(model, { backgroundThreads: { ...model.backgroundThreads, [conversationId]: thread } })
}

/** What shows that a turn runs which this window hasn't begun. */
export const beginsReply = ({ kind }: TurnEvent): boolean =>
  kind === 'thought' || kind === 'reply' || kind === 'ask' || kind === 'subagent_spawned'

/** All windows hear of a turn that the host begins, and one of them saves it. Its id tells it from the others. */
const HOST_TURN = 'host-'

export const newHostTurnId = (fresh: Fresh): string => `${HOST_TURN}${fresh.uuid()}`

/** The person has begun it in this window. A turn of another window has no id here; that window saves it. */
export const isOwnTurn = ({ activeTurnId }: Pick<Turn, 'activeTurnId'>): boolean =>
  activeTurnId !== '' && !activeTurnId.startsWith(HOST_TURN)

/** Of a turn that nobody has begun in this window. */
export const newReply = (model: AppModel, conversationId: string, startedAtMs: number): AppMessage => ({
  id: `msg-${model.nextSeq + 1}`,
  role: 'assistant',
  text: '',
  rawText: '',
  activity: [],
  errorText: '',
  startedAtMs,
  durationMs: null,
  answerStart: { items: 0, text: '', heard: '' },
  ...(!(isKeptInCloud(model) && isInCloud(model, conversationId)) && { staysHere: true }),
  streaming: true,
  fadeActive: false,
})

/** The place of the reply that grows; -1 without one. Those whose prompts the agent hasn't read yet come after it. */
export const growingReply = ({ messages }: Pick<Turn, 'messages'>): number =>
  messages.findLastIndex(({ role, streaming, awaitedTurnId }) => role === 'assistant' && streaming && !awaitedTurnId)

/**
 * A prompt is acknowledged before its turn ends. Until then, an end is that of the turn before it; only a rule's answer, or
 * an end before any agent had the prompt, comes so soon that the page may not have heard the acknowledgement.
 */
export const isEndOfEarlierTurn = (turn: Turn, { stats, turnId }: EndedEvent): boolean =>
  turn.submitting && growingReply(turn) === turn.messages.length - 1 && !stats?.fastPath && turnId !== turn.activeTurnId
