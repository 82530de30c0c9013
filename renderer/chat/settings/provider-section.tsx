/*
 * Draws one ProviderForm as a fold with its fields, error and buttons, and sends the messages that
 * the form carries. It holds no state: typing sends a changed draft, and the input shows it once
 * the model comes back with it. StartTyping is attached to the form to bring it into view and put
 * the cursor into its first field.
 */
import { Port, port } from '#platform/page/index.ts'
import type { AppMsg } from '../../app/model/messages.ts'
import { Alert } from '../../ui/controls/alert.tsx'
import { Input } from '../../ui/controls/input.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { errorHeadline } from '../transcript/message-error.tsx'
import type { ProviderForm } from './provider-forms.ts'
import { SettingsField, SettingsFold } from './settings-fold.tsx'
import { SpokenOutcome } from './spoken-outcome.tsx'

export interface ProviderSectionProps {
  readonly form: ProviderForm
  /**
   * Ids of the unfolded sections; the fold finds its own by the form's id.
   */
  readonly openIds: readonly string[]
  /**
   * Takes the messages of the fold as well as those of the fields and buttons.
   */
  readonly onMessage: (message: AppMsg) => void
}

/** One server or key of the person's own. */
export const ProviderSection = ({ form, openIds, onMessage }: ProviderSectionProps) => {
  const { id, testId, name, state, busy, error, fields, save, others } = form
  return (
    <SettingsFold
      id={id}
      openIds={openIds}
      name={name}
      testId={testId}
      onMessage={onMessage}
      ring={state.ring}
      state={state.text}
    >
      <Port of={StartTyping}>
        <form
          noValidate // the server's answer tells what is wrong
          onSubmit={(event) => {
            // Otherwise the browser would submit the form itself and load a page.
            event.preventDefault()
            // Enter in a field submits too, so the conditions are checked here and not left to the
            // button alone.
            if (!busy && !save.disabled) onMessage(save.message)
          }}
        >
          {fields.map(({ label, type, value, placeholder, change }) => (
            <SettingsField key={label} label={label}>
              <Input
                type={type}
                value={value}
                placeholder={placeholder}
                ariaLabel={`${name}, ${label}`}
                attrs={{ autocomplete: 'off', spellcheck: false }}
                testId={`${testId}-${type}`}
                onInput={(typed) => onMessage(change(typed))}
              />
            </SettingsField>
          ))}
          {error && <Alert color="danger" description={inPlainWords(error)} />}
          <SpokenOutcome busy={busy} failed={error !== null} text={`Saved. ${state.text}`} />
          <div class="vx-settings-actions">
            {others.map(({ label, message, disabled }) => (
              <Button
                key={label}
                color="secondary"
                variant="ghost"
                size="sm"
                disabled={busy || disabled}
                onClick={() => onMessage(message)}
              >
                {label}
              </Button>
            ))}
            <Button type="submit" size="sm" loading={busy} disabled={save.disabled} testId={`${testId}-save`}>
              {save.label}
            </Button>
          </div>
        </form>
      </Port>
    </SettingsFold>
  )
}

/** There is room for the whole error where nobody has better words for it. */
function inPlainWords(error: string): string {
  const headline = errorHeadline(error)
  // An ellipsis at the end is taken as a sign that the headline was cut short, so the whole error
  // is shown instead.
  return headline.endsWith('…') ? error : headline
}

/** The form opens below its row, maybe out of sight. */
const StartTyping = port('chat/StartTyping', (form) => {
  // 'nearest' scrolls no further than needed, and not at all when the form is already in view.
  form.scrollIntoView({ block: 'nearest' })
  // Focusing would scroll by itself and could undo the position just set.
  form.querySelector('input')?.focus({ preventScroll: true })
})
