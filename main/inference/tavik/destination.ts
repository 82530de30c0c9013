/*
 * Decides to which address a request goes, what the address may be and whether secrets must be
 * taken out first. A destination is made either from a local address or from a route to another
 * computer, and the options for workspace calls are then derived from it. A null route marks this
 * computer.
 */
import { type EndpointPolicy, resolveQwen4EndpointUrls } from '../../exec/routing/endpoint-urls.ts'
import type { InferenceRoute } from '../../exec/routing/route.ts'
import type { WorkspaceContextOptions } from '../../local-servers/protocol/workspace-context.ts'
import { redactSecretsInText } from '../kit/redact-egress.ts'

/** Where a request of Agent Tavik goes. */
export interface Destination {
  readonly baseUrl: string
  /** What the engine sends the request to. */
  readonly targetUrl: string
  /** Of another computer. */
  readonly route: InferenceRoute | null
  readonly policy: EndpointPolicy
  /** Whether secrets have to stay here. */
  readonly scrubsSecrets: boolean
}

export function localDestination(baseUrl: string): Destination {
  // An empty policy grants none of the exceptions that a remote address needs.
  const { chatCompletionsUrl } = resolveQwen4EndpointUrls(baseUrl)
  return { baseUrl, targetUrl: chatCompletionsUrl, route: null, policy: {}, scrubsSecrets: false }
}

export function remoteDestination(route: InferenceRoute): Destination {
  const { baseUrl, transportUrl, kind, trustTier, secretEgressPolicy } = route
  const policy = {
    allowRemote: true,
    allowPinnedHttps: kind === 'cloud_https_pinned',
    allowE2eeTunnel: kind === 'cloud_e2ee_tunnel',
  }
  // Text goes out unscrubbed in one case only: a remote_tailnet route whose tier is not
  // external_cloud and whose policy is raw_owner_only. A cloud route is scrubbed even with
  // raw_owner_only.
  const isCloud = kind !== 'remote_tailnet' || trustTier === 'external_cloud'
  // With a transport address the engine sends there, and the route's policy is not applied to it.
  // The base address stays beside it, because the prewarm request builds its own URL from that.
  return {
    baseUrl,
    targetUrl: resolveQwen4EndpointUrls(transportUrl ?? baseUrl, transportUrl ? {} : policy).chatCompletionsUrl,
    route,
    policy,
    scrubsSecrets: isCloud || secretEgressPolicy !== 'raw_owner_only',
  }
}

/** How the host is told of the files that a session works on. */
export function workspaceOptions({ route, policy, scrubsSecrets }: Destination): WorkspaceContextOptions {
  if (!route) return {}
  const { fetchImpl, signRequest, sessionCacheKey } = route
  return {
    ...policy,
    ...(fetchImpl && { fetchImpl }),
    ...(signRequest && { signRequest }),
    ...(sessionCacheKey && { extraHeaders: { 'x-vx-session-key': sessionCacheKey } }),
    ...(scrubsSecrets && { scrubText: (text) => redactSecretsInText(text).value }),
  }
}
