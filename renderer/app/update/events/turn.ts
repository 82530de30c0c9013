import type { Fresh } from '#platform/page/index.ts'
import type { AgentWorkerEvent } from '#shared/ipc/events.ts'
import type { AppModel } from '../../model/app-model.ts'
import type { AppStep } from '../../model/app-shape.ts'
import { RememberStats, StreamDelta } from '../../model/commands/page.ts'
import { SaveAppAssistantTurn } from '../../model/commands/turns.ts'
import { upsertConversationSummary } from '../../model/conversations.ts'
import type { AppMessage, BackgroundThread } from '../../model/transcript.ts'
import type { EndedEvent } from './end-reply.ts'
import type { ReplyEvent } from './grow-reply.ts'

/** What turns have in common, wherever they run. */

export type TurnEvent = Extract<AgentWorkerEvent, { kind: 'turn_started' }> | ReplyEvent | EndedEvent

/** A conversation and its turn: the shown one, whose fields are the model's own, or one in the background. */
export type Turn = Pick<
  BackgroundThread,
  'conversationId' | 'activeTurnId' | 'submitting' | 'streaming' | 'cwd' | 'messages'
>

/** What shows that a turn runs which this window hasn't begun. */
export const beginsReply = ({ kind }: TurnEvent): boolean =>
  kind === 'thought' || kind === 'reply' || kind === 'ask' || kind === 'subagent_spawned'

/** All windows hear of a turn that the host begins, and one of them saves it. Its id tells it from the others. */
const HOST_TURN = 'host-'

export const newHostTurnId = (fresh: Fresh): string => `${HOST_TURN}${fresh.uuid()}`

/** The person has begun it in this window. A turn of another window has no id here; that window saves it. */
export const isOwnTurn = ({ activeTurnId }: Turn): boolean => activeTurnId !== '' && !activeTurnId.startsWith(HOST_TURN)

export const newReply = (seq: number, startedAtMs: number): AppMessage => ({
  id: `msg-${seq}`,
  role: 'assistant',
  text: '',
  rawText: '',
  activity: [],
  errorText: '',
  startedAtMs,
  durationMs: null,
  streaming: true,
  fadeActive: false,
})

/** Lets the account's other devices read along. */
export function streamToCloud({ authState }: AppModel, turn: Turn, event: ReplyEvent) {
  if (event.kind !== 'thought' && event.kind !== 'reply') return null
  const { activeTurnId: turnId, conversationId } = turn
  const kind = event.kind === 'thought' ? 'thinking_delta' : 'text_delta'
  const isWanted = authState === 'signed_in' && event.text !== '' && isOwnTurn(turn)
  return isWanted && StreamDelta({ conversationId, turnId, kind, text: event.text })
}

/** The model once a turn has left this reply. Where there is an account, it is stored in the cloud. */
export function keepReply(model: AppModel, turn: Turn, reply: AppMessage, ending: string, at: number): AppStep {
  const { activeTurnId: turnId, conversationId, cwd } = turn
  const { activity, errorText, stats, text } = reply
  const isSaved = model.authState === 'signed_in' && turnId !== ''
  const summary = model.conversations.find(({ id }) => id === conversationId)
  const conversations = summary
    ? upsertConversationSummary(model.conversations, { ...summary, updatedMs: at })
    : model.conversations
  return [
    { ...model, conversations },
    stats && RememberStats({ conversationId, text, stats }),
    isSaved && StreamDelta({ conversationId, kind: 'end' }),
    isSaved &&
      SaveAppAssistantTurn({
        ...{ conversationId, turnId, text, activity, errorText, ending, cwd },
        model: model.selectedModel,
        startedByHost: !isOwnTurn(turn),
      }),
  ]
}
