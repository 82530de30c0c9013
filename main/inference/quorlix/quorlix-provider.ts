/*
 * Registers the Quorlix models with the engine and carries each of their requests to the right
 * server and back. `prepare` chooses a backend, waits for its address, shapes the body and
 * replaces the engine's request with a tracked one; `receive` finds the data kept with that
 * request and wraps the answer; `decideRetry` says what follows a failure. The three share one
 * `QuorlixRequests`, which remembers the last backend of each session and the plainer forms that
 * servers have asked for. Turns are told to the person and can be preempted, while requests beside
 * a turn, such as summaries, go quietly.
 */
import { Effect } from 'effect'
import { define, type EnginePlugin, engineNames, type SessionHooks } from '#platform/engine/index.ts'
import { listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { rewriteQwen4ToolCallResponse } from '../../local-servers/protocol/tool-call-stream.ts'
import { indexToolParameterTypes, type ToolParameterTypes } from '../../local-servers/protocol/tool-parameters.ts'
import { tell } from '../kit/callbacks.ts'
import { nameByFirstPrompt } from '../kit/chat-title.ts'
import { handleRequests, reportStartup } from '../kit/hooks.ts'
import { inPlainForm, PlainServers } from '../kit/plain-form.ts'
import { createPreemption, type PreemptibleRequest, wrapPreemptibleStream } from '../kit/preemptible-stream.ts'
import { buildProviderInfo } from '../kit/provider-records.ts'
import { endsWithToolTurn } from '../kit/request-shapers.ts'
import { createTrackedFetch } from '../kit/tracked-fetch.ts'
import { asideHeaders, buildUpstreamHeaders } from '../kit/upstream-headers.ts'
import { followWorkspaceFiles, type WorkspaceFiles } from '../kit/workspace-files.ts'
import { countFailures, decideForeignRetry, isConnectionLost } from '../retry-later.ts'
import { type BackendName, backendOfModel, createBackends, type Status } from './backends.ts'
import { quorlixProviderId as providerID, quorlixModels } from './models.ts'
import type { QuorlixProviderOptions } from './options.ts'

/** The models of the servers on this computer, and the one of a server that the person has named. */
export function QuorlixLocalProvider(options: QuorlixProviderOptions): EnginePlugin {
  return define({
    id: 'vantrel.provider.quorlix',
    effect: Effect.fnUntraced(function* (engine) {
      // One object for all hooks, as a retry depends on what earlier requests of the same session
      // have taught it.
      const requests = new QuorlixRequests(options, followWorkspaceFiles(engine))
      yield* engine.provider.transform((providers) =>
        // Address and key are never used: every request gets its own.
        providers.add(
          buildProviderInfo(
            providerID,
            'Quorlix',
            'http://127.0.0.1:18794/v1',
            'quorlix-local',
            quorlixModels(options),
          ),
        ),
      )
      engine.session.hook('title', nameByFirstPrompt, { providerID })
      handleRequests(engine, providerID, requests)
    }),
  })
}

/** What is kept of a request until its answer comes. */
interface QuorlixRequestMeta {
  readonly backend: BackendName
  /**
   * The backend's id for counting, which may differ from the one in the body: `ergo-1.1t` is
   * counted as `quorlix/ergo-1.1t`.
   */
  readonly modelId: string
  readonly servedName?: string
  readonly sessionId: string
  readonly toolParamTypes: ToolParameterTypes
  /** Absent for what is asked beside a turn, such as a summary. */
  readonly running?: PreemptibleRequest
}

class QuorlixRequests {
  readonly #options: QuorlixProviderOptions
  readonly #files: WorkspaceFiles
  readonly #backends: ReturnType<typeof createBackends>
  readonly #preemptible: ReturnType<typeof createPreemption>
  /**
   * Ties a response to the meta of its request. `receive` finds nothing for a request that wasn't
   * built through it.
   */
  readonly #tracked = createTrackedFetch<QuorlixRequestMeta>()
  /**
   * Remembers across requests which servers have refused the usual form. `decideRetry` teaches it
   * and `prepare` applies it.
   */
  readonly #plain = new PlainServers()
  /** Which server answered a session's last turn. */
  readonly #lastBackends = new Map<string, BackendName>()

  constructor(options: QuorlixProviderOptions, files: WorkspaceFiles) {
    this.#options = options
    this.#files = files
    this.#backends = createBackends(options)
    this.#preemptible = createPreemption(options.registerActiveStreamCanceller)
  }

  /**
   * Runs before each request, so also before each step of a turn and each retry. An error thrown
   * here means that nothing is sent.
   */
  async prepare(event: SessionHooks['http.request']): Promise<void> {
    const { body, kind, sessionID: sessionId, request } = event
    const isTurn = kind === 'primary'
    // The session is handed on only for what is asked beside a turn, so that it may follow the
    // turn's server.
    const name = this.#choose(textOf(body.model) ?? '', isTurn ? undefined : sessionId)
    const backend = this.#backends[name]
    // Silent for anything but a turn, so the calls below needn't check the kind again.
    const tellStatus = (status: Status) => isTurn && this.#tellStatus(sessionId, status)

    // Noted before the wait for the server, so that a summary asked later finds the backend even
    // if this start fails.
    if (isTurn) this.#lastBackends.set(sessionId, name)
    if (isTurn && name === 'qwen4') tell(() => this.#options.onBeforeQwen4Request?.())
    // A person who has seen the first step reads that the work goes on, not that it begins again.
    const isStep = endsWithToolTurn(listOf(body.messages, recordOf))
    // The general words are told only when the server has nothing more exact to say, since
    // `reportStartup` tells that by itself.
    if (!isStep && !backend.getStartupStatus?.()) tellStatus(backend.starting)
    const baseUrl = await reportStartup(backend.getBaseUrl(sessionId), {
      getStatus: backend.getStartupStatus,
      onStatus: tellStatus,
      signal: request.signal,
    })
    // Someone may have cancelled during a long start. Stopping here keeps a dead request from
    // being registered as the running one.
    request.signal.throwIfAborted()
    const targetUrl = backend.chatUrl(baseUrl)
    // Read after the wait, because the options tell what is served at the moment of the call.
    const foreign = backend.getForeign?.()
    const servedName = backend.getServedName?.()
    // Only Qwen4 itself is noted as the server of the session's files, not another model in its
    // place.
    if (isTurn && name === 'qwen4' && !foreign) this.#files.servedBy(sessionId, baseUrl)

    // What is asked beside a turn isn't asked again when it's refused.
    const shaped = backend.shape(isTurn ? body : inPlainForm(body, null), {
      deterministic: this.#options.isDeterministic,
      repeatSamplingBump: this.#options.shouldBumpSampling?.(sessionId),
    })
    // The learned form is looked up by the final URL and applied after the backend's own shaping.
    // The text is made once, and both the size in the status and the request use it.
    const bodyText = JSON.stringify(this.#plain.shape(targetUrl, shaped, isTurn ? sessionId : undefined))
    // The order of the spreads matters: "Working" replaces the phase of `asking` but leaves its
    // detail with the size.
    tellStatus({ ...backend.asking(bodyText), ...(isStep && { phase: 'Working' }), servedName })
    // Gives a turn a signal of its own, which the request uses below, so a turn can be stopped
    // apart from the engine's signal.
    const running = isTurn ? this.#preemptible(sessionId, request.signal) : undefined
    // Only Qwen4 requests are marked as aside: all that go beside a turn, and the turns that the
    // options call so.
    const isAside = name === 'qwen4' && (!isTurn || this.#options.isAside?.(sessionId))
    event.request = this.#tracked.buildTrackedRequest({
      targetUrl,
      method: request.method,
      headers: buildUpstreamHeaders(isAside ? asideHeaders(request.headers) : request.headers, {
        stripAuthorization: true,
        apiKey: backend.getApiKey?.(),
        clientHeader: engineNames.clientID,
      }),
      bodyText,
      signal: running?.signal ?? request.signal,
      meta: {
        backend: name,
        modelId: backend.modelId,
        servedName,
        sessionId,
        running,
        toolParamTypes: indexToolParameterTypes(body.tools),
      },
    })
  }

  /**
   * Wraps the answer in a fixed order: preemption first, then the rewriting of tool calls, then
   * the guard, and the tracking outermost. The guard thus sees calls in their final form, and the
   * tracking counts what the engine really gets.
   */
  receive(event: SessionHooks['http.response']): void {
    const meta = this.#tracked.metaOf(event.request)
    if (!meta) return
    const { guardAnswer, onTelemetry, onStreamProgress, onTurnStatus } = this.#options
    const { running, sessionId, toolParamTypes } = meta
    const { getForeign, isDrafting, isCounted } = this.#backends[meta.backend]
    const isQwen4 = meta.backend === 'qwen4'
    const answer = running ? wrapPreemptibleStream(event.response, running) : event.response
    // Qwen4 answers, and those of a foreign model marked with `writesCalls`, go through the
    // rewriting, which needs the parameter types of the tools sent. Others pass unchanged.
    const understood =
      isQwen4 || getForeign?.()?.writesCalls
        ? rewriteQwen4ToolCallResponse(answer, {
            toolParamTypes,
            onStatus: (status) => onTurnStatus?.({ ...status, sessionId }),
          })
        : answer
    // A guard that is missing or returns nothing leaves the answer as it was.
    event.response = this.#tracked.wrapResponse(event.request, guardAnswer?.(understood, sessionId) ?? understood, {
      onTelemetry,
      // Whoever follows a turn would take a summary for its next answer.
      onStreamProgress: isQwen4 && running ? onStreamProgress : undefined,
      isDuzezeActive: isDrafting(),
      emitFallbackWithoutUsage: isCounted,
    })
  }

  /**
   * Sets `failure.decision` and tries the cases in order: a form that the server refuses, a
   * foreign server, a passing failure. Each early return depends on the decision being set before
   * it.
   */
  async decideRetry(failure: SessionHooks['retry']): Promise<void> {
    const { error, model, sessionID: sessionId } = failure
    const name = this.#choose(model.id)
    const { getForeign, getStartupStatus, restart, retryDelayMs } = this.#backends[name]
    // Not awaited, so the new look at the server doesn't hold up the decision.
    if (name === 'ergo' && isConnectionLost(error.message)) tell(() => void this.#options.askErgoServer?.())
    // Comes before the check of the status, since such a refusal may be a 400, which wouldn't be
    // tried again below. It needs no pause, as the server works and only the form changes, and it
    // is counted apart from passing failures.
    if (this.#plain.learn(sessionId, error)) {
      countFailures(failure, 'form')
      failure.decision = { retry: true, delayMs: 0 }
      return
    }
    // Without a status there was no proper answer. That counts as passing only where the server
    // can be restarted: a lost Qwen4 connection does, one to the remote Ergo server doesn't.
    const isPassing = error.status === 502 || error.status === 503 || (error.status === undefined && restart)
    // A foreign server goes its own way unless a restart could help. The remote one has no
    // `restart`, so all its failures that get here are decided by `decideForeignRetry`.
    if (getForeign?.() && !(isPassing && restart)) {
      // Its list of models has come from there, so the address is right.
      failure.decision = decideForeignRetry(failure, { ...this.#options, name: 'The server', hasAnswered: true })
      return
    }
    // The answer is no until proven otherwise. The return below and a failed restart both leave it
    // so.
    failure.decision = { retry: false, delayMs: 0 }
    // Counts of 1 and 2 go on, 3 ends the tries. Failures that aren't passing don't reach the
    // counter.
    if (!isPassing || countFailures(failure, 'passing') > 2) return
    try {
      if (restart) {
        const onStatus = (status: Status) => this.#tellStatus(sessionId, status)
        await reportStartup(restart(sessionId), { getStatus: getStartupStatus, onStatus })
      }
      // Reached only when the restart has succeeded or none is needed, so a retry doesn't meet a
      // server that is still starting.
      failure.decision = { retry: true, delayMs: retryDelayMs }
    } catch (error) {
      // It says why the server is gone for good, which tells more than the connection that it left.
      failure.decision.reason = messageOf(error)
    }
  }

  #tellStatus(sessionId: string, status: Status) {
    tell(() => this.#options.onTurnStatus?.({ ...status, sessionId }))
  }

  /** What is asked beside a turn without naming a server goes to the one that answers the turn. */
  #choose(modelId: string, sessionId = ''): BackendName {
    // A known model id always wins, then the session's last backend, then Zuzurav, whose own id
    // `backendOfModel` doesn't know.
    return backendOfModel(modelId) ?? this.#lastBackends.get(sessionId) ?? 'zuzurav'
  }
}
