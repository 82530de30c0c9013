import { type JsonRecord, recordOf, trimmedTextOf } from '#shared/json/fields.ts'
import { logNonFatalError } from '#shared/text/non-fatal.ts'
import type { ConnectTunnel, RemoteTunnelTransport } from '../tunnel/transport.ts'
import { resolveQwen4EndpointUrls } from './endpoint-urls.ts'
import { type Device, requestGrant } from './infer-grant.ts'
import { openPinnedBridge } from './pinned-bridge.ts'
import { createPinnedHttpsFetch } from './pinned-fetch.ts'
import { readInferenceInfo } from './probe-host.ts'
import { type RouteSession, readCancelled } from './remote-client.ts'
import type { InferenceRoute } from './route.ts'
import { buildSessionCacheKey, signInferRequest } from './sign-request.ts'

/** A rented GPU that has been taken, until it is closed. */
export interface CloudClaim {
  readonly route: InferenceRoute
  /** Of a host behind a relay. */
  readonly transport?: RemoteTunnelTransport
  close(): void
}

/** What a connection calls when it closes, or finds a better way. */
export interface ConnectionEvents {
  readonly onClose: () => void
  readonly onUpgrade: () => void
}

interface Claimant {
  readonly device: Device
  readonly session: RouteSession
  readonly failoverPolicy: InferenceRoute['failoverPolicy']
}

const cancelTimeoutMs = 1500
const shortestToken = 32
/** Whoever rents a GPU out could read along. */
const untrusted = { trustTier: 'external_cloud', secretEgressPolicy: 'scrub_secrets' } as const

/** Takes the host that a single-use invite leads to. */
export async function claimTunnelInvite(
  connect: ConnectTunnel,
  invite: string,
  { device, failoverPolicy, session }: Claimant,
  { onClose, onUpgrade, signal }: ConnectionEvents & { readonly signal?: AbortSignal },
): Promise<CloudClaim> {
  const transport = await connect(invite, { devicePubkeyHex: device.device, onClose, signal })
  try {
    const { authHeaderName, authToken, baseUrl: transportUrl } = await transport.ensureLoopbackBridge()
    const { fetchImpl, virtualOrigin } = transport
    const policy = { allowRemote: true, allowE2eeTunnel: true }
    const { cancelUrl, origin: baseUrl } = resolveQwen4EndpointUrls(virtualOrigin, policy)
    const told = transport.getTelemetry()
    const { attestationKind, backend, contextTokens, gpuName, hostId, label, mtpReady, visionReady, zdr } = told
    void transport.attemptP2pDirectUdpUpgrade().then(({ path }) => path === 'direct_udp' && onUpgrade())
    const route: InferenceRoute = {
      kind: 'cloud_e2ee_tunnel',
      ...untrusted,
      failoverPolicy,
      hostId,
      hostLabel: label,
      baseUrl,
      transportUrl,
      fetchImpl,
      cancelUrl,
      extraHeaders: { [authHeaderName]: authToken },
      sessionCacheKey: buildSessionCacheKey({ devicePubkey: device.device, ...session }),
      contextLimit: contextTokens ?? readInferenceInfo({}).contextTokens,
      visionReady: visionReady === true,
      mtpActive: mtpReady === true,
      backend,
      zdr,
      attestationKind,
      ...(gpuName && { gpuName }),
      async cancelRequest(requestId) {
        // Here first, so that the answer stops at once.
        const isCancelledHere = transport.cancelByRequestId(requestId)
        return (await cancelThere(fetchImpl, cancelUrl, requestId, {})) || isCancelledHere
      },
    }
    return { route, transport, close: () => transport.close() }
  } catch (error) {
    transport.close()
    throw error
  }
}

export interface PinnedEndpoint {
  readonly baseUrl: string
  /** Good for one claim. */
  readonly claimToken: string
  /** Of the host's key, as `normalizeSpkiPin` reads it. */
  readonly tlsSpkiSha256: string
  readonly hostLabel?: string
  readonly timeoutMs?: number
  readonly rejectUnauthorized?: boolean
}

/** Takes a host on the internet whose key is known. Its grant is never stored. */
export async function claimDirectHttpsEndpoint(
  endpoint: PinnedEndpoint,
  { device, failoverPolicy, session }: Claimant,
): Promise<CloudClaim> {
  const { claimToken, rejectUnauthorized, timeoutMs = 8000, tlsSpkiSha256 } = endpoint
  const policy = { allowRemote: true, allowPinnedHttps: true }
  const { cancelUrl, origin, targetClass } = resolveQwen4EndpointUrls(endpoint.baseUrl, policy)
  if (targetClass !== 'direct_https_pinned') {
    throw new Error(`Expected public pinned HTTPS cloud GPU URL, got "${targetClass}".`)
  }
  const token = claimToken.trim()
  if (token.length < shortestToken) {
    throw new Error(`Direct HTTPS cloud GPU claim requires a >= ${shortestToken}-char one-time claim token.`)
  }
  const fetchImpl = createPinnedHttpsFetch(tlsSpkiSha256, { rejectUnauthorized })
  const grant = await requestGrant(origin, device, {
    send: fetchImpl,
    signal: AbortSignal.timeout(timeoutMs),
    headers: { 'x-vx-claim-token': token },
    refusal: `Pinned HTTPS cloud GPU ${origin} refused one-time claim token`,
  })
  const info = await askInfo(fetchImpl, origin, timeoutMs)
  const { contextTokens, gpuName, mtpReady, visionReady } = readInferenceInfo(info)
  const backend = trimmedTextOf(info.backend)?.toLowerCase()
  const bridge = await openPinnedBridge(origin, fetchImpl)
  const sessionCacheKey = buildSessionCacheKey({ devicePubkey: grant.devicePubkey, ...session })
  const signRequest: InferenceRoute['signRequest'] = async (method, path, body, requestId) =>
    signInferRequest(grant, { method, path, body, requestId, sessionCacheKey })
  const route: InferenceRoute = {
    kind: 'cloud_https_pinned',
    ...untrusted,
    failoverPolicy,
    hostId: grant.hostId,
    hostLabel: endpoint.hostLabel?.trim() || trimmedTextOf(info.label) || new URL(origin).hostname,
    baseUrl: origin,
    transportUrl: bridge.baseUrl,
    fetchImpl,
    cancelUrl,
    sessionCacheKey,
    signRequest,
    extraHeaders: { [bridge.authHeaderName]: bridge.authToken },
    contextLimit: contextTokens,
    visionReady,
    mtpActive: mtpReady,
    backend: backend === 'cuda' || backend === 'metal' ? backend : 'unknown',
    ...(gpuName && { gpuName }),
    zdr: info.zdr === true,
    attestationKind: 'none',
    async cancelRequest(requestId) {
      const body = JSON.stringify({ requestId })
      const { headers } = signInferRequest(grant, { method: 'POST', path: '/v1/infer/cancel', body })
      return cancelThere(fetchImpl, cancelUrl, requestId, headers)
    },
  }
  return { route, close: bridge.close }
}

async function askInfo(send: typeof fetch, origin: string, timeoutMs: number): Promise<JsonRecord> {
  try {
    const response = await send(`${origin}/v1/infer/info`, { signal: AbortSignal.timeout(timeoutMs) })
    return (response.ok && recordOf(await response.json())) || {}
  } catch (error) {
    logNonFatalError('remoteQwen4Client', error, 'pinned-info')
    return {}
  }
}

async function cancelThere(
  send: typeof fetch,
  cancelUrl: string,
  requestId: string,
  headers: Readonly<Record<string, string>>,
): Promise<boolean> {
  try {
    const response = await send(cancelUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify({ requestId }),
      signal: AbortSignal.timeout(cancelTimeoutMs),
    })
    return await readCancelled(response)
  } catch (error) {
    logNonFatalError('remoteQwen4Client', error, 'cancel')
    return false
  }
}
