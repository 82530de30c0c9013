/**
 * Agent Tavik can think at length before it acts. Each request gets a budget, which shrinks from one try to the next until
 * the model has to act at once.
 */
export interface ThinkingCap {
  /** In tokens, by the number of tries that ran out of theirs. The last entry holds for all further ones. */
  readonly stepBudgets: readonly number[]
  readonly effortLevels: readonly string[]
  readonly charsPerTokenEstimate: number
  /** How much of a thought goes into the request that takes its place. */
  readonly maxCarryForwardChars: number
}

export const TavikThinkingCap: ThinkingCap = {
  stepBudgets: [512, 256, 128],
  effortLevels: ['low', 'low', 'off'],
  charsPerTokenEstimate: 3.8,
  maxCarryForwardChars: 2400,
}

const smallestBudget = 32

export interface ThinkingBudget {
  /** 0 when the model doesn't think at all. */
  readonly maxThinkingTokens: number
  readonly reasoningEffort: string
}

/** `attempt` counts the tries before this one that have thought for too long. */
export function thinkingBudgetForAttempt(attempt: number, cap: ThinkingCap = TavikThinkingCap): ThinkingBudget {
  const reasoningEffort = entryFor(cap.effortLevels, attempt) ?? 'off'
  const tokens = Math.floor(entryFor(cap.stepBudgets, attempt) ?? 0)
  return {
    maxThinkingTokens: reasoningEffort === 'off' ? 0 : Math.max(smallestBudget, tokens),
    reasoningEffort,
  }
}

const entryFor = <Entry>(entries: readonly Entry[], attempt: number) => entries[attempt] ?? entries.at(-1)

export function estimateThinkingTokens(text: string, charsPerToken = TavikThinkingCap.charsPerTokenEstimate): number {
  return Math.ceil(text.length / charsPerToken)
}

/** A thought with its middle left out: the beginning says what it's about, the end how far it has come. */
export function shortenThought(thought: string, maxLength = TavikThinkingCap.maxCarryForwardChars): string {
  if (thought.length <= maxLength) return thought
  const gap = ' … '
  const start = Math.floor(maxLength * 0.35)
  return thought.slice(0, start) + gap + thought.slice(start + gap.length - maxLength)
}

/** Tells the model what it had thought when its budget was used up, and to act on it without thinking. */
export function buildThinkingCarryForward(thought: string): string {
  const draft = shortenThought(thought.trim())
  return [
    '<thinking_cap_carry_forward>',
    'Thinking is disabled for this immediate recovery step (`reasoning_effort=off`): emit your concrete tool call or answer directly.',
    ...(draft ? [`Prior partial analysis:\n${draft}`] : []),
    '</thinking_cap_carry_forward>',
  ].join('\n')
}
