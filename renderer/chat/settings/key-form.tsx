import { Input } from '../../ui/controls/input.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { SettingsField } from './settings-fold.tsx'

export interface KeyFormProps {
  readonly label: string
  /** What it is good for. */
  readonly purpose?: string
  readonly draft: string
  /** There is one already, which nobody gets to see again. */
  readonly saved: boolean
  readonly busy: boolean
  readonly onInput: (value: string) => void
  readonly onSave: () => void
  readonly onClear: () => void
}

/** Keeps a secret: one types it, saves it, and can only remove it later. */
export const KeyForm = ({ label, purpose, draft, saved, busy, onInput, onSave, onClear }: KeyFormProps) => {
  const isTyped = draft.trim() !== ''
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        if (isTyped && !busy) onSave()
      }}
    >
      <SettingsField label={label}>
        <Input
          type="password"
          value={draft}
          placeholder={saved ? 'Saved' : purpose}
          ariaLabel={label}
          attrs={{ autocomplete: 'off' }}
          onInput={onInput}
        />
        {saved && !isTyped ? (
          <Button color="secondary" variant="outline" disabled={busy} onClick={onClear}>
            Clear
          </Button>
        ) : (
          <Button type="submit" color="secondary" variant="outline" disabled={busy || !isTyped}>
            Save
          </Button>
        )}
      </SettingsField>
    </form>
  )
}
