/*
 * Keeps the runs of delegated agents: their records, their queue of turns and the cards on which
 * they wait for the person. An agent begins a run, does its work inside `turn` and reports through
 * `step`, `change` and the two asking methods; each replaces the record and tells the host. The
 * other side works through `adapter`, which finds runs and cards by id. Turns of one run follow
 * each other, and all ways of ending meet in `end`, which closes open cards before it tells the
 * final status.
 */
import { randomUUID } from 'node:crypto'
import { closeRunningThoughts } from '#shared/contracts/activity-timeline.ts'
import type { SubagentActivityDelta, SubagentRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import { applySubagentActivityDelta } from '#shared/contracts/subagent-timeline.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { personal } from '../base/person.ts'
import type { EngineHostEvent } from '../host/ipc/host-event.ts'
import type { DelegateHost } from './host.ts'
import type {
  DelegateKind,
  DelegateRun,
  DelegateRunStart,
  DelegateRuns,
  PermissionAnswer,
  PermissionCard,
  QuestionAnswer,
  QuestionCard,
  RunEnd,
} from './runs.ts'
import type { ExternalSubagentAdapter, OperationResult } from './subagent-adapter.ts'

export const createDelegateRuns = (kind: DelegateKind, host: DelegateHost): DelegateRuns => new Runs(kind, host)

interface Run extends DelegateRun {
  /**
   * Replaced by a new object at each change, never altered in place, so a record that was handed
   * out stays as it was.
   */
  record: SubagentState
  /** Those that have begun or wait for their time, oldest first. */
  readonly turns: Set<AbortController>
  /** Settles when the youngest turn is over. */
  lastTurn: Promise<void>
  readonly permissions: Cards<PermissionAnswer>
  readonly questions: Cards<QuestionAnswer>
}

/** What the person is asked, by the id of the request. Called without an answer when nobody waits for one any more. */
type Cards<Answer> = Map<string, (answer?: Answer) => void>

class Runs implements DelegateRuns {
  readonly #kind: DelegateKind
  readonly #host: DelegateHost
  /**
   * Holds the runs of the person who is here. When they leave, `#stopAll` ends what still runs.
   */
  readonly #runs = personal(
    () => new Map<string, Run>(),
    (runs) => this.#stopAll(runs),
  )
  /** Also those of people who have left. Their work still comes to its end, and nobody hears of it. */
  readonly #known = new WeakMap<DelegateRun, Run>()
  /**
   * Never set back. From then on each new turn is stopped before its work begins.
   */
  #isClosed = false

  constructor(kind: DelegateKind, host: DelegateHost) {
    this.#kind = kind
    this.#host = host
  }

  get active(): number {
    return [...this.#runs().values()].filter(isRunning).length
  }

  get(id: string): Run | undefined {
    return this.#runs().get(id.trim())
  }

  /**
   * Records a run as running although no turn exists yet; the agent calls `turn` afterwards. The
   * spawn event, if there is one, precedes the first update.
   */
  begin({ conversationId = '', description, directory, parentSessionId, prompt, worktreePath }: DelegateRunStart): Run {
    const { agent, idPrefix, runtime, starting } = this.#kind
    const task = { parentSessionId, agent, description, prompt, directory, status: 'running' as const }
    const record: SubagentState = {
      id: newId(idPrefix),
      ...task,
      title: description,
      startedAtMs: Date.now(),
      endedAtMs: null,
      toolCount: 0,
      currentAction: starting,
      waitingPermission: false,
      reply: '',
      errorText: '',
      activity: [],
      runtime,
      ...(worktreePath && { worktreePath }),
    }
    const { id } = record
    // The conversation of the parent session comes first. The given one is used only if there is
    // no such session or the host knows no conversation for it.
    const conversation = (parentSessionId && this.#host.conversationOf(parentSessionId)) || conversationId.trim()
    const run: Run = {
      id,
      conversationId: conversation,
      record,
      turns: new Set(),
      lastTurn: Promise.resolve(),
      permissions: new Map(),
      questions: new Map(),
    }
    // Must come before the first event, since `#tell` is silent about runs that aren't in this
    // map.
    this.#runs().set(id, run)
    // The run is its own key: the agent holds it as a plain `DelegateRun`, and `#whole` finds the
    // full one even when the map above no longer has it.
    this.#known.set(run, run)
    // Outside a turn a new row would begin a reply that never ends.
    if (conversation && this.#host.isTurnActive(conversation)) {
      const ticket = this.#host.nextTicket()
      this.#tell(run, { kind: 'subagent_spawned', ticket, id, ...task, conversationId: conversation })
    }
    this.#tellRecord(run)
    return run
  }

  /**
   * Queues work behind the earlier turns of the run and resolves when it is over or was skipped.
   * It doesn't reject when the work fails; the failure becomes the end of the run.
   */
  async turn(of: DelegateRun, work: (signal: AbortSignal) => Promise<RunEnd>, signal?: AbortSignal): Promise<void> {
    const run = this.#whole(of)
    const turn = new AbortController()
    const over = Promise.withResolvers<void>()
    // Reading and replacing `lastTurn` happens without an await in between, so two turns begun
    // together still form a chain: the second waits for the first, a third for the second.
    const before = run.lastTurn
    run.lastTurn = over.promise
    run.turns.add(turn)
    const stop = () => this.#stopTurn(run, turn)
    signal?.addEventListener('abort', stop, { once: true })
    // Done before waiting, so that a run at rest shows at once that it goes on. It also lets a
    // stop that comes now end it properly, as `#stopTurn` ends only what is running.
    this.#goOn(run)
    // A signal that is already aborted fires no event any more, so it has to be looked at here.
    if (signal?.aborted || this.#isClosed || !this.#isHere(run)) stop()

    await before
    if (!turn.signal.aborted) {
      // The turn before has meanwhile set its own end, so the run has to be resumed again.
      this.#goOn(run)
      // `Promise.try` also catches what `work` throws before its first await. As `failure` turns
      // errors into an end, the turns behind this one still get their time.
      const end = await Promise.try(work, turn.signal).catch(failure)
      // Whoever stopped the turn has already settled the status; a late result must not overwrite
      // it.
      if (!turn.signal.aborted) this.end(run, end)
    }
    signal?.removeEventListener('abort', stop)
    // Removed before `over` resolves, because `awaitIdle` wakes up then and looks at the size of
    // this set.
    run.turns.delete(turn)
    over.resolve()
  }

  step(of: DelegateRun, delta: SubagentActivityDelta): void {
    const run = this.#whole(of)
    run.record = applySubagentActivityDelta(run.record, delta, Date.now())
    this.#tell(run, { kind: 'subagent_activity', subagentId: run.id, delta })
    // Mere text is fully told by the activity event; other steps may change the count, the action
    // or the status and need an update too.
    if (!mereText.includes(delta.kind)) this.#tellRecord(run)
  }

  change(of: DelegateRun, fields: Partial<SubagentRecord>): void {
    const run = this.#whole(of)
    run.record = { ...run.record, ...fields }
    this.#tellRecord(run)
  }

  end(of: DelegateRun, { error, status }: RunEnd): void {
    const run = this.#whole(of)
    // Closing removes the card from its map, hence the copies. Cards come first because closing
    // one changes `currentAction`, and the final status should be told last.
    for (const close of [...run.permissions.values(), ...run.questions.values()]) close()
    if (status !== 'completed') run.record = cutOffThoughts(run.record)
    this.step(run, { kind: 'status', status, ...(error && { errorText: error }) })
  }

  askPermission(of: DelegateRun, card: PermissionCard, signal?: AbortSignal) {
    const run = this.#whole(of)
    return this.#ask(run, run.permissions, signal, {
      idPrefix: this.#kind.requestPrefix,
      open: (request) => this.#tell(run, { kind: 'permission_asked', ...request, ...card }),
      // The event needs a reply, so a card that was withdrawn is told as `reject`, while the agent
      // itself gets undefined.
      close: ({ id, ...place }, answer) =>
        this.#tell(run, { kind: 'permission_replied', id, ...place, reply: answer?.reply ?? 'reject' }),
    })
  }

  askQuestion(of: DelegateRun, card: QuestionCard, signal?: AbortSignal) {
    const run = this.#whole(of)
    return this.#ask(run, run.questions, signal, {
      idPrefix: `${this.#kind.requestPrefix}q_`,
      open: (request) => this.#tell(run, { kind: 'question_asked', ...request, ...card }),
      close: (request, answer) =>
        this.#tell(run, { kind: 'question_resolved', ...request, status: answer ? 'replied' : 'cancelled' }),
    })
  }

  adapter(sendMessage: (run: DelegateRun, text: string) => Promise<OperationResult>): ExternalSubagentAdapter {
    const { agent } = this.#kind
    const unknown = `Unknown ${agent.charAt(0).toUpperCase()}${agent.slice(1)} delegate subagent`
    const known = async (id: string, act: (run: Run) => OperationResult | Promise<OperationResult>) => {
      const run = this.get(id)
      return run ? act(run) : { ok: false, error: `${unknown}: ${id}` }
    }
    // Request ids don't name their run, so the cards of all present runs are searched. The result
    // is false if nobody waits for that id any more.
    const answer = async <Answer>(cardsOf: (run: Run) => Cards<Answer>, requestId: string, answer?: Answer) => {
      const id = requestId.trim()
      const close = [...this.#runs().values()].map((run) => cardsOf(run).get(id)).find(Boolean)
      close?.(answer)
      return close !== undefined
    }
    const permissions = (run: Run) => run.permissions
    const questions = (run: Run) => run.questions
    return {
      idPrefix: this.#kind.idPrefix,
      listForConversation: async (conversationId) => {
        // An empty conversation filters nothing and lists all runs, oldest first.
        const wanted = conversationId.trim()
        const runs = [...this.#runs().values()].filter((run) => !wanted || run.conversationId === wanted)
        return runs.map(({ record }) => record).sort((a, b) => a.startedAtMs - b.startedAtMs)
      },
      getDetail: async (id) => this.get(id)?.record ?? null,
      stop: (id) =>
        known(id, (run) => {
          // Also `ok` for a run that has already ended; its status is left alone.
          this.#stop(run)
          return { ok: true }
        }),
      sendMessage: (id, given) =>
        known(id, async (run) => {
          const text = given.trim()
          if (!text) return { ok: false, error: 'Message is required.' }
          // Noted before sending, since sending may itself start a turn and set the run to
          // running.
          const isAtRest = !isRunning(run)
          const outcome = await sendMessage(run, text)
          // In the middle of an answer it would part that, and whoever has given the task would get only the rest.
          if (outcome.ok && isAtRest) this.step(run, { kind: 'told', text })
          return outcome
        }),
      awaitIdle: async (id) => {
        const run = this.get(id)
        // Looks again after each wait: a turn may have been added meanwhile, and `lastTurn` is
        // then another promise.
        while (run && run.turns.size > 0) await run.lastTurn
      },
      replyPermission: (requestId, reply, _, message) => answer(permissions, requestId, { reply, message }),
      replyQuestion: (formId, answers) => answer(questions, formId, answers),
      cancelQuestion: (formId) => answer(questions, formId),
      close: () => this.close(),
    }
  }

  /**
   * The flag is set first, so that no turn can begin while the others end. Resolves when the work
   * of stopped turns has really finished, which depends on the work heeding its signal.
   */
  async close(): Promise<void> {
    this.#isClosed = true
    const runs = this.#runs()
    this.#stopAll(runs)
    await Promise.all([...runs.values()].map(({ lastTurn }) => lastTurn))
  }

  #stopAll(runs: ReadonlyMap<string, Run>): void {
    for (const run of runs.values()) this.#stop(run)
  }

  /** What has ended by itself stays as it ended. */
  #stop(run: Run): void {
    for (const turn of [...run.turns]) this.#stopTurn(run, turn)
    // A run that has begun but has no turn yet isn't reached by the loop and is ended here.
    if (isRunning(run)) this.end(run, { status: 'stopped' })
  }

  #stopTurn(run: Run, turn: AbortController): void {
    if (turn.signal.aborted) return
    turn.abort()
    // Stopping one of several turns leaves the run going for the others. With two turns, aborting
    // the first keeps it running and aborting the second ends it.
    const goesOn = [...run.turns].some(({ signal }) => !signal.aborted)
    if (!goesOn && isRunning(run)) this.end(run, { status: 'stopped' })
  }

  #goOn(run: Run): void {
    if (isRunning(run)) return
    // The old error has to go before the status is told, or the resumed run would still show it.
    run.record = { ...run.record, errorText: '', currentAction: this.#kind.resuming }
    this.step(run, { kind: 'status', status: 'running' })
  }

  /**
   * Opens a card and waits for whichever comes first: an answer, the withdrawal by the signal or
   * the end of the run. The latter two give undefined. `tell` holds what differs between
   * permissions and questions.
   */
  #ask<Answer>(
    run: Run,
    cards: Cards<Answer>,
    signal: AbortSignal | undefined,
    tell: {
      readonly idPrefix: string
      readonly open: (request: Request) => void
      readonly close: (request: Request, answer?: Answer) => void
    },
  ): Promise<Answer | undefined> {
    if (signal?.aborted || !isRunning(run)) return Promise.resolve(undefined)
    const request: Request = {
      id: newId(tell.idPrefix),
      sessionId: run.record.parentSessionId || run.id,
      ...conversationOf(run),
    }
    const { promise, resolve } = Promise.withResolvers<Answer | undefined>()
    // Passed as the listener in place of `close`, which would take the abort event for an answer.
    const withdraw = () => close()
    const close = (answer?: Answer) => {
      // Answer, abort and end of run may all arrive; the one that removes the card wins and the
      // others do nothing.
      if (!cards.delete(request.id)) return
      signal?.removeEventListener('abort', withdraw)
      tell.close(request, answer)
      this.change(run, waitsFor(run))
      resolve(answer)
    }
    // Stored before it is told, so that a reply given during the event finds it and `waitsFor`
    // counts it.
    cards.set(request.id, close)
    signal?.addEventListener('abort', withdraw, { once: true })
    tell.open(request)
    this.change(run, waitsFor(run))
    return promise
  }

  #tellRecord(run: Run): void {
    // The timeline is left out, as its steps have already been told one by one.
    const { activity: _, ...subagent } = run.record
    this.#tell(run, { kind: 'subagent_update', subagent, ...conversationOf(run) })
  }

  #tell(run: Run, event: EngineHostEvent): void {
    // The record goes on changing for a person who has left, but no event is sent.
    if (this.#isHere(run)) this.#host.emit(event)
  }

  #isHere(run: Run): boolean {
    return this.#runs().has(run.id)
  }

  /**
   * Finds the run by the object itself and not by its id, so a copy of a run is refused with an
   * error.
   */
  #whole(run: DelegateRun): Run {
    const known = this.#known.get(run)
    if (!known) throw new Error(`There is no run ${run.id}.`)
    return known
  }
}

/** A question is no request for approval. */
function waitsFor({ permissions, questions }: Run) {
  // Permissions take precedence: with one permission and one question open, the run waits for
  // approval.
  if (permissions.size > 0) return { waitingPermission: true, currentAction: 'Waiting for approval' }
  return { waitingPermission: false, currentAction: questions.size > 0 ? 'Waiting for an answer' : 'Working…' }
}

interface Request {
  readonly id: string
  readonly sessionId: string
  readonly conversationId?: string
}

const mereText: readonly SubagentActivityDelta['kind'][] = ['thought', 'reply', 'output']

/**
 * Without a conversation this gives an empty text, and spreading that adds no field to the event.
 */
const conversationOf = ({ conversationId }: DelegateRun) => conversationId && { conversationId }

const isRunning = ({ record }: DelegateRun) => record.status === 'running'

/**
 * Takes the first 12 of the 32 hex digits of a UUID: `3f2a91c4-7b6e-…` with the prefix `ext_a_`
 * becomes `ext_a_3f2a91c47b6e`.
 */
const newId = (prefix: string) => `${prefix}${randomUUID().replaceAll('-', '').slice(0, 12)}`

const failure = (error: unknown): RunEnd => ({ status: 'failed', error: messageOf(error) })

/** Who reads a thought later should know that it isn't whole. */
function cutOffThoughts(record: SubagentState): SubagentState {
  // Comes before the thoughts are closed, because the open ones are recognized by `running`.
  const cutOff = record.activity.map((item) => {
    if (item.kind !== 'thought' || !item.running) return item
    const { text = '' } = item
    // "Now" becomes "Now [incomplete]"; an empty text or one that ends in white space gets no
    // further space.
    return { ...item, text: `${text}${text === '' || /\s$/.test(text) ? '' : ' '}[incomplete]` }
  })
  return { ...record, activity: closeRunningThoughts(cutOff, Date.now()) }
}
