import { Context, type Effect, type Stream } from 'effect'
import type { EngineError, EngineModelRef, Json, Location } from './common.ts'
import type { EngineEvent } from './events.ts'
import type { EnginePlugin, ModelRecord } from './plugin.ts'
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
  readonly database: { readonly path: string } // ":memory:" keeps it in memory
  readonly config: {
    readonly directory: string
    readonly content?: string
    readonly project: false
    readonly claude: false
  }
  readonly instructions: { readonly claude: false } // the four false switches name sources that this engine doesn't have
  readonly fs: { readonly filewatcher: false; readonly fff: false }
  readonly plugins: readonly EnginePlugin[] // started in this order
}
/** engine.json, overlaid member by member with config.content. */
export interface EngineConfig {
  readonly model?: string // "<provider>/<model>" of sessions created without a model
  readonly compaction?: {
    readonly buffer?: string | number // room kept free: "10%" of the window (default) or tokens
    readonly background?: false // compaction runs within the turn
    readonly keep?: { readonly tokens?: number } // newest messages kept word for word; default 2048
  }
  readonly mcp?: Readonly<Record<string, McpServerConfig>>
}
/** The engine as its host sees it. */
export interface EngineApi {
  readonly model: { readonly list: () => Op<{ readonly data: readonly ModelRecord[] }> } // enabled models; runs the provider transforms anew
  readonly events: { readonly subscribe: () => Stream.Stream<EngineEvent> } // begins with server.connected
  readonly sessions: SessionOperations
  readonly permission: {
    readonly reply: (i: {
      sessionID: string
      requestID: string
      decision: PermissionReply
      message?: string
    }) => Op<void> // not_found when no longer open
    readonly saved: { readonly list: () => Op<readonly SavedRule[]>; readonly remove: (i: { id: string }) => Op<void> }
  }
  readonly mcp: {
    readonly list: (i?: { location?: Location }) => Op<{ readonly data: readonly McpServerStatus[] }>
    readonly connect: (i: { name: string; location?: Location }) => Op<void> // stays connected until disconnected or closed
    readonly disconnect: (i: { name: string; location?: Location }) => Op<void>
  }
  readonly shell: {
    // a given location must match the shell's folder
    readonly list: (i?: { location?: Location }) => Op<{ readonly data: readonly ShellInfo[] }>
    readonly get: (i: { id: string; location?: Location }) => Op<ShellInfo>
    readonly output: (i: {
      id: string
      cursor?: number
      limit?: number
      location?: Location
    }) => Op<{ output: string; size: number; truncated: boolean }>
  }
  readonly experimental: {
    readonly job: {
      readonly list: (i?: { sessionID?: string; kind?: JobKind; descendants?: boolean }) => Op<readonly JobInfo[]>
      readonly cancel: (i: { id: string }) => Op<void> // kills the shell or interrupts the child session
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
  readonly active: () => Op<Readonly<Record<string, { readonly since: number }>>> // keys: ids of running sessions
  readonly create: (i: {
    location: Location
    title?: string
    metadata?: Readonly<Record<string, Json>>
    agent?: string
    model?: EngineModelRef
  }) => Op<SessionInfo>
  readonly switchAgent: (i: { sessionID: string; agent: string }) => Op<void> // from the next model request on
  readonly switchModel: (i: { sessionID: string; model: EngineModelRef }) => Op<void> // from the next model request on
  readonly move: (i: { sessionID: string; location: Location }) => Op<void> // from the next step on
  readonly context: (i: { sessionID: string }) => Op<readonly EngineSessionMessage[]> // the whole transcript, also what was compacted
  readonly prompt: (i: {
    sessionID: string
    text: string
    delivery?: 'steer'
    files?: readonly PromptFile[]
  }) => Op<{ readonly id: string }>
  readonly synthetic: (i: {
    sessionID: string
    text: string
    resume: boolean
    metadata?: Readonly<Record<string, Json>>
  }) => Op<{ readonly id: string }>
  readonly wait: (i: { sessionID: string }) => Op<void> // done when the session is idle
  readonly interrupt: (i: { sessionID: string; resume: false }) => Op<void> // returns when the execution has ended
  readonly compact: (i: { sessionID: string }) => Op<void> // returns when accepted; wait covers it
  readonly fork: (i: { sessionID: string }) => Op<SessionInfo>
  readonly revert: {
    readonly stage: (i: { sessionID: string; messageID: string; files: boolean }) => Op<void> // only notes what to revert
    readonly commit: (i: { sessionID: string }) => Op<{ readonly skippedFiles: readonly string[] }>
  }
  readonly form: {
    // sessionID "global" for forms without a session
    readonly reply: (i: { sessionID: string; formID: string; answer: Readonly<Record<string, Json>> }) => Op<void>
    readonly cancel: (i: { sessionID: string; formID: string; message?: string }) => Op<void>
  }
}

export class EngineService extends Context.Service<EngineService, EngineApi>()(
  '@vantrelinc/agent/EnginePlatformService',
) {}
