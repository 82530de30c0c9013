import type { Duplex, Readable } from 'node:stream'
import type { JsonRecord } from '#shared/json/fields.ts'

/**
 * What the program and its detached runner say to each other. The runner goes on while the program restarts, and ends the
 * connection to any program of another version; so both sides always have the same of this file.
 */

/** Its command line holds it, which tells it from a stranger who has got its process id. */
export const runnerProgram = 'vantrel-runner-daemon'
export const bootstrapProtocol = 'runner-bootstrap-v1'
/** Begins the one line by which the runner says that it's ready; its descriptor follows. */
export const readyMarker = 'RUNNER_READY='

/** The one line that the runner reads from its standard input. */
export interface RunnerBootstrap {
  readonly protocol: typeof bootstrapProtocol
  /** Opens its sockets and its HTTP server. */
  readonly bearerToken: string
  readonly runnerId: string
  /** Of the program. */
  readonly version: string
  readonly stateRootDir: string
  readonly warmIdleTimeoutMs?: number
  readonly undrivenIdleTimeoutMs?: number
  readonly maxWarmProcesses?: number
}

export interface RunnerDescriptor {
  readonly runnerId: string
  readonly pid: number
  readonly version: string
  /** On 127.0.0.1. */
  readonly httpPort: number
  /** Takes commands. */
  readonly runnerSocketPath: string
  /** Tells events. */
  readonly frontendSocketPath: string
  readonly stateRootDir: string
  readonly startedAtMs: number
}

export interface RunnerHealth {
  readonly ok: true
  readonly runnerId: string
  readonly pid: number
  readonly version: string
  /** At work, or waiting for an answer. */
  readonly activeSessions: number
  readonly totalSessions: number
  /** Kept for their next input. */
  readonly warmProcesses: number
  readonly supersededAtMs: number | null
  readonly stoppingAtMs: number | null
}

export type RunnerSessionStatus =
  'running' | 'idle' | 'waiting_approval' | 'waiting_question' | 'completed' | 'failed' | 'stopped'

/** Something that a session can't do without the person. */
export interface PendingRunnerRequest {
  readonly requestId: string
  readonly sessionId: string
  /** `question`, or a kind of approval. */
  readonly kind: string
  readonly payload: JsonRecord
  readonly createdAtMs: number
}

export interface RunnerSessionState {
  readonly sessionId: string
  readonly runtime: string
  readonly cwd: string
  readonly status: RunnerSessionStatus
  readonly pid: number | null
  readonly startedAtMs: number
  readonly updatedAtMs: number
  readonly acceptedMessageIds: readonly string[]
  readonly pendingRequestIds: readonly string[]
  readonly pendingRequests: readonly PendingRunnerRequest[]
}

export type RunnerEventKind =
  | 'session_started'
  | 'stdout_line'
  | 'stderr_line'
  | 'session_exited'
  | 'pending_request'
  | 'pending_request_resolved'
  | 'session_cancelled'
  | 'stale_request_denied'

export interface RunnerEvent {
  /** Rises by one, from 1, for each event of a runner. */
  readonly seq: number
  /** Stays when a later runner takes the event over. */
  readonly eventId: string
  readonly runnerId: string
  readonly sessionId: string
  readonly timestampMs: number
  readonly kind: RunnerEventKind
  readonly payload: JsonRecord
}

/** Each message with an id that was handled before does nothing and is answered with `deduplicated`. */
export interface RunnerCommands {
  health(args: {}): RunnerHealth
  getSessionLiveStates(args: {}): { readonly sessions: readonly RunnerSessionState[] }
  spawnSession(args: {
    readonly sessionId: string
    readonly runtime?: string
    readonly command: string
    readonly args?: readonly string[]
    readonly cwd?: string
    /** Added to the runner's own. */
    readonly env?: Readonly<Record<string, string>>
    readonly messageId?: string
    readonly initialStdin?: string
  }): { readonly deduplicated: boolean; readonly pid: number | null }
  sendSessionInput(args: {
    readonly sessionId: string
    readonly data: string
    readonly messageId?: string
    /** Nothing more is expected of the session; its process may be kept for later. */
    readonly markIdle?: boolean
  }): { readonly deduplicated: boolean }
  registerPendingRequest(args: {
    readonly requestId?: string
    readonly sessionId: string
    readonly kind?: string
    readonly payload?: JsonRecord
  }): PendingRunnerRequest
  resolvePendingRequest(args: {
    readonly requestId: string
    readonly decision: string
    readonly responsePayload?: JsonRecord
    /** For the session's standard input. */
    readonly stdinReply?: string
  }): { readonly resolved: boolean; readonly sessionId?: string }
  cancelSession(args: { readonly sessionId: string }): { readonly cancelled: boolean }
  getUnackedEvents(args: { readonly sessionId?: string }): { readonly events: readonly RunnerEvent[] }
  ackEvents(args: { readonly seq: number }): { readonly ok: true; readonly ackedSeq: number }
  /** Takes over what earlier runners have left. */
  mergeAdoptedOutboxes(args: {}): { readonly mergedCount: number; readonly events: readonly RunnerEvent[] }
}
export type RunnerCommand = keyof RunnerCommands

/** Messages of the sockets, each a line of JSON. */
export type RunnerMessage =
  | { readonly type: 'auth'; readonly bearerToken: string }
  | { readonly type: 'auth_ok'; readonly runnerId: string; readonly version: string }
  | { readonly type: 'auth_error' }
  | { readonly type: 'invoke'; readonly id: number; readonly cmd: RunnerCommand; readonly args: object }
  | { readonly type: 'reply'; readonly id: number; readonly ok: true; readonly result: unknown }
  | { readonly type: 'reply'; readonly id: number; readonly ok: false; readonly error: string }
  | { readonly type: 'event'; readonly event: RunnerEvent }
  | { readonly type: 'ack'; readonly seq: number }

export const sendMessage = (socket: Duplex, message: RunnerMessage) => socket.write(`${JSON.stringify(message)}\n`)

/** Undefined for what is no JSON. */
export function parseMessage(line: string): RunnerMessage | undefined {
  try {
    return JSON.parse(line)
  } catch {
    return undefined
  }
}

/** A line that is longer comes in pieces of about this length. */
interface LineLimit {
  readonly longestLine?: number
}

/** Line feeds alone end a line: other signs that count as line ends elsewhere may stand in a text. */
export function readLines(
  stream: Readable,
  onLine: (line: string) => void,
  { longestLine = Number.POSITIVE_INFINITY }: LineLimit = {},
): void {
  let begun = ''
  const end = () => {
    const line = begun
    begun = ''
    onLine(line.replace(/\r$/, ''))
  }
  stream.setEncoding('utf8')
  stream.on('data', (text: string) => {
    const [first = '', ...more] = text.split('\n')
    begun += first
    for (const next of more) {
      end()
      begun = next
    }
    if (begun.length > longestLine) end()
  })
  stream.on('end', () => {
    if (begun) end()
  })
}
