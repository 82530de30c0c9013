import type { McpServerRecord, McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
import type { ToolServer } from '#shared/ipc/calls/sessions.ts'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'

export interface ServerStanding {
  readonly ring: StatusRingProps
  readonly text: string
  readonly isOffHere: boolean
  readonly wantsSignIn: boolean
}

/** How a tool server stands in the project that `state` tells of. */
export function describeServer(
  { id, enabled, oauth, hasAccessToken }: McpServerRecord,
  { excludedServerIds, signInRequiredServerIds }: McpStateSnapshot,
  connection: ToolServer | undefined,
): ServerStanding {
  const isOffHere = excludedServerIds.includes(id)
  const wantsSignIn = signInRequiredServerIds.includes(id) || (oauth !== undefined && !hasAccessToken)
  const standing = (ring: StatusRingProps, text: string) => ({ ring, text, isOffHere, wantsSignIn })
  if (!enabled) return standing({ state: 'idle' }, 'Off')
  if (isOffHere) return standing({ state: 'idle' }, 'Off in this project')
  // One that was typed in has been refused, or couldn't be kept.
  const need = hasAccessToken && !oauth ? 'Needs a valid token' : 'Needs a sign-in'
  if (wantsSignIn) return standing({ state: 'semantic', tone: 'warn' }, need)
  if (connection?.status === 'connected') return standing({ state: 'semantic', tone: 'ok' }, 'Connected')
  if (connection?.status !== 'failed') return standing({ state: 'working' }, 'Connecting')
  const reason = isAway.test(connection.error) ? '' : shorten(connection.error)
  return standing({ state: 'semantic', tone: 'alert' }, `${reason || 'Could not connect'} · ${advice}`)
}

const isAway = /^MCP HTTP status 50[234]/
const advice = 'To try again, switch it off and on'

/** Programs write a lot before they give up. More follows on the line, so that it has no full stop. */
const shorten = (text: string) => (text.length > 200 ? `${text.slice(0, 200).trimEnd()}…` : text.replace(/\.$/, ''))
