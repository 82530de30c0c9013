import type { AssistantMessage, EngineSessionMessage } from '#platform/engine/index.ts'
import { decodeTurnStats, type TurnStats } from '#shared/contracts/turn-stats.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { toEngineModelRef } from '#shared/models/engine-model-ref.ts'

/** A prompt that was answered without a model. To the engine it is at most a note for the model. */
interface FastExchange {
  readonly prompt: string
  readonly reply: string
  readonly stats: TurnStats
}

type Synthetic = Extract<EngineSessionMessage, { type: 'synthetic' }>

const key = 'fastAnswer'

export const fastAnswerMetadata = ({ prompt, reply, stats }: FastExchange): NonNullable<Synthetic['metadata']> => {
  const { fastPath, model, ttftMs } = stats
  return { [key]: { prompt, reply, stats: { model, ttftMs, ...(fastPath && { fastPath: { ...fastPath } }) } } }
}

/** The exchange as it was shown: a prompt, an answer, and the end of a turn. Other messages stay as they are. */
export function withFastAnswer(message: EngineSessionMessage): EngineSessionMessage[] {
  const exchange = message.type === 'synthetic' ? recordOf(message.metadata?.[key]) : undefined
  if (!exchange) return [message]
  const { id, time } = message
  const stats = decodeTurnStats(exchange.stats)
  const said = [{ type: 'text' as const, text: textOf(exchange.reply) ?? '' }]
  const answer: FastAnswerMessage = {
    type: 'assistant',
    id: `${id}-reply`,
    agent: '',
    model: toEngineModelRef(stats?.model ?? ''),
    time,
    content: said,
    parts: said,
    ...(stats && { stats }),
  }
  return [
    { type: 'user', id: `${id}-prompt`, text: textOf(exchange.prompt) ?? '', time },
    answer,
    // The engine is asked for what follows an end, so that has the name it knows.
    { type: 'idle', id, outcome: 'succeeded', time },
  ]
}

interface FastAnswerMessage extends AssistantMessage {
  readonly stats?: TurnStats
}

/** Undefined for the answer of a model. */
export const fastAnswerStats = (answer: AssistantMessage & { readonly stats?: TurnStats }): TurnStats | undefined =>
  answer.stats
