import type { EngineModelRef } from '#platform/engine/index.ts'
import type { HarnessPluginContext } from '../context.ts'

/** What a new session of a local model begins with: the same for all sessions in a folder. */
export interface LocalPromptPrefix {
  readonly system: string
  /** As they stand in a request. */
  readonly tools: readonly WireTool[]
  readonly reasoningEffort: 'off' | 'low' | 'high' | 'xhigh'
}

export interface WireTool {
  readonly type: 'function'
  readonly function: { readonly name: string; readonly description: string; readonly parameters: unknown }
}

export interface PrefixRequest {
  readonly cwd: string
  readonly model: EngineModelRef
  readonly contextTokens: number
}

/**
 * For servers that read ahead, and for a session's first request: both have to be the same to the last letter. Undefined
 * when there is nothing to read ahead.
 */
export function promptPrefix(_harness: HarnessPluginContext, _turn: PrefixRequest): LocalPromptPrefix | undefined {
  return
}
