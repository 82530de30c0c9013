/*
 * Draws how Antigravity is signed in to: a picker for the way, then the fields and buttons that
 * this way needs. It keeps no state of its own. `status` decides what is on screen, and a change
 * goes out as a request from `askAntigravity`, handed to `onAsk`. The forms share the one draft
 * `typed`, which works because their conditions shut each other out: for 'oauth_business' the
 * project field gives way to the code field once a login is in progress.
 */
import type { Run } from '#platform/page/index.ts'
import type { AntigravityDelegateStatus } from '#shared/contracts/antigravity-status.ts'
import { Input } from '../../ui/controls/input.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { type AntigravityAnswer, type AntigravityChoices, askAntigravity } from '../commands/antigravity-commands.ts'
import { KeyForm } from './key-form.tsx'
import { SettingsField } from './settings-fold.tsx'
import { SpokenOutcome } from './spoken-outcome.tsx'

interface AntigravitySignInProps {
  readonly status: AntigravityDelegateStatus
  /**
   * Read here for `gcpProject` alone, which shows as the placeholder while the project field is
   * empty.
   */
  readonly config: AntigravityChoices
  /** Stands in the one field that the way to sign in has. */
  readonly typed: string
  readonly busy: boolean
  /**
   * Reaches `TextForm` and its spoken outcome; `KeyForm` isn't told of it.
   */
  readonly failed: boolean
  readonly onInput: (value: string) => void
  /**
   * Takes the request that `askAntigravity` returns. The answer isn't looked at here.
   */
  readonly onAsk: (ask: Run<AntigravityAnswer>) => void
}

/** How Antigravity knows whose account it uses. */
export const AntigravitySignIn = ({ status, config, onAsk: ask, ...form }: AntigravitySignInProps) => {
  // `form` holds `typed`, `busy`, `failed` and `onInput`, just what `TextForm` picks from these
  // props, so that it can be spread there whole. A prop added to the interface but not taken out
  // above would be spread along with them.
  const { busy, typed } = form
  return (
    <>
      <SettingsField label="Sign-in">
        <SelectControl
          value={status.authMode}
          items={ways}
          disabled={busy}
          ariaLabel="Sign-in of Antigravity"
          onPicked={({ value }) => {
            // Looking the value up in `ways` gives `authMode` the literal types of that list. A
            // value that isn't in it would come out as undefined.
            const authMode = ways.find((way) => way.value === value)?.value
            ask(askAntigravity('delegateAntigravitySetConfig', { authMode }))
          }}
        />
      </SettingsField>
      {status.authMode === 'api_key' && (
        <KeyForm
          label="API key"
          draft={typed}
          isSaved={status.hasApiKey}
          busy={busy}
          onInput={form.onInput}
          onSave={() => ask(askAntigravity('delegateAntigravitySetApiKey', { apiKey: typed }))}
          onClear={() => ask(askAntigravity('delegateAntigravityClearApiKey', {}))}
        />
      )}
      {(status.authMode === 'vertex_adc' || (status.authMode === 'oauth_business' && !status.loginInProgress)) && (
        <TextForm
          {...form}
          label="Cloud project"
          action="Save"
          outcome="Saved"
          placeholder={config.gcpProject}
          onSubmit={() => ask(askAntigravity('delegateAntigravitySetConfig', { gcpProject: typed.trim() }))}
        />
      )}
      {status.authMode.startsWith('oauth') && status.loginInProgress && (
        <TextForm
          {...form}
          label="Code from the browser"
          action="Send"
          outcome="Sent"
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
}

/**
 * Keyed by `status.access`; where that is missing, 'unknown' is used.
 */
const accessTexts = { granted: 'Signed in', refused: 'Not signed in', unknown: 'Not checked yet' }

/**
 * The values steer the conditions above. Both that begin with 'oauth' get the browser login, so
 * the prefix of a new way matters.
 */
const ways = [
  { value: 'oauth_personal', label: 'Google account' },
  { value: 'oauth_business', label: 'Google account of an organisation' },
  { value: 'vertex_adc', label: 'Google Cloud project' },
  { value: 'api_key', label: 'API key' },
] as const

interface TextFormProps extends Pick<AntigravitySignInProps, 'typed' | 'busy' | 'failed' | 'onInput'> {
  readonly label: string
  readonly action: string
  /** What is said when that has worked. */
  readonly outcome: string
  readonly placeholder?: string
  readonly onSubmit: () => void
}

const TextForm = ({ label, action, outcome, typed, placeholder, busy, failed, onInput, onSubmit }: TextFormProps) => (
  <form
    onSubmit={(event) => {
      // Otherwise the browser would submit the form itself and load the page anew.
      event.preventDefault()
      // Repeats the condition of the button, whichever way the form is submitted. A draft of two
      // spaces trims to '' and sends nothing.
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
    <SpokenOutcome busy={busy} failed={failed} text={outcome} />
  </form>
)
