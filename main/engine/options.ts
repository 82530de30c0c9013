import type { EngineModelRef, EnginePlugin } from '#platform/engine/index.ts'
import type { ExternalSubagentAdapter } from '../delegates/subagent-adapter.ts'
import type { ExecutionHostMove } from '../exec/remote/execution-host-note.ts'
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { PromptPrefix } from '../local-servers/qwen4/prefix-prewarm.ts'
import type { HostStores } from '../memory/host-stores.ts'
import type { PluginHost } from './plugin-host.ts'
import type { FastPath } from './turns/fast-path.ts'
import type { UnansweredPrompt } from './turns/keep-unanswered.ts'

/** What the assembly hands to the engine host. What is left out is a feature that the program doesn't have. */
export interface VantrelEngineOptions extends HostStores {
  readonly cwd: string
  /** Where the cloud's API is, and its inference endpoint when that is elsewhere. */
  readonly apiOrigin: string
  readonly inferenceUrl?: string
  /** Providers, harness and tools, in the order in which the engine starts them. */
  readonly plugins: (host: PluginHost) => readonly EnginePlugin[] | Promise<readonly EnginePlugin[]>
  /** Hears of every event before the listeners do. */
  readonly onEvent?: (event: EngineHostEvent) => void

  /** ":memory:" keeps the engine's data in memory. The other places follow from `configDir`, see `resolveEnginePaths`. */
  readonly databasePath?: string
  readonly configDir?: string
  readonly sessionsDir?: string
  readonly projectsDir?: string
  readonly searchDbPath?: string
  /** Seals what is written of conversations outside the engine. */
  readonly localTranscriptEncryptionKey?: Buffer

  /** Whether the person wants to be asked before agents do something, at this moment. Without it they don't. */
  readonly asksBeforeActions?: () => boolean

  /** Whose the conversations are that begin at this moment. */
  readonly getAccountId?: () => string | undefined
  /** Cloud models need an account, unless this is false. */
  readonly requireAuth?: boolean
  readonly initialAuthHeader?: string
  readonly refreshAuthHeader?: (options: { readonly force: boolean }) => Promise<string | null>

  /** Whatever is selected, Agent Tavik answers. */
  readonly enforceAgentTavikOnly?: boolean
  readonly agentTavik?: AgentTavikHooks
  readonly quorlix?: LocalServerHooks
  /** Where a turn of Agent Tavik goes when no local server can take it. Without this: to the cloud, if signed in. */
  readonly resolveAgentTavikUnavailableFallback?: (failure: LocalFailure) => Promise<TavikUnavailableFallback | null>
  readonly fastPath?: FastPath
  /** Reads a prompt that was given to `acceptPrompt` in an earlier run of the program. */
  readonly readLeftPrompt?: (prompt: string) => Promise<UnansweredPrompt>
  /** Overrides what the models themselves say. */
  readonly contextWindowTokens?: number

  /** The engine names new sessions after their first answer. */
  readonly autoTitle?: boolean
  readonly autoPrewarmOnSessionSwitch?: boolean
  /** Between two successful prewarms of an endpoint. */
  readonly prewarmCooldownMs?: number

  readonly externalSubagentAdapters?: readonly ExternalSubagentAdapter[]
  /** Makes Agent Tavik's server forget the files of a session. */
  readonly forgetWorkspaceFiles?: (sessionId: string) => void
  /** What compilers know of the code; only its figures are told here. */
  readonly languageServices?: { readonly activeServiceCount: number; readonly activeProcessCount: number }
  /** Tells a conversation's model that its tools run on another computer now. */
  readonly describeExecutionHostChange?: (change: ExecutionHostMove) => string
}

/** What the host asks of the local model servers. A context size is absent while the server hasn't told one. */
export interface LocalServerHooks {
  /** Starts the server if need be. With a session it is for that session's turn, else for a prewarm. */
  readonly ensureQwen4ServerBaseUrl?: (sessionId?: string) => Promise<string>
  /** Whether a prewarm may ask for it: a server runs, or the person wants one before they need it. */
  readonly mayStartQwen4?: () => boolean
  /** False while others have to step in for Agent Tavik. */
  readonly hasAgentModel?: () => boolean
  readonly getQwen4StartupStatus?: () => { readonly phase: string; readonly detail?: string } | null | undefined
  readonly getQwen4ContextLimit?: () => number | undefined
  readonly getErgoLocalContextLimit?: () => number | undefined
  readonly getErgoContextLimit?: () => number | undefined
  /** Of every other local model. */
  readonly getContextLimit?: () => number | undefined
  /** How a turn of a Qwen4 model begins, so that a prewarm sends the same. */
  readonly getQwen4PromptPrefix?: (turn: {
    readonly cwd: string
    readonly model: EngineModelRef
    readonly contextTokens: number
  }) => PromptPrefix
}

export interface AgentTavikHooks extends Pick<LocalServerHooks, 'ensureQwen4ServerBaseUrl'> {
  /** Of the computer that served a conversation last, if that was another one. */
  readonly getContextLimit?: (conversationId: string) => number | undefined
  /** Which computer serves a conversation; null and `local` mean this one. */
  readonly resolveInferenceRoute?: (conversationId: string) => Promise<{ readonly kind: string } | null>
}

export interface LocalFailure {
  readonly sessionId: string
  readonly conversationId?: string
  readonly localError: string
}

export interface TavikUnavailableFallback {
  /** The model that takes over. */
  readonly fallbackModelId?: string
  /** The same model on another computer. */
  readonly reroutedRemote?: boolean
  /** Both for people. */
  readonly routeLabel?: string
  readonly reason?: string
}
