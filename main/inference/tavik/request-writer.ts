import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '#shared/json/fields.ts'
import type { InferenceRoute } from '../../exec/routing/route.ts'
import { buildUpstreamHeaders } from '../kit/upstream-headers.ts'
import type { Destination } from './destination.ts'

/**
 * Writes the requests for one answer: the first, and the one that takes its place when the model thinks for too long. When
 * the signal ends them, another computer is told to stop.
 */
export function createRequestWriter({ targetUrl, route }: Destination, given: Headers, signal: AbortSignal) {
  let requestId = ''
  const stopRemote = () => {
    route?.cancelRequest?.(requestId).catch(() => {})
  }
  signal.addEventListener('abort', stopRemote, { once: true })

  return async (body: JsonRecord) => {
    const bodyText = JSON.stringify(body)
    const headers = buildUpstreamHeaders(given, {
      stripAuthorization: true,
      clientHeader: route ? 'agent-tavik-quorlix-split-v1' : 'agent-tavik-quorlix-v1',
    })
    if (route) {
      const identity = await identify(route, bodyText)
      requestId = identity.requestId
      for (const [name, value] of Object.entries(identity.headers)) headers.set(name, value)
    }
    return { targetUrl, method: 'POST', headers, bodyText, signal }
  }
}

/** What another computer wants to know of who is asking. */
async function identify({ extraHeaders, sessionCacheKey, signRequest }: InferenceRoute, body: string) {
  const signed = await signRequest?.('POST', '/v1/chat/completions', body)
  const requestId = signed?.requestId ?? `vx-${Date.now()}-${randomUUID().slice(0, 8)}`
  const known = signed?.headers ?? { 'x-vx-request-id': requestId }
  return { requestId, headers: { ...extraHeaders, 'x-vx-session-key': sessionCacheKey, ...known } }
}
