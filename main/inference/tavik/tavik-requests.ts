/*
 * Carries a model request from the engine to a server and its answer back. prepare picks the
 * destination, shapes the body and puts a tracked request in the event; receive finds what was
 * tracked with it and wraps the answer; decideRetry rules on failures. Two maps by session join
 * these steps: the destination that prepare notes is read by the other two, and thinking overruns
 * counted while an answer streams shrink the budget of the next turn. Requests beside a turn
 * change neither map in prepare, and those for the scaffold aren't tracked at all.
 */
import { modelFetch, type SessionHooks } from '#platform/engine/index.ts'
import { type JsonRecord, listOf, recordOf } from '#shared/json/fields.ts'
import { AGENT_TAVIK_MODEL_OPTION_ID } from '#shared/models/model-ids.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { hostNotReachable, type InferenceRoute, locationOf } from '../../exec/routing/route.ts'
import { rewriteQwen4ToolCallResponse } from '../../local-servers/protocol/tool-call-stream.ts'
import { indexToolParameterTypes, type ToolParameterTypes } from '../../local-servers/protocol/tool-parameters.ts'
import { expectedModel, otherThanQwen4 } from '../../local-servers/qwen4/served-model.ts'
import { tell } from '../kit/callbacks.ts'
import { reportStartup } from '../kit/hooks.ts'
import { inPlainForm, PlainServers } from '../kit/plain-form.ts'
import { createPreemption, type PreemptibleRequest, wrapPreemptibleStream } from '../kit/preemptible-stream.ts'
import { redactMessageSecrets } from '../kit/redact-egress.ts'
import { type ShapeOptions, shapeTavikRequest } from '../kit/request-shapers.ts'
import { createTrackedFetch } from '../kit/tracked-fetch.ts'
import { asideHeaders, buildUpstreamHeaders } from '../kit/upstream-headers.ts'
import type { WorkspaceFiles } from '../kit/workspace-files.ts'
import { countFailures, decideForeignRetry } from '../retry-later.ts'
import { capThinkingStream, type ThinkingBudgetHit } from './cap-thinking-stream.ts'
import { type Destination, localDestination, remoteDestination, workspaceOptions } from './destination.ts'
import { secretsAtWork } from './hides-secrets.ts'
import { isScaffold, type TavikProviderOptions } from './options.ts'
import { postPrefixPrewarm } from './prefix-prewarm.ts'
import { createRequestWriter } from './request-writer.ts'
import { buildThinkingCarryForward, TavikThinkingCap, thinkingBudgetForAttempt } from './thinking-budget.ts'

const usualServer = 'http://127.0.0.1:8093/v1'

/** What is kept of a request until its answer comes. */
interface TavikRequestMeta {
  readonly modelId: string
  readonly servedName: string | undefined
  readonly sessionId: string
  /**
   * Kept from the request because the answer's tool calls are rewritten by the types that its
   * tools declared.
   */
  readonly toolParamTypes: ToolParameterTypes
  /** Absent for what is asked beside a turn, such as a summary. */
  readonly turn?: {
    /**
     * Its signal stops the turn, including a second request made after the thinking cap.
     */
    readonly running: PreemptibleRequest
    readonly maxThinkingTokens: number
    readonly continueAfterCap: (hit: ThinkingBudgetHit) => Promise<Response>
  }
}

/** Sends the requests of Agent Tavik where they belong, and makes their answers what the engine understands. */
export class TavikRequests {
  readonly #options: TavikProviderOptions
  readonly #files: WorkspaceFiles
  readonly #rootOf: (sessionId: string) => Promise<string>
  readonly #preemptible: ReturnType<typeof createPreemption>
  readonly #tracked = createTrackedFetch<TavikRequestMeta>()
  readonly #plain = new PlainServers()
  /** Where the last request of a session's turn went. */
  readonly #destinations = new Map<string, Destination>()
  /** How often in a row a session's model has thought for too long. */
  readonly #overruns = new Map<string, number>()
  /**
   * One key for all sessions, and only the latest: going from destination A to B and back to A
   * sends three prewarms.
   */
  #lastPrewarm = ''

  constructor(options: TavikProviderOptions, files: WorkspaceFiles, rootOf: (sessionId: string) => Promise<string>) {
    this.#options = options
    this.#files = files
    this.#rootOf = rootOf
    this.#preemptible = createPreemption(options.registerActiveStreamCanceller)
  }

  /**
   * The destination has to be settled first, since redaction, headers, model and shape all depend
   * on it.
   */
  async prepare(event: SessionHooks['http.request']): Promise<void> {
    const { kind, sessionID: sessionId, request } = event
    if (isScaffold(this.#options)) return askScaffold(event, 'agent-tavik-scaffold')
    if (kind === 'primary') tell(() => this.#options.onBeforeQwen4Request?.())
    const destination = await this.#findDestination(sessionId, request.signal)
    if (!destination) return askScaffold(event, 'agent-tavik-scaffold-fallback')
    // Finding the destination can last as long as a server's start. A request cancelled meanwhile
    // must not note a turn or send a prewarm.
    request.signal.throwIfAborted()
    // getServedModel speaks only for this computer, so a routed request is shaped for the expected
    // model.
    const model = (destination.route ? undefined : this.#options.getServedModel?.()) ?? expectedModel
    // Everything below takes this body and not event.body, so the prewarm and the request after a
    // thinking cap carry the same redactions as the first one.
    const { body, scrubbedSecretsCount } = await withoutSecrets(event.body, destination)
    const meta = {
      modelId: AGENT_TAVIK_MODEL_OPTION_ID,
      // Only of this computer it's known which model answers.
      servedName: destination.route ? undefined : otherThanQwen4(this.#options.getQwen4ModelDisplayName?.()),
      sessionId,
      toolParamTypes: indexToolParameterTypes(body.tools),
    }

    // A primary request can be an aside as well, if the options say so. That changes only its
    // headers: it still gets a budget, a noted destination and a preemptible stream.
    const isAside = !destination.route && (kind !== 'primary' || this.#options.isAside?.(sessionId))
    const headers = isAside ? asideHeaders(request.headers) : request.headers
    // What is asked beside a turn leaves before the turn's state is touched: no destination noted,
    // no prewarm, no thinking budget, and no turn in its meta, by which receive knows to leave out
    // capping and preemption.
    if (kind !== 'primary') {
      const write = createRequestWriter(destination, headers, request.signal)
      // Nobody asks again when this is refused.
      const shaped = shapeTavikRequest(inPlainForm(body, null), { reasoningEffort: 'off', model })
      const outgoing = await write(this.#plain.shape(destination.baseUrl, shaped))
      event.request = this.#tracked.buildTrackedRequest({ ...outgoing, meta })
      return
    }

    // Has to happen before the request leaves, because receive and decideRetry look the
    // destination up by session.
    this.#noteTurn(sessionId, destination, scrubbedSecretsCount)
    // Only our own server understands that a model is to go on without thinking, and not every model can.
    const isLimited = !model.foreign && !model.thinksFreely
    // Without a limit the effort is 'low' whatever getReasoningEffort says, as that is asked only
    // in #thinkingBudget.
    const { maxThinkingTokens, reasoningEffort } = isLimited ? this.#thinkingBudget(sessionId) : noBudget
    if (!model.foreign) {
      this.#files.servedBy(sessionId, destination.baseUrl, workspaceOptions(destination))
      this.#prewarm(destination, model.takesTools ? body : { messages: body.messages }, reasoningEffort)
    }
    // From here on this signal stands in for the request's own. It goes to the writer for both
    // requests of the turn and to the capped stream.
    const running = this.#preemptible(sessionId, request.signal)
    const write = createRequestWriter(destination, headers, running.signal)
    const repeatSamplingBump = this.#options.shouldBumpSampling?.(sessionId)
    const { baseUrl } = destination
    // Used for the turn's first request and for the one after a thinking cap, so both get the same
    // model, plain form and headers. The sampling bump goes only to the first.
    const shape = (asked: JsonRecord, options: ShapeOptions) =>
      write(this.#plain.shape(baseUrl, shapeTavikRequest(asked, { ...options, model }), sessionId))
    const outgoing = await shape(body, { reasoningEffort, repeatSamplingBump })
    // Runs when the thoughts have used up their budget. It asks again with the same messages plus
    // one user message that holds the cut-off draft, this time with effort 'off'.
    const continueAfterCap = async ({ truncatedDraft }: ThinkingBudgetHit): Promise<Response> => {
      const carried = { role: 'user', content: buildThinkingCarryForward(truncatedDraft) }
      const messages = [...listOf(body.messages, recordOf), carried]
      // Shapes the request anew on each call, so that what #plain has learned from a refusal can
      // show in the second one.
      const ask = async () => {
        const { targetUrl, bodyText, ...init } = await shape({ ...body, messages }, { reasoningEffort: 'off' })
        return modelFetch(targetUrl, { ...init, body: bodyText })
      }
      const answer = await ask()
      const { status } = answer
      // This request is sent here and not by the engine, so a refused form is dealt with on the
      // spot. There is one further ask at most.
      const isRefused = !answer.ok && this.#plain.learn(sessionId, { status, message: await answer.text() })
      // This answer joins the stream behind the point where receive rewrites tool calls, so it
      // needs its own rewriting.
      return this.#withCalls(isRefused ? await ask() : answer, meta)
    }
    event.request = this.#tracked.buildTrackedRequest({
      ...outgoing,
      meta: { ...meta, turn: { running, maxThinkingTokens, continueAfterCap } },
    })
  }

  receive(event: SessionHooks['http.response']): void {
    const meta = this.#tracked.metaOf(event.request)
    // Requests sent to the scaffold have no meta, and their answers stay as they are.
    if (!meta) return
    const { guardAnswer, isMtpActive, onStreamProgress, onTelemetry } = this.#options
    const { wrapExecCalls = (response) => response } = this.#options
    const { turn } = meta
    // A request beside a turn finds the route of the session's last turn here. The route serves
    // only to fill isDuzezeActive.
    const route = this.#destinations.get(meta.sessionId)?.route
    // Wrapped from the inside out: tool calls, thinking cap, preemption, exec calls, guard,
    // tracking. Tracking comes last and so measures the answer after all other changes.
    const rewritten = this.#withCalls(event.response, meta)
    // Steering has to reach the answer, too, that takes the place of thoughts that were cut off.
    const answer = turn
      ? wrapExecCalls(wrapPreemptibleStream(this.#capThoughts(rewritten, meta.sessionId, turn), turn.running))
      : rewritten
    // A guard that returns nothing leaves the answer as it was. With a route only the route's
    // mtpActive counts, and a missing one means false; this computer's isn't asked then.
    event.response = this.#tracked.wrapResponse(event.request, guardAnswer?.(answer, meta.sessionId) ?? answer, {
      onTelemetry,
      onStreamProgress: turn && onStreamProgress,
      isDuzezeActive: (route ? route.mtpActive : isMtpActive?.()) ?? false,
    })
  }

  async decideRetry(failure: SessionHooks['retry']): Promise<void> {
    const { error, sessionID: sessionId } = failure
    // No status means that no answer came at all. A 500 isn't passing, for example, while a 503
    // is.
    const isPassing = error.status === undefined || error.status === 502 || error.status === 503
    // Holds unless a branch below replaces it, as for a local 400 from which #plain learns nothing
    // and whose server isn't foreign.
    failure.decision = { retry: false, delayMs: 0 }
    const route = this.#destinations.get(sessionId)?.route
    // Comes first because a refused form needs a different request, not a wait or a restart. These
    // retries are counted apart from the passing ones, and here they end only when learn returns
    // false.
    if (this.#plain.learn(sessionId, error)) {
      countFailures(failure, 'form')
      failure.decision = { retry: true, delayMs: 0 }
    } else if (route) {
      failure.decision = await decideRemoteRetry(route, failure, isPassing)
    } else if (isPassing) {
      // A count of 1 or 2 leads to a restart. At 3 the refusal set above stands.
      if (countFailures(failure, 'passing') <= 2) failure.decision = await this.#restart(sessionId)
    } else if (this.#options.getServedModel?.().foreign) {
      // Failures without a status count as passing and were taken by the branch before, so the
      // server has surely answered when this one is reached.
      failure.decision = decideForeignRetry(failure, { ...this.#options, name: 'The server', hasAnswered: true })
    }
  }

  /** A server that can't be started again says why, which tells more than the connection that it left. */
  #restart(sessionId: string): Promise<SessionHooks['retry']['decision']> {
    const { restartQwen4Server } = this.#options
    const restart = restartQwen4Server
      ? this.#reportStartup(sessionId, restartQwen4Server(sessionId))
      : Promise.resolve()
    // A failed restart becomes a decision with a reason instead of a rejection. Without a restart
    // function the retry simply follows after 250 ms.
    return restart.then(
      () => ({ retry: true, delayMs: 250 }),
      (error) => ({ retry: false, delayMs: 0, reason: messageOf(error) }),
    )
  }

  /** Subagents work where their conversation does. Null when the scaffold has to answer. */
  async #findDestination(sessionId: string, signal: AbortSignal): Promise<Destination | null> {
    const { resolveInferenceRoute, fallbackToScaffoldOnUnavailable, ensureQwen4ServerBaseUrl } = this.#options
    // Only the route is looked up by the root session; startup and its status go by the asking
    // session's own id.
    const route = await resolveInferenceRoute?.(await this.#rootOf(sessionId))
    if (route && route.kind !== 'local') return remoteDestination(route)
    // Nothing here can start a server, so one is taken to be listening at the usual address.
    if (!ensureQwen4ServerBaseUrl) return localDestination(usualServer)
    // Covers only the start on this computer: a failing route lookup rejects and doesn't lead to
    // the scaffold. The await inside is needed for the catch to see a failed start.
    try {
      return localDestination(await this.#reportStartup(sessionId, ensureQwen4ServerBaseUrl(sessionId), signal))
    } catch (error) {
      if (fallbackToScaffoldOnUnavailable) return null
      throw error
    }
  }

  #reportStartup<Result>(sessionId: string, start: Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const { getQwen4StartupStatus: getStatus, onTurnStatus } = this.#options
    return reportStartup(start, { getStatus, onStatus: (status) => onTurnStatus?.({ ...status, sessionId }), signal })
  }

  #noteTurn(sessionId: string, destination: Destination, scrubbedSecretsCount: number) {
    this.#destinations.set(sessionId, destination)
    // Set on every turn, in both directions, so a session that moves back from a scrubbing
    // destination to another doesn't keep the old value.
    secretsAtWork.of(sessionId).areHidden = destination.scrubsSecrets
    // The count is left out for this computer rather than given as 0.
    this.#options.onRouteTelemetry?.({
      sessionId,
      ...locationOf(destination.route),
      ...(destination.route && { scrubbedSecretsCount }),
    })
  }

  #thinkingBudget(sessionId: string) {
    const { thinkingCap, getReasoningEffort } = this.#options
    const attempt = this.#overruns.get(sessionId) ?? 0
    // Single members of thinkingCap override the defaults, and false turns the cap off. With the
    // defaults, one overrun gives 256 tokens at 'low'; two give 0 tokens and 'off'.
    const budget =
      thinkingCap === false ? noBudget : thinkingBudgetForAttempt(attempt, { ...TavikThinkingCap, ...thinkingCap })
    // A chosen effort replaces only the effort. The token budget remains that of the attempt.
    return { ...budget, reasoningEffort: getReasoningEffort?.() ?? budget.reasoningEffort }
  }

  #prewarm(destination: Destination, { messages, tools }: JsonRecord, reasoningEffort: string) {
    const system = listOf(messages, recordOf).filter(({ role }) => role === 'system')
    const { baseUrl, route } = destination
    const key = [baseUrl, route?.sessionCacheKey ?? 'local', reasoningEffort, system.length].join('::')
    // Without system messages there is nothing to warm, and the remembered key stays.
    if (system.length === 0 || key === this.#lastPrewarm) return
    this.#lastPrewarm = key
    // Not awaited, so the turn doesn't wait for the prewarm.
    void postPrefixPrewarm(destination, { messages: system, tools, reasoningEffort })
  }

  #withCalls(response: Response, { sessionId, toolParamTypes }: TavikRequestMeta): Response {
    const { onTurnStatus } = this.#options
    return rewriteQwen4ToolCallResponse(response, {
      toolParamTypes,
      onStatus: ({ phase, detail }) => onTurnStatus?.({ phase, ...(detail && { detail }), sessionId }),
    })
  }

  #capThoughts(response: Response, sessionId: string, turn: NonNullable<TavikRequestMeta['turn']>): Response {
    const { maxThinkingTokens, continueAfterCap, running } = turn
    // A turn without a thinking budget ends the row of overruns. With the default cap the budgets
    // go 512, 256, 0 and, after that, 512 again.
    if (maxThinkingTokens === 0) this.#overruns.delete(sessionId)
    return capThinkingStream(response, {
      maxThinkingTokens,
      continueAfterCap,
      sessionId,
      signal: running.signal,
      onCleanFinish: () => this.#overruns.delete(sessionId),
      onBudgetHit: (hit) => {
        // Read by #thinkingBudget when the session's next turn is prepared; the running one keeps
        // its budget.
        this.#overruns.set(sessionId, (this.#overruns.get(sessionId) ?? 0) + 1)
        this.#options.onThinkingCapHit?.(hit)
      },
    })
  }
}

/** Never by somebody else: the person has chosen who sees the prompt. */
async function decideRemoteRetry(
  route: InferenceRoute,
  { attempt, error }: SessionHooks['retry'],
  isPassing: boolean,
): Promise<SessionHooks['retry']['decision']> {
  // mayAskAnew comes last in the condition, so it is asked only on a first attempt that failed
  // with 403.
  if (attempt <= 1 && error.status === 403 && (await route.mayAskAnew?.(error.response?.body ?? ''))) {
    return { retry: true, delayMs: 0 }
  }
  // One retry, after half a second, for a passing failure such as a 503, unless the route's policy
  // is 'fail_closed'.
  if (isPassing && attempt <= 1 && route.failoverPolicy !== 'fail_closed') return { retry: true, delayMs: 500 }
  // What is said of a connection that never came about tells less than who wasn't there.
  const isAway = route.kind === 'remote_tailnet' && error.message.startsWith('fetch failed')
  return { retry: false, delayMs: 0, ...(isAway && { reason: hostNotReachable(route.hostLabel) }) }
}

const noBudget = { maxThinkingTokens: 0, reasoningEffort: 'low' }

/** What leaves for a computer that isn't the person's own goes without secrets. */
async function withoutSecrets(body: JsonRecord, { scrubsSecrets }: Destination) {
  if (!scrubsSecrets) return { body, scrubbedSecretsCount: 0 }
  const { value: messages, redactedCount } = await redactMessageSecrets(listOf(body.messages, recordOf))
  // Copies the body, so event.body keeps its original messages. Only messages are redacted; the
  // other members go over unchanged.
  return { body: { ...body, messages }, scrubbedSecretsCount: redactedCount }
}

/**
 * Sends the body as the engine made it, without the caller's authorization. The scaffold's module
 * is loaded only when a request needs it.
 */
async function askScaffold(event: SessionHooks['http.request'], clientHeader: string): Promise<void> {
  const { body, request } = event
  const headers = buildUpstreamHeaders(request.headers, { stripAuthorization: true, clientHeader })
  const { ensureTavikScaffoldUrl } = await import('./scaffold.ts')
  const { signal } = request
  event.request = new Request(await ensureTavikScaffoldUrl(), {
    method: 'POST',
    headers,
    body: JSON.stringify(body),
    signal,
  })
}
