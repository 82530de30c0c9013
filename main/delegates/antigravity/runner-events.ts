import type { QuestionField } from '#shared/contracts/questions.ts'

/**
 * What the agent's runner tells, in the order in which it happens. With `continuation` the agent goes on working by itself
 * after the end of its turn.
 */
export type AcpAgentRunnerEvent =
  | { readonly kind: 'session_opened'; readonly sessionId: string; readonly mode: 'created' | 'resumed' | 'loaded' }
  | { readonly kind: 'tier'; readonly tier: AntigravityTier }
  | { readonly kind: 'config_synced'; readonly config: ParsedAcpConfig }
  | { readonly kind: 'available_commands'; readonly commands: readonly unknown[] }
  | { readonly kind: 'thought_delta' | 'text_delta'; readonly text: string; readonly continuation: boolean }
  | { readonly kind: 'tool'; readonly tool: AcpToolActivity; readonly continuation: boolean }
  | { readonly kind: 'plan'; readonly plan: AcpPlanProjection }
  | { readonly kind: 'usage'; readonly usage: AcpTurnUsage; readonly continuation: boolean }
  | { readonly kind: 'session_title'; readonly title: string }
  | { readonly kind: 'continuation_started' }
  | { readonly kind: 'continuation_settled'; readonly reply: string }
  | { readonly kind: 'permission_requested'; readonly prompt: AcpPermissionPrompt }
  | { readonly kind: 'question_requested'; readonly prompt: AcpQuestionPrompt }
  /** Nobody waits for the answer any more: it was given, or the agent has taken its request back or ended. */
  | { readonly kind: 'request_closed'; readonly requestId: string }

/** The person's plan with the maker. */
export interface AntigravityTier {
  readonly id: string | null
  readonly name: string
  readonly upgradeUri: string | null
}

export interface ParsedAcpConfig {
  readonly models: readonly ParsedAcpModel[]
  readonly currentModel?: string
  /** Of the current model. */
  readonly supportedEfforts: readonly Effort[]
  readonly currentEffort?: Effort
  readonly modes: readonly string[]
  readonly currentMode?: string
}

export interface ParsedAcpModel {
  readonly id: string
  readonly label: string
  readonly description?: string
  readonly supportedEfforts: readonly Effort[]
  readonly defaultEffort?: Effort
}

/** How long a model thinks, least first. */
export const efforts = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type Effort = (typeof efforts)[number]

export interface AcpToolActivity {
  readonly toolCallId: string
  readonly toolName: string
  readonly title: string
  /** What is done: a command line, or a tool and what it is used for. */
  readonly label: string
  readonly status: 'started' | 'progress' | 'completed' | 'failed' | 'cancelled'
  /** While it runs: so far. */
  readonly outputText: string
  readonly diffText: string
  /** It is the work of a helper that the agent has started. */
  readonly isSubagentTask: boolean
  readonly mcpServer?: string
  readonly exitCode?: number
  readonly childSessionId?: string
  readonly executedModel?: string
  /** A helper that had finished goes on. */
  readonly revived?: true
}

export interface AcpPlanProjection {
  /** Changes with the plan. */
  readonly signature: string
  readonly entries: readonly AcpPlanStep[]
  readonly markdown?: string
  readonly filePath?: string
}

export interface AcpPlanStep {
  readonly content: string
  readonly status: string
  readonly priority?: string
}

/** Tokens. */
export interface AcpTurnUsage {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly thoughtTokens: number
  readonly cachedReadTokens: number
  readonly cachedWriteTokens: number
  readonly contextUsedTokens: number
  readonly contextWindowSize: number
}

export interface AcpPermissionPrompt {
  readonly requestId: string
  readonly toolCallId: string
  readonly title: string
  /** Empty when the tool runs none. */
  readonly command: string
  /** What the tool touches. */
  readonly paths: readonly string[]
  /** All that the tool is given, when that is neither a command nor a path. */
  readonly details: string
  readonly options: readonly AcpPermissionOption[]
  /** For people. */
  readonly securityWarning: string | null
}

export interface AcpPermissionOption {
  readonly optionId: string
  readonly name: string
  /** `allow_once`, `allow_always`, `reject_once`, `reject_always` or a word of the agent's own. */
  readonly kind: string
}

export interface AcpQuestionPrompt {
  readonly requestId: string
  /** A permission with several ways to say yes is a question too. */
  readonly source: 'elicitation' | 'permission_options'
  readonly title: string
  readonly fields: readonly QuestionField[]
}
