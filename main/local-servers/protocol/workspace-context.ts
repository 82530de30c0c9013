import { engineNames } from '#platform/engine/index.ts'
import { sha256Hex } from '#shared/crypto/sha256.ts'
import { type EndpointPolicy, resolveQwen4EndpointUrls } from '../../exec/routing/endpoint-urls.ts'
import type { SignRequest } from '../../exec/routing/route.ts'
import {
  buildWorkspaceContextPayload,
  type CompletedToolCall,
  extractWorkspaceFileTouch,
  mostFiles,
  type WorkspaceFileTouch,
} from './workspace-files.ts'

export interface WorkspaceContextOptions extends EndpointPolicy {
  readonly fetchImpl?: typeof fetch
  readonly extraHeaders?: Readonly<Record<string, string>>
  readonly signRequest?: SignRequest
  /** What a text goes through before it leaves this computer. */
  readonly scrubText?: (text: string) => string
}

/**
 * Tells a Qwen4 server which files the agents work on, so that it can keep them read. No turn waits for it or fails by
 * it, and a server that doesn't know of it is left alone.
 */
export interface WorkspaceContextTracker {
  /** Tells whether the call was one that a server wants to know of. */
  recordToolCompletion(sessionId: string, call: CompletedToolCall): boolean
  clearSession(sessionId: string): void
  /** Sends what has changed since the last time. */
  schedulePush(baseUrl: string, sessionId: string, options?: WorkspaceContextOptions): void
}

/** Those that have worked last are remembered. */
const mostSessions = 32

export function createWorkspaceContextTracker(defaultFetch: typeof fetch = fetch): WorkspaceContextTracker {
  /** Newest first. */
  const touches = new Map<string, readonly WorkspaceFileTouch[]>()
  /** By session, then by address: what was sent last. */
  const sent = new Map<string, Map<string, string>>()
  const unknownTo = new Set<string>()

  return {
    recordToolCompletion(sessionId, call) {
      const touch = extractWorkspaceFileTouch(call)
      if (!touch) return false
      const others = (touches.get(sessionId) ?? []).filter(({ path }) => path !== touch.path)
      touches.delete(sessionId)
      touches.set(sessionId, [touch, ...others].slice(0, mostFiles))
      if (touches.size > mostSessions) this.clearSession(touches.keys().next().value!)
      return true
    },
    clearSession(sessionId) {
      touches.delete(sessionId)
      sent.delete(sessionId)
    },
    schedulePush(baseUrl, sessionId, options = {}) {
      const { scrubText = (text) => text } = options
      const files = touches.get(sessionId)?.map((touch) => ({ ...touch, content: scrubText(touch.content) }))
      const url = addressOf(baseUrl, options)
      const body = files && buildWorkspaceContextPayload(files)
      if (!url || !body || unknownTo.has(url)) return

      const digest = sha256Hex(body)
      const sentInSession = sent.get(sessionId) ?? new Map()
      if (sentInSession.get(url) === digest) return
      sent.set(sessionId, sentInSession.set(url, digest))
      postWorkspaceContext(url, body, { fetchImpl: defaultFetch, ...options }).then((status) => {
        if (status && [404, 405, 501].includes(status)) unknownTo.add(url)
      })
    },
  }
}

function addressOf(baseUrl: string, policy: EndpointPolicy): string | null {
  try {
    return resolveQwen4EndpointUrls(baseUrl, policy).workspaceContextUrl
  } catch {
    return null
  }
}

/** Gives the status of the answer, or null when none came in time. */
async function postWorkspaceContext(url: string, body: string, options: WorkspaceContextOptions) {
  const { fetchImpl = fetch, allowRemote, extraHeaders, signRequest } = options
  try {
    const signed = await signRequest?.('POST', new URL(url).pathname, body)
    const response = await fetchImpl(url, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        'x-vantrel-client': engineNames.clientID,
        ...extraHeaders,
        ...signed?.headers,
      },
      body,
      signal: AbortSignal.timeout(allowRemote ? 2000 : 400),
    })
    await response.body?.cancel()
    return response.status
  } catch {
    return null
  }
}
