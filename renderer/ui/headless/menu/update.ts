/*
 * Turns what happens in an open menu (keys, pointer, filter field, menus inside it, transitions)
 * into a new model and requests to its owner. Whether it is open, the query and the checked states
 * are read from the props; changes to them are asked for, not made here. Enter, a released Space,
 * a click and a long press that ends on an item all go through pick, which decides whether the
 * item may be chosen.
 */
import { type Handlers, mergeHandlers, set } from '#platform/page/index.ts'
import { menuNavigationKeys, navigateList } from '../lists/navigation.ts'
import { advanceTypeahead, waitTypeaheadReset } from '../lists/typeahead.ts'
import type { InteractionType } from '../pointer.ts'
import { highlightedByFilter, shownItems } from './filter.tsx'
import { isDisabled, menuAbove } from './nesting.ts'
import { type Changed, close, closeChain, firstItem, highlight, type Model, type Props } from './opening.ts'
import { Event, type MenuShape, Msg } from './shape.ts'
import { triggerHandlers } from './trigger-handlers.ts'

/** One press may open the menu, choose and close it, but a mere click must not pick what has come up below it. */
const RELEASE_PICKS_AFTER_MS = 200
/**
 * Until this has passed, a space is part of the typed text and doesn't press the item.
 */
const TYPING_PAUSE_MS = 500

const popupHandlers: Handlers<MenuShape, Exclude<keyof MenuShape['messages'], keyof typeof triggerHandlers>> = {
  // Keys

  PressedKey: (model, { key, rtl }, props) => {
    const { loopFocus = true, orientation } = props
    if (!props.open) return model
    // Comes before the list navigation, so that the key leading back to the menu above closes this
    // one even where the list has a use for it.
    const above = menuAbove(props)
    if (above && key === menuNavigationKeys(above.orientation, rtl).close) {
      return close(model, props, 'list-navigation', 'keyboard')
    }
    const items = shownItems(props)
    // It is -1 when nothing is highlighted or the filter hides the highlighted item.
    const at = items.findIndex(({ value }) => value === model.active)
    const loop = loopFocus ? 'wrap' : 'none'
    const next = navigateList(key, { at, last: items.length - 1, loop, orientation, rtl })
    // With no items shown, the index finds nothing and the highlight becomes null.
    if (next !== undefined) return highlight(model, items[next]?.value ?? null, 'keyboard')
    if (key === 'Enter') return pick(model, props, model.active, 'keyboard')
    // Only noted here: the item is picked when the key comes up.
    if (key === ' ' && model.typeahead.typed === '') return set(model, { spaceDown: true })
    // Named keys such as Shift or F5 are longer than one character and aren't text to search for.
    if (key.length > 1) return model

    const { state, index } = advanceTypeahead(model.typeahead, key, items, at)
    const typing = set(model, { typeahead: state })
    // Without a match the highlight stays, but the typed text is kept and the pause still runs.
    return [
      ...(index < 0 ? ([typing] as const) : highlight(typing, items[index]!.value, 'keyboard')),
      waitTypeaheadReset({ delay: TYPING_PAUSE_MS }).as(() => Msg.CompletedWaitBeforeResetTyping()),
    ]
  },
  // A space that was typed as text has not set spaceDown, so its release picks nothing.
  ReleasedSpace: (model, _, props) =>
    model.spaceDown ? pick(set(model, { spaceDown: false }), props, model.active, 'keyboard') : model,
  CompletedWaitBeforeResetTyping: (model) => set(model, { typeahead: { ...model.typeahead, typed: '' } }),
  PressedEscape: (model, _, props) =>
    (props.closeParentOnEsc ? closeChain : close)(model, props, 'escape-key', 'keyboard'),
  TabbedOut: (model, _, props) => close(model, props, 'focus-out', 'keyboard', true),
  FocusedOutside: (model, _, props) => close(model, props, 'focus-out', null, true),

  // The pointer

  PointedAt: (model, { value }, props) => {
    if (!props.open || props.highlightItemOnHover === false) return model
    // A pointer that leaves the items clears the highlight, except while there is a filter field
    // or the highlighted item's submenu is open.
    const isKept = props.query !== undefined || isOpenSubmenu(model, model.active)
    return value === null && isKept ? model : highlight(model, value, 'pointer')
  },
  ClickedItem: (model, { value, by }, props) => pick(model, props, value, by),
  ReleasedPress: (model, { release: { value, outside, heldMs } }, props) => {
    if (outside) return close(model, props, 'cancel-open', 'mouse')
    // The press began on the button, so the browser makes no click on the link and would not
    // follow it.
    const isLink = props.items.some((item) => item.value === value && item.kind === 'link')
    // Held for 250 ms, a release on an item picks it; after 150 ms the menu just stays open.
    return heldMs >= RELEASE_PICKS_AFTER_MS && !isLink ? pick(model, props, value, 'mouse') : model
  },

  // The filter field

  ChangedInput: (model, { text }, props) => {
    if (!props.open || isDisabled(props)) return model
    const reason = text === '' ? 'input-clear' : 'input-change'
    // The highlight is worked out from the new text, as the props still hold the old query.
    return [
      ...highlight(model, highlightedByFilter(props, text), 'none'),
      Event.RequestedQuery({ query: text, reason }),
    ]
  },
  ClickedClear: (model, _, props) => [
    ...highlight(model, highlightedByFilter(props, ''), 'none'),
    Event.RequestedQuery({ query: '', reason: 'clear-press' }),
  ],

  // Menus in menus

  ChangedSubmenus: (model, { submenus }) => set(model, { submenus }),
  ClosedBySubmenu: (model, { reason, by }, props) => closeChain(model, props, reason, by),
  LeftByMenuAbove: (model, { reason }, props) => close(model, props, reason, null),

  // How far it has opened

  ChangedPlacement: (model, { placement }) => set(model, { placement }),
  ShowedPopup: (model, _, props) => {
    const shown = set(model, { mounted: true, closeMethod: null, focusLeft: false })
    // An item that is already highlighted is kept.
    const openedByOwnersKey = props.openMethod === 'keyboard' && model.active === null
    return openedByOwnersKey ? highlight(shown, firstItem(props), 'none', true) : shown
  },
  RenderedFirstFrame: (model, _, { open }) => (open ? set(model, { started: true }) : model),
  FinishedTransition: (model, { open }, props) => {
    // The menu has turned around since, so the end of the earlier transition no longer counts.
    if (open !== props.open) return model
    if (open) return [model, Event.Settled({ open })]
    // The popup stays mounted for as long as holdExit is set.
    if (!model.mounted || props.holdExit) return model
    // Taken apart so that the owner hears of the settling before the highlight. The query is
    // emptied last, so the list stays filtered while the popup leaves.
    const [gone, highlighted] = highlight(model, null, 'none')
    return [
      set(gone, { mounted: false, started: false, openMethod: null, openReason: null, context: null }),
      Event.Settled({ open }),
      highlighted,
      !!props.query && Event.RequestedQuery({ query: '', reason: 'none' }),
    ]
  },
}

export const menuHandlers = mergeHandlers(triggerHandlers, popupHandlers)

function pick(model: Model, props: Props, value: string | null, by: InteractionType): Changed {
  const item = props.items.find((item) => item.value === value)
  // An item with a submenu only opens that.
  const hasSubmenu = model.submenus.some((submenu) => submenu.item === value)
  // Returns the model it was given, so a spaceDown cleared by the caller stays cleared.
  if (!props.open || isDisabled(props) || !item || item.disabled || hasSubmenu) return [model]
  // Checkboxes, radios and links leave the menu open unless they say otherwise.
  const { kind = 'item', closeOnClick = kind === 'item' } = item
  const [next, ...requests] = closeOnClick
    ? closeChain(model, props, 'item-press', by)
    : highlight(model, item.value, 'none', by === 'keyboard')
  // An unchecked checkbox gives true and a checked one false; a radio gives true even if it was
  // chosen before. Other kinds give undefined, and the event then has no checked at all.
  const checked = kind === 'checkbox' ? !item.checked : kind === 'radio' || undefined
  // Picked goes out before the requests that come from closing.
  return [next, Event.Picked({ value: item.value, ...(checked !== undefined && { checked }) }), ...requests]
}

const isOpenSubmenu = ({ submenus }: Model, value: string | null) =>
  submenus.some(({ item, open }) => open && item === value)
