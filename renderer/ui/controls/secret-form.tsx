import { Button } from '../primitives/button.tsx'
import { SteadyGroup } from '../primitives/steady-group.tsx'
import type { ControlSize } from '../tokens/controls.ts'
import { Input } from './input.tsx'

export interface SecretFormProps {
  readonly label: string
  /** Stands in the empty field while nothing is saved. */
  readonly placeholder?: string
  /** What is typed. The owner empties it once that is saved, not before: after a failure one sends it again. */
  readonly draft: string
  /** There is one already, which nobody gets to see again. */
  readonly isSaved: boolean
  readonly busy: boolean
  readonly size?: ControlSize
  readonly testId?: string
  readonly onInput: (value: string) => void
  readonly onSave: () => void
  readonly onClear: () => void
}

/** Keeps a secret: one types it, saves it, and can only clear it later. Its parts lie in the row around it. */
export const SecretForm = ({
  label,
  placeholder,
  draft,
  isSaved,
  busy,
  size,
  testId,
  onInput,
  onSave,
  onClear,
}: SecretFormProps) => {
  const isTyped = draft.trim() !== ''
  const showsSaved = isSaved && !isTyped
  const look = { color: 'secondary', variant: 'outline', size } as const
  return (
    <form
      class="contents"
      onSubmit={(event) => {
        event.preventDefault()
        if (!isTyped || busy) return
        startTyping(event.currentTarget)
        onSave()
      }}
    >
      <Input
        type="password"
        size={size}
        value={draft}
        placeholder={isSaved ? 'Saved' : placeholder}
        ariaLabel={label}
        testId={testId}
        attrs={{ autocomplete: 'off' }}
        onInput={onInput}
      />
      {showsSaved ? (
        // It comes up where "Save" was, and many people press that twice.
        <SteadyGroup key="clear">
          <Button
            {...look}
            disabled={busy}
            attrs={{
              onClick: ({ currentTarget }) => {
                startTyping(currentTarget.form)
                onClear()
              },
            }}
          >
            Clear
          </Button>
        </SteadyGroup>
      ) : (
        <Button key="save" type="submit" {...look} disabled={busy || !isTyped}>
          Save
        </Button>
      )}
      <span class="vx-sr-only" role="status">
        {showsSaved && 'Saved'}
      </span>
    </form>
  )
}

/** The pressed button goes away, and the focus must not go with it. */
const startTyping = (form: HTMLFormElement | null) => form?.querySelector('input')?.focus()
