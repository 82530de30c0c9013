import type { Environment } from '../../base/processes/login-shell-env.ts'
import type { ClaudeDelegateSettings } from './settings.ts'

/** What we use of the Claude Agent SDK, which starts Claude Code and talks to it. */
export interface ClaudeSdk {
  query(request: { readonly prompt: string; readonly options: ClaudeOptions }): ClaudeQuery
  /** Starts Claude Code without a prompt; resolves when it is ready. */
  startup(request: { readonly initializeTimeoutMs: number; readonly options: ClaudeStart }): Promise<{ close(): void }>
}

/** Gives what Claude Code says until it rests, and fails when it does. */
export interface ClaudeQuery extends AsyncIterable<unknown> {
  interrupt(): Promise<unknown>
  /** Ends Claude Code. */
  close(): void
}

export interface ClaudeStart {
  readonly pathToClaudeCodeExecutable: string
  readonly cwd: string
  readonly env: Environment
  readonly permissionMode: ClaudeDelegateSettings['permissionMode']
  readonly mcpServersDelivery: 'initialize' | 'argv'
  /** Whose settings and hooks count. */
  readonly settingSources: readonly 'user'[]
}

export interface ClaudeOptions extends ClaudeStart {
  readonly abortController: AbortController
  readonly canUseTool: CanUseTool
  /** The session that goes on. */
  readonly resume?: string
  readonly additionalDirectories?: readonly string[]
  readonly maxBudgetUsd: number
  readonly maxTurns: number
  readonly includePartialMessages: true
  readonly mcpServers?: Readonly<Record<string, object>>
  /** Without it, Claude Code would lack its own instructions. */
  readonly systemPrompt: { readonly type: 'preset'; readonly preset: 'claude_code'; readonly append?: string }
  readonly effort?: string
  readonly disallowedTools: readonly string[]
  readonly model?: string
}

/** Claude Code waits for the answer as long as it takes. */
export type CanUseTool = (
  tool: string,
  input: Readonly<Record<string, unknown>>,
  context: {
    readonly signal: AbortSignal
    readonly blockedPath?: string
    readonly defaultToNo?: boolean
    readonly suppressAlwaysAllowRule?: boolean
    /** Three texts for people, the best first. */
    readonly title?: string
    readonly description?: string
    readonly decisionReason?: string
    readonly displayName?: string
    /** Rules by which it wouldn't ask again. */
    readonly suggestions?: readonly unknown[]
  },
) => Promise<ClaudeDecision>

export type ClaudeDecision =
  | {
      readonly behavior: 'allow'
      readonly updatedInput: Readonly<Record<string, unknown>>
      readonly updatedPermissions?: readonly unknown[]
    }
  | { readonly behavior: 'deny'; readonly message: string }
