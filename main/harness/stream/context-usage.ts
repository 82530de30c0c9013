import { estimateTokens, estimateTokensFromChars } from '../core/tokens.ts'
import type { PromptTokenBreakdown } from './prompt-tokens.ts'

/** A request's parts; sizes are in bytes. */
export interface RequestParts {
  readonly system: string
  readonly tools: number
  readonly conversation: number
  readonly summary?: number
  /** The tools behind the gateway, as the system text may list them. */
  readonly catalogue?: string
}

/** What a request is made of. Nothing is counted twice. */
export function estimateContextUsageBreakdown(parts: RequestParts): PromptTokenBreakdown {
  const { catalogue = '', conversation, summary = 0, system, tools } = parts
  const listed = catalogue !== '' && system.includes(catalogue) ? Buffer.byteLength(catalogue) : 0
  const categories = {
    system_prompt: estimateTokensFromChars(Buffer.byteLength(system) - listed),
    tools: estimateTokensFromChars(tools),
    rules: 0,
    skills: 0,
    mcp: estimateTokens(catalogue),
    subagents: 0,
    summarized_conversation: estimateTokensFromChars(summary),
    conversation: estimateTokensFromChars(conversation),
  }
  return { categories, totalTokens: Object.values(categories).reduce((sum, tokens) => sum + tokens, 0) }
}
