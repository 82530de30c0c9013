/**
 * How the engine's areas see each other. Types only.
 *
 * Every area is one small record, made by the function that the record's comment names. `layer.ts` calls these
 * functions, lowest first, and hands each one the areas it asks for:
 *
 *     export function makeForms(needs: Pick<EngineParts, 'events'>): Forms
 *
 * An area that has something to release (processes, connections) is made by an effect that needs a `Scope`.
 * A built-in tool is a `ToolDefinition`, made by a function that gets the areas it works with: `readTool(needs)`.
 */
import type { Effect, Stream } from 'effect'
import type { EngineModelRef, EngineToolError, Json } from './contract/common.ts'
import type { EngineApi, EngineConfig, Op, SessionOperations } from './contract/engine.ts'
import type { EngineEvent, EngineEventData } from './contract/events.ts'
import type {
  AgentRecord,
  EngineToolResult,
  KeptFiles,
  ModelRecord,
  PermissionEvaluateEvent,
  PluginHandle,
  ProviderRecord,
  RegisteredTool,
  RequestFailure,
  RequestKind,
  SessionHooks,
  ShellCreateEvent,
  ToolContext,
  ToolDefinition,
  ToolHooks,
  WebSearchAnswer,
} from './contract/plugin.ts'
import type {
  AssistantMessage,
  AssistantPart,
  EngineSessionMessage,
  ModelMessage,
  QuestionField,
  SavedRule,
  SessionInfo,
  ShellInfo,
  Tokens,
  WireExtras,
} from './contract/records.ts'

export interface EngineParts {
  readonly config: EngineConfig
  readonly paths: EnginePaths
  /** What programs that the engine starts inherit. Made by `makeEnvironment` in `environment.ts`. */
  readonly environment: () => Record<string, string>
  readonly store: Store
  readonly events: Events
  readonly hooks: Hooks
  readonly catalogue: ModelCatalogue
  readonly models: ModelRequests
  readonly agents: Agents
  readonly permission: Permission
  readonly forms: Forms
  readonly tools: ToolRegistry
  readonly files: FileJournal
  readonly sessions: Sessions
  readonly shells: Shells
  readonly jobs: Jobs
  readonly mcp: McpServers
  readonly websearch: WebSearch
}

/** Absolute paths. Folders exist only once something was written to them. Made by `makePaths` in `paths.ts`. */
export interface EnginePaths {
  /** The engine's configuration folder. */
  readonly config: string
  /** Output files of shells lie here, in a folder for each session. */
  readonly shells: string
  /** Results that were too long for the transcript, in a folder for each session. */
  readonly toolOutput: string
}

// ---------------------------------------------------------------------------------------------------- store

/**
 * Everything on disk. These are plain synchronous functions; each call is one transaction, done when it returns.
 * They throw when the disk fails; `storeOp` in `store/database.ts` turns a call into an `Op`.
 */
export interface Store {
  readonly sessions: {
    readonly get: (id: string) => SessionInfo | undefined
    /** Child sessions, oldest first. */
    readonly children: (parentID: string) => readonly SessionInfo[]
  }
  readonly transcript: {
    /** The whole transcript, oldest first, as it is stored. */
    readonly read: (sessionID: string) => readonly StoredMessage[]
    /** How the session's last execution ended; undefined before the first has ended. */
    readonly lastOutcome: (sessionID: string) => Outcome | undefined
  }
  readonly permissionRules: {
    readonly list: () => readonly SavedRule[]
    /** Adds a rule and gives it its id; an equal one is kept as it is. */
    readonly add: (rule: Omit<SavedRule, 'id'>) => SavedRule
    /** Tells whether there was such a rule. */
    readonly remove: (id: string) => boolean
  }
  readonly shells: {
    /** Oldest first. */
    readonly list: () => readonly StoredShell[]
    /** Adds the record or replaces the one with the same id. */
    readonly save: (shell: StoredShell) => void
    readonly remove: (id: string) => void
  }
  readonly pluginStorage: {
    readonly get: (pluginID: string, key: string) => Json | undefined
    readonly set: (pluginID: string, key: string, value: Json) => void
  }
}

export interface StoredShell {
  readonly info: ShellInfo
  readonly background: boolean
  /** When the process says it started: tells it from a later process with the same id. Unit and origin are the writer's. */
  readonly processStarted?: number
}

/** How an execution ended, and why. */
export type Ending = Pick<Extract<EngineSessionMessage, { type: 'idle' }>, 'outcome' | 'error'>
export type Outcome = Ending['outcome']

/** A message as it is stored: without the copies that `sessions.context` adds for its readers. */
export type StoredMessage = Exclude<EngineSessionMessage, AssistantMessage> | StoredAnswer
export type StoredAnswer = Omit<AssistantMessage, 'content' | 'parts'> & {
  content: StoredPart[]
  /** `Answer.contextTokens`, for the next decision about compaction. */
  contextTokens?: number
}
export type StoredPart = Exclude<AssistantPart, { type: 'tool' | 'tool-result' }> | StoredCall
export type StoredCall = Omit<Extract<AssistantPart, { type: 'tool' }>, 'input'>

// ------------------------------------------------------------------------------------------- events and hooks

/** Made by `makeEvents` in `events/bus.ts`. */
export interface Events {
  /** Hands the event to every subscription; never waits. Call it after what it reports is stored. */
  readonly publish: <T extends keyof EngineEventData>(type: T, data: EngineEventData[T]) => void
  readonly subscribe: () => Stream.Stream<EngineEvent>
}

/** All hooks by name. */
export type EngineHooks = SessionHooks &
  ToolHooks & { evaluate: PermissionEvaluateEvent; 'create.before': ShellCreateEvent }

/** Hooks whose failure stops what they guard. A failure of any other hook is logged and the work goes on. */
export type GuardingHook =
  'http.request' | 'context' | 'execute.before' | 'matches.found' | 'evaluate' | 'create.before'

/** Made by `makeHooks` in `hooks/hooks.ts`. */
export interface Hooks {
  /**
   * Runs the handlers in the order of their registration, one after another; they change the event in place.
   * A handler that was registered for one provider runs only when `providerID` names it.
   */
  readonly run: <N extends keyof EngineHooks>(
    name: N,
    event: EngineHooks[N],
    providerID?: string,
  ) => Effect.Effect<void, N extends GuardingHook ? HookFailure : never>
  /** What plugins register with; `pluginID` is named in reports of failures. */
  readonly register: <N extends keyof EngineHooks>(
    pluginID: string,
    name: N,
    handler: (event: EngineHooks[N]) => void | Effect.Effect<void, unknown>,
    providerID?: string,
  ) => void
}

export interface HookFailure {
  readonly _tag: 'HookFailure'
  /** For people and for the model: why the hook refused. */
  readonly message: string
  /** What the handler failed with, often an `EngineToolError`. */
  readonly cause: unknown
}

// --------------------------------------------------------------------------------------------- model requests

/** Made by `makeCatalogue` in `model/catalogue.ts`. */
export interface ModelCatalogue {
  /** Runs all provider and default-model transforms anew. */
  readonly refresh: () => Op<void>
  /** The enabled models as of the last refresh. */
  readonly list: () => readonly ModelRecord[]
  /** Fails with `Unknown model <provider>/<id>.` */
  readonly resolve: (model: EngineModelRef) => Op<ResolvedModel>
  /** What plugins set as default, for sessions, agents and configurations that name no model. */
  readonly defaultModel: () => EngineModelRef | undefined
  readonly transformProviders: PluginHandle['provider']['transform']
  readonly transformDefaults: PluginHandle['model']['transform']
}

export interface ResolvedModel {
  readonly provider: ProviderRecord
  readonly model: ModelRecord
}

/** Made by `makeModelRequests(needs: Pick<EngineParts, 'hooks'>)` in `model/request.ts`. */
export interface ModelRequests {
  /**
   * Builds the request, runs the `http.request` hooks, sends it, runs the `http.response` hooks and reads the answer.
   * `receive` gets every piece at once and in order, and must not wait. Ends with the whole answer; interrupting it aborts the
   * request. It writes nothing to the transcript, publishes no event and never tries again: that is the turn's.
   */
  readonly send: (request: ModelRequest, receive: (piece: AnswerPiece) => void) => Effect.Effect<Answer, FailedRequest>
}

export interface ModelRequest {
  readonly sessionID: string
  /** The message that takes the answer in: its end makes the ids of the answer's calls unique. */
  readonly messageID: string
  readonly kind: RequestKind
  readonly to: ResolvedModel
  /** The rest is what the `context` hooks left. */
  readonly system: readonly { readonly type: 'text'; readonly text: string }[]
  readonly tools: SessionHooks['context']['tools']
  readonly messages: readonly ModelMessage[]
}

export type AnswerPiece =
  | { readonly type: 'text'; readonly delta: string }
  | { readonly type: 'reasoning'; readonly delta: string }
  /** Comes before any arguments of the call, as soon as its name is known. */
  | { readonly type: 'call'; readonly id: string; readonly name: string }
  | { readonly type: 'arguments'; readonly id: string; readonly delta: string }

/** What the pieces don't tell. A stream that broke off is a failure, never an answer. */
export interface Answer {
  readonly finish: 'stop' | 'tool_calls' | 'length' | 'content_filter'
  /** Unknown fields of the answer's message. */
  readonly providerMetadata?: WireExtras
  /** Unknown fields of its calls, by call id. */
  readonly callMetadata: Readonly<Record<string, WireExtras>>
  /** Left out when the provider reported no usage. */
  readonly usage?: { readonly tokens: Tokens; readonly cost: number }
  /** What request and answer fill of the window: input, output and reasoning as reported, else the characters divided by 4. */
  readonly contextTokens: number
}

export interface FailedRequest extends RequestFailure {
  readonly _tag: 'FailedRequest'
  /** An `http.request` hook refused: the turn ends without asking the `retry` hooks. */
  readonly refused?: true
  /** No answer arrived, or it broke off: refused connections, resets, `incomplete-stream`. */
  readonly network?: true
  /** The server had no room left for all whom it was answering. From now on it is asked one thing at a time. */
  readonly crowded?: true
}

/**
 * `transcriptToMessages` in `model/transcript-to-messages.ts`, a pure function. It takes the user, synthetic and
 * assistant messages in their order and skips the others; the turn puts the checkpoint of a compaction in front.
 * Superseded answers are left out, and so are files that a provider has refused. Reasoning and provider metadata go only to
 * the provider that they came from.
 */
export type TranscriptToMessages = (transcript: readonly StoredMessage[], providerID: string) => ModelMessage[]

// ------------------------------------------------------------------------------------------------------ tools

/** Made by `makeToolRegistry` in `tools/registry.ts`. */
export interface ToolRegistry {
  /** Built-in and MCP tools: asked again at every reload, in the order of these calls, before the plugins' transforms. */
  readonly source: (tools: () => readonly ToolDefinition[]) => void
  readonly transform: PluginHandle['tool']['transform']
  readonly reload: () => Op<void>
  readonly list: () => readonly RegisteredTool[]
  readonly get: (id: string) => RegisteredTool | undefined
  /** Gives the arguments of a built-in tool their one name, in a new record; of any other tool unchanged. */
  readonly foldArguments: (name: string, input: Readonly<Record<string, unknown>>) => Record<string, unknown>
  /** Gives the name of the built-in tool that a model means by `Read` or `Bash`; any other name unchanged. */
  readonly foldToolName: (name: string) => string
  /** Moves a result text that is too long to a file. Never fails: without a file the text is still cut. */
  readonly bound: (
    call: Pick<ToolContext, 'id' | 'sessionID'>,
    result: EngineToolResult,
  ) => Effect.Effect<EngineToolResult>
}

/**
 * Remembers files for `sessions.revert`. Every tool that changes files does it within `around`.
 * Made by `makeFileJournal` in `revert/file-journal.ts`.
 */
export interface FileJournal {
  /**
   * Keeps what the files hold (or that there are none), runs the change, notes what it left. All at once, so that no
   * other change can come between. The paths are those behind all symbolic links.
   */
  readonly around: <A>(call: Pick<ToolContext, 'sessionID'>, paths: readonly string[], change: () => A) => A
  /**
   * The same for a change that takes longer: to be called before it. Gives what is to be called after it. Beside a server,
   * others have worked for hours: of that, only what it names is noted.
   */
  readonly keep: (call: Pick<ToolContext, 'sessionID'>, keeps: KeptFiles) => Op<(wasServer?: boolean) => Op<void>>
  /** To be run once, beside everything else. */
  readonly forgetOld: Effect.Effect<void>
}

// ------------------------------------------------------------------------------ permission, forms and agents

/** Made by `makePermission` in `permission/permission.ts`. */
export interface Permission {
  /** Interrupting it closes an open question with its event. */
  readonly assert: PluginHandle['permission']['assert']
  readonly restrict: PluginHandle['permission']['restrict']
  /** Whether the agent's rules deny the tool for every resource: it isn't even shown to the model then. */
  readonly hides: (agent: AgentRecord, tool: RegisteredTool) => boolean
  readonly reply: EngineApi['permission']['reply']
  readonly saved: EngineApi['permission']['saved']
}

/** Made by `makeForms` in `forms/forms.ts`. */
export interface Forms {
  /** Waits for the answer; a dismissed form fails with the user's message, if any. Interrupting it closes the form with its event. */
  readonly ask: (form: {
    readonly sessionID: string
    readonly title: string
    readonly fields: readonly QuestionField[]
  }) => Effect.Effect<Readonly<Record<string, Json>>, EngineToolError>
  readonly reply: SessionOperations['form']['reply']
  readonly cancel: SessionOperations['form']['cancel']
}

/** Made by `makeAgents` in `agents/agents.ts`. */
export interface Agents {
  readonly get: (id: string) => AgentRecord | undefined
  readonly list: () => readonly AgentRecord[]
  readonly transform: PluginHandle['agent']['transform']
  /** The system text of an agent without one of its own. */
  readonly defaultSystem: string
}

// ------------------------------------------------------------------------------------ sessions and their jobs

/** All of the host's session operations but forms, and what only the engine's own areas may do. Made by `makeSessions` in `turn/sessions.ts`. */
export interface Sessions extends Omit<SessionOperations, 'form'> {
  /** A session below `parentID`, in the parent's folder. */
  readonly createChild: (i: {
    readonly parentID: string
    readonly title: string
    readonly agent: string
    readonly model?: EngineModelRef
  }) => Op<SessionInfo>
  /** As `synthetic`, for what nobody has said: behind a turn that was taken back it waits until the person goes on. */
  readonly report: SessionOperations['synthetic']
  readonly isRunning: (sessionID: string) => boolean
  /** Somebody has stopped it, at work or at rest, and it hasn't begun again since. */
  readonly isStopped: (sessionID: string) => boolean
  /**
   * Runs `action` in the background right after the outcome of this call (for a nested call: of the outermost one) was
   * published; never, when the call was interrupted. Errors are logged.
   */
  readonly afterCall: (callID: string, action: Effect.Effect<void, unknown>) => void
  /** Called when a session becomes idle, after the event of its end. */
  readonly onIdle: (listener: (sessionID: string, outcome: Outcome) => void) => void
}

/** Made by `makeShells` in `shell/shells.ts`, in a scope that ends every process. */
export interface Shells {
  readonly list: EngineApi['shell']['list']
  readonly get: EngineApi['shell']['get']
  readonly output: EngineApi['shell']['output']
  readonly hasLeftBehind: EngineApi['shell']['hasLeftBehind']
  /** Runs a command until it has ended or the time is up. Then it is killed, or left to run as a background shell. */
  readonly run: (i: {
    readonly sessionID: string
    readonly command: string
    readonly cwd: string
    readonly limitMs: number
    readonly atLimit: 'kill' | 'leave'
    /** Told of the last lines of the output, again and again while it is waited for. */
    readonly onOutput?: (lastLines: string) => Effect.Effect<void>
  }) => Effect.Effect<ShellInfo, EngineToolError>
  readonly kill: (id: string) => Op<void>
  /** The session's background shells, also those that have ended. */
  readonly background: (sessionID: string) => readonly StoredShell[]
  /** How many of them still run. */
  readonly running: (sessionID: string) => number
  /** Called when a shell was left to run in the background, and when such a one has ended. */
  readonly onBackground: (listener: (shell: StoredShell) => Effect.Effect<void>) => void
  /** Ends what a crashed engine left running, and removes old output. To be run once, beside everything else. */
  readonly cleanUp: Effect.Effect<void>
}

/** A view of background shells and child sessions. Made by `makeJobs` in `subagent/jobs.ts`. */
export interface Jobs {
  readonly list: EngineApi['experimental']['job']['list']
  readonly cancel: EngineApi['experimental']['job']['cancel']
  /** Gives a child session its task, or a further one. */
  readonly start: (childID: string, prompt: string) => Op<void>
}

// -------------------------------------------------------------------------------------- MCP servers and search

/** Made by `makeMcpServers` in `mcp/servers.ts`, in a scope that ends every connection. */
export interface McpServers {
  readonly list: EngineApi['mcp']['list']
  readonly connect: EngineApi['mcp']['connect']
  readonly disconnect: EngineApi['mcp']['disconnect']
  readonly configure: EngineApi['mcp']['configure']
  /** Tools of the connected servers. */
  readonly tools: () => readonly ToolDefinition[]
}

/** Made by `makeWebSearch` in `websearch/registry.ts`. */
export type WebSearch = PluginHandle['websearch'] & {
  /** Asks the default provider, else the first. */
  readonly search: (query: string) => Effect.Effect<WebSearchAnswer, unknown>
}
