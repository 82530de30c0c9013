/*
 * A form for a new tool server, or for a known one that lacks its token. The typed text lives in
 * the component's model, while the parent does the saving and reports it through `busy`. On
 * submit, newServer checks the entries and returns either a server, sent out as Added, or a
 * reason, sent out as Refused. The form doesn't close itself: after Added it stays with its text
 * until the parent removes it.
 */
import { component, Port, port, set, tagged } from '#platform/page/index.ts'
import type { McpServerRecord } from '#shared/contracts/mcp-connector.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { NewServer } from '../commands/tools-commands.ts'
import { type EnteredServer, newServer } from './new-server.ts'
import { SettingsField } from './settings-fold.tsx'
import './tools.css'

interface ToolsFormShape {
  /**
   * The parent chooses the kind. It decides the labels, the control for the secret and how
   * newServer reads the entries.
   */
  props: {
    /** What the server is: a service, or a program on this computer. */
    kind: 'address' | 'command'
    /** It is there already, and lacks its token. */
    known?: McpServerRecord
    busy: boolean
  }
  /**
   * `secret` holds the token for an address, and the variables, one a line, for a program.
   */
  model: EnteredServer & {
    /** Of the server, from the first attempt on. Without one, the host would change another of this name. */
    readonly id: string
  }
  messages: { Typed: { field: keyof EnteredServer; value: string }; Submitted: {}; Cancelled: {} }
  events: { Added: { server: NewServer }; Refused: { reason: string }; Cancelled: {} }
}
const Msg = tagged<ToolsFormShape['messages']>()
const Event = tagged<ToolsFormShape['events']>()

/** Describes a server that no list knows. */
export const ToolsForm = component<ToolsFormShape>('ToolsForm', {
  // A known server fills in its name, address and id. The secret starts empty, as that is what it
  // lacks.
  init: ({ known }) => ({ name: known?.name ?? '', place: known?.url ?? '', secret: '', id: known?.id ?? '' }),
  update: {
    Typed: (model, { field, value }) => set(model, { [field]: value }),
    Cancelled: (model) => [model, Event.Cancelled()],
    // Kind and known are read from the props at this moment, not from a copy in the model.
    Submitted: (model, _, { kind, known }, { uuid }) => {
      const server = newServer(kind, model)
      // A string is the reason for the refusal. The model stays as it is, so no id is made and
      // nothing typed is lost.
      if (typeof server === 'string') return [model, Event.Refused({ reason: server })]
      // A new id is made at the first accepted attempt and stored below. If saving fails and the
      // person tries again, the same id goes out, not a second one.
      const id = model.id || `mcp_${uuid()}`
      // These win over what newServer made, as they are spread last. The transport of a known
      // server stays. Its display name stays only while the name is unchanged: "docs" shown as
      // "Docs" keeps that, but renamed to "wiki" it doesn't. For a new server this is undefined,
      // and spreading it adds nothing.
      const kept = known && {
        transport: known.transport,
        ...(known.name === model.name && { displayName: known.displayName }),
      }
      return [set(model, { id }), Event.Added({ server: { id, ...server, ...kept } })]
    },
  },
  view: ({ model, props, send }) => {
    const { busy, kind, known } = props
    const isProgram = kind === 'command'
    // The name of the field is also part of its test id, by which FillIn finds the input to focus.
    const field = (name: keyof EnteredServer, label: string, placeholder: string, type?: 'password') => (
      <SettingsField label={label}>
        <Input
          type={type}
          value={model[name]}
          placeholder={placeholder}
          ariaLabel={label}
          attrs={{ autocomplete: 'off', spellcheck: false }}
          testId={`app-tools-${name}`}
          onInput={(value) => send(Msg.Typed({ field: name, value }))}
        />
      </SettingsField>
    )
    // The submit button is disabled while name or place is blank, and then Enter in a field
    // doesn't submit either. A blank secret is allowed.
    return (
      <Port of={FillIn} args={{ lacks: known ? 'secret' : 'name' }}>
        <form
          class="vx-settings-form"
          onSubmit={(event) => {
            // Otherwise the browser would send the form itself and load a new page.
            event.preventDefault()
            send(Msg.Submitted())
          }}
        >
          {field('name', 'Name', 'docs')}
          {isProgram
            ? field('place', 'Command', 'npx -y some-server')
            : field('place', 'Address', 'https://tools.example.com/mcp')}
          {isProgram ? (
            <SettingsField label="Variables">
              <Textarea
                value={model.secret}
                rows={2}
                className="vx-tools-variables"
                placeholder="API_KEY=…"
                ariaLabel="Variables, one a line"
                attrs={{ autocomplete: 'off', spellcheck: false }}
                onInput={(value) => send(Msg.Typed({ field: 'secret', value }))}
              />
            </SettingsField>
          ) : (
            field('secret', 'Token', 'If it wants one', 'password')
          )}
          <div class="vx-settings-actions">
            <Button color="secondary" variant="ghost" size="sm" onClick={() => send(Msg.Cancelled())}>
              Cancel
            </Button>
            <Button
              type="submit"
              size="sm"
              loading={busy}
              disabled={!model.name.trim() || !model.place.trim()}
              testId="app-tools-save"
            >
              {known ? 'Save' : 'Add'}
            </Button>
          </div>
        </form>
      </Port>
    )
  },
})

/** The form opens at the end of the page, maybe out of sight. */
const FillIn = port<never, { lacks: keyof EnteredServer }>('settings/FillIn', (form, { lacks }) => {
  // "nearest" scrolls no further than needed, and not at all if the form is in view.
  form.scrollIntoView({ block: 'nearest' })
  // The scrolling is done already; without preventScroll the focus could move the page again.
  form.querySelector<HTMLElement>(`[data-testid=app-tools-${lacks}]`)?.focus({ preventScroll: true })
})
