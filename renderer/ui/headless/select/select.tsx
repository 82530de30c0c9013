/*
 * Draws a select from markup that the caller brings: `props.children` gets a function for each
 * part and arranges the results. Handlers only send messages, which `selectHandlers` answers,
 * while the selection comes from the props. During drawing the parts leave their elements and ids
 * in variables shared by `view`, and the links between label, button and list are set once all of
 * them are known. `TrackSelect` wraps the positioner while it is mounted, and `FormField` stands
 * in for the select in a form.
 */
import { type ComponentChildren, cloneElement, type VNode } from 'preact'
import { component, Port, type Tagged } from '#platform/page/index.ts'
import { isTypeaheadKey } from '../lists/typeahead.ts'
import { listPopupAttrs, listTriggerAttrs } from '../overlay/list-pointer.ts'
import { closedListPopup, listPopup } from '../overlay/list-popup.tsx'
import { amend, amendDrawn, labelledByFallback, ownElement, presentAttr, visuallyHiddenStyle } from '../parts.ts'
import { Msg, type SelectProps, type SelectShape, selectedValues } from './shape.ts'
import { TrackSelect } from './track-select.ts'
import { selectHandlers } from './update.ts'

/** A button with a popup of options, of which one is selected, or several. */
export const Select = component<SelectShape>('Select', {
  init: () => ({ ...closedListPopup, fellBack: false, scrollUp: false, scrollDown: false }),
  update: selectHandlers,
  view: ({ model, props, send, id, ref }) => {
    const { open, items, disabled = false, readOnly = false, required = false } = props
    const selected = selectedValues(props)
    const popupId = id('popup')
    const triggerId = props.id ?? id('trigger')
    // Also holds while a closed list is still mounted, so that it doesn't jump to another place on
    // its way out. Touch, a list outside the top layer and an earlier fallback get the usual place
    // beside the button.
    const isOver =
      (open || model.mounted) &&
      props.alignItemWithTrigger !== false &&
      props.topLayer !== false &&
      !model.fellBack &&
      (props.openMethod ?? model.openMethod) !== 'touch'
    const list = listPopup({ model, props, id, popupId, isOver })
    const byValue = new Map(items.map((item) => [item.value, item]))
    // Parts drawn for a value need its item, so a missing one is an error. The button's label is
    // more lenient and shows the bare value.
    const itemOf = (value: string) => {
      const item = byValue.get(value)
      if (!item) throw new Error(`Select: no item in the items prop has the value "${value}"`)
      return item
    }
    // True for an empty selection as well, since `every` holds for an empty array.
    const isEmpty = selected.every((value) => value === '')
    const selectedLabel = selected.map((value) => byValue.get(value)?.label ?? value).join(', ')
    let trigger: VNode | undefined
    let popup: VNode | undefined
    let listbox: VNode | undefined
    // With nothing selected the first option lies over the button; without items there is none to
    // align.
    const overTrigger = items.find(({ value }) => selected.includes(value)) ?? items[0]
    const alignId = overTrigger ? id(`item-${overTrigger.value}`) : null
    let labelId: string | undefined
    // The `list` part replaces this id. Nested parts are evaluated from the inside out, so a list
    // within the popup has set it before `popup` and `positioner` read it.
    let listId = popupId
    const scrolling = isOver ? 'position:relative;max-height:100%;overflow:hidden auto;scrollbar-width:none' : undefined
    const listAttrs = {
      role: 'listbox',
      'aria-multiselectable': props.values ? 'true' : undefined,
      'aria-readonly': readOnly ? 'true' : undefined,
      style: scrolling,
    } as const
    // An arrow is drawn only while there is more to scroll to in its direction, and not for touch,
    // where no pointer can rest on it.
    const scrollArrow = (direction: 'up' | 'down', canScroll: boolean) => (element: VNode) =>
      canScroll && list.parts.mounted && model.openMethod !== 'touch'
        ? amend(element, () => ({
            'aria-hidden': 'true',
            'data-select-scroll-arrow': '',
            'data-direction': direction,
            style: 'position:absolute',
          }))
        : null

    const drawn = props.children({
      ...list.parts,
      alignedWithTrigger: isOver,
      placeholder: isEmpty,
      label: (element) => {
        labelId = id('label')
        return amend(element, () => ({ id: labelId, onClick: () => send(Msg.ClickedLabel()) }))
      },
      trigger: (button) => {
        const amended = amend(button, () => ({
          id: triggerId,
          type: 'button',
          role: 'combobox',
          disabled,
          'aria-haspopup': 'listbox',
          'aria-expanded': open ? 'true' : 'false',
          'aria-readonly': readOnly ? 'true' : undefined,
          'aria-required': required ? 'true' : undefined,
          'data-popup-open': presentAttr(open),
          'data-pressed': presentAttr(open),
          'data-popup-side': list.parts.mounted ? list.parts.side : undefined,
          'data-disabled': presentAttr(disabled),
          'data-readonly': presentAttr(readOnly),
          'data-required': presentAttr(required),
          'data-placeholder': presentAttr(isEmpty),
          ...listTriggerAttrs(
            popupId,
            (by) => send(Msg.PressedTrigger({ by })),
            (release) => send(Msg.ReleasedPress({ release })),
          ),
          onKeyDown: (event: KeyboardEvent) => {
            // A space continues a word already begun, as in "New York". With nothing typed before,
            // it is left to the button, which the browser then clicks.
            const isTyped = isTypeaheadKey(event) && (event.key !== ' ' || model.typeahead.typed !== '')
            if (event.defaultPrevented || event.isComposing || !(isTyped || /^Arrow(Up|Down)$/.test(event.key))) return
            // Arrow keys would scroll the page as well.
            event.preventDefault()
            send(Msg.PressedTriggerKey({ key: event.key }))
          },
        }))
        trigger = cloneElement(amended, { ref: ref('trigger') })
        // The hidden field is needed only to submit, validate or autofill; otherwise the button
        // stands alone, without a wrapper.
        if (!props.name && !required && !props.autoComplete) return trigger
        // The wrapper takes over the button's key, so it keeps its identity among its siblings,
        // and `display:contents` keeps it out of the layout.
        return (
          <span key={button.key} style="display:contents">
            {trigger}
            <FormField {...props} send={send} />
          </span>
        )
      },
      // Children that the caller has put into the element win over the placeholder and the label.
      // Several selected labels are joined, as in "Red, Blue".
      value: (element) =>
        amend(element, ({ children }) => ({
          'data-select-value': '',
          'data-placeholder': presentAttr(isEmpty),
          children:
            (children as ComponentChildren) ?? (isEmpty && props.placeholder ? props.placeholder : selectedLabel),
        })),
      icon: (element) => amend(element, () => ({ 'aria-hidden': 'true', 'data-popup-open': presentAttr(open) })),
      positioner: (element) => {
        if (!list.parts.mounted) return null
        const args = list.args(triggerId)
        // Gives screen readers a way to close the list. It is out of the Tab order, and hidden as
        // soon as the list starts to close.
        const dismiss = (
          <button
            key="dismiss"
            type="button"
            tabIndex={-1}
            aria-label={props.dismissLabel ?? 'Dismiss'}
            hidden={!open}
            style={visuallyHiddenStyle}
            onClick={() => send(Msg.PressedDismiss())}
          />
        )
        // `placedElsewhere` keeps the position tracking from writing `left` and `top` while the
        // list lies over the button; the variables for sizes are still written.
        return (
          <Port
            key={element.key}
            of={TrackSelect}
            args={{
              ...args,
              position: { ...args.position, placedElsewhere: isOver },
              aligned: isOver,
              alignId,
              listId,
            }}
            on={send}
          >
            {list.positioner(element, dismiss)}
          </Port>
        )
      },
      // With a `list` part inside, the popup is a mere wrapper and the listbox attributes go to
      // that part; without one the popup is the listbox itself.
      popup: (element) => {
        popup = amend(element, () => ({
          ...list.popupAttrs,
          ...(listId === popupId ? listAttrs : { role: 'presentation' }),
          ...listPopupAttrs(
            model.active,
            (value) => send(Msg.PointedAt({ value })),
            (value, by) => send(Msg.ClickedItem({ value, by })),
          ),
          onKeyDown: (event: KeyboardEvent) => {
            const { key, shiftKey } = event
            // Only Tab with Shift is taken from the browser. A plain Tab keeps its default and
            // moves the focus on.
            const goesBack = key === 'Tab' && shiftKey
            if (event.defaultPrevented || event.isComposing || !(goesBack || isListKey(event))) return
            event.preventDefault()
            send(goesBack ? Msg.TabbedBack() : Msg.PressedKey({ key }))
          },
          onKeyUp: ({ key }: KeyboardEvent) => {
            if (key === ' ') send(Msg.ReleasedSpace())
          },
        }))
        return popup
      },
      list: (element) => {
        // Has to differ from `popupId`, since that comparison tells `popup` whether there is a
        // separate list.
        listId = id('list')
        listbox = amend(element, () => ({ ...listAttrs, id: listId }))
        return listbox
      },
      itemText: (element) => amend(element, () => ({ 'data-select-item-text': '' })),
      scrollUpArrow: scrollArrow('up', model.scrollUp),
      scrollDownArrow: scrollArrow('down', model.scrollDown),
      // Throws for a value that isn't among the items, so the options drawn and the `items` prop
      // can't drift apart unnoticed.
      item: (element, value) =>
        amend(element, () => ({
          ...list.itemAttrs(value, itemOf(value).disabled),
          role: 'option',
          'aria-selected': selected.includes(value) ? 'true' : 'false',
          'data-selected': presentAttr(selected.includes(value)),
        })),
      itemIndicator: (element, value) =>
        selected.includes(itemOf(value).value) ? amend(element, () => ({ 'aria-hidden': 'true' })) : null,
    })
    // Done after drawing because the caller may place the label after the button, and `labelId` is
    // unknown until then.
    if (trigger) amendDrawn(trigger, labelledByFallback(ownElement(trigger).props, labelId))
    // The list's id is final only now, and it is named only while the select is open.
    if (trigger && open) amendDrawn(trigger, { 'aria-controls': listId })
    // The name belongs to the element with the listbox role. Without a label part the button's id
    // serves as the fallback.
    const named = listbox ?? popup
    if (named) amendDrawn(named, labelledByFallback(ownElement(named).props, labelId ?? triggerId))
    return drawn
  },
})

/** What a form around the select sees of it, and a browser that fills forms in. */
const FormField = ({ send, ...props }: SelectProps & { send: (message: Tagged<SelectShape['messages']>) => void }) => {
  const { disabled, form, name, values } = props
  // For several values the visible-to-the-form input has no name and only serves validation and
  // autofill. Hidden inputs submit the values: `a` and `b` under the name `x` give `x=a` and
  // `x=b`. The input is out of the Tab order, but the browser may still focus it when validation
  // fails, hence its `onFocus`.
  const [first = ''] = selectedValues(props)
  return (
    <>
      <input
        name={values ? undefined : name}
        form={form}
        autocomplete={props.autoComplete}
        required={props.required}
        disabled={disabled}
        readOnly={props.readOnly}
        value={first}
        tabIndex={-1}
        aria-hidden="true"
        style={visuallyHiddenStyle}
        onFocus={() => send(Msg.FocusedInput())}
        onChange={(event) => send(Msg.Autofilled({ text: event.currentTarget.value }))}
      />
      {name &&
        values?.map((value) => (
          <input key={value} type="hidden" name={name} form={form} disabled={disabled} value={value} />
        ))}
    </>
  )
}

/**
 * Enter counts here but not among the button's keys, where the browser turns it into a click.
 */
const isListKey = (event: KeyboardEvent) => /^(Arrow(Up|Down)|Home|End|Enter)$/.test(event.key) || isTypeaheadKey(event)
