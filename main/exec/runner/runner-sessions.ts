/*
 * Runs the child processes of a runner, hands them input and appends what they print and how they
 * end to the outbox. A session stays in the map after its process has ended, so that `states` can
 * still tell its outcome, until a new spawn with the same id replaces it. Open requests are saved
 * whenever they change, and message ids are noted on disk before the work is done, so a later
 * runner can know both. `endOldWarmOnes` has to be called from outside.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { stopChild } from '../../base/processes/process.ts'
import { deniedRequest, type EventOutbox, readJson, writeJson } from './event-outbox.ts'
import {
  type PendingRunnerRequest,
  type RunnerCommands,
  type RunnerSessionState,
  type RunnerSessionStatus,
  readLines,
} from './protocol.ts'

export interface SessionLimits {
  /** How long a process is kept for its next input. */
  readonly warmIdleTimeoutMs: number
  readonly maxWarmProcesses: number
}

interface Session {
  readonly sessionId: string
  readonly runtime: string
  readonly cwd: string
  readonly child: ChildProcess
  readonly startedAtMs: number
  status: RunnerSessionStatus
  updatedAtMs: number
  /**
   * Set when the session is marked idle or its process closes; null again once input wakes an idle
   * session.
   */
  idleSinceMs: number | null
}

type Result<Name extends keyof RunnerCommands> = ReturnType<RunnerCommands[Name]>

/**
 * For each session. A message that is sent again after 512 newer ones counts as new.
 */
const keptMessageIds = 512
/** How long a process may take to end. */
const graceMs = 500
/** What an ended process has printed arrives a moment later. */
const lastWordsMs = 50
/** Some programs never end a line. */
const longestLine = 1024 * 1024

/** The processes that a runner runs, what they wait for, and which messages they have had. */
export class RunnerSessions {
  readonly #outbox: EventOutbox
  readonly #messageFolder: string
  readonly #limits: SessionLimits
  readonly #sessions = new Map<string, Session>()
  readonly #pending = new Map<string, PendingRunnerRequest>()
  /** By session, the oldest first. */
  readonly #messageIds = new Map<string, string[]>()

  constructor(outbox: EventOutbox, stateRootDir: string, limits: SessionLimits) {
    this.#outbox = outbox
    this.#messageFolder = path.join(stateRootDir, 'handled-messages')
    this.#limits = limits
  }

  get total(): number {
    return this.#sessions.size
  }

  /** At work, or waiting for an answer. */
  get active(): readonly Session[] {
    return [...this.#sessions.values()].filter(({ status }) => /^(running|waiting_)/.test(status))
  }

  /** Kept for their next input, the oldest first. */
  get warm(): readonly Session[] {
    // The status alone isn't enough: an idle process that has just exited keeps `idle` until its
    // `close` event, which may come later.
    const idle = [...this.#sessions.values()].filter(({ child, status }) => status === 'idle' && isRunning(child))
    return idle.sort((a, b) => idleSince(a) - idleSince(b))
  }

  async states(): Promise<readonly RunnerSessionState[]> {
    const states = [...this.#sessions.values()].map(async ({ child, sessionId, ...session }) => {
      const { cwd, runtime, startedAtMs, status, updatedAtMs } = session
      const pendingRequests = [...this.#pending.values()].filter((request) => request.sessionId === sessionId)
      return {
        sessionId,
        runtime,
        cwd,
        status,
        startedAtMs,
        updatedAtMs,
        pendingRequests,
        pid: child.pid ?? null,
        acceptedMessageIds: await this.#handled(sessionId),
        pendingRequestIds: pendingRequests.map(({ requestId }) => requestId),
      }
    })
    return Promise.all(states)
  }

  async spawn(args: JsonRecord): Promise<Result<'spawnSession'>> {
    const sessionId = requiredText(args, 'sessionId')
    const command = requiredText(args, 'command')
    const before = this.#sessions.get(sessionId)
    // Comes before the kill, so a spawn that is sent twice leaves the running process alone and
    // answers with its pid. Without a message id, each spawn replaces the process.
    if (await this.#isRepeated(sessionId, args.messageId)) return { deduplicated: true, pid: before?.child.pid ?? null }
    // The replaced process is still followed by its own listeners, so its last lines and its exit
    // are told under the same session id.
    before?.child.kill()

    const cwd = textOf(args.cwd) ?? process.cwd()
    const added = Object.entries(recordOf(args.env) ?? {})
    // Values that are no text are left out: `{ A: 'b', N: 1 }` adds only `A`. What is added wins
    // over the runner's own variables of the same name.
    const env = added.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value] as const] : []))
    const child = spawn(command, listOf(args.args, textOf), {
      cwd,
      env: { ...process.env, ...Object.fromEntries(env) },
      windowsHide: true,
    })
    const now = Date.now()
    const runtime = textOf(args.runtime) ?? 'custom'
    const times = { startedAtMs: now, updatedAtMs: now, idleSinceMs: null }
    const session: Session = { sessionId, runtime, cwd, child, status: 'running', ...times }
    this.#sessions.set(sessionId, session)
    // Told before the output is followed, so it precedes the session's lines. For a command that
    // doesn't exist the pid is null here, and the failure comes later through `error` and `close`.
    // Nothing may be awaited between the spawn and `#follow`, or those events could be missed.
    this.#outbox.append('session_started', sessionId, { pid: child.pid ?? null, runtime, cwd })
    this.#follow(session)
    const input = textOf(args.initialStdin)
    if (input) child.stdin.write(input)
    return { deduplicated: false, pid: child.pid ?? null }
  }

  #follow(session: Session): void {
    const { child, sessionId } = session
    const hear = (kind: 'stdout_line' | 'stderr_line') => (line: string) => {
      session.updatedAtMs = Date.now()
      this.#outbox.append(kind, sessionId, { line })
    }
    if (child.stdout) readLines(child.stdout, hear('stdout_line'), { longestLine })
    if (child.stderr) readLines(child.stderr, hear('stderr_line'), { longestLine })
    child.stdin?.on('error', () => {}) // it has stopped reading
    child.on('error', ({ message }) => hear('stderr_line')(message)) // it could not be started
    // `close` waits for the output streams to end, as `exit` doesn't, so `session_exited` follows
    // the last line. Exit code 0 gives `completed`; a process ended by a signal has the code null
    // and gives `failed`, unless `cancel` has already set `stopped`.
    child.on('close', (exitCode, signal) => {
      session.updatedAtMs = Date.now()
      session.idleSinceMs = session.updatedAtMs
      if (session.status !== 'stopped') session.status = exitCode === 0 ? 'completed' : 'failed'
      // Another process may have its place by now.
      if (this.#sessions.get(sessionId) === session) void this.#forgetRequests(sessionId)
      this.#outbox.append('session_exited', sessionId, { exitCode, signal, status: session.status })
    })
  }

  async input(args: JsonRecord): Promise<Result<'sendSessionInput'>> {
    const sessionId = requiredText(args, 'sessionId')
    const session = this.#sessions.get(sessionId)
    // Checked before the message is noted: one that is refused here can be sent again under the
    // same id once a process runs.
    if (!session || !isRunning(session.child)) throw new Error(`Session process is not running: ${sessionId}`)
    if (await this.#isRepeated(sessionId, args.messageId)) return { deduplicated: true }
    session.updatedAtMs = Date.now()
    if (args.markIdle === true) Object.assign(session, { status: 'idle', idleSinceMs: session.updatedAtMs })
    else if (session.status === 'idle') Object.assign(session, { status: 'running', idleSinceMs: null })
    session.child.stdin?.write(textOf(args.data) ?? '')
    return { deduplicated: false }
  }

  async ask(args: JsonRecord): Promise<PendingRunnerRequest> {
    const request = {
      requestId: textOf(args.requestId) ?? randomUUID(),
      sessionId: requiredText(args, 'sessionId'),
      kind: textOf(args.kind) ?? 'toolApproval',
      payload: recordOf(args.payload) ?? {},
      createdAtMs: Date.now(),
    }
    const session = this.#sessions.get(request.sessionId)
    if (session) session.status = request.kind === 'question' ? 'waiting_question' : 'waiting_approval'
    this.#pending.set(request.requestId, request)
    // Saved before it is told, so that a runner which dies afterwards leaves the request on disk.
    await this.#savePending()
    this.#outbox.append('pending_request', request.sessionId, request)
    return request
  }

  async answer(args: JsonRecord): Promise<Result<'resolvePendingRequest'>> {
    const request = this.#pending.get(requiredText(args, 'requestId'))
    if (!request) return { resolved: false }
    const { requestId, sessionId } = request
    // Deleted before anything is awaited, so of two answers that arrive together only one finds
    // the request.
    this.#pending.delete(requestId)
    await this.#savePending()
    const session = this.#sessions.get(sessionId)
    if (session?.status.startsWith('waiting_')) session.status = 'running'
    const reply = textOf(args.stdinReply)
    if (reply && session && isRunning(session.child)) session.child.stdin?.write(reply)
    const responsePayload = recordOf(args.responsePayload) ?? {}
    const payload = { requestId, decision: textOf(args.decision) ?? '', responsePayload }
    this.#outbox.append('pending_request_resolved', sessionId, payload)
    return { resolved: true, sessionId }
  }

  async cancel(sessionId: string): Promise<Result<'cancelSession'>> {
    const session = this.#sessions.get(sessionId)
    if (!session) return { cancelled: false }
    // Must be set before the process ends, since the `close` listener keeps `stopped` but would
    // otherwise make it `failed`.
    session.status = 'stopped'
    session.updatedAtMs = Date.now()
    await this.#forgetRequests(sessionId)
    // Not awaited: the caller is answered while the process may still be ending, and
    // `session_exited` follows in its own time.
    void stopChild(session.child, graceMs)
    this.#outbox.append('session_cancelled', sessionId)
    return { cancelled: true }
  }

  /** Ends what waits for an answer, since nobody will be able to give one. */
  async denyRequests(): Promise<void> {
    const waiting = this.active.filter(({ status }) => status !== 'running')
    // The denials come before the cancelling, because `cancel` drops a session's requests without
    // telling of them.
    for (const request of this.#pending.values()) {
      this.#outbox.append('stale_request_denied', request.sessionId, deniedRequest(request))
    }
    this.#pending.clear()
    await this.#savePending()
    await Promise.all(waiting.map(({ sessionId }) => this.cancel(sessionId)))
  }

  /** The newest idle processes stay, unless they are too old. */
  endOldWarmOnes(): void {
    const { maxWarmProcesses, warmIdleTimeoutMs } = this.#limits
    // Taken once, since the getter leaves out each session that the loop completes and the count
    // would shrink on the way.
    const { warm } = this
    const tooOld = Date.now() - warmIdleTimeoutMs
    for (const [index, session] of warm.entries()) {
      // The oldest come first. With two idle processes and a maximum of 1, index 0 gives 2 - 0 = 2
      // and is ended; index 1 gives 2 - 1 = 1 and stays if it is young enough.
      if (warm.length - index <= maxWarmProcesses && idleSince(session) > tooOld) continue
      session.status = 'completed'
      session.child.kill()
    }
  }

  async close(): Promise<void> {
    await Promise.all([...this.#sessions.values()].map(({ child }) => stopChild(child, graceMs)))
    // Without this pause the last lines and `session_exited` could miss the outbox.
    await wait(lastWordsMs)
  }

  async #forgetRequests(sessionId: string): Promise<void> {
    for (const request of this.#pending.values()) {
      if (request.sessionId === sessionId) this.#pending.delete(request.requestId)
    }
    await this.#savePending()
  }

  #savePending(): Promise<void> {
    return this.#outbox.savePending([...this.#pending.values()])
  }

  /** Notes the message, so that nobody who sends it again after a restart has it done twice. */
  async #isRepeated(sessionId: string, messageId: unknown): Promise<boolean> {
    if (typeof messageId !== 'string') return false
    const ids = await this.#handled(sessionId)
    if (ids.includes(messageId)) return true
    ids.push(messageId)
    // Shortens the shared array in place. With 513 ids it removes the oldest one; with 3 the count
    // is -509, which `splice` takes as 0.
    ids.splice(0, ids.length - keptMessageIds)
    await this.#outbox.write(() => writeJson(this.#messageFile(sessionId), ids))
    return false
  }

  async #handled(sessionId: string): Promise<string[]> {
    const stored = this.#messageIds.has(sessionId) ? [] : await readJson<string[]>(this.#messageFile(sessionId))
    // Asks the map again after the read: of two calls that read the file at the same time, the
    // second must take the first one's array, or ids noted there would be lost.
    const ids = this.#messageIds.get(sessionId) ?? stored ?? []
    this.#messageIds.set(sessionId, ids)
    return ids
  }

  #messageFile(sessionId: string): string {
    // Encoded so that an id with a slash can't lead into another folder: `a/b` becomes
    // `YS9i.json`.
    return path.join(this.#messageFolder, `${Buffer.from(sessionId).toString('base64url')}.json`)
  }
}

/**
 * The pid is undefined if the process could not be started. After `kill` it counts as running
 * until it has really exited.
 */
const isRunning = ({ exitCode, pid, signalCode }: ChildProcess) =>
  pid !== undefined && exitCode === null && signalCode === null

const idleSince = ({ idleSinceMs, updatedAtMs }: Session) => idleSinceMs ?? updatedAtMs

function requiredText(args: JsonRecord, name: string): string {
  const text = textOf(args[name])
  if (text) return text
  throw new Error(`The runner needs "${name}".`)
}
