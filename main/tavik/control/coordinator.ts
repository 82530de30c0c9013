/*
 * Joins the control API to the parts of the program that do the work: conversations and turns go
 * to `TavikTurns`, models, hosts and the window to the UI bridge, and rules, delegation and
 * practice to modules of their own. What it decides itself is chiefly who may answer permissions
 * and questions, and when foreign text taints a conversation. It asks `#current` for its
 * neighbours at each call, so operations have to wait until the program stands. `#turns` holds the
 * records that many operations look up, and it has to be passed the engine's events and closed at
 * the end.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { VantrelEngine } from '../../engine/vantrel-engine.ts'
import type { Feature } from '../../host/feature.ts'
import type { EngineHostEvent } from '../../host/ipc/host-event.ts'
import * as rules from '../core/fastpath/admin.ts'
import type { FastPathMiningOptions } from '../core/fastpath/mine-rules.ts'
import type { FastPathRule } from '../core/fastpath/rule.ts'
import { addTaint, type ConversationTaint } from '../core/taint.ts'
import { controlUi, describeStatus } from './control-surface.ts'
import { quoteForeignText } from './interactions/apply-decision.ts'
import {
  type ForeignAnswer,
  goOnWithAnswer,
  resolveInteraction,
  synthesizeInteraction,
} from './interactions/interaction-desk.ts'
import type {
  ControlOperations,
  DelegationRequest,
  Delegations,
  InteractionAnswer,
  InteractionRequest,
  PermissionAnswer,
  Practice,
  SessionOptions,
  Steering,
  UiAction,
} from './operations.ts'
import type { AgentTavikSessionDetail, AgentTavikStreamEvent, AgentTavikTurnRequest } from './records.ts'
import { summaryOf } from './session-record.ts'
import { TavikTurns } from './turns.ts'
import type { AgentTavikUiBridge } from './ui-bridge.ts'

export interface ControlNeighbours {
  readonly engine: VantrelEngine
  readonly ui: AgentTavikUiBridge
  readonly fastPath: rules.FastPathOwner
  /** Of a session's whole conversation. */
  readonly taintOf: (sessionId: string) => Promise<ConversationTaint>
  readonly delegations: Delegations
  readonly practice: Practice
}

/**
 * Through this everything outside the window drives Agent Tavik: programs on this computer, agents from outside, answers
 * that come from the cloud.
 */
export class AgentTavikControlCoordinator implements Feature, ControlOperations {
  readonly #current: () => ControlNeighbours
  readonly #turns: TavikTurns

  /** `current` gives the neighbours once everything stands. */
  constructor(current: () => ControlNeighbours) {
    this.#current = current
    // Gets the function and not its result, as the neighbours need not exist yet when this
    // constructor runs.
    this.#turns = new TavikTurns(current)
  }

  onEngineEvent(event: EngineHostEvent): void {
    this.#turns.onEngineEvent(event)
  }

  close(): void {
    this.#turns.close()
  }

  /** False when the path isn't one of the control API. */
  handleHttpRequest = async (request: IncomingMessage, response: ServerResponse): Promise<boolean> => {
    // Loaded with the first request and kept by the module cache after that, so a start without
    // requests doesn't load the HTTP layer. As an arrow function the handler keeps `this` when it
    // is taken off the object and passed on.
    const { handleDesktopControlHttpRequest } = await import('./api/control-api.ts')
    return handleDesktopControlHttpRequest(this, request, response)
  }

  // The program

  getStatus(): JsonRecord {
    const { engine, ui } = this.#current()
    const activeTBenchContainers = this.listPracticeSessions().length
    return { ...describeStatus(engine, ui, this.#turns.book.size), activeTBenchContainers }
  }

  listModels() {
    return this.#current().ui.listModels()
  }

  uiControl(action: UiAction) {
    const { engine, ui } = this.#current()
    return controlUi(engine, ui, action)
  }

  getRoutingSnapshot(conversationId?: string) {
    return this.#current().ui.getRoutingSnapshot(conversationId)
  }

  listConnectedHosts({ force } = { force: false }): Promise<readonly JsonRecord[]> {
    return this.#current().ui.hosts.list({ force })
  }

  qualifyInferenceHost(host?: string) {
    return this.#current().ui.hosts.qualify(host)
  }

  /**
   * A getter, since a field would ask for the neighbours while the constructor runs.
   */
  get inferControl() {
    return this.#current().ui.inferControl
  }

  // Conversations

  /** Also takes the id of its session. */
  conversationOf(id = ''): string {
    // An id without a record comes back trimmed and not as an error, so a conversation that isn't
    // recorded here can still be named.
    return this.#turns.book.find(id.trim())?.id ?? id.trim()
  }

  listSessions() {
    return this.#turns.book.list()
  }

  createSession(options: SessionOptions) {
    return this.#turns.createSession(options)
  }

  async getSession(id: string): Promise<AgentTavikSessionDetail | null> {
    const record = this.#turns.book.find(id.trim())
    if (!record) return null
    // Asks with the record's own id, because `id` may be that of a session and the ledger is
    // looked up by conversation.
    const { epochLedgerXml, ledger, sessionId } = await this.getLedger(record.id)
    // What the engine says about the session wins, and the known id stays when it says nothing.
    // This changes the record itself, so it outlasts the call.
    record.sessionId = sessionId ?? record.sessionId
    // The lists are copied, so a turn that goes on doesn't add to an answer already given.
    return {
      ...summaryOf(record),
      messages: [...record.messages],
      pendingPermissions: [...record.pendingPermissions.values()],
      pendingQuestions: [...record.pendingQuestions.values()],
      ledger,
      epochLedgerXml,
    }
  }

  getLedger(id = '') {
    const { engine } = this.#current()
    // The named conversation comes first, then the one active in the engine, then the newest
    // recorded one. Without any of them the engine is asked with undefined.
    const shown = id.trim() || engine.getActiveConversationId() || this.#turns.book.newest()?.id
    return engine.getAgentTavikSymbolicLedger(shown)
  }

  subscribeSessionEvents(conversationId: string, listener: (event: AgentTavikStreamEvent) => void): () => void {
    return this.#turns.subscribe(conversationId, listener)
  }

  /** What the person says in the window. */
  recordUiSubmission(said: Parameters<TavikTurns['recordUiSubmission']>[0]): void {
    this.#turns.recordUiSubmission(said)
  }

  runTurn(request: AgentTavikTurnRequest & { readonly viaApi?: boolean }) {
    return this.#turns.runTurn(request)
  }

  steer(steering: Steering) {
    return this.#turns.steer(steering)
  }

  interrupt(conversationId?: string) {
    return this.#turns.interrupt(conversationId)
  }

  async replyPermission({ decision, id, message, sessionId }: PermissionAnswer): Promise<boolean> {
    // There may be no record for the request. Then only a refusal gets through, because
    // `#checkMayAnswer` throws without one.
    const record = this.#turns.book.findAsker(id)
    // Programs may always refuse, and for good they allow nothing.
    if (decision !== 'reject') await this.#checkMayAnswer(record)
    // `always` becomes `once` on its way to the engine, so the request at hand is allowed and
    // nothing is saved; `once` and `reject` pass unchanged.
    const reply = decision === 'always' ? 'once' : decision
    // Read only after the check, which waits: the request may have been settled meanwhile. A
    // session id given by the caller wins over the recorded one.
    const asked = record?.pendingPermissions.get(id)
    return this.#current().engine.replyPermission(id, reply, sessionId ?? asked?.sessionId, message)
  }

  /**
   * Questions have no counterpart to `reject`, which programs may send at any time, so here the
   * check comes before each answer.
   */
  async replyQuestion(
    id: string,
    answer: Parameters<VantrelEngine['replyQuestion']>[1],
    sessionId?: string,
  ): Promise<boolean> {
    const record = this.#turns.book.findAsker(id)
    await this.#checkMayAnswer(record)
    const asked = record?.pendingQuestions.get(id)
    return this.#current().engine.replyQuestion(id, answer, sessionId ?? asked?.sessionId)
  }

  /**
   * Any command that an agent runs can find its way here, unless the sandbox for commands keeps it from the key. So
   * programs speak for the person only with it, and only in what they have begun.
   */
  async #checkMayAnswer(record: { readonly isOfApi?: boolean } | undefined): Promise<void> {
    // Looked at first, so without the sandbox the error is the same whether the request exists or
    // not.
    if (!(await this.#current().ui.hasCommandSandbox())) {
      throw new Error('The person at this computer answers these requests.')
    }
    // A missing record fails here just like one that was begun in the window.
    if (!record?.isOfApi) throw new Error('Only requests of conversations that were begun here can be answered here.')
  }

  /** What an agent says into a conversation of another one: no order, and from then on a reason to be careful there. */
  async quoteForeignText(conversationId: string, text: string): Promise<string> {
    const { engine, taintOf } = this.#current()
    const sessionId = engine.resolveSessionIdForConversation(conversationId)
    // Awaited before the text is handed back, so no caller can put it into a turn while the
    // session still counts as untainted. Without a session there is nothing to mark yet, and the
    // text is quoted all the same.
    if (sessionId) addTaint(await taintOf(sessionId), 'interaction')
    return quoteForeignText(text).join('\n')
  }

  // What only a person can decide

  synthesizeInteraction(request: InteractionRequest) {
    // The turns aren't among the neighbours, so they are added here and in the two methods below.
    return synthesizeInteraction({ ...this.#current(), turns: this.#turns }, request)
  }

  resolveInteraction(answer: InteractionAnswer) {
    return resolveInteraction({ ...this.#current(), turns: this.#turns }, answer)
  }

  /** Runs a prompt that the cloud has made of somebody's answer. True when the turn came to its end. */
  goOnWithAnswer(answer: ForeignAnswer): Promise<boolean> {
    return goOnWithAnswer({ ...this.#current(), turns: this.#turns }, answer)
  }

  // Rules that answer without a model

  async listFastPathRules() {
    return rules.listFastPathRules(this.#current().fastPath)
  }

  /**
   * The rule is `unknown` because it comes from outside, and checking its form is left to the
   * rules module. `async` turns an error thrown there at once into a rejected promise, so callers
   * meet failures in one way.
   */
  async registerFastPathRule(rule: unknown) {
    return rules.registerFastPathRule(this.#current().fastPath, rule)
  }

  async updateFastPathRule(id: string, changes: Partial<Pick<FastPathRule, 'mode' | 'priority'>>) {
    return rules.updateFastPathRule(this.#current().fastPath, id, changes)
  }

  async removeFastPathRule(id: string) {
    return rules.removeFastPathRule(this.#current().fastPath, id)
  }

  testFastPathPrompt(test: rules.FastPathTest) {
    // The window's directory goes along separately, as a test need not name one.
    const { fastPath, ui } = this.#current()
    return rules.testFastPathPrompt(fastPath, ui.getActiveCwd(), test)
  }

  async getFastPathTelemetry() {
    return rules.getFastPathTelemetry(this.#current().fastPath)
  }

  async verifyFastPathRules() {
    return rules.verifyFastPathRules(this.#current().fastPath)
  }

  async mineFastPathCandidates(options: Pick<FastPathMiningOptions, 'minTtftMs' | 'minCount'>) {
    // The candidates come from prompts that recorded conversations have already had answered, so
    // the result depends on what the book holds at that moment.
    return rules.mineFastPathCandidates(this.#current().fastPath, this.#turns.book.answeredPrompts(), options)
  }

  // Other coding agents

  getDelegatesStatus(): Promise<JsonRecord> {
    return this.#current().delegations.getStatus()
  }

  delegate(request: DelegationRequest): Promise<JsonRecord> {
    return this.#current().delegations.delegate(request)
  }

  // Practice

  listPracticeTasks(asked: Parameters<Practice['listTasks']>[0]) {
    return this.#current().practice.listTasks(asked)
  }

  /**
   * Has to stay synchronous, as `getStatus` reads the length of the result without waiting.
   */
  listPracticeSessions() {
    return this.#current().practice.listSessions()
  }
}
