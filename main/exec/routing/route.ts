import type { InferenceLocation, RouteTelemetry } from '../../host/ipc/telemetry.ts'

/** Another computer that answers the requests of a session: one of the person's own, or a rented one. */
export interface InferenceRoute {
  /** A route of kind `local` leads nowhere else. */
  readonly kind: InferenceLocation
  readonly trustTier?: 'external_cloud'
  readonly hostId: string
  readonly hostLabel: string
  /** Of a tunnel it is an address that leads nowhere but through the tunnel. */
  readonly baseUrl: string
  /** An address on this computer that carries requests to the host. */
  readonly transportUrl?: string
  /** Every request has to bring them. */
  readonly extraHeaders?: Readonly<Record<string, string>>
  /** Reaches `baseUrl`. */
  readonly fetchImpl?: typeof fetch
  readonly cancelUrl: string
  /** Names the session's prompt cache on the host. */
  readonly sessionCacheKey: string
  readonly contextLimit: number
  readonly visionReady: boolean
  readonly mtpActive: boolean
  readonly backend: NonNullable<RouteTelemetry['backend']>
  readonly gpuName?: string
  readonly rttMs?: number
  /** The host promises to keep nothing. */
  readonly zdr?: boolean
  readonly attestationKind?: RouteTelemetry['attestationKind']
  readonly secretEgressPolicy: 'scrub_secrets' | 'raw_owner_only'
  readonly failoverPolicy: 'ask' | 'fallback_local' | 'fail_closed'
  readonly signRequest?: SignRequest
  /** Tells whether the host has stopped working on that request. */
  readonly cancelRequest?: (requestId: string) => Promise<boolean>
  /** Takes what the host has said with a 403. True when it knows this computer no longer, but would know it anew. */
  readonly mayAskAnew?: (refusal: string) => Promise<boolean>
}

/** What a person is told when a computer of their own, which they have chosen, is off. Some places show only the first line. */
export const hostNotReachable = (host: string): string =>
  `"${host}" doesn't answer.\n/infer list names those that do, /infer local comes back to this computer.`

/** Proves to the host who asks. The headers go with the request. */
export type SignRequest = (
  method: string,
  path: string,
  body: string,
  requestId?: string,
) => Promise<{ readonly requestId: string; readonly headers: Readonly<Record<string, string>> }>

/** Null is this computer. */
export function locationOf(route: InferenceRoute | null): RouteTelemetry {
  if (!route) return { location: 'local', hostId: 'local', hostLabel: 'This Computer' }
  const { kind, hostId, hostLabel, backend, gpuName, zdr, attestationKind, rttMs } = route
  return { location: kind, hostId, hostLabel, backend, gpuName, zdr, attestationKind, rttMs }
}
