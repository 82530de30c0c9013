import type { Effect, Schema, Scope, Stream } from 'effect'
import type { EngineModelRef, EngineToolError, Json, JsonSchema, Location } from './common.ts'
import type { Op, SessionOperations } from './engine.ts'
import type { EngineEvent } from './events.ts'
import type { ModelMessage, PermissionEffect, PermissionRule, ResultPart } from './records.ts'

/** effect runs once when the engine starts; the scope closes when it stops. */
export interface EnginePlugin {
  readonly id: string
  readonly effect: (engine: PluginHandle) => Effect.Effect<void, unknown, Scope.Scope>
}
export const define = (plugin: EnginePlugin): EnginePlugin => plugin

/** A handler works synchronously or gives an effect that is awaited. */
export type Handler<E> = (event: E) => void | Effect.Effect<void, unknown>
/** With providerID a handler runs only for requests and sessions of that provider. */
export type HookInto<Events> = <N extends keyof Events>(
  name: N,
  handler: Handler<Events[N]>,
  options?: { readonly providerID?: string },
) => void

export interface PluginHandle {
  readonly session: {
    readonly hook: HookInto<SessionHooks>
    readonly get: SessionOperations['get']
    readonly context: SessionOperations['context']
    readonly synthetic: SessionOperations['synthetic']
    /** A subagent that is moved in the `execute.after` hook of the call that starts it begins in the new folder. */
    readonly move: SessionOperations['move']
  }
  readonly tool: {
    readonly hook: HookInto<ToolHooks>
    /** Applied now and again at every reload. */
    readonly transform: (change: (registry: EngineToolRegistry) => void) => Op<void>
    readonly list: () => Op<readonly RegisteredTool[]>
    /** Built-in and MCP tools, then all transforms in order. */
    readonly reload: () => Op<void>
  }
  readonly permission: {
    readonly hook: HookInto<{ evaluate: PermissionEvaluateEvent }>
    /** Makes something a question, or forbids it, also where an agent's own rules allow it. Saved answers count as ever. */
    readonly restrict: (rule: PermissionRule) => void
    /** Rules, hooks, question to the user. */
    readonly assert: (request: PermissionRequest) => Effect.Effect<void, EngineToolError>
    /**
     * For tools that work with a path which the model names: asks what the engine's own tools ask for `action`, and gives
     * where the path really leads, behind all symbolic links. Work with that one.
     */
    readonly openPath: (
      context: Pick<ToolContext, 'sessionID' | 'location'>,
      action: string,
      path: string,
    ) => Effect.Effect<string, EngineToolError>
  }
  readonly shell: { readonly hook: HookInto<{ 'create.before': ShellCreateEvent }> }
  /** `update` adds an agent whose id is unknown. */
  readonly agent: {
    readonly transform: (
      change: (agents: { update: (id: string, change: (agent: AgentRecord) => void) => void }) => void,
    ) => Op<void>
  }
  readonly provider: {
    readonly transform: (change: (providers: { add: (provider: ProviderRecord) => void }) => void) => Op<void>
  }
  readonly model: {
    readonly transform: (change: (defaults: { set: (providerID: string, modelID: string) => void }) => void) => Op<void>
  }
  readonly websearch: {
    readonly transform: (change: (providers: WebSearchRegistry) => void) => Op<void>
    readonly list: () => Op<readonly { readonly id: string; readonly name: string }[]>
    readonly query: (i: { providerID: string; query: string }) => Effect.Effect<WebSearchAnswer, unknown>
  }
  readonly events: { readonly subscribe: () => Stream.Stream<EngineEvent> }
  /** Every plugin has its own. */
  readonly storage: {
    readonly get: (key: string) => Op<Json | undefined>
    readonly set: (key: string, value: Json) => Op<void>
  }
}

export interface SessionHooks {
  /** After sessions.fork; sessionID is the new session, parentID only set when it is a child session. */
  fork: { readonly sessionID: string; readonly originalID: string; readonly parentID?: string }
  /** Once per user prompt, right before it joins the transcript. Not for synthetic messages. */
  prompt: { readonly sessionID: string; prompt: { text: string } }
  /** Before title and main requests. A model of another provider, or one that isn't offered, is ignored. */
  'experimental.model.resolve': {
    readonly sessionID: string
    readonly agent: string
    readonly kind: 'title' | 'primary'
    model: EngineModelRef
    /** Holds for this session in place of the offered one, as when another computer runs the model. */
    record?: ModelRecord
  }
  /** Before every main request. What is left is sent. */
  context: {
    readonly sessionID: string
    readonly agent: string
    readonly model: EngineModelRef
    system: { type: 'text'; text: string }[]
    tools: Record<string, { description: string; input: Schema.Top | JsonSchema }>
    messages: ModelMessage[]
    /** The size of the model's window. */
    readonly contextTokens: number
    /** Nobody has told that size. */
    readonly isGuess?: boolean
  }
  /** A set result is the title and no request is sent; an empty one keeps the old title. */
  title: { readonly sessionID: string; readonly messages: readonly ModelMessage[]; result?: string }
  /** messages: the last checkpoint and everything after it, the tail included. No metadata: the usual tail is kept. Metadata without keepID: none. */
  compaction: {
    readonly sessionID: string
    readonly model: EngineModelRef
    readonly messages: readonly ModelMessage[]
    /** The size of the model's window. */
    readonly contextTokens: number
    result?: { summary: string; metadata?: { keepID?: string; cooldownGuarded?: boolean } }
  }
  /**
   * request: about to be sent. A failure fails the request without a retry. `body` is what it says, as a value that must
   * not be changed in place: whoever makes a new request from it spares a long conversation the way through JSON and back.
   */
  'http.request': {
    readonly sessionID: string
    readonly kind: RequestKind
    readonly body: Readonly<Record<string, unknown>>
    request: Request
  }
  /** request: the object that was sent. */
  'http.response': {
    readonly sessionID: string
    readonly kind: RequestKind
    readonly request: Request
    response: Response
  }
  /**
   * decision holds the engine's own choice; attempt counts from 1. Whoever knows better than the error why it ends here
   * gives a reason for people.
   */
  retry: {
    readonly sessionID: string
    readonly model: EngineModelRef
    readonly attempt: number
    readonly error: RequestFailure
    decision: { retry: boolean; delayMs: number; reason?: string }
  }
  /** The turn is over, the session not yet idle; background: jobs still running. A synthetic message with resume goes on with the turn. */
  'experimental.idle': { readonly sessionID: string; readonly background: number }
}
export type RequestKind = 'primary' | 'title' | 'compaction'
export interface RequestFailure {
  readonly message: string
  readonly status?: number
  readonly type?: string
  readonly response?: { readonly status: number; readonly body: string }
  /** How long the provider wants to be left alone, from the answer's `retry-after`. */
  readonly retryAfterMs?: number
}

export interface ToolCallEvent {
  readonly id: string
  readonly sessionID: string
  readonly messageID: string
  readonly agent: string
  readonly codemode: boolean
  tool: string
  /** Both may be rewritten before execution, the input also inside: it's a copy. */
  input: Record<string, unknown>
}
export interface ToolHooks {
  /** Failing refuses the call. */
  'execute.before': ToolCallEvent
  'execute.after': Readonly<ToolCallEvent> & {
    readonly status: 'completed' | 'error'
    result?: EngineToolResult
    error?: EngineToolError
  }
  /** A search of texts has found something that nobody has read yet. Failing ends the call. */
  'matches.found': MatchesFoundEvent
}
export interface MatchesFoundEvent extends Pick<ToolCallEvent, 'agent' | 'id' | 'messageID' | 'sessionID'> {
  /** The file or folder that was searched, absolute. */
  readonly searched: string
  /** Absolute names of the files with matches. What was found in others than are left here isn't shown. */
  files: readonly string[]
  /** Stands below the matches. */
  note?: string
}
export interface EngineToolResult {
  content: string | ResultPart[]
  metadata?: Record<string, unknown>
  /** Only for tools that declare one. */
  output?: unknown
}
export interface ToolDefinition {
  readonly name: string
  readonly options?: {
    readonly namespace?: string
    /** False: not for batch scripts. */
    readonly codemode?: boolean
    /** The action of its permission, when that isn't the tool's name. */
    readonly permission?: string
    readonly readOnly?: boolean
  }
  readonly description: string
  readonly input: Schema.Top | JsonSchema
  readonly output?: Schema.Top | JsonSchema
  // biome-ignore lint/suspicious/noExplicitAny: its type follows from the schema beside it
  readonly execute: (input: any, context: ToolContext) => Effect.Effect<EngineToolResult, EngineToolError>
}
export interface ToolContext {
  readonly sessionID: string
  readonly messageID: string
  readonly id: string
  readonly agent: string
  readonly location: Location
  /** Fires when the call is interrupted. */
  readonly signal: AbortSignal
  readonly progress: (details: Readonly<Record<string, unknown>>) => Effect.Effect<void>
  /** To be called before a change that `sessions.revert` is to take back. Gives what is to be called after it. */
  readonly keepFiles: (files: KeptFiles) => Op<Op<void>>
  readonly tool: {
    readonly call: (
      targetID: string,
      input: unknown,
      options?: { readonly codemode?: boolean },
    ) => Effect.Effect<EngineToolResult, EngineToolError>
  }
}
export interface RegisteredTool extends ToolDefinition {
  /** The name; with a namespace `<namespace>_<name>`, where whatever a model wouldn't accept in a name became "_". */
  readonly id: string
}
export interface EngineToolRegistry {
  list(): readonly RegisteredTool[]
  get(idOrName: string): RegisteredTool | undefined
  /** Replaces a tool of the same id. */
  add(tool: ToolDefinition): void
  remove(id: string): void
  /** Unknown id: nothing. */
  update(id: string, change: (tool: { -readonly [K in keyof RegisteredTool]: RegisteredTool[K] }) => void): void
  namespace(i: { readonly name: string; readonly description: string }): void
}
export interface PermissionRequest {
  readonly sessionID: string
  readonly action: string
  readonly resources: readonly string[]
  readonly message?: string
  /** Saved as rules when the answer is "always"; none: asked again. */
  readonly save?: readonly string[]
  readonly metadata?: Readonly<Record<string, unknown>>
  /** The call's arguments, when action and resources don't tell what it would do. Shown to the user. */
  readonly input?: Readonly<Record<string, unknown>>
  /** What would change. Asked for only when the user is. */
  readonly diff?: () => Promise<string | undefined>
}
export interface PermissionEvaluateEvent {
  readonly sessionID: string
  readonly action: string
  readonly resources: readonly string[]
  readonly metadata: Readonly<Record<string, unknown>>
  /** The tool call that asks. */
  readonly callID?: string
  effect: PermissionEffect
  message: string
  /** Why the user is asked, in sentences. */
  reasons: readonly string[]
  /** The answer holds for this once: "always" isn't offered, and no saved answer settles the question. */
  eachTime: boolean
  /**
   * Does the same by another action, as a command that only puts text into files. What is saved for that settles this
   * question, too, and "always" saves it.
   */
  sameAs?: Pick<PermissionRequest, 'action' | 'resources' | 'save'>
}
export interface ShellCreateEvent {
  readonly command: string
  cwd: string
  shell: string
  env: Record<string, string>
  /** For `sessions.revert`. Without it the command's changes can't be taken back. */
  keeps?: KeptFiles
}
/** Files that a command may change, kept before it starts. If a named one can't be kept, it doesn't start. */
export interface KeptFiles {
  /**
   * Named by the command. Absolute, behind all symbolic links, whether there is such a file or not. One that is too large is
   * only watched.
   */
  readonly paths: readonly string[]
  /** Others that it may change, real paths as well. They are copied as far as there is room. */
  readonly unnamed?: readonly string[]
  /**
   * Asked once after the command: what has changed besides `paths` and `unnamed`, and what that held before. Also what is new,
   * and what is gone though nobody could keep it.
   */
  readonly findOthers?: () => Promise<readonly FormerFile[]>
  /** It only copies, packs and unpacks: what it has made is new, even if it bears the time of its original. */
  readonly isCopying?: boolean
  /** Not all files could be listed before the command. What it has made may be the only copy of something, and stays. */
  readonly isPartial?: boolean
  /** Programs make such a file anew, so it is no loss. What is only added there, as to a log, is nobody's work. */
  readonly isMadeAnew?: (path: string) => boolean
  /** What a build or a test run writes there is nobody's work: git ignores such a file, or it lies in a cache. */
  readonly isNobodys?: (path: string) => boolean
  /** Git has put it there, so only git takes it back. Asked after `findOthers`. */
  readonly isOfGit?: (path: string) => boolean
  /** It only looks or tests, so what changes meanwhile may be somebody else's. */
  readonly isLooking?: boolean
  /**
   * Hears once, after the command, which files have changed or gone by it, and perhaps also by somebody beside it. Without
   * links, and what is git's or nobody's; while it only looks, just those that it names.
   */
  readonly hearOf?: (changed: readonly string[]) => void
}
export interface FormerFile {
  readonly path: string
  /** Undefined when there was no file. What was clean comes from git, which still has it. */
  readonly before?: FileContent | 'not covered'
}
export interface FileContent {
  readonly data: Uint8Array
  readonly mode: number
}
export interface AgentRecord {
  readonly id: string
  name: string
  description: string
  mode: 'primary' | 'subagent' | 'all'
  system?: string
  model?: EngineModelRef
  permissions: PermissionRule[]
}

export interface ProviderRecord {
  readonly id: string
  readonly name: string
  readonly activation: 'enabled'
  readonly package: 'openai-compatible'
  readonly settings: { readonly baseURL: string; readonly apiKey: string }
  readonly models: readonly ModelRecord[]
}
export interface ModelRecord {
  readonly providerID: string
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  readonly capabilities: {
    readonly tools: boolean
    readonly temperature: boolean
    readonly input: readonly ('text' | 'image' | 'pdf')[]
    readonly output: readonly 'text'[]
  }
  readonly compatibility?: {
    readonly reasoningField?: 'reasoning_content' | 'reasoning'
    readonly maxTokensField?: 'max_tokens' | 'max_completion_tokens'
    readonly supportsEffortUpdates?: boolean
  }
  readonly limit: {
    readonly context: number
    readonly output: number
    /** Nobody has told how much the model holds. */
    readonly isGuess?: boolean
  }
  /** Dollars per million tokens. */
  readonly cost: readonly {
    readonly input: number
    readonly output: number
    readonly cache: { readonly read: number; readonly write: number }
  }[]
}

/** A provider without models, to start a plugin's record from. */
export const emptyProvider = (id: string): ProviderRecord => ({
  id,
  name: id,
  activation: 'enabled',
  package: 'openai-compatible',
  settings: { baseURL: '', apiKey: '' },
  models: [],
})

/** An enabled text model with tools, to start a plugin's record from. */
export const defaultModel = (providerID: string, id: string): ModelRecord => ({
  providerID,
  id,
  name: id,
  enabled: true,
  capabilities: { tools: true, temperature: true, input: ['text'], output: ['text'] },
  limit: { context: 32768, output: 8192 },
  cost: [],
})

export interface WebSearchAnswer {
  readonly results: readonly { readonly title: string; readonly url: string; readonly text: string }[]
}
export interface WebSearchProvider {
  readonly id: string
  readonly name: string
  readonly execute: (i: { readonly query: string }) => Effect.Effect<WebSearchAnswer['results'], unknown>
}
export interface WebSearchRegistry {
  list(): readonly WebSearchProvider[]
  add(provider: WebSearchProvider): void
  default?: string
}
