import type { IncomingHttpHeaders } from 'node:http'
import { Data } from 'effect'
import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { isEnvironmentReference, resolveReference } from '../store/environment-reference.ts'

export class SessionMcpHostError extends Data.TaggedError('SessionMcpHostError')<{
  readonly message: string
  readonly cause?: unknown
}> {}

/** A server of the person's with all that it wants to see. Nothing of it is told to agents. */
export interface UpstreamServer {
  readonly server: McpServerRecord
  readonly accessToken: string | null
  readonly secretHeaders: Readonly<Record<string, string>>
  readonly env: NodeJS.ProcessEnv
}

/** Whether somebody has to sign in before a request makes sense. */
export function needsSignIn({ server, accessToken, ...rest }: UpstreamServer): boolean {
  if (!server.oauth && !server.hasAccessToken) return false
  return !accessToken && !ownHeaders({ server, accessToken, ...rest }).has('authorization')
}

/** What the server gets of a request, and what is added to it. The agent's own credential stays here. */
export function buildLastHopUpstreamHeaders(upstream: UpstreamServer, sent: IncomingHttpHeaders): Headers {
  const headers = ownHeaders(upstream)
  for (const [name, value] of Object.entries(sent)) {
    if (value === undefined) continue
    if (passedOn.includes(name) || name.startsWith('mcp-')) headers.set(name, [value].flat().join(', '))
  }
  if (upstream.accessToken) headers.set('authorization', `Bearer ${upstream.accessToken}`)
  return headers
}

const passedOn = ['accept', 'content-type', 'last-event-id']

function ownHeaders({ server, secretHeaders, env }: UpstreamServer): Headers {
  const headers = new Headers()
  for (const [name, value] of [...Object.entries(server.headers ?? {}), ...Object.entries(secretHeaders)]) {
    const resolved = isEnvironmentReference(value) ? resolveReference(value, env) : value
    if (!resolved?.trim()) continue
    try {
      headers.set(name, resolved)
    } catch {
      // The failure would quote the secret.
      throw new SessionMcpHostError({ message: `The header "${name}" has a value that can't be sent.` })
    }
  }
  return headers
}
