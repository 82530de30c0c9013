import { type Handlers, type Subscription, set, subscription } from '#platform/page/index.ts'
import { isDisabled, menuAbove } from './nesting.ts'
import { activeTrigger, close, firstItem, highlight, type Model, open, type Props } from './opening.ts'
import { type MenuShape, Msg } from './shape.ts'

/** A press so soon after the menu has opened by itself was meant to open it. */
const PRESS_KEEPS_OPEN_MS = 500
/** So soon after a context menu has opened, the press or key that asked for it may not be over. */
const CONTEXT_SETTLES_MS = 500

type TriggerMessages =
  | 'PressedTrigger'
  | 'PressedTriggerKey'
  | 'EnteredTrigger'
  | 'LeftTrigger'
  | 'CompletedWaitBeforeHoverOpen'
  | 'LeftHoverArea'
  | 'ReturnedToHoverArea'
  | 'CompletedWaitBeforeHoverClose'
  | 'PressedContextTrigger'
  | 'ReleasedContextPointer'
  | 'PressedOutside'

/** What happens at the buttons of a menu and around it. */
export const triggerHandlers: Handlers<MenuShape, TriggerMessages> = {
  PressedTrigger: (model, { triggerId, by }, props, { now }) => {
    if (isDisabled(props)) return model
    const isHere = !model.context && (activeTrigger(model, props) ?? triggerId) === triggerId
    if (!props.open || !isHere) return open(model, props, { reason: 'trigger-press', by, triggerId, now })
    return model.openReason === 'trigger-hover' && now - model.openedAt < PRESS_KEEPS_OPEN_MS
      ? set(model, { openReason: 'trigger-press' })
      : close(model, props, 'trigger-press', by)
  },
  PressedTriggerKey: (model, { triggerId, key }, props, { now }) => {
    if (isDisabled(props)) return model
    const isSubmenu = menuAbove(props) !== null
    // The pointer may have opened a submenu, but keys still move in the menu above.
    if (props.open) return isSubmenu ? highlight(model, firstItem(props), 'keyboard') : model
    const reason = key === 'Enter' || key === ' ' ? 'trigger-press' : 'list-navigation'
    const fromEnd = !isSubmenu && key === 'ArrowUp'
    return open(model, props, { reason, by: 'keyboard', triggerId, now, fromEnd })
  },

  // The pointer rests on a button

  EnteredTrigger: (model, { trigger }, props, { now }) => {
    const hovered = set(model, { hovered: trigger })
    const isElsewhere = (activeTrigger(model, props) ?? trigger.id) !== trigger.id
    return props.open && isElsewhere && !isDisabled(props)
      ? open(hovered, props, { reason: 'trigger-hover', by: 'mouse', triggerId: trigger.id, now })
      : hovered
  },
  LeftTrigger: (model) => set(model, { hovered: null }),
  CompletedWaitBeforeHoverOpen: (model, _, props, { now }) =>
    model.hovered && !props.open && !isDisabled(props)
      ? open(model, props, { reason: 'trigger-hover', by: 'mouse', triggerId: model.hovered.id, now })
      : model,
  LeftHoverArea: (model) => set(model, { isPointerAway: true }),
  ReturnedToHoverArea: (model) => set(model, { isPointerAway: false }),
  CompletedWaitBeforeHoverClose: (model, _, props) =>
    model.openReason === 'trigger-hover' ? close(model, props, 'trigger-hover', 'mouse') : model,

  // Context menus, and presses beside any menu

  PressedContextTrigger: (model, { triggerId, by, point }, props, { now }) => {
    if (isDisabled(props)) return model
    // The browser may report in its own way, too, that a key or a long touch asks for the menu.
    const isEcho = props.open && isSettling(model, now) && (point === null || by === 'touch')
    return isEcho ? model : open(model, props, { reason: 'trigger-press', by, triggerId, now, context: { point } })
  },
  ReleasedContextPointer: (model, { outside }, props, { now }) =>
    outside && !isSettling(model, now) ? close(model, props, 'cancel-open', 'mouse') : model,
  PressedOutside: (model, { by }, props, { now }) =>
    by === 'touch' && isSettling(model, now) ? model : close(model, props, 'outside-press', by),
}

const isSettling = ({ context, openedAt }: Model, now: number) =>
  context !== null && now - openedAt < CONTEXT_SETTLES_MS

const after = subscription<void, { what: string; ms: number }>('ui/Menu/After', (emit, { ms }) => {
  const timer = setTimeout(emit, ms)
  return () => clearTimeout(timer)
})

/** Lets the menu open and close by itself when the pointer stays somewhere. */
export function waitForPointer(
  model: Model,
  props: Props,
): ReadonlyArray<
  Subscription<ReturnType<typeof Msg.CompletedWaitBeforeHoverOpen | typeof Msg.CompletedWaitBeforeHoverClose>> | false
> {
  const { hovered } = model
  return [
    hovered !== null &&
      isWaitingToOpen(props) &&
      after({ what: hovered.id, ms: hovered.delay }).as(() => Msg.CompletedWaitBeforeHoverOpen()),
    isLeftAlone(model, props) &&
      after({ what: 'close', ms: model.closeDelay }).as(() => Msg.CompletedWaitBeforeHoverClose()),
  ]
}

/** A submenu waits until its item is highlighted: on its way to another one, the pointer may pass over it. */
function isWaitingToOpen(props: Props): boolean {
  const above = menuAbove(props)
  return !props.open && !isDisabled(props) && (!above || above.active === props.parentItem)
}

/** An open submenu keeps the menus above it. */
const isLeftAlone = ({ openReason, isPointerAway, submenus }: Model, { open }: Props) =>
  open && openReason === 'trigger-hover' && isPointerAway && !submenus.some((submenu) => submenu.open)
