import type { EngineModelRef, EnginePlugin } from '#platform/engine/index.ts'
import type { ExternalSubagentAdapter } from '../delegates/subagent-adapter.ts'
import type { ExecutionHostMove } from '../exec/remote/execution-host-note.ts'
import type { HarnessHost, ProviderAndContext } from '../harness/host.ts'
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { ProviderCallbacks } from '../inference/kit/callbacks.ts'
import type { PromptPrefix } from '../local-servers/qwen4/prefix-prewarm.ts'
import type { HostStores } from '../memory/host-stores.ts'
import type { FastPathReceipt } from '../tavik/core/fastpath/router.ts'
import type { TavikSymbolicStateLedger } from '../tavik/core/ledger.ts'
import type { EngineHostPaths, GivenPaths } from './paths.ts'
import type { UnansweredPrompt } from './turns/prompt.ts'
import type { ContainerBinding, RemoteExecutionBinding } from './work-places.ts'

/** What the assembly hands to the engine host. What is left out is a feature that the program doesn't have. */
export interface VantrelEngineOptions extends HostStores, GivenPaths {
  readonly cwd: string
  /** Where the cloud's API is, and its inference endpoint when that is elsewhere. */
  readonly apiOrigin: string
  readonly inferenceUrl?: string
  /** Providers, harness and tools, in the order in which the engine starts them. */
  readonly plugins: (host: PluginHost) => readonly EnginePlugin[] | Promise<readonly EnginePlugin[]>
  /** Hears of every event before the listeners do. */
  readonly onEvent?: (event: EngineHostEvent) => void

  /** Seals what is written of conversations outside the engine. */
  readonly localTranscriptEncryptionKey?: Buffer

  /** Whether the person has opened a folder on this computer before. Others that other devices name are no place to work. */
  readonly wasOpened?: (folder: string) => boolean
  /** Has a conversation's tools run again where they did before a restart. Fails, in words for people, if that is away. */
  readonly reachExecutionHost?: (conversationId: string) => Promise<void>

  /** Whether the person wants to be asked before agents do something, at this moment. Without it they don't. */
  readonly asksBeforeActions?: () => boolean

  /** Under which account a conversation is kept that begins at this moment. Without one it is everybody's. */
  readonly getAccountId?: () => string | undefined
  /** The account of the person at the computer, also while they work without it. */
  readonly whoIsHere?: () => string | undefined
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
  /** Whether something was said in a conversation that `sendPrompt` has yet to get, as while its documents are read. */
  readonly isPromptWaiting?: (conversationId: string) => boolean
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
  /** What runs in the place of Qwen4 knows no tools. Undefined before it has run. */
  readonly canQwen4OnlyTalk?: () => boolean | undefined
  readonly getErgoLocalContextLimit?: () => number | undefined
  readonly getErgoContextLimit?: () => number | undefined
  /** Looks which model answers on the server that the person has named. */
  readonly askErgoServer?: () => Promise<unknown>
  /** That model knows no tools. */
  readonly canErgoOnlyTalk?: () => boolean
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
  /** Another computer thinks for the conversation. */
  readonly isElsewhere?: (conversationId: string) => boolean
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

/** Answers simple prompts to Agent Tavik by rule, before any model is asked. */
export interface FastPath {
  readonly run: (prompt: FastPathPrompt) => Promise<FastPathVerdict>
}

export interface FastPathPrompt {
  readonly text: string
  readonly model: string
  readonly conversationId: string
  /** Absent when the conversation works on another computer. */
  readonly cwd?: string
  readonly hasAttachments: boolean
  /** The conversation's tools run in a container. */
  readonly inContainer: boolean
  /** A model has to answer. */
  readonly bypass: boolean
  /** How many prompts of the conversation have come here since the program started. */
  readonly turnIndex: number
  /** Takes a look at the conversation. Most prompts are for a model anyway, and don't have to wait for that. */
  readonly findStanding: () => Promise<ConversationStanding>
}

export interface ConversationStanding {
  /** Null before the first prompt that a model gets. */
  readonly sessionId: string | null
  /** The agent has asked something, and the prompt may be the answer. */
  readonly awaitsAnswer: boolean
  /** The model has said something. */
  readonly hasAnswers: boolean
  /** Nobody has asked the model for anything else since. */
  readonly hasOnePrompt: boolean
  readonly ledger: TavikSymbolicStateLedger | null
}

export interface FastPathVerdict {
  /** The prompt without a command that was meant for the fast path. */
  readonly promptForLlm: string
  /** Absent when a model has to answer. */
  readonly answer?: FastAnswer
}

export interface FastAnswer {
  readonly text: string
  readonly receipt: FastPathReceipt
  /** What the model has to know of it later; empty for small talk. */
  readonly note: string
}

/** What the engine's plugins ask of the host and tell it: the harness, the providers, and whoever else works on a turn. */
export interface PluginHost extends HarnessHost, ProviderHost {
  readonly paths: Pick<EngineHostPaths, 'sessions' | 'projects' | 'searchDb' | 'stores' | 'database'>
  readonly getAuthHeader: () => string | null
  readonly refreshAuthHeader?: (options: { readonly force: boolean }) => Promise<string | null>
  readonly getActiveProviderAndContext: (sessionId: string) => ProviderAndContext
  readonly getSessionContainer: (sessionId: string) => ContainerBinding | null
  readonly getSessionRemoteExecution: (sessionId: string) => RemoteExecutionBinding | null

  readonly onAuthLost: (loss: { readonly status: number; readonly reason: string; readonly sessionId?: string }) => void
  readonly onStreamLoopAborted: () => void
  /** A person's request goes before whatever was sent in advance. */
  readonly onBeforeQwen4Request: () => void
  readonly onClassEExecReceipt: (receipt: { readonly ok: boolean; readonly code?: string }) => void
}

type ProviderHost = Required<
  Pick<
    ProviderCallbacks,
    'isAside' | 'onTelemetry' | 'onTurnStatus' | 'registerActiveStreamCanceller' | 'shouldBumpSampling'
  >
>
