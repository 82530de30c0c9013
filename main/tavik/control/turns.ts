/*
 * Runs turns for programs and records what is typed in the window, both in one book of
 * conversations. `runTurn` opens a record, waits in the queue and passes the prompt to the engine,
 * a command or another coding agent. The engine's events come back through `onEngineEvent`, and
 * `ended` completes the turn. Between start and end the caller's answer lies in the waiting map;
 * `#complete` and `#giveUp` both take it from there, so what follows an `await` has to reckon with
 * the entry being gone.
 */
import path from 'node:path'
import {
  type DelegateId,
  type DirectDelegateRequest,
  parseDelegateSlashCommand,
} from '#shared/commands/delegate-command.ts'
import { parseTBenchCommand } from '#shared/commands/tbench-command.ts'
import { textOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { redactCloudTunnelInvites } from '#shared/net/cloud-invite.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { personal, untilLeft } from '../../base/person.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import type { Delegations, SessionOptions, Steering } from './operations.ts'
import type {
  AgentTavikSessionSummary,
  AgentTavikStreamEvent,
  AgentTavikTurnRequest,
  AgentTavikTurnResult,
} from './records.ts'
import { defaultTitle, newConversationId, SessionBook, sessionTitleFromText } from './session-book.ts'
import {
  type AgentTavikSessionRecord,
  addPrompt,
  draftOf,
  endTurn,
  noteEngineEvent,
  summaryOf,
} from './session-record.ts'
import { Subscribers } from './subscribers.ts'
import { TurnQueue } from './turn-queue.ts'
import type { AgentTavikUiBridge } from './ui-bridge.ts'

/** The conversation of prompts that belong to none. */
const unnamedConversation = '__desktop_default__'

/**
 * Used where the engine isn't asked. Its null `sessionId` leaves the one that the record already
 * has.
 */
const unknownLedger = { epochLedgerXml: null, ledger: null, sessionId: null }

interface TurnNeighbours {
  readonly engine: VantrelEngine
  readonly ui: AgentTavikUiBridge
  readonly delegations: Pick<Delegations, 'delegate' | 'enabledTargets'>
}

type DirectDelegation = Extract<DirectDelegateRequest, { kind: 'direct' }>

type Answer = (result: AgentTavikTurnResult) => void

/** Follows all turns of Agent Tavik, and has it do turns for programs. */
export class TavikTurns {
  /**
   * Called at each use and not kept, so the neighbours are always those of the moment.
   */
  readonly #current: () => TurnNeighbours
  readonly #state = personal(() => ({
    subscribers: new Subscribers(),
    queue: new TurnQueue(),
    /** Who waits for the end of a conversation's turn. The queue lets no more than one begin. */
    waiting: new Map<string, Answer>(),
    book: new SessionBook({
      // The book takes these functions out of their object before it calls them, so they must not
      // depend on a `this` of that object. Arrow functions keep the one of `TavikTurns`.
      sessionOf: (id) => this.#current().engine.resolveSessionIdForConversation(id),
      selectedModel: () => this.#current().ui.getSelectedModel(),
      activeFolder: () => this.#current().ui.getActiveCwd(),
    }),
  }))

  constructor(current: () => TurnNeighbours) {
    this.#current = current
  }

  get book(): SessionBook {
    return this.#state().book
  }

  get #subscribers(): Subscribers {
    return this.#state().subscribers
  }

  get #waiting(): Map<string, Answer> {
    return this.#state().waiting
  }

  /**
   * The waiting answers are dropped, not called. A caller's own signal or time limit still answers
   * it, since `#giveUp` holds the answer itself.
   */
  close(): void {
    this.#waiting.clear()
    this.#subscribers.clear()
  }

  subscribe(conversationId: string, listener: (event: AgentTavikStreamEvent) => void): () => void {
    return this.#subscribers.add(conversationId, listener)
  }

  /** What the person says in the window. */
  recordUiSubmission(said: {
    readonly conversationId: string
    readonly text: string
    readonly model?: string
    readonly steers: boolean
  }): void {
    const { engine, ui } = this.#current()
    // A blank id falls to the conversation open in the window, and then to the shared one for
    // prompts without any.
    const id = said.conversationId.trim() || engine.getActiveConversationId() || unnamedConversation
    // Comes first because the title, the stored message and the event for subscribers are all made
    // from this text.
    const text = redactCloudTunnelInvites(said.text)
    // `ensure` takes over each title that isn't blank, so the conversation is named after the
    // latest thing said in it.
    const record = this.book.ensure(id, {
      origin: 'ui',
      model: said.model,
      cwd: ui.getActiveCwd(),
      title: sessionTitleFromText(text, `Chat ${id.slice(0, 8)}`),
    })
    this.#addPrompt(record, text, said.steers ? 'steer' : 'ui')
  }

  async createSession({ id, syncUi, viaApi, ...options }: SessionOptions): Promise<AgentTavikSessionSummary> {
    const { engine, ui } = this.#current()
    const conversationId = id?.trim() || newConversationId()
    const cwd = namedFolder(options)
    // Has to come before the move, or a conversation of another account would get a new folder
    // before the refusal. A missing id passes, as the new one belongs to nobody yet.
    await this.#checkWhose(id)
    if (cwd) engine.moveConversation(conversationId, cwd)
    const record = await this.#openRecord(conversationId, {
      ...options,
      cwd,
      model: options.model?.trim() || AGENT_TAVIK_MODEL_OPTION_ID,
      viaApi,
      title: options.title?.trim() || defaultTitle(conversationId),
    })
    if (syncUi) {
      ui.setSelectedModel(record.model)
      ui.selectConversationInUi(conversationId)
    }
    return summaryOf(record)
  }

  /** Fails without a prompt. Turns of one conversation come one after the other: the engine would make one of them. */
  async runTurn(request: AgentTavikTurnRequest & { readonly viaApi?: boolean }): Promise<AgentTavikTurnResult> {
    const prompt = request.prompt.trim()
    if (!prompt) throw new Error('Agent Tavik prompt must be non-empty.')
    const { onEvent, signal, timeoutMs = 0 } = request
    // Taken before the first `await`, so it stands for the person who was here when the turn was
    // asked for.
    const left = untilLeft()
    const id = request.conversationId?.trim() || newConversationId()
    await this.#checkWhose(request.conversationId)
    left.throwIfAborted()
    // No folder is given yet: earlier turns of this conversation may still be at work, and
    // `#begin` settles the folder when this one's time has come.
    const record = await this.#openRecord(id, {
      model: request.model?.trim() || AGENT_TAVIK_MODEL_OPTION_ID,
      viaApi: request.viaApi,
      title: request.title?.trim() || sessionTitleFromText(prompt, defaultTitle(id)),
    })
    // Listens by conversation and from before the queue, so the caller also hears of turns that
    // are still ahead of its own.
    const stopListening = onEvent && this.subscribe(id, onEvent)
    const { promise: result, resolve, reject } = Promise.withResolvers<AgentTavikTurnResult>()
    // Without a positive `timeoutMs` there is no time limit. The clock starts here, so waiting in
    // the queue counts: of 5000 ms, 3000 spent in the queue leave 2000 for the turn.
    const ends = [left, signal, timeoutMs > 0 ? AbortSignal.timeout(timeoutMs) : undefined]
    const over = AbortSignal.any(ends.filter((end) => end !== undefined))
    const startedAt = performance.now()
    // More than one signal may have fired by now, so the order decides: the person's leaving goes
    // before the caller's, and the time limit is what remains.
    const giveUp = () => {
      const reason = left.aborted
        ? { ending: 'interrupted', errorText: 'The person at the computer has left.' }
        : signal?.aborted
          ? { ending: 'interrupted', errorText: 'Nobody waits for the answer any more.' }
          : { ending: 'timed_out', errorText: `Turn timed out after ${timeoutMs}ms` }
      const durationMs = Math.round(performance.now() - startedAt)
      this.#giveUp(record, resolve, { ...reason, durationMs }).catch(reject)
    }
    over.addEventListener('abort', giveUp)
    // A signal that was aborted before the listener was added fires no event any more, so this
    // case has to be called by hand.
    if (over.aborted) giveUp()
    this.#state()
      .queue.run(id, async () => {
        // Prompts typed in the window don't pass through this queue, so the engine itself has to
        // be waited for as well.
        await this.#current().engine.waitForIdle(id)
        // `#begin` never resolves, it can only throw. The race therefore ends with `result`, and
        // that lets the next turn in the queue start. A turn given up while it waited is skipped.
        if (!over.aborted) await Promise.race([this.#begin(record, { ...request, prompt }, resolve), result])
      })
      .catch(reject)
    return result.finally(() => {
      stopListening?.()
      over.removeEventListener('abort', giveUp)
    })
  }

  async steer({ conversationId, message, model, syncUi }: Steering) {
    const text = message.trim()
    if (!text) return { ok: false, conversationId: '' }
    const { engine } = this.#current()
    const active = conversationId?.trim() || engine.getActiveConversationId()
    // With neither a given nor an open conversation, the one most recently added to the book is
    // steered, and only an empty book leads to a new id.
    const id = active || this.book.newest()?.id || newConversationId()
    await this.#checkWhose(id)
    const record = this.book.ensure(id, { origin: 'programmatic', model: model?.trim() || AGENT_TAVIK_MODEL_OPTION_ID })
    record.cwd = (await engine.findPlace(id)).folder || record.cwd
    // An explicit `false` keeps the prompt out of the window. Left out, the prompt is shown, and
    // whether the window goes there depends on its focus.
    if (syncUi !== false) this.#showPrompt(record, text, this.#isFollowed(syncUi))
    this.#addPrompt(record, text, 'steer')
    await engine.steer(text, { conversationId: id, model: record.model })
    return { ok: true, conversationId: id }
  }

  async interrupt(conversationId = '') {
    const { engine, ui } = this.#current()
    const id = conversationId.trim() || engine.getActiveConversationId()
    ui.interruptCommand(id)
    // An empty id becomes `undefined`, so the engine gets no id instead of a blank one.
    await engine.interrupt(id || undefined)
    return { ok: true as const, conversationId: id }
  }

  onEngineEvent(event: EngineHostEvent): void {
    // What ends with a person who leaves is nothing to the next one.
    if (event.kind === 'ready' || untilLeft().aborted) return
    // The origin counts only for a new record; `ensure` leaves that of a known one alone, so a
    // program's conversation stays `programmatic`.
    const record = this.book.ensure(this.#conversationOf(event), { origin: 'ui' })
    const atMs = Date.now()
    record.updatedAtMs = atMs
    // Noted before it is told, so a listener that reads the record finds the event already in it.
    // For `ended`, the raw event thus also comes before `turn_completed`.
    noteEngineEvent(record, event)
    this.#subscribers.tell({ type: 'engine_event', conversationId: record.id, event, atMs })
    if (event.kind === 'ended') {
      this.#complete(record, event).catch((error) => logNonFatalError('tavik-control', error, 'complete-turn'))
    }
  }

  /**
   * Goes from the surest to the vaguest: the conversation named in the event, the one whose
   * session it names, the one open in the window, and at last the shared one.
   */
  #conversationOf(event: EngineHostEvent): string {
    const named = 'conversationId' in event ? event.conversationId?.trim() : ''
    if (named) return named
    const sessionId = 'sessionId' in event ? event.sessionId?.trim() : ''
    const ofSession = sessionId ? this.book.find(sessionId)?.id : ''
    return ofSession || this.#current().engine.getActiveConversationId() || unnamedConversation
  }

  /** The agent would tell whoever is here now what others have said. */
  async #checkWhose(id = ''): Promise<void> {
    if (!id.trim() || !(await this.#current().engine.isSomebodyElses(id.trim()))) return
    throw new Error('This session began in another account. Log in there, or choose another id.')
  }

  async #openRecord(
    id: string,
    { viaApi, ...facts }: { model: string; cwd?: string; title: string; viaApi?: boolean },
  ): Promise<AgentTavikSessionRecord> {
    const left = untilLeft()
    // Only a conversation that comes through the API and isn't in the book needs the question to
    // the engine. If the engine knows a session for it, it existed before and isn't marked
    // `isOfApi`; with no session it is.
    const isKnown = this.book.has(id) || !viaApi
    const { sessionId } = isKnown ? {} : await this.#current().engine.getAgentTavikSymbolicLedger(id)
    // The person may have left during the question, and the record would then go into the next
    // one's book.
    left.throwIfAborted()
    const record = this.book.ensure(id, { ...facts, origin: 'programmatic' })
    if (!isKnown && !sessionId) record.isOfApi = true
    return record
  }

  /** `answer` hears how the turn has ended, also when it can't begin. */
  async #begin(record: AgentTavikSessionRecord, request: AgentTavikTurnRequest, answer: Answer): Promise<never> {
    const { delegations, engine, ui } = this.#current()
    const { bypassFastPath, executionCwd, executionHost, inferenceHost, prompt } = request
    const { id, model } = record
    const isHere = executionHost?.trim() === 'local'
    // `executionCwd` replaces `cwd` here only for the host `local`. For another host it goes to
    // `setExecutionTarget` below.
    const named = namedFolder(isHere && executionCwd ? { cwd: executionCwd } : request)
    // A folder named in this request wins, then the one where the conversation works, then the
    // window's.
    const cwd = named || (await engine.findPlace(id)).folder || ui.getActiveCwd()
    record.cwd = cwd
    // Has to be set before the hosts are reached. `#giveUp` knows a running turn by this entry and
    // removes it, and the check after the hosts relies on that.
    this.#waiting.set(id, answer)
    if (inferenceHost) await ui.hosts.setInferenceTarget(inferenceHost, id)
    // On this computer the prompt names the folder: that takes neither a question nor the window.
    if (executionHost) await ui.hosts.setExecutionTarget(executionHost, isHere ? '' : (executionCwd ?? cwd), id)
    // To reach a host takes its time, and meanwhile the caller may have gone.
    if (this.#waiting.get(id) !== answer) return new Promise(() => {})
    const syncUi = this.#isFollowed(request.syncUi)
    if (syncUi) ui.setSelectedModel(model)
    const bound = { conversationId: id, atMs: Date.now() }
    this.#showPrompt(record, prompt, syncUi)
    this.#subscribers.tell({ type: 'session_bound', ...bound, sessionId: record.sessionId, model, cwd, syncUi })
    this.#addPrompt(record, prompt, 'programmatic')
    // Drops what may be left of an earlier draft. The new one starts the clock for the message's
    // duration, which leaves out the time in the queue.
    record.draft = null
    draftOf(record)

    if (parseTBenchCommand(prompt)) {
      // A command that is taken stays open until its `ended` event or until the caller gives up.
      // One that is refused brings no such event, so it is completed here.
      const isTaken = ui.runCommand(prompt, id)
      if (!isTaken) await this.#complete(record, { ending: 'error', text: 'The agent is still at work.' })
      return new Promise(() => {})
    }
    const command = parseDelegateSlashCommand(prompt)
    if (command?.kind === 'direct') {
      // Gets the folder that was named, not the one worked out above, and leaves the rest to
      // `reachPlace`.
      await this.#complete(record, await this.#handOver(id, command, named))
      return new Promise(() => {})
    }
    // Only a target that is enabled gets the hint. It goes to the engine alone: the record and the
    // window have already got the prompt as it was written.
    const isMention = command?.kind === 'inline_mention' && delegations.enabledTargets().includes(command.delegateId)
    const text = isMention ? `${delegationHint(command.delegateId)}\n\n${prompt}` : prompt
    try {
      // `named` is `undefined` when the request has no folder, so the conversation isn't moved to
      // the window's folder just because that served as a fallback for the record.
      await engine.sendPrompt(text, { conversationId: id, model, cwd: named, isBehind: !syncUi, bypassFastPath })
    } catch (error) {
      // A prompt that can't be sent becomes a failed turn with the error's text, so the caller
      // gets a result and subscribers hear of the end.
      await this.#complete(record, { ending: 'error', text: messageOf(error) })
    }
    return new Promise(() => {})
  }

  /** Unless the caller says so, the window stays with whoever is typing there. */
  #isFollowed(syncUi?: boolean): boolean {
    // `??` keeps an explicit `false`. Only when nothing is said does the focus decide: a window in
    // use stays, one without focus follows.
    return syncUi ?? !this.#current().ui.hasFocus()
  }

  /** Has another coding agent do the whole turn. */
  async #handOver(id: string, request: DirectDelegation, folder?: string): Promise<Parameters<typeof endTurn>[1]> {
    const { delegateId: target, description, model, task, worktree } = request
    // Only an explicit `false` works in the folder itself; left out, it means `worktree_patch`.
    const mode = worktree === false ? 'in_place' : 'worktree_patch'
    const { delegations, engine } = this.#current()
    try {
      const cwd = await engine.reachPlace(id, folder)
      const outcome = await delegations.delegate({
        conversationId: id,
        target,
        description,
        prompt: task,
        mode,
        model,
        cwd,
      })
      return { ending: outcome.ok === true ? 'finished' : 'error', text: textOf(outcome.summaryText) ?? '' }
    } catch (error) {
      return { ending: 'error', text: messageOf(error) }
    }
  }

  #showPrompt({ cwd, id, model, title }: AgentTavikSessionRecord, text: string, focusConversation: boolean) {
    this.#current().ui.notifyProgrammaticPromptToUi({ conversationId: id, text, model, title, cwd, focusConversation })
  }

  #addPrompt(record: AgentTavikSessionRecord, text: string, source: 'ui' | 'steer' | 'programmatic'): void {
    addPrompt(record, text, source)
    const { id: conversationId, updatedAtMs: atMs } = record
    this.#subscribers.tell({ type: 'user_message', conversationId, atMs, text, source })
  }

  async #complete(record: AgentTavikSessionRecord, told: Parameters<typeof endTurn>[1]): Promise<void> {
    // This and the removal from the map happen before the first `await`. A time limit that runs
    // out during the question to the engine then no longer takes the turn for a running one, and
    // doesn't interrupt what follows. Turns from the window have no answer waiting and go the same
    // way.
    const end = endTurn(record, told)
    const answer = this.#waiting.get(record.id)
    this.#waiting.delete(record.id)
    const result = await this.#resultOf(record, end)
    // Told before the answer, because `runTurn` takes its listener away once the result is there.
    this.#subscribers.tell({ type: 'turn_completed', conversationId: record.id, result, atMs: Date.now() })
    answer?.(result)
  }

  /** The caller has gone, or its time is up, perhaps while other turns are still before this one. */
  async #giveUp(
    record: AgentTavikSessionRecord,
    answer: Answer,
    reason: Pick<AgentTavikTurnResult, 'ending' | 'errorText' | 'durationMs'>,
  ): Promise<void> {
    // Compares the answer itself, not just the key. While this turn is still in the queue, the
    // entry belongs to another turn, which must neither be stopped nor lend its draft to this
    // result.
    const isRunning = this.#waiting.get(record.id) === answer
    const { activities = [], reply = '', thought = '' } = (isRunning && record.draft) || {}
    if (isRunning) {
      // Removed before the interruption, so that the `ended` event it may bring finds no answer to
      // call.
      this.#waiting.delete(record.id)
      record.draft = null
      record.status = 'stopped'
      if (!untilLeft().aborted) {
        // Waited for before the answer, since the answer frees the queue: the next turn would
        // otherwise begin while this one is being stopped. A failure is only logged, so the caller
        // is answered all the same.
        await this.interrupt(record.id).catch((error) => logNonFatalError('tavik-control', error, 'stop-late-turn'))
      }
    }
    answer(await this.#resultOf(record, { ok: false, ...reason, reply, thought, activities }))
  }

  async #resultOf(record: AgentTavikSessionRecord, end: ReturnType<typeof endTurn>): Promise<AgentTavikTurnResult> {
    const { engine } = this.#current()
    // What ends with its person asks nothing of the next one's engine.
    const known = untilLeft().aborted ? unknownLedger : await engine.getAgentTavikSymbolicLedger(record.id)
    const { epochLedgerXml, ledger, sessionId } = known
    // The engine may have given the conversation a session during the turn; without one, the id
    // known so far stays.
    record.sessionId = sessionId ?? record.sessionId
    const fastPath = end.stats?.fastPath
    return {
      ...end,
      conversationId: record.id,
      sessionId: record.sessionId,
      model: record.model,
      cwd: record.cwd,
      ...(fastPath && { fastPath }),
      ledger,
      epochLedgerXml,
      diagnostics: engine.getHarnessDiagnostics(),
    }
  }
}

/** The conversation moves there. Without it, it works where it always has. */
const namedFolder = ({ cwd = '' }: { readonly cwd?: string }) => (cwd.trim() ? path.resolve(cwd.trim()) : undefined)

function delegationHint(target: DelegateId): string {
  const name = target === 'claude' ? '@claude' : '@agy'
  return `<delegation_hint>The user mentioned ${name} in this prompt. Invoke \`delegate_agent\` with \`target: "${target}"\` and \`mode: "worktree_patch"\` for the delegated subtask.</delegation_hint>`
}
