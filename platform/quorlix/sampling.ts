import type { SequenceEvaluateOptions, Token } from 'node-llama-cpp'
import type { ChatRequest } from './chat-request.ts'

/** How the next word is chosen where a request leaves it open. */
export interface UsualSampling {
  readonly temperature: number
  readonly topP: number
  readonly topK: number
  readonly minP: number
  readonly penalty: number
}

/** Repetition is judged by the latest tokens. */
const PENALTY_TOKENS = 256

/** What the makers of a model advise stands in its file. */
export function usualSampling(general: object): UsualSampling {
  const advised: Readonly<Record<string, unknown>> = 'sampling' in general ? Object(general.sampling) : {}
  const number = (name: string, otherwise: number) =>
    Number.isFinite(advised[name]) ? Number(advised[name]) : otherwise
  return {
    temperature: number('temp', 0.8),
    topP: number('top_p', 0.95),
    topK: number('top_k', 40),
    minP: number('min_p', 0.05),
    penalty: number('penalty_repeat', 1),
  }
}

/** Who names a temperature has chosen all of it. */
export function samplingFor(request: ChatRequest, usual: UsualSampling, written: Token[]): SequenceEvaluateOptions {
  const { seed, temperature, topP, topK, minP } = request.sampling
  const { penalty, presencePenalty = 0, frequencyPenalty = 0 } = request.penalties
  const isOpen = temperature === undefined
  const repeatPenalty = { penalty: penalty ?? (isOpen ? usual.penalty : 1), presencePenalty, frequencyPenalty }
  const isNeutral = repeatPenalty.penalty === 1 && !presencePenalty && !frequencyPenalty
  return {
    seed,
    temperature: temperature ?? usual.temperature,
    topP: topP ?? (isOpen ? usual.topP : undefined),
    topK: topK ?? (isOpen ? usual.topK : undefined),
    minP: minP ?? (isOpen ? usual.minP : undefined),
    ...(!isNeutral && { repeatPenalty: { ...repeatPenalty, punishTokens: () => written.slice(-PENALTY_TOKENS) } }),
  }
}
