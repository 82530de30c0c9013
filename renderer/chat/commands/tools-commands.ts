/*
 * Lists, finds and changes the tool servers that the host manages. Loading joins the host's stored
 * state with the present connections, while changes are sent by name through a single `Change`
 * command. The change event carries no data, so whoever listens must load again to see the new
 * state.
 */
import { Effect } from 'effect'
import { command, subscription } from '#platform/page/index.ts'
import type { DiscoveredMcpServer, McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
import type { ConnectedServerCalls } from '#shared/ipc/calls/connected-servers.ts'
import type { ToolServer } from '#shared/ipc/calls/sessions.ts'
import { type JsonRecord, recordOf } from '#shared/json/fields.ts'
import { askHost, type CallFields, callByName } from '../../host-bridge/ask-host.ts'
import { getIdeBridge } from '../../host-bridge/ide-bridge.ts'

/** What the person says of a server that no list knows. */
export type NewServer = CallFields<'mcpUpsertServer'>

export interface ToolsState {
  /** Null when the host doesn't answer. */
  readonly state: McpStateSnapshot | null
  /** How agents are connected to them now. */
  readonly connections: readonly ToolServer[]
}

export const LoadToolServers = command<{ folder: string }, ToolsState>(
  'settings/LoadToolServers',
  Effect.fnUntraced(function* ({ folder }) {
    // The two questions are asked in turn: the connections are asked for only after the list has
    // been answered.
    const told = yield* askHost('mcpListState', { repoRoot: folder })
    const status = yield* askHost('ideMcpStatus')
    return { state: told.mcpState ?? null, connections: status.servers ?? [] }
  }),
  { mode: 'switch' },
)

/**
 * A reply without `servers` gives an empty list, so it looks the same as finding nothing.
 */
export const FindToolServers = command<{ folder: string }, readonly DiscoveredMcpServer[]>(
  'settings/FindToolServers',
  ({ folder }) =>
    Effect.map(
      askHost('discoverImportableMcpServers', { workspaceDir: folder, includeAlreadyManaged: false }),
      ({ servers = [] }) => servers,
    ),
)

/**
 * The answer is only the error text, and an empty one means success. A failure without words gets
 * a sentence of its own, so it can't be mistaken for success.
 */
const Change = command<{ name: string; said: JsonRecord }, string>(
  'settings/ChangeToolServers',
  ({ name, said }) =>
    Effect.map(callByName(name, said), ({ ok, error }) => (ok ? '' : error || 'The program did not answer.')),
  { mode: 'queue' },
)

/** Gives why it went wrong, or "". */
export const changeToolServers = <Name extends keyof ConnectedServerCalls>(name: Name, said: CallFields<Name>) =>
  Change({ name, said: { ...said } })

/** Also what other windows and the person's browser change. */
export const toolServersChanged = subscription<void>('settings/ToolServersChanged', (emit) =>
  getIdeBridge()?.onIdeEvent?.((event) => {
    // Other events of the bridge are ignored.
    if (recordOf(event)?.kind === 'mcp_state') emit()
  }),
)
