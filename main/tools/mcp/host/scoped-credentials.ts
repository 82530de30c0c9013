import { randomBytes } from 'node:crypto'
import { timingSafeStringEqual } from '../../../base/sign-in/pkce.ts'
import type { SessionToolOverrides } from '../store/session-servers.ts'

/** What one agent that works for us may reach of this program, for as long as it isn't revoked. */
export interface ScopedMcpGatewayBinding {
  readonly credentialId: string
  readonly bearerToken: string
  readonly sessionId: string
  readonly harness: string
  /** Its project. Empty for an agent that works in all of them. */
  readonly repoRoot: string
  /** How many agents stand between it and the person. */
  readonly depth: number
  /** Ids or names; without them all. */
  readonly allowedServerIds?: readonly string[]
  overrides?: SessionToolOverrides
  readonly createdAtMs: number
  /** The sessions that it has opened on servers, by the server's id. It may use no others. */
  readonly openedSessions: Map<string, Set<string>>
}

export type CredentialRequest = Partial<
  Pick<ScopedMcpGatewayBinding, 'sessionId' | 'harness' | 'depth' | 'allowedServerIds' | 'overrides'>
> &
  Pick<ScopedMcpGatewayBinding, 'repoRoot'>

const tokenPrefix = 'vx_mcp_'

export class ScopedCredentials {
  readonly #live = new Map<string, ScopedMcpGatewayBinding>()
  readonly #overrides = new Map<string, SessionToolOverrides>()

  issueScopedMcpGatewayBinding(request: CredentialRequest): ScopedMcpGatewayBinding {
    const { depth = 0, allowedServerIds, harness, overrides, repoRoot, sessionId } = request
    const session = sessionId?.trim() || `ses_${randomHex(6)}`
    const credential: ScopedMcpGatewayBinding = {
      credentialId: `mcp_cred_${randomHex(12)}`,
      bearerToken: tokenPrefix + randomHex(24),
      sessionId: session,
      harness: harness?.trim() || 'generic',
      repoRoot: repoRoot.trim(),
      depth,
      ...(allowedServerIds && { allowedServerIds: allowedServerIds.map((id) => id.trim()).filter(Boolean) }),
      overrides: overrides ?? this.#overrides.get(session),
      createdAtMs: Date.now(),
      openedSessions: new Map(),
    }
    this.#live.set(credential.credentialId, credential)
    return credential
  }

  /** Of a request's bearer token. */
  find(token: string | undefined): ScopedMcpGatewayBinding | undefined {
    if (!token?.startsWith(tokenPrefix)) return undefined
    return this.all().find(({ bearerToken }) => timingSafeStringEqual(token, bearerToken))
  }

  isLive({ credentialId }: ScopedMcpGatewayBinding): boolean {
    return this.#live.has(credentialId)
  }

  all(): readonly ScopedMcpGatewayBinding[] {
    return [...this.#live.values()]
  }

  revoke({ credentialId }: ScopedMcpGatewayBinding): void {
    this.#live.delete(credentialId)
  }

  /** Also changes what the session's agents have now; undefined takes it back. */
  setOverrides(sessionId: string, overrides: SessionToolOverrides | undefined): void {
    const session = sessionId.trim()
    if (!session) return
    if (overrides) this.#overrides.set(session, overrides)
    else this.#overrides.delete(session)
    for (const credential of this.all()) if (credential.sessionId === session) credential.overrides = overrides
  }

  getOverrides(sessionId: string): SessionToolOverrides | undefined {
    return this.#overrides.get(sessionId.trim())
  }
}

export const randomHex = (bytes: number) => randomBytes(bytes).toString('hex')
