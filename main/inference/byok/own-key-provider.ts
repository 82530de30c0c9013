/*
 * Makes an engine plugin out of the description of a service and the options of the person who
 * holds the key. The plugin registers the provider with its models and then hooks into its
 * requests: `prepare` replaces the outgoing request with one for the current address and key,
 * `receive` wraps the answer for telemetry, and `decideRetry` rules on failures. The three share
 * the request tracker and the note whether the service has answered before; both last as long as
 * the plugin and span its sessions.
 */
import { Effect } from 'effect'
import { define, type EnginePlugin, type ModelRecord, type SessionHooks } from '#platform/engine/index.ts'
import { type JsonRecord, textOf } from '#shared/json/fields.ts'
import { sanitizeInlineMediaInMessages } from '../cloud/media/sanitize-media.ts'
import type { ProviderCallbacks } from '../kit/callbacks.ts'
import { handleRequests } from '../kit/hooks.ts'
import { buildProviderInfo } from '../kit/provider-records.ts'
import { createTrackedFetch } from '../kit/tracked-fetch.ts'
import { buildUpstreamHeaders, type UpstreamHeaders } from '../kit/upstream-headers.ts'
import { decideForeignRetry } from '../retry-later.ts'

export interface OwnKeyOptions extends Pick<ProviderCallbacks, 'onTelemetry' | 'onTurnStatus'> {
  /** Asked for every request. */
  readonly getApiKey: () => string | null
  /** When the service isn't at its usual address. */
  readonly getBaseUrl?: () => string | undefined
}

/** A service that a person uses with a key of their own. */
export interface OwnKeyService {
  /**
   * Also the first part of the model ids in telemetry, as in `subq/subq-savant-1.4`.
   */
  readonly id: string
  readonly name: string
  readonly baseUrl: string
  readonly models: readonly ModelRecord[]
  /** What the person reads without a key. */
  readonly missingKey: string
  /**
   * Gets `undefined` when the options give no address, so it has to fall back to the usual one
   * itself. It may throw, and then no request is built.
   */
  readonly chatUrl: (baseUrl: string | undefined) => string
  /**
   * Gets the body after its media have been checked; what it returns is written to the wire as it
   * is.
   */
  readonly shape: (body: JsonRecord) => JsonRecord
  readonly headers?: UpstreamHeaders
}

export function ownKeyProvider(service: OwnKeyService, options: OwnKeyOptions): EnginePlugin {
  const { id: providerID, name, baseUrl, models } = service
  const { getApiKey, getBaseUrl, onTelemetry } = options
  const tracked = createTrackedFetch<{ readonly modelId: string; readonly sessionId: string }>()
  // Turns true with the first successful response and stays so. A refusal such as a 503 doesn't
  // count.
  let hasAnswered = false

  const prepare = (event: SessionHooks['http.request']) => {
    const { body, request, sessionID: sessionId } = event
    // Read anew each time, so a changed key works from the next request on. Null, empty and blank
    // all end here, before anything is sent.
    const apiKey = getApiKey()?.trim()
    if (!apiKey) throw new Error(service.missingKey)
    // The engine knows only a placeholder key, so its authorization header is stripped and the
    // person's key put in. What the service sets in `headers` is spread last and wins over both.
    event.request = tracked.buildTrackedRequest({
      targetUrl: service.chatUrl(getBaseUrl?.()),
      method: request.method,
      headers: buildUpstreamHeaders(request.headers, { stripAuthorization: true, apiKey, ...service.headers }),
      bodyText: JSON.stringify(service.shape(withReadableMedia(body))),
      signal: request.signal,
      meta: { modelId: `${providerID}/${textOf(body.model) ?? ''}`, sessionId },
    })
  }

  const receive = (event: SessionHooks['http.response']) => {
    hasAnswered ||= event.response.ok
    // `event.request` is the one that `prepare` put there, which is how the tracker is told whose
    // answer this is.
    event.response = tracked.wrapResponse(event.request, event.response, { onTelemetry })
  }

  const decideRetry = (failure: SessionHooks['retry']) => {
    // Built at the time of the failure, so that `hasAnswered` has its present value and not the
    // one from the start.
    failure.decision = decideForeignRetry(failure, { ...options, name, hasAnswered })
  }

  return define({
    id: `vantrel.provider.${providerID}`,
    effect: Effect.fnUntraced(function* (engine) {
      yield* engine.provider.transform((providers) =>
        // Every request gets its own address and key.
        providers.add(buildProviderInfo(providerID, name, baseUrl, `${providerID}-runtime-managed`, models)),
      )
      handleRequests(engine, providerID, { prepare, receive, decideRetry })
    }),
  })
}

/** A broken picture would make the service refuse every later request of the conversation. */
const withReadableMedia = (body: JsonRecord): JsonRecord =>
  Array.isArray(body.messages) ? { ...body, messages: sanitizeInlineMediaInMessages(body.messages) } : body
