import type { Deferred, Fiber, Scope, Semaphore } from 'effect'
import type { EngineApi, EngineEvent, ShellInfo } from '#platform/engine/index.ts'
import type { BackgroundJobDetail, SubagentState } from '#shared/contracts/agent-work.ts'
import type { SessionUsage } from '#shared/contracts/turn-stats.ts'
import type { ExternalSubagentAdapter } from '../delegates/subagent-adapter.ts'
import type { HarnessDiagnostics } from '../harness/harness-diagnostics.ts'
import type { CutOff, EndedEvent, EngineHostEvent } from '../host/ipc/host-event.ts'
import type { InferenceTelemetry } from '../host/ipc/telemetry.ts'
import type { VantrelEngineOptions } from './options.ts'
import type { EngineHostPaths } from './paths.ts'
import type { UnansweredPrompt } from './turns/prompt.ts'
import type { TurnPerfRecord } from './turns/turn-stats.ts'
import type { ContainerBinding, RemoteExecutionBinding } from './work-places.ts'

/**
 * All that the engine host knows and remembers. There is one for each person at the computer, and everything that the host
 * does is a function that takes it first.
 */
export interface EngineHostContext extends Inheritance {
  readonly options: VantrelEngineOptions
  readonly paths: EngineHostPaths
  /** Tells the program what happened. All listeners have heard of it when this returns. Silent once the person has left. */
  emit: (event: EngineHostEvent) => void
  /** Takes every event of the engine, in order. */
  readonly routeEvent: (ctx: EngineHostContext, event: EngineEvent) => void

  /** Aborted when the host closes, for good. */
  readonly closing: AbortController
  /** The running engine. Whoever needs one started calls `startEngine`. */
  engine: EngineApi | null
  /** Ends the engine when it is closed. */
  engineScope: Scope.Closeable | null
  /** The start under way. */
  boot: Promise<EngineApi> | null
  /** Whether the last run of the program was cut off at work. To be asked before the engine starts, which takes that up. */
  readonly wasCutOff: () => boolean
  /** Settles when all conversations are on their list, or when to bring the rest back would take too long. */
  allListed: Promise<void>
  /** They are being brought back. */
  isRefilling: boolean
  /** Work that nobody waits for, begun by `runInBackground`. */
  readonly background: Set<Fiber.Fiber<unknown, unknown>>
  /** Held while a conversation gets its session. */
  readonly sessionLock: Semaphore.Semaphore
  readonly prewarms: PrewarmState

  /** The model of the latest prompt. */
  lastRequestedModel: string
  /** Cloud models need an account. */
  readonly requireAuth: boolean
  /** Value of the authorization header for the cloud. */
  authHeader: string | null
  pinnedContext: string

  /** The conversation that the window shows, or "". */
  activeConversationId: string
  /** Its session; or the one of prompts without a conversation. */
  activeSessionId: string | null

  /** By conversation id; what belongs to no conversation stands under "". Read and made by `conversationOf`. */
  readonly conversations: Map<string, HostConversation>
  /** By session id. Read and made by `sessionOf`. */
  readonly sessions: Map<string, HostSession>

  /** By the id of their session. A subagent's `parentSessionId` leads up to the session of its conversation. */
  readonly subagents: Map<string, HostSubagent>
  /** By job id. */
  readonly jobs: Map<string, BackgroundJobDetail>
  /** What the engine told of its shells, by shell id. */
  readonly shells: Map<string, ShellInfo>

  /** Of the session that was last at work. */
  usage: SessionUsage
  /** The last 24 tool calls that ended, newest first. */
  recentTools: RecentTool[]
  /** Numbers tool calls and subagents, also those of outside agents. */
  nextTicket: number
  readonly harnessDiagnostics: HarnessDiagnostics
  /** The latest request to a model on this computer or one of the person's own. */
  localTelemetry: InferenceTelemetry | null
}

/** What stays when the person leaves. The next one's host begins with it. */
export interface Inheritance {
  readonly listeners: Set<(event: EngineHostEvent) => void>
  readonly externalSubagentAdapters: ExternalSubagentAdapter[]
  /** The working folder of new sessions. */
  cwd: string
  /** What the person chose, as the settings name it. */
  selectedModel: string
  timezone: string
  /** Settles when the host before this one has let go of the engine's files. */
  readonly filesAreFree: Promise<void>
  /** Why prompts were left that nobody has answered, for people. */
  readonly whyLeft: string
  /** The program ends, and no engine starts any more. */
  readonly isOver: boolean
}

export interface HostConversation {
  sessionId: string | null
  /** The account to which it belongs, and the folder that was open when it began. Known from its first prompt on. */
  accountId: string | undefined
  openFolder: string | undefined
  /** What the model is told before the next prompt. */
  readonly notes: string[]
  /** The folder that was chosen for it since the start; "" leaves it in that of its session. Ask `findPlace`. */
  cwd: string
  container: ContainerBinding | null
  remoteExecution: RemoteExecutionBinding | null
  /** How many prompts the fast path was asked for. */
  fastPathPrompts: number
  /** Prompts that nobody answers, and that a full disk didn't take either. */
  readonly unstored: Set<{ readonly prompt: UnansweredPrompt; readonly reason: string }>
  /** Prompts on their way to the engine. */
  readonly underway: Set<Sending>
}

/** A prompt on its way to the engine. */
export interface Sending {
  /** Completing it turns the prompt back. */
  readonly stop: Deferred.Deferred<void>
  /** Tells that it was turned back. */
  readonly tellStop: () => void
  /** Complete once nothing happens to the prompt any more. */
  readonly over: Deferred.Deferred<void>
}

export interface HostSession {
  readonly id: string
  /** The session of a conversation or of a plain prompt. The events of all others but subagents are nobody's. */
  managed: boolean
  /** Of a root session; ask `resolveConversationForSession` for any other. */
  conversationId: string
  /** Kept outside the engine, where also a conversation is found that was cut off in its first answer. */
  mirrored: boolean
  /** Working folder, or "" for the host's; ask `sessionFolder`. */
  cwd: string
  /** As in `Place`. */
  isForeign: boolean
  /** As the settings name it, or "" for the selected one. */
  model: string
  /** Set while a turn runs. */
  turn: HostTurn | null
  /** Running tool calls, by call id. */
  readonly toolCalls: Map<string, TrackedToolCall>

  /** The next `ended` waits in `heldEnded` for the program that sent the prompt. */
  holdsEnded: boolean
  heldEnded: EndedEvent | null
  /** Ends the running model request, without a failure for the person. Set by providers. */
  cancelStream: (() => void) | null
  /** A steer has cancelled the stream: the end of this execution isn't the end of the turn. */
  preempted: boolean
  /** The person has stopped an execution that hasn't ended yet. Overtaken by a new prompt, its end isn't that of the turn. */
  stop: 'asked' | 'overtaken' | null
  /** The cloud refused the account; the turn ends as `auth_required`. */
  authLost: boolean
  /** Asked for by the person. Called when the new summary stands. */
  onCompacted: (() => void) | null
  /** Ids of permission requests and questions that wait for the person. */
  readonly openRequests: Set<string>
}

export interface HostTurn {
  /** The agent knows the prompt that began the turn. Any further one was said into it. */
  prompted: boolean
  /** What the page calls the turns of prompts that the agent has yet to read, by the prompt's id. */
  readonly unread: Map<string, string>
  /** The agent began by itself. */
  autonomous: boolean
  /** What the person has typed last; "" when the agent works for somebody else. */
  said: string
  /** It took note and has nothing to say, so far. */
  acknowledged: boolean
  /** Why its latest answer isn't whole. */
  cutOff: CutOff | null
  /** Runs from each word of an answer to the next. */
  silence: NodeJS.Timeout | undefined
  perf: TurnPerfRecord
  /** Settles when the turn has ended and everybody was told. */
  readonly done: Promise<void>
  readonly resolveDone: () => void
}

export interface TrackedToolCall {
  readonly id: string
  name: string
  readonly ticket: number
  readonly startedAtMs: number
  /** What the person reads. */
  command: string
  filePath: string
  subagent?: {
    readonly agent: string
    readonly description: string
    readonly prompt: string
    /** The session that works on it, once known. */
    sessionId: string
  }
}

/** A subagent of the engine. Those of outside agents are kept by their adapters. */
export interface HostSubagent extends SubagentState {
  /** How far it was when the running answer began. */
  answerStart: Pick<SubagentState, 'activity' | 'reply'>
  readonly toolCalls: Map<string, TrackedToolCall>
  /** What it has done is only in its transcript. */
  isReleased: boolean
}

export interface RecentTool {
  readonly name: string
  readonly command: string
  readonly ok: boolean
  readonly atMs: number
}

/** What is remembered of prewarms, by what was made ready. */
export interface PrewarmState {
  readonly lastAt: Map<string, number>
  readonly running: Map<string, Promise<PrewarmResult>>
  /** The one that a local server works on. */
  local: AbortController | null
}

/** What came of making ready whoever will answer the next prompt. */
export interface PrewarmResult {
  readonly warmed: boolean
  readonly status?: number
  readonly skippedReason?: SkippedReason
  readonly elapsedMs: number
}

type SkippedReason =
  | 'closed'
  /** The model's server can't be made ready, or the person doesn't want it yet. */
  | 'local_model'
  /** A turn runs, or began meanwhile. */
  | 'in_flight'
  | 'cooldown'
  | 'unauthenticated'
  | 'offline'
