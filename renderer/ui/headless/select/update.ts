/*
 * Answers each message of a select with the next model and, where needed, with events and effects.
 * Whether the list is open and what is selected belong to the owner: the helpers below request a
 * change, and handlers read the result from `props` later. Enter, Space, clicks and releases over
 * an option all go through `pick`, which checks whether picking is allowed. Typing on the closed
 * button and autofill pick without it and so do their own checks.
 */
import { focus, type Handlers, type Inputs, set, type Tagged } from '#platform/page/index.ts'
import { navigateList } from '../lists/navigation.ts'
import { advanceTypeahead, initialTypeahead, waitTypeaheadReset } from '../lists/typeahead.ts'
import type { InteractionType } from '../pointer.ts'
import { Event, Msg, type OpenChangeReason, type SelectItem, type SelectShape, selectedValues } from './shape.ts'

/** One press may open the list, choose and close it, but a mere click must not pick what has come up below it. */
const RELEASE_PICKS_AFTER_MS = 400
/** Whoever moves the pointer this far wants to choose, however fast. */
const RELEASE_PICKS_AFTER_PX = 8

export const selectHandlers: Handlers<SelectShape> = {
  // The button

  PressedTrigger: (model, { by }, props) => {
    if (props.disabled) return model
    return props.open ? close(model, props, 'trigger-press', by) : open(model, props, 'trigger-press', by)
  },
  ReleasedPress: (model, { release: { value, outside, heldMs, moved } }, props) => {
    if (outside) return close(model, props, 'cancel-open', 'mouse')
    const isOther = value !== null && !selectedValues(props).includes(value)
    // Distance counts just for an option that isn't selected yet. Otherwise a short drag ending on
    // the selected one would close the list or, with `values`, take that option away. So 100 ms
    // and 20 pixels pick another option, but leave the selected one alone.
    const isMeant = heldMs >= RELEASE_PICKS_AFTER_MS || (moved >= RELEASE_PICKS_AFTER_PX && isOther)
    return isMeant ? pick(model, props, value, 'mouse') : model
  },
  PressedTriggerKey: (model, { key }, props) => {
    if (props.disabled || props.open) return model
    // Named keys such as `ArrowDown` are longer than one character and open the list; a single
    // character is typed text. `ArrowUp` starts at the last option, provided that nothing is
    // selected.
    if (key.length > 1) return open(model, props, 'list-navigation', 'keyboard', key === 'ArrowUp')
    return props.readOnly || props.values ? model : type(model, props, key)
  },
  ClickedLabel: (model) => [model, focus('trigger')],

  // Keys in the popup

  PressedKey: (model, { key }, props) => {
    const { items } = props
    if (!props.open) return model
    const at = items.findIndex(({ value }) => value === model.active)
    const next = navigateList(key, { at, last: items.length - 1, loop: 'none' })
    // `next` may be 0, hence the test against undefined. If there is no option at that index,
    // nothing is highlighted.
    if (next !== undefined) return set(model, { active: items[next]?.value ?? null, activeByKey: true })
    if (key === 'Enter') return pick(model, props, model.active, 'keyboard')
    // A space that begins the typing waits for `ReleasedSpace` to pick. After other characters it
    // is part of the text, so that "new y" can be typed.
    if (key === ' ' && model.typeahead.typed === '') return set(model, { spaceDown: true })
    return type(model, props, key)
  },
  ReleasedSpace: (model, _, props) =>
    model.spaceDown ? pick(set(model, { spaceDown: false }), props, model.active, 'keyboard') : model,
  TabbedBack: (model, _, props) => close(model, props, 'focus-out', 'keyboard'),
  CompletedWaitBeforeResetTyping: (model) => set(model, { typeahead: { ...model.typeahead, typed: '' } }),
  PressedEscape: (model, _, props) => close(model, props, 'escape-key', 'keyboard'),

  // The pointer in the popup

  PointedAt: (model, { value }, { open, highlightItemOnHover }) =>
    open && highlightItemOnHover !== false ? set(model, { active: value, activeByKey: false }) : model,
  ClickedItem: (model, { value, by }, props) => pick(model, props, value, by),

  // Outside of both

  PressedOutside: (model, { by }, props) => close(model, props, 'outside-press', by),
  PressedDismiss: (model, _, props) => close(model, props, 'close-press', null),
  FocusedOutside: (model, _, props) => close(model, props, 'focus-out', null, true),

  // The hidden field

  FocusedInput: (model) => [model, focus('trigger')],
  Autofilled: (model, { text }, props) => {
    const { items, disabled, readOnly } = props
    const isIt = (word: string) => word.toLowerCase() === text.toLowerCase()
    // All values are tried before the labels, so a text that is the value of one option and the
    // label of another finds the first.
    const item = items.find((item) => isIt(item.value)) ?? items.find((item) => isIt(item.label))
    // Autofill comes while the list is closed, where `pick` would refuse it. A selected option has
    // to be left out, because `picked` would remove it from `values`.
    const canPick = item && !item.disabled && !disabled && !readOnly && !selectedValues(props).includes(item.value)
    return canPick ? [model, picked(props, item.value)] : model
  },

  // The list over the button

  FellBack: (model) => set(model, { fellBack: true }),
  ChangedScrollArrows: (model, { up, down }) => set(model, { scrollUp: up, scrollDown: down }),
  // With nothing highlighted, Enter and Space pick nothing until the pointer or a key highlights
  // an option again.
  ScrolledByArrow: (model) => set(model, { active: null }),
  FocusedTrigger: (model, _, props) => close(model, props, 'none', null),
  ResizedWindow: (model, _, props) => close(model, props, 'window-resize', null),

  // How far it has opened

  ChangedPlacement: (model, { placement }) => set(model, { placement }),
  ShowedPopup: (model) => set(model, { mounted: true, closeMethod: null, focusLeft: false }),
  RenderedFirstFrame: (model, _, { open }) => (open ? set(model, { started: true }) : model),
  FinishedTransition: (model, { open }, props) => {
    // The owner may have turned back during the transition; its end then says nothing about the
    // current state.
    if (open !== props.open) return model
    if (open) return [model, Event.Settled({ open })]
    // While `holdExit` is set, the closed popup stays mounted. One that is already gone doesn't
    // settle a second time.
    if (!model.mounted || props.holdExit) return model
    const gone = { mounted: false, started: false, openMethod: null }
    return [set(model, { ...gone, fellBack: false, scrollUp: false, scrollDown: false }), Event.Settled({ open })]
  },
}

type Model = SelectShape['model']
type Props = Inputs<SelectShape>
type Changed = readonly [Model, ...ReadonlyArray<Tagged<SelectShape['events']>>]

/**
 * Prepares the model and requests the opening; callers check `disabled` and `open` first. The
 * first selected option in list order is highlighted, whatever the order of picking. If none is, a
 * keyboard or a list over the button gets the first option, or the last with `fromEnd`. With
 * nothing selected, a touch therefore highlights none, while `ArrowUp` highlights the last.
 */
function open(model: Model, props: Props, reason: OpenChangeReason, by: InteractionType, fromEnd = false): Changed {
  const byKey = by === 'keyboard'
  const { items } = props
  const chosen = selectedValues(props)
  const selected = items.find(({ value }) => chosen.includes(value))
  // Over the button, something has to lie under the pointer.
  const isOver = props.alignItemWithTrigger !== false && by !== 'touch' && props.highlightItemOnHover !== false
  const opened = set(model, {
    fellBack: false,
    openMethod: by,
    closeMethod: null,
    focusLeft: false,
    active: (selected ?? (byKey || isOver ? items.at(fromEnd ? -1 : 0) : undefined))?.value ?? null,
    activeByKey: byKey,
    typeahead: initialTypeahead,
    spaceDown: false,
  })
  return [opened, Event.RequestedOpen({ reason })]
}

function close(
  model: Model,
  props: Props,
  reason: OpenChangeReason,
  by: InteractionType | null,
  focusLeft = false,
): Changed {
  // Several messages can report the end of one opening, such as a press outside and the loss of
  // focus. Once the owner has closed the list, the later ones change nothing.
  if (!props.open) return [model]
  return [set(model, { closeMethod: by, focusLeft, spaceDown: false }), Event.RequestedClose({ reason })]
}

/**
 * Gives no event if the list is closed, the select is disabled or read-only, or the value is null,
 * unknown or disabled. With `values`, the list stays open and the picked option highlighted.
 * Otherwise the pick comes before the request to close, so the owner hears of the value first.
 */
function pick(model: Model, props: Props, value: string | null, by: InteractionType): Changed {
  const { open, disabled, readOnly } = props
  const item = pickable(props.items, value)
  if (!open || disabled || readOnly || !item) return [model]
  const picking = set(model, { active: value })
  if (props.values) return [picking, picked(props, item.value)]
  const [next, ...requests] = close(picking, props, 'item-press', by)
  return [next, picked(props, item.value), ...requests]
}

function picked({ values }: Props, value: string) {
  if (!values) return Event.Picked({ value })
  const others = values.filter((other) => other !== value)
  // A shorter list means that the value was in it. From ch and bn, picking bn leaves ch, and
  // picking be gives ch, bn, be. A value that occurs twice is removed in both places.
  return Event.PickedValues({ values: others.length < values.length ? others : [...values, value] })
}

const pickable = (items: ReadonlyArray<SelectItem>, value: string | null) =>
  items.find((item) => item.value === value && !item.disabled)

/** Goes to the option that begins with what is typed. On the closed button, it is picked at once. */
function type(model: Model, props: Props, key: string) {
  const { items, value, open } = props
  // The search starts at `value`, or at the highlighted option if there is none; -1 means that
  // neither is in the list.
  const from = items.findIndex((item) => item.value === (value ?? model.active))
  const { state, index } = advanceTypeahead(model.typeahead, key, items, from)
  const found = items[index]
  // Spreading false or undefined adds nothing, so the highlight stays if the list is closed or
  // nothing was found.
  const typing = set(model, { typeahead: state, ...(open && found && { active: found.value, activeByKey: true }) })
  return [
    typing,
    !open && found && found.value !== value && Event.Picked({ value: found.value }),
    waitTypeaheadReset({}).as(() => Msg.CompletedWaitBeforeResetTyping()),
  ] as const
}
