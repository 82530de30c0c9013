import { Context, type Effect, type Stream } from 'effect'
import type { EngineError, EngineModelRef, Json, Location } from './common.ts'
import type { EngineEvent } from './events.ts'
import type { EnginePlugin, FormerFile, ModelRecord } from './plugin.ts'
import type {
  EngineSessionMessage,
  JobInfo,
  JobKind,
  McpServerConfig,
  McpServerStatus,
  PermissionReply,
  PromptFile,
  SavedRule,
  SessionInfo,
  ShellInfo,
} from './records.ts'

export interface EngineDefinition {
  readonly app: { readonly name: string; readonly version: string }
  /** A path of ":memory:" keeps it in memory. */
  readonly database: { readonly path: string }
  readonly config: {
    readonly directory: string
    readonly content?: string
    readonly project: false
    readonly claude: false
  }
  /** The four false switches name sources that this engine doesn't have. */
  readonly instructions: { readonly claude: false }
  readonly fs: { readonly filewatcher: false; readonly fff: false }
  /** Started in this order. */
  readonly plugins: readonly EnginePlugin[]
  /** Variables of the program's environment that hold secrets: commands and MCP servers don't inherit them. */
  readonly privateVariables?: readonly string[]
  /**
   * Variables of the person's terminal that commands and MCP servers get, too, where the program's environment lacks them.
   * Asked each time: it may take a while until they are known.
   */
  readonly loginVariables?: () => Readonly<Record<string, string>>
  /** Keys of search services by the variable that usually holds them, such as `EXA_API_KEY`. */
  readonly searchKeys?: Readonly<Record<string, string | undefined>>
  /** What git has of these files in its newest commit. "Undo" puts nothing beside a file that is there, too. */
  readonly committedFiles?: (paths: readonly string[]) => Promise<readonly FormerFile[]>
  /**
   * Called before "Undo" puts a copy beside a file: where git ignores the file, it is to ignore the copy, too. If it fails,
   * there is no copy, and the file is named as lost.
   */
  readonly ignoreAlike?: (path: string, copy: string) => Promise<void>
  /**
   * Called when a command begins. It calls `look` when that takes so long that others may work beside it: after 2 s when left
   * out. For tests, which don't go by a clock.
   */
  readonly whenLong?: (look: () => Promise<void>) => void
}
/** `engine.json`, overlaid member by member with `config.content`. */
export interface EngineConfig {
  /** "<provider>/<model>" of sessions created without a model. */
  readonly model?: string
  readonly compaction?: {
    /** Room kept free: "10%" of the window (default) or tokens. */
    readonly buffer?: string | number
    /** Compaction runs within the turn. */
    readonly background?: false
    /** Newest messages kept word for word; default 2048. */
    readonly keep?: { readonly tokens?: number }
  }
  readonly mcp?: Readonly<Record<string, McpServerConfig>>
}
/** The engine as its host sees it. */
export interface EngineApi {
  /** Enabled models; runs the provider transforms anew. */
  readonly model: { readonly list: () => Op<{ readonly data: readonly ModelRecord[] }> }
  /** Begins with server.connected. */
  readonly events: { readonly subscribe: () => Stream.Stream<EngineEvent> }
  /** Sessions that were at work when the last run of the program was cut off. Their turns aren't resumed. */
  readonly cutOff: readonly SessionInfo[]
  /** What somebody has said and no session has yet. It outlives a crash. */
  readonly accepted: {
    /** Keeps a prompt, in whatever form the host reads, until a message is made of it. It comes back as JSON. */
    readonly add: (i: { prompt: object }) => Op<{ readonly id: string }>
    /** What the last run of the program has left, oldest first. To be called before anything is added. */
    readonly left: () => Op<readonly { readonly id: string; readonly prompt: string }[]>
  }
  readonly sessions: SessionOperations
  readonly permission: {
    /** Fails with `not_found` when the request is no longer open. */
    readonly reply: (i: {
      sessionID: string
      requestID: string
      decision: PermissionReply
      message?: string
    }) => Op<void>
    readonly saved: { readonly list: () => Op<readonly SavedRule[]>; readonly remove: (i: { id: string }) => Op<void> }
  }
  readonly mcp: {
    readonly list: (i?: { location?: Location }) => Op<{ readonly data: readonly McpServerStatus[] }>
    /** Stays connected until disconnected or closed. Local servers run in the engine's own folder, wherever somebody works. */
    readonly connect: (i: { name: string; location?: Location }) => Op<void>
    readonly disconnect: (i: { name: string; location?: Location }) => Op<void>
    /**
     * Adds a server or changes it, and connects to it in the background unless it is disabled; `null` removes it. One that
     * is connected with the same configuration stays so. Nothing is stored: the host does it again after a restart.
     */
    readonly configure: (i: { name: string; config: McpServerConfig | null }) => Op<void>
  }
  /** A given location must match the shell's folder. */
  readonly shell: {
    readonly list: (i?: { location?: Location }) => Op<{ readonly data: readonly ShellInfo[] }>
    readonly get: (i: { id: string; location?: Location }) => Op<ShellInfo>
    readonly output: (i: {
      id: string
      cursor?: number
      limit?: number
      location?: Location
    }) => Op<{ output: string; size: number; truncated: boolean }>
    /** Whether anything that an ended command has started still runs, as after `python3 train.py &`. */
    readonly hasLeftBehind: () => boolean
  }
  readonly experimental: {
    readonly job: {
      readonly list: (i?: { sessionID?: string; kind?: JobKind; descendants?: boolean }) => Op<readonly JobInfo[]>
      /** Kills the shell or interrupts the child session. */
      readonly cancel: (i: { id: string }) => Op<void>
    }
  }
}
export type Op<A> = Effect.Effect<A, EngineError>

export interface SessionOperations {
  /** Most recently updated first. Without parentID only root sessions; metadata keeps sessions that hold all the given values. */
  readonly list: (i?: {
    directory?: string
    parentID?: string
    limit?: number
    metadata?: Readonly<Record<string, Json>>
  }) => Op<{ readonly data: readonly SessionInfo[] }>
  readonly get: (i: { sessionID: string }) => Op<SessionInfo>
  /** Keys: ids of running sessions. */
  readonly active: () => Op<Readonly<Record<string, { readonly since: number }>>>
  readonly create: (i: {
    location: Location
    title?: string
    metadata?: Readonly<Record<string, Json>>
    agent?: string
    model?: EngineModelRef
  }) => Op<SessionInfo>
  /** Adds to the metadata, or changes what stands there. */
  readonly note: (i: { sessionID: string; metadata: Readonly<Record<string, Json>> }) => Op<void>
  /** From the next model request on. */
  readonly switchAgent: (i: { sessionID: string; agent: string }) => Op<void>
  /** From the next model request on. */
  readonly switchModel: (i: { sessionID: string; model: EngineModelRef }) => Op<void>
  /** From the next step on. */
  readonly move: (i: { sessionID: string; location: Location }) => Op<void>
  /** The whole transcript, also what was compacted, or a part of it. */
  readonly context: (i: { sessionID: string } & TranscriptPart) => Op<readonly EngineSessionMessage[]>
  readonly prompt: (i: {
    sessionID: string
    text: string
    delivery?: 'steer'
    files?: readonly PromptFile[]
    /** False: it's only kept, and nobody answers it. */
    resume?: boolean
    /** The accepted prompt that this message is made of. Fails with `not_found` when another one was. */
    accepted?: string
    /** This message and all later ones go for it, if the session rests. */
    replaces?: string
  }) => Op<{ readonly id: string }>
  readonly synthetic: (i: {
    sessionID: string
    text: string
    resume: boolean
    metadata?: Readonly<Record<string, Json>>
    /** As for a prompt. */
    accepted?: string
  }) => Op<{ readonly id: string }>
  /** Done when the session is idle. */
  readonly wait: (i: { sessionID: string }) => Op<void>
  /** Returns when the execution has ended. */
  readonly interrupt: (i: { sessionID: string; resume: false }) => Op<void>
  /** Returns when accepted; wait covers it. */
  readonly compact: (i: { sessionID: string }) => Op<void>
  /** `metadata` in place of the original's. With `before` only what stands before this message. */
  readonly fork: (i: {
    sessionID: string
    metadata?: Readonly<Record<string, Json>>
    before?: string
  }) => Op<SessionInfo>
  readonly revert: {
    /**
     * Takes back the message and all later ones; with `files` also what they did to files. Whatever comes into the session
     * next makes it final. With `keepsWords` the transcript stays as it is.
     */
    readonly stage: (i: {
      sessionID: string
      messageID: string
      files: boolean
      keepsWords?: true
    }) => Op<RevertedFiles>
    /** Also takes back what was left since it may be somebody else's work, but for the files in `except`. */
    readonly unclear: (i: { sessionID: string; except: readonly string[] }) => Op<RevertedFiles>
    /** Puts back what was taken back last; what was before that comes next. Fails with `not_found` when all is final. */
    readonly undo: (i: { sessionID: string }) => Op<RevertedFiles>
  }
  /** `sessionID` is "global" for forms without a session. */
  readonly form: {
    readonly reply: (i: { sessionID: string; formID: string; answer: Readonly<Record<string, Json>> }) => Op<void>
    readonly cancel: (i: { sessionID: string; formID: string; message?: string }) => Op<void>
  }
}

export interface RevertedFiles {
  /** Where somebody else has changed the same places, and what can't be changed any more. */
  readonly skippedFiles: readonly string[]
  /** They may be somebody else's work, so they are as the turns left them. `revert.unclear` takes them back, too. */
  readonly unclearFiles: readonly string[]
}

/** Fails with `not_found` when a message that it names is gone. */
export interface TranscriptPart {
  /** Only what follows this message. */
  readonly after?: string
  /** Only what stands before this message. */
  readonly before?: string
  /** Only so many at the end of that. */
  readonly last?: number
}

export class EngineService extends Context.Service<EngineService, EngineApi>()(
  '@vantrelinc/agent/EnginePlatformService',
) {}
