import { Effect } from 'effect'
import { cancel, command, type Handlers, type Inputs, set, type Tagged } from '#platform/page/index.ts'
import { navigateList } from '../lists/navigation.ts'
import { advanceTypeahead, initialTypeahead, waitTypeaheadReset } from '../lists/typeahead.ts'
import type { InteractionType } from '../pointer.ts'
import { Event, type MenuItem, type MenuOpenReason, type MenuShape, Msg } from './shape.ts'

/** One press may open the menu, choose and close it, but a mere click must not pick what has come up below it. */
const RELEASE_PICKS_AFTER_MS = 200
/** A press so soon after the menu has opened by itself was meant to open it. */
const PRESS_KEEPS_OPEN_MS = 500
const HOVER_OPEN_DELAY_MS = 100
const TYPING_PAUSE_MS = 500

const wait = ({ delay }: { delay: number }) => Effect.sleep(delay)
const WaitBeforeHoverOpen = command('ui/Menu/WaitBeforeHoverOpen', wait, { mode: 'switch' })
const WaitBeforeHoverClose = command('ui/Menu/WaitBeforeHoverClose', wait, { mode: 'switch' })

export const menuHandlers: Handlers<MenuShape> = {
  // The button

  PressedTrigger: (model, { by }, props, { now }) => {
    if (props.disabled) return model
    if (!props.open) return open(model, props, 'trigger-press', by, now)
    return model.openReason === 'trigger-hover' && now - model.openedAt < PRESS_KEEPS_OPEN_MS
      ? [set(model, { openReason: 'trigger-press' }), cancel(WaitBeforeHoverClose)]
      : close(model, props, 'trigger-press', by)
  },
  ReleasedPress: (model, { release: { value, outside, heldMs } }, props) => {
    if (outside) return close(model, props, 'cancel-open', 'mouse')
    return value !== null && heldMs >= RELEASE_PICKS_AFTER_MS ? pick(model, props, value, 'mouse') : model
  },
  PressedTriggerKey: (model, { key }, props, { now }) =>
    props.open || props.disabled ? model : open(model, props, 'list-navigation', 'keyboard', now, key === 'ArrowUp'),

  // The pointer rests on it

  EnteredTrigger: (model, _, { open, disabled, delay = HOVER_OPEN_DELAY_MS }) => [
    model,
    !open && !disabled && WaitBeforeHoverOpen({ delay }).as(() => Msg.CompletedWaitBeforeHoverOpen()),
  ],
  LeftTrigger: (model) => [model, cancel(WaitBeforeHoverOpen)],
  CompletedWaitBeforeHoverOpen: (model, _, props, { now }) =>
    props.open || props.disabled ? model : open(model, props, 'trigger-hover', 'mouse', now),
  LeftHoverArea: (model, _, { closeDelay: delay = 0 }) => [
    model,
    WaitBeforeHoverClose({ delay }).as(() => Msg.CompletedWaitBeforeHoverClose()),
  ],
  ReturnedToHoverArea: (model) => [model, cancel(WaitBeforeHoverClose)],
  CompletedWaitBeforeHoverClose: (model, _, props) =>
    model.openReason === 'trigger-hover' ? close(model, props, 'trigger-hover', 'mouse') : model,

  // Keys in the popup

  PressedKey: (model, { key, rtl }, props) => {
    const { items, loopFocus = true, orientation } = props
    if (!props.open) return model
    const at = items.findIndex(({ value }) => value === model.active)
    const loop = loopFocus ? 'wrap' : 'none'
    const next = navigateList(key, { at, last: items.length - 1, loop, orientation, rtl })
    if (next !== undefined) return highlight(model, items[next]?.value ?? null, 'keyboard')
    if (key === 'Enter') return pick(model, props, model.active, 'keyboard')
    if (key === ' ' && model.typeahead.typed === '') return set(model, { spaceDown: true })
    if (key.length > 1) return model

    const { state, index } = advanceTypeahead(model.typeahead, key, items, at)
    const typing = set(model, { typeahead: state })
    return [
      ...(index < 0 ? ([typing] as const) : highlight(typing, items[index]!.value, 'keyboard')),
      waitTypeaheadReset({ delay: TYPING_PAUSE_MS }).as(() => Msg.CompletedWaitBeforeResetTyping()),
    ]
  },
  ReleasedSpace: (model, _, props) =>
    model.spaceDown ? pick(set(model, { spaceDown: false }), props, model.active, 'keyboard') : model,
  CompletedWaitBeforeResetTyping: (model) => set(model, { typeahead: { ...model.typeahead, typed: '' } }),
  PressedEscape: (model, _, props) => close(model, props, 'escape-key', 'keyboard'),
  TabbedOut: (model, _, props) => close(model, props, 'focus-out', 'keyboard', true),

  // The pointer in the popup

  PointedAt: (model, { value }, props) =>
    props.open && props.highlightItemOnHover !== false ? highlight(model, value, 'pointer') : model,
  ClickedItem: (model, { value, by }, props) => pick(model, props, value, by),

  // Outside of both

  PressedOutside: (model, { by }, props) => close(model, props, 'outside-press', by),
  FocusedOutside: (model, _, props) => close(model, props, 'focus-out', null, true),

  // How far it has opened

  ChangedPlacement: (model, { placement }) => set(model, { placement }),
  ShowedPopup: (model, _, { items, openMethod }) => {
    const shown = set(model, { mounted: true, closeMethod: null, focusLeft: false })
    const openedByOwnersKey = openMethod === 'keyboard' && model.active === null
    return openedByOwnersKey ? highlight(shown, firstItem(items), 'none', true) : shown
  },
  RenderedFirstFrame: (model, _, { open }) => (open ? set(model, { started: true }) : model),
  FinishedTransition: (model, { open }, props) => {
    if (open !== props.open) return model
    if (open) return [model, Event.Settled({ open })]
    if (!model.mounted || props.holdExit) return model
    const [gone, highlighted] = highlight(model, null, 'none')
    return [set(gone, { mounted: false, started: false, openMethod: null }), Event.Settled({ open }), highlighted]
  },
}

type Model = MenuShape['model']
type Props = Inputs<MenuShape>
type Changed = readonly [Model, ...ReadonlyArray<Tagged<MenuShape['events']> | false>]

function open(
  model: Model,
  { items }: Props,
  reason: MenuOpenReason,
  by: InteractionType,
  now: number,
  fromEnd = false,
): Changed {
  const byKey = by === 'keyboard'
  const first = byKey ? firstItem(fromEnd ? items.toReversed() : items) : null
  const [next, highlighted] = highlight(model, first, 'none', byKey)
  const opened = set(next, {
    openMethod: by,
    closeMethod: null,
    openReason: reason,
    openedAt: now,
    focusLeft: false,
    typeahead: initialTypeahead,
    spaceDown: false,
    instant: byKey && reason === 'trigger-press' ? 'click' : null,
  })
  return [opened, highlighted, Event.RequestedOpen({ reason })]
}

function close(
  model: Model,
  props: Props,
  reason: MenuOpenReason,
  by: InteractionType | null,
  focusLeft = false,
): Changed {
  if (!props.open) return [model]
  const byTriggerKey = by === 'keyboard' && reason === 'trigger-press'
  const instant = reason === 'escape-key' ? 'dismiss' : byTriggerKey ? 'click' : null
  return [set(model, { closeMethod: by, focusLeft, spaceDown: false, instant }), Event.RequestedClose({ reason })]
}

function pick(model: Model, props: Props, value: string | null, by: InteractionType): Changed {
  const item = props.items.find((item) => item.value === value)
  if (!props.open || props.disabled || !item || item.disabled) return [model]
  const [next, request] =
    item.closeOnClick === false ? highlight(model, item.value, 'none') : close(model, props, 'item-press', by)
  return [next, Event.Picked({ value: item.value }), request ?? false]
}

function highlight(
  model: Model,
  value: string | null,
  reason: 'keyboard' | 'pointer' | 'none',
  byKey = reason === 'keyboard',
): readonly [Model, Tagged<MenuShape['events']> | false] {
  const next = set(model, { active: value, activeByKey: byKey })
  return [next, value !== model.active && Event.Highlighted({ value, reason })]
}

/** What a key that opens the menu leads to. */
const firstItem = (items: ReadonlyArray<MenuItem>): string | null =>
  (items.find(({ disabled }) => !disabled) ?? items[0])?.value ?? null
