import { hostname } from 'node:os'
import { type JsonRecord, numberOf, parseRecord, recordOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import { resolveQwen4EndpointUrls } from './endpoint-urls.ts'
import { GrantStore, type GrantStoreOptions } from './grant-store.ts'
import { type Device, type InferGrant, requestGrant } from './infer-grant.ts'
import { OwnComputers } from './own-computers.ts'
import { defaultContextTokens, defaultModelId, tenths } from './probe-host.ts'
import { hostNotReachable, type InferenceRoute } from './route.ts'
import { buildSessionCacheKey, type CachedSession, signInferRequest } from './sign-request.ts'

export interface RemoteClientOptions extends GrantStoreOptions {
  readonly fetchImpl?: typeof fetch
  /** The name under which hosts list this computer. */
  readonly deviceLabel?: string
  readonly ownComputers?: OwnComputers
}

export interface SignedFetchOptions {
  readonly requestId?: string
  readonly timeoutMs?: number
  /** False: a refused grant is the answer. */
  readonly retryOnStaleEpoch?: boolean
}

/** The conversation that a route is for, and where its tools run. */
export type RouteSession = Omit<CachedSession, 'devicePubkey'>

export type RouteFacts = RouteSession &
  Pick<InferenceRoute, 'baseUrl' | 'hostLabel' | 'secretEgressPolicy' | 'failoverPolicy'> &
  Partial<Pick<InferenceRoute, 'backend' | 'gpuName' | 'rttMs' | 'contextLimit' | 'visionReady' | 'mtpActive'>>

/** How a host says that it no longer knows this computer. */
const staleGrant = /stale_epoch|expired|missing_right/

/** Speaks to the person's own computers that run models: gets a grant from each, and signs every request with it. */
export class RemoteQwen4Client {
  readonly #fetch: typeof fetch
  readonly #label: string
  readonly #grants: GrantStore
  readonly #ownComputers: OwnComputers

  constructor(options: RemoteClientOptions = {}) {
    const { deviceLabel, fetchImpl = fetch, ownComputers = new OwnComputers(), ...store } = options
    this.#fetch = fetchImpl
    this.#label = deviceLabel?.trim() || hostname() || 'Vantrel Client'
    this.#grants = new GrantStore(store)
    this.#ownComputers = ownComputers
  }

  async describeDevice(): Promise<Device> {
    return { device: await this.#grants.devicePubkey(), label: this.#label }
  }

  /** The next request asks the host anew. */
  invalidateGrant(baseUrl: string): Promise<void> {
    return this.#grants.drop(endpointOf(baseUrl).origin)
  }

  /** Stands before every request, since each is signed with a grant. */
  async ensureInferGrant(baseUrl: string, { forceRenew = false, timeoutMs = 5000 } = {}): Promise<InferGrant> {
    const { origin } = endpointOf(baseUrl)
    await this.#ownComputers.admit(origin)
    const known = forceRenew ? undefined : await this.#grants.find(origin)
    if (known) return known
    const grant = await requestGrant(origin, await this.describeDevice(), {
      send: this.#fetch,
      signal: AbortSignal.timeout(timeoutMs),
      refusal: `Remote inference host ${origin} refused infer grant`,
    })
    await this.#grants.keep(grant)
    return grant
  }

  async signedFetch(
    baseUrl: string,
    method: 'GET' | 'POST',
    path: string,
    body = '',
    options: SignedFetchOptions = {},
  ): Promise<Response> {
    const { requestId, retryOnStaleEpoch = true, timeoutMs } = options
    const { origin } = endpointOf(baseUrl)
    const send = async (grant: InferGrant) => {
      const { headers } = signInferRequest(grant, { method, path, body, requestId })
      return this.#fetch(origin + path, {
        method,
        headers: { 'content-type': 'application/json', ...headers },
        ...(method === 'POST' && { body }),
        ...(timeoutMs && { signal: AbortSignal.timeout(timeoutMs) }),
      })
    }
    const response = await send(await this.ensureInferGrant(origin))
    if (response.status !== 403 || !retryOnStaleEpoch) return response
    if (!staleGrant.test(await response.clone().text())) return response
    return send(await this.ensureInferGrant(origin, { forceRenew: true }))
  }

  /** Has the host load its model. */
  ensureRemoteReady(baseUrl: string, timeoutMs = 15_000): Promise<JsonRecord> {
    return this.#ask('POST', baseUrl, '/v1/infer/ensure', timeoutMs)
  }

  fetchRemoteProps(baseUrl: string, timeoutMs = 5000): Promise<JsonRecord> {
    return this.#ask('GET', baseUrl, '/v1/infer/props', timeoutMs)
  }

  async #ask(method: 'GET' | 'POST', baseUrl: string, path: string, timeoutMs: number): Promise<JsonRecord> {
    const response = await this.signedFetch(baseUrl, method, path, method === 'POST' ? '{}' : '', { timeoutMs })
    await refuseFailure(response, `Remote ${path} failed`)
    return recordOf(await response.json()) ?? {}
  }

  /** False also when the host can't be asked. */
  async cancelRemoteRequest(baseUrl: string, requestId: string, timeoutMs = 1500): Promise<boolean> {
    if (!requestId) return false
    try {
      const body = JSON.stringify({ requestId })
      const options = { timeoutMs, retryOnStaleEpoch: false }
      return await readCancelled(await this.signedFetch(baseUrl, 'POST', '/v1/infer/cancel', body, options))
    } catch (error) {
      logNonFatalError('remoteQwen4Client', error, 'cancel')
      return false
    }
  }

  /** Finds out how well a host answers. Not every one measures itself; the others get a short question. */
  async qualifyRemoteHost(baseUrl: string, timeoutMs = 60_000): Promise<JsonRecord> {
    const time = stopwatch()
    const response = await this.signedFetch(baseUrl, 'POST', '/v1/infer/qualify', '{}', { timeoutMs })
    if (response.status === 404) return this.#measure(baseUrl, timeoutMs)
    await refuseFailure(response, 'Remote /v1/infer/qualify failed')
    const rttMs = time()
    const body = recordOf(await response.json()) ?? {}
    return { ok: true, rttMs, body, ...body }
  }

  async #measure(baseUrl: string, timeoutMs: number): Promise<JsonRecord> {
    const roundTrip = stopwatch()
    const props = await this.fetchRemoteProps(baseUrl, Math.min(timeoutMs, 10_000)).catch(() => ({}))
    const rttMs = roundTrip()

    const answer = stopwatch()
    const response = await this.signedFetch(baseUrl, 'POST', '/v1/chat/completions', shortQuestion, { timeoutMs })
    await refuseFailure(response, 'Remote qualification probe failed')
    const reply = parseRecord(await response.text())
    const probeMs = Math.max(1, answer())
    const completionTokens = numberOf(recordOf(reply?.usage)?.completion_tokens) ?? 1
    const told = numberOf(recordOf(reply?.timings)?.predicted_per_second) ?? 0
    const tokPerSec = tenths(told > 0 ? told : (completionTokens * 1000) / probeMs)
    return { ok: true, mode: 'signed_chat_probe', rttMs, probeMs, tokPerSec, completionTokens, props }
  }

  /** It signs with the grant of now: whoever sends a request asks for a new route. */
  async buildAgentTavikRoute(facts: RouteFacts): Promise<InferenceRoute> {
    const { baseUrl, executionCwd, executionHostId, sessionId, ...shown } = facts
    const { cancelUrl, origin } = endpointOf(baseUrl)
    const grant = await this.ensureInferGrant(origin).catch((error) => {
      throw isSilence(error) ? new Error(hostNotReachable(facts.hostLabel)) : error
    })
    const { devicePubkey, hostId } = grant
    const sessionCacheKey = buildSessionCacheKey({ devicePubkey, sessionId, executionHostId, executionCwd })
    return {
      kind: 'remote_tailnet',
      hostId,
      baseUrl: origin,
      cancelUrl,
      sessionCacheKey,
      contextLimit: defaultContextTokens,
      visionReady: false,
      mtpActive: false,
      backend: 'cuda',
      ...shown,
      signRequest: async (method, path, body, requestId) => {
        await this.#ownComputers.admit(origin)
        return signInferRequest(grant, { method, path, body, requestId, sessionCacheKey })
      },
      cancelRequest: (requestId) => this.cancelRemoteRequest(origin, requestId),
      mayAskAnew: async (refusal) => {
        const isStale = staleGrant.test(refusal)
        if (isStale) await this.#grants.drop(origin)
        return isStale
      },
    }
  }
}

const shortQuestion = JSON.stringify({
  model: defaultModelId,
  stream: false,
  max_tokens: 12,
  temperature: 0,
  messages: [{ role: 'user', content: 'Reply with OK only.' }],
})

/** Whether a request has failed because nobody was there. */
const isSilence = ({ message, name }: Error) => name === 'TimeoutError' || message === 'fetch failed'

/** Fails for a place that prompts may not go to. */
const endpointOf = (baseUrl: string) => resolveQwen4EndpointUrls(baseUrl, { allowRemote: true })

async function refuseFailure(response: Response, what: string): Promise<void> {
  if (!response.ok) throw new Error(`${what} (HTTP ${response.status}): ${(await response.text()).slice(0, 200)}`)
}

/** Whether a host says that it has stopped working on a request. */
export async function readCancelled(response: Response): Promise<boolean> {
  return response.ok && recordOf(await response.json())?.cancelled === true
}

function stopwatch(): () => number {
  const startedAt = performance.now()
  return () => tenths(performance.now() - startedAt)
}
