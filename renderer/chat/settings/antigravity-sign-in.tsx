import { component, type Run, set, tagged } from '#platform/page/index.ts'
import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type AntigravityAnswer, type AntigravityChoices, askAntigravity } from '../commands/antigravity-commands.ts'
import { KeyForm } from './key-form.tsx'
import { SettingsField } from './settings-fold.tsx'

interface SignInShape {
  props: { status: AntigravityDelegateStatus; config: AntigravityChoices; busy: boolean }
  /** What is typed into the one field that the way to sign in has. */
  model: { readonly typed: string }
  messages: { Typed: { value: string }; Asked: { ask: Run<AntigravityAnswer> } }
  events: { Asked: { ask: Run<AntigravityAnswer> } }
}
const Msg = tagged<SignInShape['messages']>()
const Event = tagged<SignInShape['events']>()

/** How Antigravity knows whose account it uses. */
export const AntigravitySignIn = component<SignInShape>('AntigravitySignIn', {
  init: () => ({ typed: '' }),
  update: {
    Typed: (model, { value }) => set(model, { typed: value }),
    Asked: (model, { ask }) => [set(model, { typed: '' }), Event.Asked({ ask })],
  },
  view: ({ model, props, send }) => {
    const { busy, config, status } = props
    const { typed } = model
    const ask = (ask: Run<AntigravityAnswer>) => send(Msg.Asked({ ask }))
    const type = (value: string) => send(Msg.Typed({ value }))
    return (
      <>
        <SettingsField label="Sign-in">
          <SelectControl
            value={status.authMode}
            items={ways}
            disabled={busy}
            ariaLabel="Sign-in of Antigravity"
            onPicked={({ value }) => {
              const authMode = ways.find((way) => way.value === value)?.value
              ask(askAntigravity('delegateAntigravitySetConfig', { authMode }))
            }}
          />
        </SettingsField>
        {status.authMode === 'api_key' && (
          <KeyForm
            label="API key"
            draft={typed}
            saved={status.hasApiKey}
            busy={busy}
            onInput={type}
            onSave={() => ask(askAntigravity('delegateAntigravitySetApiKey', { apiKey: typed }))}
            onClear={() => ask(askAntigravity('delegateAntigravityClearApiKey', {}))}
          />
        )}
        {(status.authMode === 'vertex_adc' || (status.authMode === 'oauth_business' && !status.loginInProgress)) && (
          <TextForm
            label="Cloud project"
            action="Save"
            placeholder={config.gcpProject}
            typed={typed}
            busy={busy}
            onInput={type}
            onSubmit={() => ask(askAntigravity('delegateAntigravitySetConfig', { gcpProject: typed.trim() }))}
          />
        )}
        {status.authMode.startsWith('oauth') && status.loginInProgress && (
          <TextForm
            label="Code from the browser"
            action="Send"
            typed={typed}
            busy={busy}
            onInput={type}
            onSubmit={() => ask(askAntigravity('delegateAntigravitySubmitLoginCode', { code: typed.trim() }))}
          />
        )}
        {status.authMode.startsWith('oauth') && status.installed && (
          <SettingsField
            label={status.loginInProgress ? 'Goes on in your browser' : accessTexts[status.access ?? 'unknown']}
          >
            {status.loginInProgress ? (
              <Button
                color="secondary"
                variant="ghost"
                size="sm"
                disabled={busy}
                onClick={() => ask(askAntigravity('delegateAntigravityCancelLogin', {}))}
              >
                Cancel sign-in
              </Button>
            ) : (
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                disabled={busy}
                testId="antigravity-sign-in"
                onClick={() => ask(askAntigravity('delegateAntigravityStartLogin', {}))}
              >
                {status.access === 'granted' ? 'Sign in again' : 'Sign in'}
              </Button>
            )}
          </SettingsField>
        )}
      </>
    )
  },
})

const accessTexts = { granted: 'Signed in', refused: 'Not signed in', unknown: 'Not checked yet' }

const ways = [
  { value: 'oauth_personal', label: 'Google account' },
  { value: 'oauth_business', label: 'Google account of an organisation' },
  { value: 'vertex_adc', label: 'Google Cloud project' },
  { value: 'api_key', label: 'API key' },
] as const

interface TextFormProps {
  readonly label: string
  readonly action: string
  readonly typed: string
  readonly placeholder?: string
  readonly busy: boolean
  readonly onInput: (value: string) => void
  readonly onSubmit: () => void
}

const TextForm = ({ label, action, typed, placeholder, busy, onInput, onSubmit }: TextFormProps) => (
  <form
    onSubmit={(event) => {
      event.preventDefault()
      if (typed.trim() && !busy) onSubmit()
    }}
  >
    <SettingsField label={label}>
      <Input
        value={typed}
        placeholder={placeholder}
        ariaLabel={label}
        attrs={{ autocomplete: 'off' }}
        onInput={onInput}
      />
      <Button type="submit" color="secondary" variant="outline" disabled={busy || !typed.trim()}>
        {action}
      </Button>
    </SettingsField>
  </form>
)
