/*
 * Draws a small form for a new title, whose text the caller holds: input goes out through onInput
 * and comes back as draft. Enter or Save ends it through onSave, Escape or Cancel through
 * onCancel, and the port around it looks after the focus.
 */
import { afterDraw, Port, port } from '#platform/page/index.ts'
import { Input } from '../../ui/controls/input.tsx'
import { Button } from '../../ui/primitives/button.tsx'

export interface RenameFormProps {
  readonly id: string
  readonly title: string
  readonly draft: string
  readonly onInput: (value: string) => void
  readonly onSave: () => void
  readonly onCancel: () => void
}

/** Gives a conversation another title. */
export const RenameForm = ({ id, title, draft, onInput, onSave, onCancel }: RenameFormProps) => (
  <Port of={TakeFocus}>
    <form
      class="vx-rename"
      onSubmit={(event) => {
        event.preventDefault()
        onSave()
      }}
    >
      <Input
        size="xs"
        value={draft}
        placeholder="Chat title"
        ariaLabel={`Rename ${title}`}
        testId={`app-sidebar-rename-input-${id}`}
        onInput={onInput}
        onKeyDown={({ key, composing }) => {
          // While an input method is composing, Escape only ends that and must not throw away the
          // new title.
          if (key !== 'Escape' || composing) return
          onCancel()
          return true
        }}
      />
      <Button type="submit" size="xs" testId={`app-sidebar-rename-save-${id}`}>
        Save
      </Button>
      <Button color="secondary" variant="ghost" size="xs" testId={`app-sidebar-rename-cancel-${id}`} onClick={onCancel}>
        Cancel
      </Button>
    </form>
  </Port>
)

/** The text is selected once the menu that asked for the form has given the focus back. Afterwards the row has it. */
const TakeFocus = port('chat/TakeFocus', (form) => {
  const timer = setTimeout(() => form.querySelector('input')?.select())
  // Looked up while the form still stands behind its row. On detach the focus goes there only if
  // it was in the form, so a click elsewhere keeps it.
  const row = form.previousElementSibling?.querySelector('button')
  return {
    detach() {
      clearTimeout(timer)
      if (form.contains(document.activeElement)) afterDraw(() => row?.focus())
    },
  }
})
