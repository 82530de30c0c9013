/** Up to it a window has room for short summaries only. */
export const smallSummaryWindow = 32_768

export const isSmallSummaryWindow = (contextTokens: number): boolean =>
  contextTokens > 0 && contextTokens <= smallSummaryWindow

const caps: readonly (readonly [window: number, characters: number])[] = [
  [0, 16_000],
  [8192, 2400],
  [16_384, 4500],
  [65_535, 6000],
]

/** How long the summary of a conversation may be, in characters of English. Others count by their bytes. */
export const compactionSummaryCharCap = (contextTokens: number): number =>
  caps.find(([window]) => contextTokens <= window)?.[1] ?? 16_000

const mostForPrompts = 8000

/** How long all those prompts may be together that a summary keeps word for word, besides everything else. */
export const roomForPrompts = (contextTokens: number): number =>
  contextTokens > 0 ? Math.min(mostForPrompts, Math.floor(contextTokens / 8)) : mostForPrompts

const turnsBetweenCompactions = 3
const nearlyFull = 0.92

/** Whether a session is summed up again so soon, and with so much room left, that its summary itself must be too long. */
export const isRapidRecompaction = (session: {
  readonly turnsSinceCompaction: number
  readonly estimatedPromptTokens: number
  readonly contextTokens: number
  readonly isManual: boolean
}): boolean =>
  !session.isManual &&
  session.turnsSinceCompaction < turnsBetweenCompactions &&
  session.contextTokens > 0 &&
  session.estimatedPromptTokens / session.contextTokens <= nearlyFull
