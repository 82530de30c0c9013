/*
 * Lists the tool servers of one folder, lets them be switched, signed in to or removed, and adds
 * new ones by form, catalog or import. A press in the view becomes `Began`, which carries the
 * command to run; its result comes back as `Changed`, and the servers are then loaded anew instead
 * of being patched here. `Refreshed` and `Loaded` form a second, quieter loop that keeps
 * connections current. The model's `adding` decides which form or list is open, and `known`
 * whether the address form is for a server that exists already.
 */
import { component, every, once, Port, port, type Run, set, tagged } from '#platform/page/index.ts'
import type { DiscoveredMcpServer, McpServerRecord, McpStateSnapshot } from '#shared/contracts/mcp-connector.ts'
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

/** What a change is for. */
interface Aim {
  /** The form has done its work when that went well. */
  readonly closesForm?: boolean
  /** The person signs in there. */
  readonly signsIn?: McpServerRecord
}

interface ToolServersShape {
  props: { folder: string }
  /**
   * The part from `ToolsState` is overwritten by each load, so nothing that belongs to this
   * component alone may be kept in it.
   */
  model: ToolsState & {
    /**
     * True from `Began` until `Changed`. It disables the Add menu and is handed to the rows, the
     * form and the import list.
     */
    readonly busy: boolean
    /**
     * Falsy while there is nothing to report. It outlives a refresh and goes away with the next
     * change or the next choice of a way.
     */
    readonly error: string
    /** How the person is adding a server. */
    readonly adding: Way | null
    /** The one that gets its token in the form; null when that is for a new one. */
    readonly known: McpServerRecord | null
    /**
     * Kept when the import list is closed; reopening shows the earlier result until the new search
     * answers.
     */
    readonly found: readonly DiscoveredMcpServer[]
  }
  messages: {
    Refreshed: {}
    Loaded: { loaded: ToolsState }
    /**
     * The command itself travels in the message, so one message serves switching, signing in,
     * removing, adding and importing.
     */
    Began: { change: Run<string> } & Aim
    /**
     * The `Aim` is handed through from `Began`, since by then the model alone would not tell which
     * press this answers.
     */
    Changed: { error: string } & Aim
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
  init: () => ({ state: null, connections: [], busy: false, error: '', adding: null, known: null, found: [] }),
  // The first load, the timer and the notice of a change elsewhere end in the same message, so
  // there is a single way to load.
  subscriptions: () => [
    once('settings/FirstToolServers', Msg.Refreshed()),
    every('settings/ToolConnections', refreshMs, () => Msg.Refreshed()),
    toolServersChanged().as(() => Msg.Refreshed()),
  ],
  update: {
    // Leaves `busy` and `error` alone: a refresh in the middle of a change must not enable the
    // buttons or wipe a failure that is being read.
    Refreshed: (model, _, { folder }) => [model, LoadToolServers({ folder }).as((loaded) => Msg.Loaded({ loaded }))],
    Loaded: (model, { loaded }) => set(model, loaded),
    // `change` is taken out and the rest of the message is the aim, which goes on to `Changed`
    // unaltered. The old failure is cleared at once, not when the answer comes.
    Began: (model, { change, ...aim }) => [
      set(model, { busy: true, error: '' }),
      change.as((error) => Msg.Changed({ error, ...aim })),
    ],
    // A form closes after success and stays open, with what was typed, after a failure. A sign-in
    // whose answer asks for a token opens the address form for that server instead, and the error
    // stays visible as the instruction. The list is loaded after failures too. While the import
    // list is open it is searched again, as an import changes what is left to offer.
    Changed: (model, { error, closesForm, signsIn }, { folder }) => [
      set(model, {
        busy: false,
        error,
        ...(closesForm && !error && { adding: null }),
        ...(signsIn && wantsToken.test(error) && { adding: 'address', known: signsIn }),
      }),
      LoadToolServers({ folder }).as((loaded) => Msg.Loaded({ loaded })),
      model.adding === 'import' && find(folder),
    ],
    // `known` is reset here, so a form opened from the menu is for a new server even if the last
    // one was for a token. A null `way` closes whatever is open.
    ChoseWay: (model, { way }, { folder }) => [
      set(model, { adding: way, known: null, error: '' }),
      way === 'import' && find(folder),
    ],
    Found: (model, { found }) => set(model, { found }),
  },
  view: ({ model, props, send }) => {
    const { adding, busy, connections, error, found, known, state } = model
    // The spread of a missing aim adds nothing, and `Changed` then neither closes a form nor opens
    // one.
    const change = (change: Run<string>, aim?: Aim) => send(Msg.Began({ change, ...aim }))
    const leave = () => send(Msg.ChoseWay({ way: null }))
    return (
      <SettingsSection
        title="Tools"
        testId="app-settings-tools"
        rows={[
          ...(state?.servers.map((server) => {
            // Connections are matched by `name`, while changes refer to the server by id.
            // `onSwitch` changes the server itself; `onSwitchHere` sends the folder along and
            // concerns that folder.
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
                onSignIn={() => change(changeToolServers('mcpStartOAuth', { serverId }), { signsIn: server })}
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
                  // Catalog ids and the fixed ways share one menu. The ways are looked up first,
                  // and a value that is none of them is taken for a catalog id, so no catalog id
                  // may be `address`, `command` or `import`.
                  const way = ways.find((way) => way.value === value)
                  if (way) send(Msg.ChoseWay({ way: way.value }))
                  else change(changeToolServers('mcpAddFromCatalog', { catalogId: value }))
                }}
              />
            }
          />,
          (adding === 'address' || adding === 'command') && (
            <FormRow key={known?.id ?? adding}>
              <ToolsForm
                kind={adding}
                known={known ?? undefined}
                busy={busy}
                onAdded={({ server }) => change(changeToolServers('mcpUpsertServer', server), { closesForm: true })}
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
            {error && (
              <Port of={ShowFailure} args={{ error }}>
                <div>
                  <Alert color="danger" description={error} />
                </div>
              </Port>
            )}
          </>
        }
      />
    )
  },
})

/** So the host answers for a server where nobody signs in. */
const wantsToken = /paste a personal access token/i

/** What was pressed may stand far above. */
const ShowFailure = port<never, { error: string }>('settings/ShowFailure', (alert) => {
  // With `nearest` the page does not move when the alert is in view already. It runs on mounting
  // and again when the error changes.
  const show = () => alert.scrollIntoView({ block: 'nearest' })
  show()
  return { change: show }
})

/**
 * Used on opening the import list and after a change made while it is open; the answer replaces
 * the earlier list as a whole.
 */
const find = (folder: string) => FindToolServers({ folder }).as((found) => Msg.Found({ found }))

/**
 * `as const` keeps the values literal, so that a picked one fits `Way` without a cast.
 */
const ways = [
  { value: 'address', label: 'By address…', separatorBefore: true, testId: 'app-tools-add-address' },
  { value: 'command', label: 'By command…', testId: 'app-tools-add-command' },
  { value: 'import', label: 'From other agents…', testId: 'app-tools-add-import' },
] as const

/**
 * Catalog entries come first, without those whose name a server already has. With entries `a` and
 * `b` and a server named `a`, the menu offers `b` and then the three ways. Names are compared, ids
 * are sent and display names are shown.
 */
const waysToAdd = ({ catalog, servers }: McpStateSnapshot) => [
  ...catalog
    .filter(({ name }) => !servers.some((server) => server.name === name))
    .map(({ catalogId, displayName }) => ({ value: catalogId, label: displayName })),
  ...ways,
]
