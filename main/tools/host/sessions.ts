/*
 * Keeps the sessions of outside agents in memory and feeds their prompts to the runner of the
 * chosen harness. Creating and messaging both lead to `ask`, which records the prompt at once and
 * chains its run to `answered`, so the runs of one session never overlap. Callers don't receive
 * the reply directly: they wait for the session to settle and then page through its messages.
 * `open` decides whether a session counts as running, and `cancel` resets it while aborting the
 * signal that the pending runs share.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { personal } from '../../base/person.ts'
import type { HostPlacement, SessionRunner } from './session-runner.ts'

export type Harness = 'agent-tavik' | 'vantrel' | 'antigravity' | 'claude'

/** Work that outside agents have handed to agents of this computer. It ends, and is forgotten, when its person leaves. */
export interface SessionOperations {
  /** In one folder, or all. */
  listSessions(options?: { readonly workspaceId?: string }): Promise<readonly HostSessionSummary[]>
  /** Unknown ids are left out. */
  getSessions(ids: readonly string[]): Promise<readonly HostSessionSummary[]>
  /** With a prompt the agent begins at once. */
  createSession(request: NewSession): Promise<HostSessionSummary>
  /** `steer` speaks into the running answer; `queue` waits for its end. */
  sendSessionMessage(request: {
    readonly sessionId: string
    readonly message: string
    readonly mode: MessageMode
  }): Promise<{ readonly ok: boolean; readonly mode: MessageMode }>
  waitForSessions(request: {
    readonly sessionIds: readonly string[]
    readonly until: 'anySettled' | 'allSettled'
    readonly timeoutMs: number
  }): Promise<{ readonly timedOut: boolean; readonly sessions: readonly HostSessionSummary[] }>
  listSessionMessages(request: {
    readonly sessionId: string
    readonly afterIndex: number
    readonly limit: number
  }): Promise<{ readonly messages: readonly HostSessionMessage[]; readonly nextAfterIndex: number | null }>
  cancelSessions(ids: readonly string[]): Promise<{ readonly cancelledIds: readonly string[] }>
}

export interface NewSession extends HostPlacement {
  readonly harness: Harness
  readonly workspacePath?: string
  readonly title?: string
  readonly prompt?: string
  readonly model?: string
}

export type MessageMode = 'steer' | 'queue'
type SessionStatus = 'running' | 'idle' | 'completed' | 'stopped' | 'failed'

export interface HostSessionSummary {
  readonly id: string
  readonly harness: Harness
  readonly title: string
  readonly status: SessionStatus
  readonly workspacePath: string
  readonly updatedAtMs: number
}

export interface HostSessionMessage {
  /** From 0. */
  readonly index: number
  readonly role: 'user' | 'assistant'
  readonly text: string
  readonly createdAtMs: number
}

export interface HostSession extends Pick<HostSessionSummary, 'id' | 'harness' | 'title' | 'workspacePath'> {
  readonly model?: string
  readonly placement: HostPlacement
}

interface SessionRecord extends HostSession {
  readonly messages: HostSessionMessage[]
  /** How the last run ended. */
  outcome: Exclude<SessionStatus, 'running'>
  /** Prompts without an answer. As long as there are some, the session runs. */
  open: number
  /** Ends when all prompts so far are answered. */
  answered: Promise<void>
  /** Stops them. */
  stopping: AbortController
  updatedAtMs: number
}

const shortestWaitMs = 50
const longestWaitMs = 50_000
const lookEveryMs = 40

export function sessionOperations(
  runners: Readonly<Record<Harness, SessionRunner>>,
  activeFolder: () => string,
): SessionOperations {
  // The second function cancels each session of the map it is given, so no run goes on for a
  // person who has left.
  const sessions = personal(
    () => new Map<string, SessionRecord>(),
    (left) => left.forEach(cancel),
  )
  // Keeps the order of the ids and skips the unknown ones, because an empty list vanishes in
  // `flatMap`.
  const known = (ids: readonly string[]) => ids.flatMap((id) => sessions().get(id) ?? [])

  return {
    async listSessions({ workspaceId } = {}) {
      // Sessions store resolved folders, so the filter is resolved too: `/work/app/` then finds
      // `/work/app`.
      const folder = workspaceId && path.resolve(workspaceId)
      return [...sessions().values()].filter((session) => !folder || session.workspacePath === folder).map(summaryOf)
    },

    getSessions: async (ids) => known(ids).map(summaryOf),

    // Whatever isn't named here is gathered in `placement` and travels to the runner as one piece.
    async createSession({ harness, model, prompt, title, workspacePath = '', ...placement }) {
      const session: SessionRecord = {
        id: `hses_${randomUUID().slice(0, 12)}`,
        harness,
        title: title?.trim() || `${harness} session`,
        workspacePath: path.resolve(activeFolder(), workspacePath),
        model: model?.trim() || (harness === 'agent-tavik' ? AGENT_TAVIK_MODEL_OPTION_ID : undefined),
        placement,
        messages: [],
        outcome: 'idle',
        open: 0,
        answered: Promise.resolve(),
        stopping: new AbortController(),
        updatedAtMs: Date.now(),
      }
      sessions().set(session.id, session)
      // `ask` raises `open` before it returns, so the summary below already says `running`. A
      // prompt of blanks alone leaves the session idle.
      if (prompt?.trim()) ask(session, runners[harness], prompt.trim())
      return summaryOf(session)
    },

    async sendSessionMessage({ sessionId, message, mode }) {
      const session = sessions().get(sessionId)
      if (!session) return { ok: false, mode }
      const runner = runners[session.harness]
      // An idle session is never steered, as there is no answer to speak into. If the runner can't
      // take the message yet, it isn't lost but becomes a prompt of its own.
      const isTold = mode === 'steer' && session.open > 0 && (await runner.steer(session, message))
      // A steered message gets no separate answer, so it is recorded without raising `open`.
      if (isTold) addMessage(session, 'user', message)
      else ask(session, runner, message)
      return { ok: true, mode }
    },

    async waitForSessions({ sessionIds, until, timeoutMs }) {
      const deadline = Date.now() + Math.min(Math.max(timeoutMs, shortestWaitMs), longestWaitMs)
      // An unknown id counts as settled; otherwise a forgotten session would hold up its waiter
      // until the deadline.
      const isSettled = (id: string) => !sessions().get(id)?.open
      // With no ids at all, `every` is true at once, while `some` stays false until the deadline.
      const isOver = () => (until === 'anySettled' ? sessionIds.some(isSettled) : sessionIds.every(isSettled))
      while (!isOver() && Date.now() < deadline) await wait(lookEveryMs)
      // Looks once more, so a session that settled during the last pause isn't reported as timed
      // out.
      return { timedOut: !isOver(), sessions: known(sessionIds).map(summaryOf) }
    },

    async listSessionMessages({ sessionId, afterIndex, limit }) {
      const later =
        sessions()
          .get(sessionId)
          ?.messages.slice(afterIndex + 1) ?? []
      const messages = later.slice(0, limit)
      // With 120 messages and a limit of 50 the pages end at 49 and 99, and the third gives null.
      // When exactly `limit` messages are left, nothing follows, so that is null too.
      return { messages, nextAfterIndex: later.length > limit ? (messages.at(-1)?.index ?? null) : null }
    },

    async cancelSessions(ids) {
      const cancelled = known(ids)
      cancelled.forEach(cancel)
      return { cancelledIds: cancelled.map(({ id }) => id) }
    },
  }
}

const summaryOf = ({
  id,
  harness,
  title,
  open,
  outcome,
  workspacePath,
  updatedAtMs,
}: SessionRecord): HostSessionSummary => ({
  id,
  harness,
  title,
  status: open > 0 ? 'running' : outcome,
  workspacePath,
  updatedAtMs,
})

/** One prompt after the other: an agent would take a second one for a remark on the first. */
function ask(session: SessionRecord, runner: SessionRunner, prompt: string): void {
  // Taken now and not when the run begins: `cancel` puts a new controller in place, and a prompt
  // still waiting its turn must see the abort meant for it.
  const { signal } = session.stopping
  addMessage(session, 'user', prompt)
  session.open++
  session.answered = session.answered.then(async () => {
    if (signal.aborted) return
    // A rejection becomes a failed answer. Left alone it would reject the chain, and no later
    // prompt of this session would run.
    const { status, text } = await runner
      .run(session, prompt, signal)
      .catch((error) => ({ status: 'failed', text: messageOf(error) }) as const)
    addMessage(session, 'assistant', text)
    // What a stopped agent still said is kept, but the count isn't touched: `cancel` has set it to
    // 0, and lowering it would give -1 or swallow a newer prompt.
    if (signal.aborted) return
    session.open--
    session.outcome = status
  })
}

function cancel(session: SessionRecord): void {
  session.stopping.abort()
  // An aborted controller can't be used again, so later prompts need a fresh one. `answered` stays
  // as it is, so they still wait until the aborted run has returned.
  session.stopping = new AbortController()
  session.open = 0
  session.outcome = 'stopped'
  session.updatedAtMs = Date.now()
}

function addMessage(session: SessionRecord, role: HostSessionMessage['role'], text: string): void {
  session.updatedAtMs = Date.now()
  // The index is the position in the list. Paging slices by it, so messages may only be appended,
  // never removed or reordered.
  session.messages.push({ index: session.messages.length, role, text, createdAtMs: session.updatedAtMs })
}
