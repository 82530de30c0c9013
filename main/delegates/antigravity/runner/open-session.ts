/*
 * Opens a session by the first way that works: resume, load, then create. It tries without signing
 * in, and only when that fails for want of it, and the settings offer a method, does it log in and
 * go through all the ways once more.
 */
import { recordOf } from '#shared/json/fields.ts'
import type { AcpClient, AcpServer, OpenSession } from '../../../acp/client.ts'
import { isAuthRequiredError } from '../cli/sign-in-errors.ts'
import type { AntigravityLaunch } from '../launch.ts'
import type { AntigravityDelegateSettings } from '../settings.ts'

export interface SessionRequest {
  readonly cwd: string
  readonly authMode: AntigravityDelegateSettings['authMode']
  readonly env: AntigravityLaunch['env']
  /** The session that goes on; without one a new one begins. */
  readonly sessionId?: string
  readonly additionalDirectories?: readonly string[]
  readonly mcpServers?: readonly AcpServer[]
  readonly systemPromptAppend?: string
}

/**
 * `created` despite a given `sessionId` tells the caller that the earlier session wasn't
 * continued.
 */
interface Opened {
  readonly mode: 'created' | 'resumed' | 'loaded'
  readonly session: OpenSession
}

/** Opens a session, and signs in for it with what the environment holds. One that can't go on is replaced by a new one. */
export async function openAgentSession(client: AcpClient, request: SessionRequest): Promise<Opened> {
  try {
    return await openSignedIn(client, request)
  } catch (error) {
    const method = signInMethod(request)
    if (!method || !isAuthRequiredError(error)) throw error
    await client.ask('login', { methodId: method })
    // A second failure goes to the caller; there is no further login.
    return openSignedIn(client, request)
  }
}

/** Whether the agent takes instructions beside those of its own. */
export const takesInstructions = ({ agent }: AcpClient): boolean =>
  recordOf(recordOf(agent.extras.antigravity)?.systemPrompt)?.append === true

async function openSignedIn(client: AcpClient, request: SessionRequest): Promise<Opened> {
  const { additionalDirectories = [], cwd, mcpServers, sessionId } = request
  const { supports } = client.agent
  const append = takesInstructions(client) && request.systemPromptAppend
  // Parts that don't apply are left out altogether, as spreading `false` or an empty string adds
  // no keys.
  const setup = {
    cwd,
    mcpServers,
    ...(supports('session.additionalDirectories') && additionalDirectories.length > 0 && { additionalDirectories }),
    ...(append && { _meta: { antigravity: { systemPrompt: { append } } } }),
  }
  // Any error here, even one about sign-in, only leads on to the next way. It is the error of
  // `newSession` that reaches `openAgentSession`, and after the login resuming is tried again.
  const resumed =
    sessionId && supports('session.resume') && (await client.resumeSession(sessionId, setup).catch(() => undefined))
  if (resumed) return { mode: 'resumed', session: resumed }
  const loaded =
    sessionId && supports('loadSession') && (await client.loadSession(sessionId, setup).catch(() => undefined))
  if (loaded) return { mode: 'loaded', session: loaded }
  return { mode: 'created', session: await client.newSession(setup) }
}

/**
 * Undefined means that no login is attempted and the first error stands. A key of blanks counts as
 * none.
 */
function signInMethod({ authMode, env }: SessionRequest): string | undefined {
  if (authMode === 'api_key' && env.GEMINI_API_KEY?.trim()) return 'gemini-api-key'
  return authMode === 'vertex_adc' && env.AGY_ADC_AUTH === 'true' ? 'agent-platform' : undefined
}
