/*
 * Computes the next model of the tabs for each message, alone or together with an event or a focus
 * request. The selected value belongs to the owner: clicks and focus merely ask for it with
 * `Event.Selected`, and the model follows when the new `value` stands in the props. `caughtUp`
 * does that following; the transition handlers call it first too, so that they judge a message by
 * the value set now.
 */
import { focus, type Handlers, type Inputs, set } from '#platform/page/index.ts'
import { navigateList } from '../lists/navigation.ts'
import { type ActivationDirection, Event, type TabsShape } from './shape.ts'

type Model = TabsShape['model']
type Props = Inputs<TabsShape>

export const tabsHandlers: Handlers<TabsShape> = {
  ClickedTab: (model, { value }, props) => select(model, props, value),
  FocusedTab: (model, { value }, props) => {
    const focused = set(model, { focused: true, highlighted: value })
    // A tab pressed with another than the main button gets the focus without being selected;
    // `secondary` remembers it until the pointer is released.
    return props.activateOnFocus && model.secondary !== value ? select(focused, props, value) : focused
  },
  BlurredTab: (model) => set(model, { focused: false }),
  PressedTab: (model, { value, button }) => set(model, { secondary: button === 0 ? null : value }),
  ReleasedPointer: (model) => set(model, { secondary: null }),
  PressedKey: (model, { value, key }, props) => {
    const { tabs, orientation = 'horizontal', loopFocus = true } = props
    const at = tabs.findIndex((tab) => tab.value === value)
    const loop = loopFocus ? 'wrap' : 'none'
    // Positions count disabled tabs as well, so the focus can land on one; `select` then turns it
    // down.
    const next = navigateList(key, { at, last: tabs.length - 1, loop, orientation, rtl: isRtl(model, props) })
    const landed = next === undefined || next === at ? undefined : tabs[next]?.value
    return landed === undefined ? model : [set(model, { highlighted: landed }), focus(tabRef(landed))]
  },

  ChangedValue: (model, _, props) => caughtUp(model, props),
  RenderedFirstFrame: (model, { value }, props) => {
    const current = caughtUp(model, props)
    // A late frame of a panel that has been switched away from must not mark the new one as
    // started.
    return value === current.shown ? set(current, { started: true }) : current
  },
  FinishedTransition: (model, { value }, props) => {
    const current = caughtUp(model, props)
    return set(current, { leaving: current.leaving.filter((leaving) => leaving !== value) })
  },
  MeasuredActiveTab: (model, { sized }) => set(model, { indicator: sized }),
  FoundDirection: (model, { rtl }) => set(model, { rtl }),
}

/** By which name a tab is marked for `focus`. */
export const tabRef = (value: string) => `tab ${value}`

/** The model for the `value` that the owner has set by now. */
export function caughtUp(model: Model, props: Props): Model {
  const { value, tabs } = props
  const { shown, leaving } = model
  // Returning the same model makes repeated calls harmless.
  if (value === shown) return model
  const isReachable = tabs.some((tab) => tab.value === value && !tab.disabled)
  // With `a` shown, `c` and `b` leaving and `b` set, `b` is shown again and `c` and `a` are
  // leaving. The highlight stays put while a tab has the focus, so that it isn't pulled away from
  // the keyboard.
  return set(model, {
    highlighted: isReachable && !model.focused ? value : model.highlighted,
    shown: value,
    leaving: [...leaving, shown].filter((left) => left !== null && left !== value) as string[],
    started: false,
    direction: activationDirection(model, props, shown, value),
    indicator: model.indicator && value !== null,
  })
}

function select(
  model: Model,
  props: Props,
  value: string,
): Model | readonly [Model, ReturnType<typeof Event.Selected>] {
  const tab = props.tabs.find((tab) => tab.value === value)
  if (!tab || tab.disabled || value === props.value) return model
  return [model, Event.Selected({ value, activationDirection: activationDirection(model, props, props.value, value) })]
}

function activationDirection(model: Model, props: Props, from: string | null, to: string | null): ActivationDirection {
  const [before, after] = [from, to].map((value) => props.tabs.findIndex((tab) => tab.value === value)) as [
    number,
    number,
  ]
  // A null or vanished value has index -1, and so no direction.
  if (before < 0 || after < 0 || before === after) return 'none'
  const isForward = after > before
  if (props.orientation === 'vertical') return isForward ? 'down' : 'up'
  // From index 1 to 2 is forward: `right` normally, `left` in right-to-left text, where both sides
  // are true. Going back swaps them.
  return isForward === isRtl(model, props) ? 'left' : 'right'
}

const isRtl = (model: Model, { above }: Props) => above?.rtl ?? model.rtl
