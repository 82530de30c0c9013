/*
 * Offers servers that were found with other agents and collects the values that each of them
 * needs. Typed text is stored by server key and then by variable name, so two servers can ask for
 * the same variable without mixing. Import sends the server and its values to the parent as
 * Picked; the parent does the work and passes `busy` and a new `found`. Done sends Closed, and the
 * parent has to take the list away.
 */
import { component, Port, port, set, tagged } from '#platform/page/index.ts'
import type { DiscoveredMcpServer } from '#shared/contracts/mcp-connector.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Row, RowList } from '../../ui/controls/rows/row.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { SettingsField } from './settings-fold.tsx'
import { placeOf } from './tools-row.tsx'

interface ToolsImportShape {
  /**
   * `busy` blocks the import buttons of all servers, not just of the one that was picked.
   */
  props: { found: readonly DiscoveredMcpServer[]; busy: boolean }
  /** What was typed, by server and name. */
  model: { readonly typed: Readonly<Record<string, Readonly<Record<string, string>>>> }
  messages: {
    Typed: { key: string; name: string; value: string }
    Picked: { server: DiscoveredMcpServer }
    Closed: {}
  }
  /**
   * enteredValues holds the text as it was typed. The button trims only to see whether something
   * is there.
   */
  events: { Picked: { server: DiscoveredMcpServer; enteredValues: Readonly<Record<string, string>> }; Closed: {} }
}
const Msg = tagged<ToolsImportShape['messages']>()
const Event = tagged<ToolsImportShape['events']>()

/** Variables that say where something lies. Nobody types a path blindly, and it is no secret. */
const placeName = /(?:path|file|dir|directory|folder|root)s?$/i

/** Servers that other agents on this computer have. Their secrets stay where they are, so the person types them in. */
export const ToolsImport = component<ToolsImportShape>('ToolsImport', {
  init: () => ({ typed: {} }),
  update: {
    // Copies both levels, so the other servers and the other variables of this one stay. Spreading
    // an undefined entry is harmless, which covers the first letter: from {} with key "a", name
    // "TOKEN" and value "x" comes { a: { TOKEN: "x" } }.
    Typed: ({ typed }, { key, name, value }) => ({ typed: { ...typed, [key]: { ...typed[key], [name]: value } } }),
    // The model keeps what was typed, so after a failed import nobody has to type it again. A
    // server that asks for nothing has no entry here and sends {}.
    Picked: (model, { server }) => [
      set(model, {}),
      Event.Picked({ server, enteredValues: model.typed[server.key] ?? {} }),
    ],
    Closed: (model) => [model, Event.Closed()],
  },
  view: ({ model, props, send }) => {
    // Unsupported servers are dropped before counting, so if there are no others, the list says
    // that there are no further servers.
    const usable = props.found.filter(({ unsupported }) => !unsupported)
    // Import needs a value that isn't blank for each name in valuesToEnter; with no names it is
    // enabled at once. Each name also decides how its field looks: DATA_DIR ends in "dir" and is
    // shown as plain text, API_KEY matches nothing and is hidden like a password. The port gets
    // the number of usable servers, so that it notices when the list grows.
    return (
      <Port of={ComeIntoView} args={{ length: usable.length }}>
        <div data-testid="app-tools-import">
          <RowList label="Servers of other agents">
            {usable.length === 0 && (
              <Row size="settings" title="Other agents on this computer have no further servers." />
            )}
            {usable.map((server) => (
              <div key={server.key}>
                <Row
                  size="settings"
                  title={server.name}
                  subtitle={`${placeOf(server)} · ${server.sources.map(({ displayPath }) => displayPath).join(', ')}`}
                  control={
                    <Button
                      color="secondary"
                      variant="outline"
                      size="sm"
                      // Without them it starts, and does something else than it should.
                      disabled={
                        props.busy || server.valuesToEnter.some((name) => !model.typed[server.key]?.[name]?.trim())
                      }
                      onClick={() => send(Msg.Picked({ server }))}
                    >
                      Import
                    </Button>
                  }
                />
                {server.valuesToEnter.length > 0 && (
                  <div class="vx-settings-form">
                    {server.valuesToEnter.map((name) => (
                      <SettingsField key={name} label={name}>
                        <Input
                          type={placeName.test(name) ? 'text' : 'password'}
                          value={model.typed[server.key]?.[name] ?? ''}
                          ariaLabel={`${name} of ${server.name}`}
                          attrs={{ autocomplete: 'off' }}
                          onInput={(value) => send(Msg.Typed({ key: server.key, name, value }))}
                        />
                      </SettingsField>
                    ))}
                  </div>
                )}
              </div>
            ))}
          </RowList>
          <div class="vx-settings-actions">
            <Button color="secondary" variant="ghost" size="sm" onClick={() => send(Msg.Closed())}>
              Done
            </Button>
          </div>
        </div>
      </Port>
    )
  },
})

/** It opens below all servers that are here already, and what it holds comes a moment later. */
const ComeIntoView = port<never, { length: number }>('settings/ComeIntoView', (list) => {
  // "nearest" leaves the page where it is when the list is in view already.
  const change = () => list.scrollIntoView({ block: 'nearest' })
  // Scrolls once on opening, when the list may still be empty.
  change()
  // Returned as well, so that the list is scrolled into view again when its length changes.
  return { change }
})
