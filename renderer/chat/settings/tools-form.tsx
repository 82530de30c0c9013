import { component, Port, port, set, tagged } from '#platform/page/index.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Textarea } from '../../ui/controls/textarea.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { NewServer } from '../commands/tools-commands.ts'
import { SettingsField } from './settings-fold.tsx'
import './tools.css'

interface ToolsFormShape {
  props: {
    /** What the server is: a service, or a program on this computer. */
    kind: 'address' | 'command'
    busy: boolean
  }
  model: {
    readonly name: string
    readonly place: string
    readonly secret: string
    /** Of the server that is added, from the first attempt on. Without one, the host would change another of this name. */
    readonly id: string
  }
  messages: { Typed: { field: 'name' | 'place' | 'secret'; value: string }; Submitted: {}; Cancelled: {} }
  events: { Added: { server: NewServer }; Cancelled: {} }
}
const Msg = tagged<ToolsFormShape['messages']>()
const Event = tagged<ToolsFormShape['events']>()

/** Describes a server that no list knows. */
export const ToolsForm = component<ToolsFormShape>('ToolsForm', {
  init: () => ({ name: '', place: '', secret: '', id: '' }),
  update: {
    Typed: (model, { field, value }) => set(model, { [field]: value }),
    Cancelled: (model) => [model, Event.Cancelled()],
    Submitted: (model, _, { kind }, { uuid }) => {
      const id = model.id || `mcp_${uuid()}`
      return [set(model, { id }), Event.Added({ server: { id, ...newServer(kind, model) } })]
    },
  },
  view: ({ model, props, send }) => {
    const { busy, kind } = props
    const isProgram = kind === 'command'
    const field = (name: 'name' | 'place' | 'secret', label: string, placeholder: string, type?: 'password') => (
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
    return (
      <Port of={FillIn}>
        <form
          class="vx-settings-form"
          onSubmit={(event) => {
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
              Add
            </Button>
          </div>
        </form>
      </Port>
    )
  },
})

/** The form opens at the end of the page, maybe out of sight. */
const FillIn = port('settings/FillIn', (form) => {
  form.scrollIntoView({ block: 'nearest' })
  form.querySelector('input')?.focus({ preventScroll: true })
})

function newServer(kind: 'address' | 'command', { name, place, secret }: ToolsFormShape['model']): NewServer {
  const names = { name, displayName: name }
  if (kind === 'address') {
    const accessToken = secret.replace(/^\s*(?:Authorization:\s*)?Bearer\s+/i, '')
    return { ...names, transport: 'http', url: place, ...(accessToken && { accessToken }) }
  }
  const words = splitCommand(place)
  // Variables may stand before the program, as in `KEY=a npx server`.
  const start = words.findIndex((word) => !/^\w+=/.test(word))
  const variables = words.slice(0, start).map((word) => word.split(/=(.*)/s, 2))
  const [command = '', ...args] = words.slice(start)
  const lines = secret.split('\n').flatMap((line) => {
    const [, variable, value] = /^\s*(?:export\s+)?(\w+)\s*=\s*(.*?)\s*$/.exec(line) ?? []
    return variable && value ? [[variable, unquote(value)]] : []
  })
  return { ...names, transport: 'stdio', command, args, env: Object.fromEntries([...variables, ...lines]) }
}

/** A value as a shell reads it. One that is only partly in quotes may be JSON, and stays. */
function unquote(value: string): string {
  const [, plain, escaped] = /^(?:'([^']*)'|"((?:\\.|[^"\\])*)")$/.exec(value) ?? []
  return plain ?? escaped?.replace(/\\(["\\$`])/g, '$1') ?? value
}

/** Words as a command line has them; quotes hold words together. */
const splitCommand = (text: string): string[] =>
  (text.match(/(?:"[^"]*"|'[^']*'|[^\s"'])+/g) ?? []).map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, '$1$2'))
