import { Effect } from 'effect'
import type { EngineApi, EngineSessionMessage, RevertedFiles, SavedRule } from '#platform/engine/index.ts'
import type { BackgroundJobDetail, BackgroundJobRecord, SubagentState } from '#shared/contracts/agent-work.ts'
import type { PermissionReply } from '#shared/contracts/questions.ts'
import type { SessionUsage } from '#shared/contracts/turn-stats.ts'
import type { CloudConversation, ListedInCloud } from '#shared/ipc/calls/conversations.ts'
import { folderIsAway } from '#shared/text/turn-refusals.ts'
import { hearFrom } from '../base/files/resolve-directory.ts'
import { personal } from '../base/person.ts'
import type { ExternalSubagentAdapter } from '../delegates/subagent-adapter.ts'
import type { HarnessDiagnostics } from '../harness/harness-diagnostics.ts'
import type { EndedEvent, EngineHostEvent } from '../host/ipc/host-event.ts'
import type { InferenceTelemetry } from '../host/ipc/telemetry.ts'
import type { Place, SavedCloud } from '../memory/host-stores.ts'
import { setAuthHeader } from './auth.ts'
import {
  bindConversationContainer,
  bindConversationRemoteExecution,
  conversationContainer,
  conversationRemoteExecution,
  type SwitchOptions,
} from './bindings.ts'
import { closeEngine, interruptAll } from './close.ts'
import type { EngineHostContext, Inheritance, PrewarmResult, RecentTool } from './context.ts'
import { createEngineHostContext } from './create-context.ts'
import { routeEngineEvent } from './events/route-engine-event.ts'
import type { TranscriptEnd } from './events/transcript.ts'
import {
  cancelQuestion,
  listSavedPermissions,
  type QuestionAnswers,
  removeSavedPermission,
  replyPermission,
  replyQuestion,
} from './operations/answer-requests.ts'
import { isArchiveLost, refillArchive } from './operations/conversation-mirror.ts'
import { getConfigFilePath, listMcpServers, type McpServerEntry, toggleMcpServer } from './operations/mcp-servers.ts'
import type { Outcome } from './operations/outcome.ts'
import { getSessionContext, readConversation } from './operations/session-context.ts'
import {
  compactSession,
  exportSessionMarkdown,
  type Fork,
  type FurtherUndoing,
  forkSession,
  putBackTurn,
  revertLastTurn,
  revertUnclear,
  type Undoing,
} from './operations/shown-session.ts'
import { askSideQuestion } from './operations/side-question.ts'
import { readLedgerOf, type TavikLedgerSnapshot } from './operations/symbolic-ledger.ts'
import { waitForIdle, waitForIdleTree } from './operations/wait-for-idle.ts'
import type { VantrelEngineOptions } from './options.ts'
import { findPlace, reachPlace } from './place.ts'
import { moveConversation, setConversation, setCwd, setModel } from './selection.ts'
import { beginningOf, conversationOf, isSomebodyElses } from './sessions.ts'
import { startEngine } from './start.ts'
import { takeIntoAccount } from './take-into-account.ts'
import { isAnyTurnActive } from './turns/active-turn.ts'
import { interrupt } from './turns/interrupt.ts'
import { keepUnanswered } from './turns/keep-unanswered.ts'
import { type PrewarmOptions, prewarmInferenceConnection } from './turns/prewarm.ts'
import type { SendPromptOptions, UnansweredPrompt } from './turns/prompt.ts'
import { sendPrompt } from './turns/send-prompt.ts'
import { steer } from './turns/steer.ts'
import { getJobDetail, hydrateJobsForConversation, stopJob } from './work/job-operations.ts'
import { findExternalSubagentAdapter, registerExternalSubagentAdapter } from './work/subagent-adapters.ts'
import { getSubagentDetail } from './work/subagent-detail.ts'
import { hydrateSubagentsForConversation, sendSubagentMessage, stopSubagent } from './work/subagent-operations.ts'
import type { ContainerBinding, RemoteExecutionBinding } from './work-places.ts'

/**
 * The way of the whole program to its agents; there is one. Operations name a conversation by the id that the page gave
 * it; without one they mean the conversation that the window shows.
 *
 * When the person at the computer leaves, all that works here ends, and nothing is remembered but the listeners, the folder,
 * the model and the time zone. The next one has to be given their token.
 */
export class VantrelEngine {
  readonly #host: () => EngineHostContext

  /** Starts nothing yet: the engine starts when it is first needed. */
  constructor(options: VantrelEngineOptions) {
    let inheritance: Inheritance | undefined
    this.#host = personal(
      () => createEngineHostContext(options, routeEngineEvent, inheritance),
      (host) => {
        inheritance = interruptAll(host)
      },
    )
  }

  get #ctx(): EngineHostContext {
    return this.#host()
  }

  start(): Promise<EngineApi> {
    return Effect.runPromise(startEngine(this.#ctx))
  }

  /** For good. */
  close(): Promise<void> {
    return Effect.runPromise(closeEngine(this.#ctx))
  }

  // Events

  /** Gives the way to stop listening. */
  addEventListener(listener: (event: EngineHostEvent) => void): () => void {
    this.#ctx.listeners.add(listener)
    return () => this.#ctx.listeners.delete(listener)
  }

  /** For those who work beside the engine: outside agents, rules that answer prompts. */
  emitEngineEvent(event: EngineHostEvent): void {
    this.#ctx.emit(event)
  }

  /** Numbers a tool call or a subagent that isn't the engine's. */
  nextExternalTicket(): number {
    return this.#ctx.nextTicket++
  }

  // Turns

  /**
   * Keeps what a person has said, in whatever form `readLeftPrompt` reads, until its turn begins. Gives the id for
   * `SendPromptOptions.accepted`. What `steers` belongs where the running turn does.
   */
  async acceptPrompt(prompt: { readonly conversationId: string; readonly steers?: boolean }): Promise<string> {
    const ctx = this.#ctx
    const accountId = prompt.steers ? '' : ctx.options.getAccountId?.()
    const beginning = beginningOf(ctx, prompt.conversationId)
    const engine = await Effect.runPromise(startEngine(ctx))
    if (accountId) await Effect.runPromise(takeIntoAccount(ctx, engine, prompt.conversationId, accountId))
    const { id } = await Effect.runPromise(engine.accepted.add({ prompt: { ...prompt, ...beginning } }))
    // So that its turn begins at once. Whatever is wrong with the place, the turn tells.
    const place = await Effect.runPromise(findPlace(ctx, engine, prompt.conversationId)).catch(() => undefined)
    if (place) await hearFrom(place.folder)
    return id
  }

  /** Done when the list of conversations has all of them, also after a crash, and when it was damaged. */
  async allListed(): Promise<void> {
    const ctx = this.#ctx
    await ctx.filesAreFree
    if (ctx.wasCutOff() || isArchiveLost(ctx)) {
      await Effect.runPromise(Effect.flatMap(startEngine(ctx), (engine) => refillArchive(ctx, engine)))
    }
    await ctx.allListed
  }

  /** Lets agents find conversations of other devices. */
  async syncCloudConversationsToSearchIndex(entries: readonly CloudConversation[]): Promise<SavedCloud> {
    const { options, paths } = this.#ctx
    return (await options.archive?.saveCloud(entries, paths.searchDb)) ?? { total: entries.length, reindexedCount: 0 }
  }

  /** Those of other devices, but for the ones that their account still lists. */
  async forgetCloudConversations(listed?: ListedInCloud): Promise<void> {
    await this.#ctx.options.archive?.forgetCloud(this.#ctx.paths.searchDb, listed)
  }

  /** Of a prompt that nobody shall answer. */
  async keepPrompt(prompt: UnansweredPrompt): Promise<void> {
    const ctx = this.#ctx
    await Effect.runPromise(Effect.flatMap(startEngine(ctx), (engine) => keepUnanswered(ctx, engine, prompt)))
  }

  /** Settles when the engine has the prompt. How the turn ends is told by `ended`, also when it can't begin. */
  sendPrompt(text: string, options?: SendPromptOptions): Promise<void> {
    return Effect.runPromise(sendPrompt(this.#ctx, text, options))
  }

  /** Says something into the running turn, or begins one. Fails with a message for people. */
  steer(text: string, options?: SendPromptOptions): Promise<void> {
    return Effect.runPromise(steer(this.#ctx, text, options))
  }

  interrupt(conversationId?: string): Promise<void> {
    return Effect.runPromise(interrupt(this.#ctx, conversationId))
  }

  /** Without a conversation: whether any turn runs. */
  isTurnActive(conversationId?: string): boolean {
    if (conversationId === undefined) return isAnyTurnActive(this.#ctx)
    const sessionId = this.#ctx.conversations.get(conversationId.trim())?.sessionId
    return Boolean(sessionId && this.#ctx.sessions.get(sessionId)?.turn)
  }

  /** The `ended` of a prompt that was sent with `suppressEndedEvent`; each is given once. */
  consumeHeldEndedEvent(conversationId?: string): EndedEvent | null {
    const session = this.#ctx.sessions.get(this.resolveSessionIdForConversation(conversationId) ?? '')
    const ended = session?.heldEnded ?? null
    if (session) session.heldEnded = null
    return ended
  }

  /** Told to the model with the next prompt. */
  queueConversationContextNote(conversationId: string, note: string): void {
    const { notes } = conversationOf(this.#ctx, conversationId.trim() || this.#ctx.activeConversationId)
    if (note.trim()) notes.push(note.trim())
  }

  /** Makes the next answer come sooner, where that is possible. */
  prewarmInferenceConnection(options?: PrewarmOptions): Promise<PrewarmResult> {
    return prewarmInferenceConnection(this.#ctx, options)
  }

  // What the person has before them

  setModel(selection: string): void {
    setModel(this.#ctx, selection)
  }

  getModel(): string {
    return this.#ctx.selectedModel
  }

  /** False when it is no folder or when the shown turn still works in the old one. */
  setCwd(folder: string): boolean {
    return setCwd(this.#ctx, folder)
  }

  /**
   * The folder for a turn that others do in a conversation's place, by default its own. Fails, in words for people, when that
   * isn't on this computer.
   */
  async reachPlace(conversationId: string, cwd?: string): Promise<string> {
    const ctx = this.#ctx
    const reach = Effect.flatMap(startEngine(ctx), (engine) => reachPlace(ctx, engine, { conversationId, cwd }))
    const folder = await Effect.runPromise(reach)
    if (!folder) throw new Error(folderIsAway)
    return folder
  }

  /** Whether a conversation began in the account of somebody who isn't here. */
  async isSomebodyElses(conversationId: string): Promise<boolean> {
    const ctx = this.#ctx
    return Effect.runPromise(Effect.flatMap(startEngine(ctx), (engine) => isSomebodyElses(ctx, engine, conversationId)))
  }

  /** Chooses the folder of a conversation that the window needn't show. */
  moveConversation(conversationId: string, folder: string): void {
    moveConversation(this.#ctx, conversationId, folder)
  }

  getCwd(): string {
    return this.#ctx.cwd
  }

  setConversation(conversationId: string): void {
    setConversation(this.#ctx, conversationId)
  }

  getActiveConversationId(): string {
    return this.#ctx.activeConversationId
  }

  getActiveSessionId(): string | null {
    return this.#ctx.activeSessionId
  }

  /** Also takes the id of a session that the host works with. */
  resolveSessionIdForConversation(id?: string): string | null {
    const name = id?.trim()
    if (!name) return this.#ctx.activeSessionId
    return this.#ctx.conversations.get(name)?.sessionId ?? (this.#ctx.sessions.get(name)?.managed ? name : null)
  }

  setAuthHeader(header: string | null): void {
    setAuthHeader(this.#ctx, header)
  }

  setAccessToken(token: string | null): void {
    setAuthHeader(this.#ctx, token?.trim() ? `Bearer ${token.trim()}` : null)
  }

  setPinnedContext(text: string): void {
    this.#ctx.pinnedContext = text
  }

  setTimezone(timezone: string): void {
    this.#ctx.timezone = timezone.trim()
  }

  // Where tools run

  /** Null ends the binding. */
  bindConversationContainer(conversationId: string, container: ContainerBinding | null): void {
    bindConversationContainer(this.#ctx, conversationId, container)
  }

  getConversationContainer(conversationId?: string): ContainerBinding | null {
    return conversationContainer(this.#ctx, conversationId?.trim() || this.#ctx.activeConversationId)
  }

  /** Null brings the tools back to this computer. Gives what a look at the other one told. */
  bindConversationRemoteExecution(
    conversationId: string,
    binding: RemoteExecutionBinding | null,
    options?: SwitchOptions,
  ): Promise<unknown> {
    return bindConversationRemoteExecution(this.#ctx, conversationId, binding, options)
  }

  getConversationRemoteExecution(conversationId?: string): RemoteExecutionBinding | null {
    return conversationRemoteExecution(this.#ctx, conversationId?.trim() || this.#ctx.activeConversationId)
  }

  // What agents ask

  /** Tells whether the request was still open; so do the next two. */
  replyPermission(requestId: string, reply: PermissionReply, sessionId?: string, message?: string): Promise<boolean> {
    return Effect.runPromise(replyPermission(this.#ctx, requestId, reply, sessionId, message))
  }

  replyQuestion(formId: string, answers: QuestionAnswers, sessionId?: string): Promise<boolean> {
    return Effect.runPromise(replyQuestion(this.#ctx, formId, answers, sessionId))
  }

  cancelQuestion(formId: string, sessionId?: string, message?: string): Promise<boolean> {
    return Effect.runPromise(cancelQuestion(this.#ctx, formId, sessionId, message))
  }

  listSavedPermissions(): Promise<readonly SavedRule[]> {
    return Effect.runPromise(listSavedPermissions(this.#ctx))
  }

  removeSavedPermission(ruleId: string): Promise<boolean> {
    return Effect.runPromise(removeSavedPermission(this.#ctx, ruleId))
  }

  // The session that the window shows

  compactSession(conversationId?: string): Promise<Outcome> {
    return Effect.runPromise(compactSession(this.#ctx, conversationId))
  }

  forkSession(fork?: Fork): Promise<Outcome<{ sessionId: string }>> {
    return Effect.runPromise(forkSession(this.#ctx, fork))
  }

  /** What `revertLastTurn` has taken back last, while nothing has been said since. */
  putBackTurn(conversationId?: string): Promise<Outcome<RevertedFiles>> {
    return Effect.runPromise(putBackTurn(this.#ctx, conversationId))
  }

  /** What the turn did to files is undone, but for what somebody else has changed or may have changed. */
  revertLastTurn(undoing?: Undoing): Promise<Outcome<RevertedFiles>> {
    return Effect.runPromise(revertLastTurn(this.#ctx, undoing))
  }

  /** After `revertLastTurn`, for what somebody else only may have changed. */
  revertUnclear(undoing?: FurtherUndoing): Promise<Outcome<RevertedFiles>> {
    return Effect.runPromise(revertUnclear(this.#ctx, undoing))
  }

  exportSessionMarkdown(): Promise<Outcome<{ markdown: string }>> {
    return Effect.runPromise(exportSessionMarkdown(this.#ctx))
  }

  askSideQuestion(question: string): Promise<Outcome<{ answer: string }>> {
    return Effect.runPromise(askSideQuestion(this.#ctx, question))
  }

  getSessionContext(sessionId?: string): Promise<readonly EngineSessionMessage[]> {
    return Effect.runPromise(getSessionContext(this.#ctx, sessionId))
  }

  /** The end of a conversation, or what stands before one of its messages; null when the engine doesn't know it. */
  readConversation(conversationId: string, before?: string): Promise<TranscriptEnd | null> {
    return Effect.runPromise(readConversation(this.#ctx, conversationId, before))
  }

  /** Where a conversation works. One in which nothing was said has no folder yet. */
  findPlace(conversationId: string): Promise<Place> {
    const ctx = this.#ctx
    return Effect.runPromise(Effect.flatMap(startEngine(ctx), (engine) => findPlace(ctx, engine, conversationId)))
  }

  /** The account of a conversation in which something was said since the start; nothing for one that is everybody's. */
  accountOf(conversationId: string): string | undefined {
    return conversationOf(this.#ctx, conversationId).accountId || undefined
  }

  /** What Agent Tavik knows of a task, by the id of the conversation or of its session. */
  getAgentTavikSymbolicLedger(id?: string): Promise<TavikLedgerSnapshot> {
    return Effect.runPromise(readLedgerOf(this.#ctx, id))
  }

  waitForIdle(conversationId?: string): Promise<void> {
    return Effect.runPromise(waitForIdle(this.#ctx, conversationId))
  }

  /** Also waits for subagents, and for what they wake up. */
  waitForIdleTree(conversationId?: string): Promise<void> {
    return Effect.runPromise(waitForIdleTree(this.#ctx, conversationId))
  }

  // Subagents and background jobs

  /** Gives the way to unregister it. */
  registerExternalSubagentAdapter(adapter: ExternalSubagentAdapter): () => void {
    return registerExternalSubagentAdapter(this.#ctx, adapter)
  }

  findExternalSubagentAdapter(id: string): ExternalSubagentAdapter | undefined {
    return findExternalSubagentAdapter(this.#ctx, id)
  }

  hydrateSubagentsForConversation(
    conversationId?: string,
    knownChildIds?: readonly string[],
  ): Promise<readonly SubagentState[]> {
    return Effect.runPromise(hydrateSubagentsForConversation(this.#ctx, conversationId, knownChildIds))
  }

  getSubagentDetail(id: string): Promise<SubagentState | null> {
    return Effect.runPromise(getSubagentDetail(this.#ctx, id))
  }

  stopSubagent(id: string): Promise<Outcome> {
    return Effect.runPromise(stopSubagent(this.#ctx, id))
  }

  sendSubagentMessage(id: string, text: string): Promise<Outcome> {
    return Effect.runPromise(sendSubagentMessage(this.#ctx, id, text))
  }

  hydrateJobsForConversation(conversationId?: string): Promise<readonly BackgroundJobRecord[]> {
    return Effect.runPromise(hydrateJobsForConversation(this.#ctx, conversationId))
  }

  getJobDetail(id: string): Promise<BackgroundJobDetail | null> {
    return Effect.runPromise(getJobDetail(this.#ctx, id))
  }

  stopJob(id: string): Promise<Outcome> {
    return Effect.runPromise(stopJob(this.#ctx, id))
  }

  /** Whether anything still runs that a command has left behind, as after `python3 train.py &`. */
  hasLeftBehind(): boolean {
    return this.#ctx.engine?.shell.hasLeftBehind() ?? false
  }

  // MCP servers

  listMcpServers(): Promise<readonly McpServerEntry[]> {
    return Effect.runPromise(listMcpServers(this.#ctx))
  }

  toggleMcpServer(name: string, connect: boolean): Promise<Outcome> {
    return Effect.runPromise(toggleMcpServer(this.#ctx, name, connect))
  }

  /** Where servers are configured. */
  getConfigFilePath(): Promise<string> {
    return getConfigFilePath(this.#ctx)
  }

  // Figures

  getDiagnostics(): EngineDiagnostics {
    const { activeConversationId, activeSessionId, cwd, localTelemetry, recentTools, sessions, usage } = this.#ctx
    return {
      cwd,
      model: this.#ctx.selectedModel,
      activeConversationId,
      activeSessionId,
      turnActive: activeSessionId ? Boolean(sessions.get(activeSessionId)?.turn) : isAnyTurnActive(this.#ctx),
      usage,
      recentTools: [...recentTools],
      harness: this.getHarnessDiagnostics(),
      localTelemetry,
    }
  }

  getHarnessDiagnostics(): HarnessDiagnostics {
    return { ...this.#ctx.harnessDiagnostics }
  }

  getActiveLspServiceCount(): number {
    return this.#ctx.options.languageServices?.activeServiceCount ?? 0
  }

  getActiveLspProcessCount(): number {
    return this.#ctx.options.languageServices?.activeProcessCount ?? 0
  }

  getLocalTelemetry(): InferenceTelemetry | null {
    return this.#ctx.localTelemetry
  }
}

export interface EngineDiagnostics {
  readonly cwd: string
  readonly model: string
  readonly activeConversationId: string
  readonly activeSessionId: string | null
  readonly turnActive: boolean
  readonly usage: SessionUsage
  readonly recentTools: readonly RecentTool[]
  readonly harness: HarnessDiagnostics
  readonly localTelemetry: InferenceTelemetry | null
}
