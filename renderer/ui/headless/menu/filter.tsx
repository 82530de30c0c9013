import type { VNode } from 'preact'
import { type Here, HoldValue, Port } from '#platform/page/index.ts'
import { textMatchers } from '../lists/text-matchers.ts'
import { amend, presentAttr } from '../parts.ts'
import { isDisabled } from './nesting.ts'
import { type MenuItem, type MenuParts, type MenuProps, type MenuShape, Msg } from './shape.ts'

type Filtered = Pick<MenuProps, 'items' | 'query' | 'filter' | 'locale' | 'autoHighlight'>

/** The items that the text in the filter field leaves; all of them without such a field. */
export function shownItems({ items, query = '', filter = 'contains', locale }: Filtered): ReadonlyArray<MenuItem> {
  const sought = query.trim()
  if (sought === '' || filter === null) return items
  const matches = textMatchers(locale)[filter]
  return items.filter(({ label }) => matches(label, sought))
}

/** The item that is highlighted as soon as the filter field holds a text. */
export function highlightedByFilter(props: Filtered, query: string): string | null {
  const { autoHighlight = false } = props
  if (!autoHighlight || (autoHighlight === true && query.trim() === '')) return null
  return shownItems({ ...props, query })[0]?.value ?? null
}

interface FilterHere extends Pick<Here<MenuShape>, 'model' | 'props' | 'send'> {
  readonly fieldId: string
  readonly listId: string
  /** The element id of the highlighted item. */
  readonly highlighted: string | undefined
  readonly nothingMatches: boolean
}

/** The field above a menu's items that leaves only some of them. */
export function filterParts(here: FilterHere): Pick<MenuParts, 'input' | 'clear' | 'empty'> {
  const { model, props, send, fieldId, listId, highlighted, nothingMatches } = here
  const { query = '' } = props
  const disabled = isDisabled(props)
  return {
    input: (field: VNode) => (
      <Port key={field.key} of={HoldValue} args={{ value: query }}>
        {amend(field, () => ({
          id: fieldId,
          type: 'text',
          role: 'searchbox',
          inputMode: 'search',
          autocomplete: 'off',
          autoCorrect: 'off', // written so, it becomes the attribute: the property takes no text
          autocapitalize: 'none',
          spellcheck: false,
          disabled,
          value: query,
          'aria-activedescendant': highlighted,
          'aria-controls': listId,
          'data-highlighted': presentAttr(props.open && !(highlighted && model.activeByKey)),
          onInput: (event: InputEvent) =>
            send(Msg.ChangedInput({ text: (event.currentTarget as HTMLInputElement).value })),
        }))}
      </Port>
    ),
    clear: (button) =>
      query === ''
        ? null
        : amend(button, () => ({
            type: 'button',
            tabIndex: -1,
            'aria-hidden': 'true',
            disabled,
            'data-disabled': presentAttr(disabled),
            onMouseDown: (event: MouseEvent) => event.preventDefault(), // the field keeps the focus
            onClick: () => send(Msg.ClickedClear()),
          })),
    empty: (element) =>
      nothingMatches ? amend(element, () => ({ role: 'status', 'aria-live': 'polite', 'aria-atomic': 'true' })) : null,
  }
}
