/*
 * Draws the open picker: search field, sections of rows, details of the highlighted model and key
 * hints. It keeps no state; keys, pointer and buttons become messages through `send`, and the new
 * query, sections and highlight come back as props. Focus stays in the field while the highlight
 * is only marked, so the field is a combobox that points to the active row by id. `readKey`
 * decides which presses belong to the picker and which are plain typing.
 */
import type { Here } from '#platform/page/index.ts'
import type { ModelPickerOption } from '../../base/model-labels.ts'
import { Input } from '../../ui/controls/input.tsx'
import type { KeyHandler } from '../../ui/controls/key-press.ts'
import { ModalDialog } from '../../ui/controls/modal-dialog.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { Kbd } from '../../ui/primitives/kbd.tsx'
import { shortcutLabel } from '../../ui/shortcut-label.ts'
import type { ModelPickerSection } from './group-models.ts'
import { ModelDetails } from './model-details.tsx'
import { ModelRow } from './model-row.tsx'
import { type ModelPickerShape, Msg } from './shape.ts'

/**
 * `sections` and `active` have to come from the same listing, because a row is recognised as
 * active by being the same object.
 */
interface ModelDialogProps extends Pick<Here<ModelPickerShape>, 'props' | 'send' | 'id'> {
  readonly query: string
  readonly sections: readonly ModelPickerSection[]
  /** The highlighted one. */
  readonly active: ModelPickerOption | undefined
}

/** The list of all models, with a field to search it. The field keeps the focus; keys and pointer move the highlight. */
export const ModelDialog = ({ query, sections, active, props, send, id }: ModelDialogProps) => {
  const favoriteKey = shortcutLabel('F')
  // Used both for the row's element and for `aria-activedescendant`. If the two differed, a screen
  // reader couldn't tell which option is highlighted.
  const rowId = (row: ModelPickerOption) => id(`model-${row.id}`)
  // Two marks are separate here: `selected` follows the model in use, `active` the highlight. The
  // download is offered only for a local model that isn't ready, and an undefined `supported`
  // counts as supported; in other cases undefined is passed and the details show no button.
  return (
    <ModalDialog
      open={props.open}
      title="Choose model"
      hideHeader
      placement="top"
      className="vx-model-dialog"
      testId="app-model-picker-dialog"
      onClose={() => send(Msg.ClosedDialog())}
    >
      <div class="vx-model-search">
        <Input
          value={query}
          variant="ghost"
          size="lg"
          placeholder="Search models…"
          ariaLabel="Search models"
          testId="model-picker-search"
          startAdornment={<Icon name="search" />}
          attrs={{
            autofocus: true,
            autocomplete: 'off',
            autoCorrect: 'off',
            autocapitalize: 'off',
            spellcheck: false,
            role: 'combobox',
            'aria-expanded': 'true',
            'aria-controls': id('models'),
            'aria-activedescendant': active && rowId(active),
          }}
          onInput={(value) => send(Msg.UpdatedQuery({ value }))}
          onKeyDown={(press) => {
            // The result tells the field whether the press had a meaning here. Letters give null
            // and so false, and remain ordinary input.
            const meant = readKey(press)
            if (meant) send(meant)
            return meant !== null
          }}
        />
        {query && (
          <Button
            {...quiet}
            testId="model-picker-clear-btn"
            attrs={{ title: 'Clear search', 'aria-label': 'Clear search', onMouseDown: keepFocus }}
            onClick={() => send(Msg.UpdatedQuery({ value: '' }))}
          >
            <Icon name="x" />
          </Button>
        )}
        {props.showManageButton !== false && (
          <Button
            {...quiet}
            testId="model-picker-manage-btn"
            attrs={{
              title: props.manageLabel ?? 'Manage models & local weights',
              'aria-label': props.manageLabel ?? 'Manage models',
            }}
            onClick={() => send(Msg.ClickedManage())}
          >
            <Icon name="sliders" />
          </Button>
        )}
      </div>
      <div
        id={id('models')}
        class="vx-model-list"
        role="listbox"
        aria-label="Available models"
        data-testid="model-picker-list"
        onMouseDown={keepFocus}
      >
        {sections.length === 0 && <p data-testid="model-picker-empty">No matching models</p>}
        {sections.map(({ key, title, ofProvider, items }) => (
          // biome-ignore lint/a11y/useSemanticElements: options count only in a group that is named so
          <div key={key} role="group" aria-label={title} data-section={key}>
            <p aria-hidden="true" data-testid={`model-picker-section-${key}`}>
              {title}
            </p>
            {items.map((row) => (
              <ModelRow
                key={row.id}
                id={rowId(row)}
                row={row}
                active={row === active}
                selected={row.id === props.selectedModel}
                favorite={props.favoriteModels.includes(row.id)}
                favoriteKey={favoriteKey}
                namesProvider={!ofProvider}
                onHover={() => send(Msg.HoveredRow({ modelId: row.id }))}
                onSelect={() => send(Msg.ClickedRow({ modelId: row.id }))}
                onToggleFavorite={() => send(Msg.ClickedRowFavorite({ modelId: row.id }))}
              />
            ))}
          </div>
        ))}
      </div>
      {active && (
        <ModelDetails
          row={active}
          onDownload={
            props.canDownloadLocal && active.local && !active.ready && active.supported !== false
              ? () => send(Msg.ClickedDownloadLocal({ modelId: active.id }))
              : undefined
          }
        />
      )}
      <footer class="vx-model-hints">
        {hints(favoriteKey).map(([key, meaning]) => (
          <span key={key}>
            <Kbd>{key}</Kbd>
            {meaning}
          </span>
        ))}
      </footer>
    </ModalDialog>
  )
}

/** A press moves no focus out of the search field. */
const keepFocus = (event: MouseEvent) => event.preventDefault()

/**
 * The common look of the buttons beside the search field.
 */
const quiet = { color: 'secondary', variant: 'ghost', size: 'sm', uniform: true } as const

/**
 * The sign also serves as the key of its hint when drawn, so no two may be equal.
 */
const hints = (favoriteKey: string) =>
  [
    ['↑↓', 'Navigate'],
    ['↵', 'Select'],
    [favoriteKey, 'Favorite'],
    ['Esc', 'Close'],
  ] as const

/** What a key in the search field means besides typing. The dialog itself sees to Escape. */
function readKey({ key, shift, alt, ctrl, meta, composing }: Parameters<KeyHandler>[0]) {
  // While an input method is composing, Enter and the arrows belong to it: Enter confirms the
  // characters and must not choose a model.
  if (composing || alt) return null
  // Lower case makes the shortcut work with Caps Lock on. Other combinations, such as select all
  // or copy, stay with the field.
  if (ctrl || meta) return key.toLowerCase() === 'f' && !shift ? Msg.ToggledActiveFavorite() : null
  // Shift isn't looked at from here on, so Shift+Enter chooses as well.
  switch (key) {
    case 'ArrowDown':
      return Msg.MovedActive({ delta: 1 })
    case 'ArrowUp':
      return Msg.MovedActive({ delta: -1 })
    // Carries no id: the update works out the highlighted row itself, from the state at that
    // moment.
    case 'Enter':
      return Msg.SubmittedActive()
    default:
      return null
  }
}
