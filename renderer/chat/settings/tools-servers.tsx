import { component, every, once, type Run, set, tagged } from '#platform/page/index.ts'
import type { DiscoveredMcpServer, McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { DropdownMenu } from '../../ui/controls/dropdown-menu.tsx'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import {
  changeToolServers,
  FindToolServers,
  LoadToolServers,
  type ToolsState,
  toolServersChanged,
} from '../commands/tools-commands.ts'
import { FormRow } from './settings-fold.tsx'
import { ToolsForm } from './tools-form.tsx'
import { ToolsImport } from './tools-import.tsx'
import { ToolsRow } from './tools-row.tsx'

type Way = 'address' | 'command' | 'import'

interface ToolServersShape {
  props: { folder: string }
  model: ToolsState & {
    readonly busy: boolean
    readonly error: string
    /** How the person is adding a server. */
    readonly adding: Way | null
    readonly found: readonly DiscoveredMcpServer[]
  }
  messages: {
    Refreshed: {}
    Loaded: { loaded: ToolsState }
    /** The form has done its work when that went well. */
    Began: { change: Run<string>; closesForm?: boolean }
    Changed: { error: string; closesForm?: boolean }
    ChoseWay: { way: Way | null }
    Found: { found: readonly DiscoveredMcpServer[] }
  }
  events: {}
}
const Msg = tagged<ToolServersShape['messages']>()

/** Connections come and go without anybody's doing. */
const refreshMs = 2000

/** The servers whose tools agents may use in this folder, and ways to add more. */
export const ToolServers = component<ToolServersShape>('ToolServers', {
  init: () => ({ state: null, connections: [], busy: false, error: '', adding: null, found: [] }),
  subscriptions: () => [
    once('settings/FirstToolServers', Msg.Refreshed()),
    every('settings/ToolConnections', refreshMs, () => Msg.Refreshed()),
    toolServersChanged().as(() => Msg.Refreshed()),
  ],
  update: {
    Refreshed: (model, _, { folder }) => [model, LoadToolServers({ folder }).as((loaded) => Msg.Loaded({ loaded }))],
    Loaded: (model, { loaded }) => set(model, loaded),
    Began: (model, { change, closesForm }) => [
      set(model, { busy: true, error: '' }),
      change.as((error) => Msg.Changed({ error, closesForm })),
    ],
    Changed: (model, { error, closesForm }, { folder }) => [
      set(model, { busy: false, error, adding: closesForm && !error ? null : model.adding }),
      LoadToolServers({ folder }).as((loaded) => Msg.Loaded({ loaded })),
      model.adding === 'import' && find(folder),
    ],
    ChoseWay: (model, { way }, { folder }) => [
      set(model, { adding: way, error: '' }),
      way === 'import' && find(folder),
    ],
    Found: (model, { found }) => set(model, { found }),
  },
  view: ({ model, props, send }) => {
    const { adding, busy, connections, error, found, state } = model
    const change = (change: Run<string>, closesForm = false) => send(Msg.Began({ change, closesForm }))
    const leave = () => send(Msg.ChoseWay({ way: null }))
    return (
      <SettingsSection
        title="Tools"
        testId="app-settings-tools"
        rows={[
          ...(state?.servers.map((server) => {
            const { id: serverId, name, transport } = server
            return (
              <ToolsRow
                key={serverId}
                server={server}
                state={state}
                busy={busy}
                connection={connections.find((connection) => connection.name === name)}
                onSwitch={(enabled) =>
                  change(changeToolServers('mcpUpsertServer', { id: serverId, name, transport, enabled }))
                }
                onSwitchHere={(enabled) =>
                  change(changeToolServers('mcpSetRepoEnabled', { serverId, enabled, repoRoot: props.folder }))
                }
                onSignIn={() => change(changeToolServers('mcpStartOAuth', { serverId }))}
                onRemove={() => change(changeToolServers('mcpRemoveServer', { serverId }))}
              />
            )
          }) ?? []),
          <Row
            key="add"
            size="settings"
            label="Add a server"
            subtitle="Agents get its tools (MCP), and ask before they change anything with them."
            control={
              <DropdownMenu
                triggerLabel="Add"
                align="end"
                disabled={busy || !state}
                items={state ? waysToAdd(state) : []}
                testId="app-tools-add"
                onPicked={({ value }) => {
                  const way = ways.find((way) => way.value === value)
                  if (way) send(Msg.ChoseWay({ way: way.value }))
                  else change(changeToolServers('mcpAddFromCatalog', { catalogId: value }))
                }}
              />
            }
          />,
          (adding === 'address' || adding === 'command') && (
            <FormRow key={adding}>
              <ToolsForm
                kind={adding}
                busy={busy}
                onAdded={({ server }) => change(changeToolServers('mcpUpsertServer', server), true)}
                onRefused={({ reason }) => send(Msg.Changed({ error: reason }))}
                onCancelled={leave}
              />
            </FormRow>
          ),
        ]}
        after={
          <>
            {adding === 'import' && (
              <ToolsImport
                found={found}
                busy={busy}
                onPicked={(picked) => change(changeToolServers('importDiscoveredMcpServers', { servers: [picked] }))}
                onClosed={leave}
              />
            )}
            {error && <Alert color="danger" description={error} />}
          </>
        }
      />
    )
  },
})

const find = (folder: string) => FindToolServers({ folder }).as((found) => Msg.Found({ found }))

const ways = [
  { value: 'address', label: 'By address…', separatorBefore: true, testId: 'app-tools-add-address' },
  { value: 'command', label: 'By command…', testId: 'app-tools-add-command' },
  { value: 'import', label: 'From other agents…', testId: 'app-tools-add-import' },
] as const

const waysToAdd = ({ catalog, servers }: McpStateSnapshot) => [
  ...catalog
    .filter(({ name }) => !servers.some((server) => server.name === name))
    .map(({ catalogId, displayName }) => ({ value: catalogId, label: displayName })),
  ...ways,
]
