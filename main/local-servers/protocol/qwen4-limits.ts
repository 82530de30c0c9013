/** What the Qwen4 model takes. */

const usualContext = 262_144
const largestContext = 1_048_576

/** How long a conversation may be. A server may have little room; only one that hasn't told anything has the usual. */
export function clampQwen4ContextLimit(told: number | null | undefined): number {
  return told && told >= 1 && Number.isFinite(told) ? Math.min(Math.floor(told), largestContext) : usualContext
}

export type Qwen4ReasoningEffort = 'off' | 'low' | 'high' | 'xhigh'

const efforts: Readonly<Record<string, Qwen4ReasoningEffort>> = {
  off: 'off',
  none: 'off',
  disabled: 'off',
  false: 'off',
  low: 'low',
  minimal: 'low',
  xhigh: 'xhigh',
  max: 'xhigh',
}

/** The model knows four levels; whatever isn't one of the others is `high`. */
export function normalizeQwen4ReasoningEffort(value: unknown, fallback = 'medium'): Qwen4ReasoningEffort {
  const text = typeof value === 'string' && value.trim() ? value : fallback
  return efforts[text.trim().toLowerCase()] ?? 'high'
}
