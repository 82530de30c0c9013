import { createPkcePair, randomToken, timingSafeStringEqual } from '../../../base/sign-in/pkce.ts'

/** Who began a sign-in. Whoever ends it has to be the same. */
export interface SignInOwner {
  readonly organizationId?: string | null
  readonly userId?: string | null
}

/** A sign-in that waits for the person to come back from the browser. */
export interface McpOAuthBinding extends SignInOwner {
  readonly state: string
  readonly serverId: string
  readonly codeVerifier: string
  readonly codeChallenge: string
  readonly redirectUri: string
  /** The address of what the token will be for. */
  readonly resource?: string
  readonly expiresAtMs: number
}

export const signInMs = 600_000

export function createMcpOAuthBinding({
  now = Date.now(),
  ...given
}: SignInOwner &
  Pick<McpOAuthBinding, 'serverId' | 'redirectUri' | 'resource'> & { readonly now?: number }): McpOAuthBinding {
  const { verifier, challenge } = createPkcePair()
  const owner = { o: given.organizationId?.trim() || 'personal', u: given.userId?.trim() || 'local', s: given.serverId }
  return {
    ...given,
    state: Buffer.from(JSON.stringify({ n: randomToken(24), ...owner })).toString('base64url'),
    codeVerifier: verifier,
    codeChallenge: challenge,
    expiresAtMs: now + signInMs,
  }
}

/** Fails with a message for people. An owner is checked only as far as it is given. */
export function verifyMcpOAuthCallback(
  pending: McpOAuthBinding,
  returnedState: string,
  expected: SignInOwner & { readonly now?: number } = {},
): void {
  const { now = Date.now(), organizationId, userId } = expected
  if (now > pending.expiresAtMs) throw new Error('MCP OAuth PKCE session expired. Start login again.')
  if (!timingSafeStringEqual(returnedState.trim(), pending.state)) throw new Error('MCP OAuth state mismatch.')
  if (organizationId !== undefined && organizationId !== (pending.organizationId ?? null)) {
    const parties = `belonged to ${pending.organizationId ?? 'personal'}, expected ${organizationId ?? 'personal'}`
    throw new Error(`MCP OAuth organization mismatch: callback ${parties}.`)
  }
  if (userId !== undefined && userId !== (pending.userId ?? null)) {
    throw new Error('MCP OAuth user identity mismatch across browser accounts.')
  }
}
