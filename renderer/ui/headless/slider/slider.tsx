/*
 * Lets a caller draw a slider from its own elements, while the value stays with the owner. Each
 * message recomputes the thumbs from the props, and a new value is only asked for, through Moved
 * and Committed events. The model keeps what must last between messages: the focused thumb, the
 * thumb in hand, the values at the press and the last value a drag asked for. Pointer work comes
 * from TrackPointer as fractions, runs through drag and is committed on release. Keys and the
 * native inputs run through change, which moves and commits at once.
 */
import type { ComponentChildren } from 'preact'
import { component, HoldValue, type Inputs, Port, set } from '#platform/page/index.ts'
import { Direction, TrackDirection } from '../direction.tsx'
import { amend, presentAttr } from '../parts.ts'
import { closestValue, percentOf, roundTo, type Scale, steppedValue } from './scale.ts'
import { Event, Msg, type SliderShape, type SliderValue } from './shape.ts'
import { dragThumb, movableThumb, type Thumbs, withThumbAt } from './thumbs.ts'
import { TrackPointer } from './track-pointer.ts'

/** One value on a scale or several, moved by the pointer or by keys. */
export const Slider = component<SliderShape>('Slider', {
  // An index of -1 means no thumb, and a null moved means that the drag has not asked for anything
  // yet.
  init: () => ({ active: -1, pressed: -1, pressedValues: [], moved: null, keyed: false, rtl: false }),
  reads: { above: Direction },
  update: {
    // A press on a thumb only takes hold of it, while a press beside the thumbs also moves the
    // chosen one there at once. The values at the press are kept because a swap later starts from
    // them.
    PressedPointer: (model, { index, fraction, onThumb }, props) => {
      const thumbs = thumbsOf(props)
      if (props.disabled || thumbs.values[index] === undefined) return model
      // With values 100 and 100 on a scale that ends at 100, touching index 1 takes index 0 in
      // hand, since under the 'none' rule the upper one is held in place by its neighbour.
      const pressed = onThumb ? movableThumb(thumbs, index) : index
      const held = set(model, { pressed, pressedValues: thumbs.values, moved: null, keyed: false })
      return onThumb ? held : drag(held, props, fraction)
    },
    MovedPointer: (model, { fraction }, props) => (model.pressed >= 0 ? drag(model, props, fraction) : model),
    // Commits the last value the drag asked for, not the one in the props, which the owner may not
    // have changed. A press that moved nothing commits nothing.
    ReleasedPointer: (model, _, { disabled }) => [
      set(model, { pressed: -1, pressedValues: [], moved: null }),
      model.moved !== null && !disabled && Event.Committed({ value: model.moved }),
    ],
    PressedKey: (model, { index, key, shift }, props) => {
      const { scale, values } = thumbsOf(props)
      // This model goes on through change, so the mark is set even when the value can't move any
      // further.
      const keyed = set(model, { keyed: true })
      if (key === 'Home') return change(keyed, props, index, scale.min)
      if (key === 'End') return change(keyed, props, index, scale.max)
      const isUp =
        key === 'ArrowUp' || key === 'PageUp' || key === (isReversed(model, props) ? 'ArrowLeft' : 'ArrowRight')
      // With a step of 1 and no largeStep, ArrowDown asks for -1, and PageDown or Shift with
      // ArrowDown for -10.
      const distance = shift || key.startsWith('Page') ? (props.largeStep ?? 10) : scale.step
      return change(keyed, props, index, steppedValue(values[index] ?? Number.NaN, isUp ? distance : -distance, scale))
    },
    // Number('') is 0, so blank text must be stopped here or the thumb would jump to 0. Other text
    // that is no number becomes NaN, which change turns down.
    UpdatedThumb: (model, { index, value }, props) =>
      value.trim() ? change(model, props, index, Number(value)) : model,
    FocusedThumb: (model, { index }) => set(model, { active: index }),
    // A blur that comes after another thumb got the focus must not clear that thumb's index.
    BlurredThumb: (model, { index }) => (model.active === index ? set(model, { active: -1 }) : model),
    FoundDirection: (model, { rtl }) => set(model, { rtl }),
  },
  view: ({ model, props, send }) => {
    const { orientation = 'horizontal', disabled = false } = props
    const { scale, values } = thumbsOf(props)
    const reversed = isReversed(model, props)
    const percentAt = (index: number) => percentOf(values[index]!, scale)
    // One value fills from the start of the scale, several fill from the lowest to the highest.
    // Percentages of 20 and 60 give a start of 20 and a size of 40; reversed, the start is 100 -
    // 60 = 40.
    const [start, end] = [values.length > 1 ? percentAt(0) : 0, percentAt(values.length - 1)]
    const dragging = model.pressed >= 0 && !disabled
    const stateAttrs = {
      'data-dragging': presentAttr(dragging),
      'data-orientation': orientation,
      'data-disabled': presentAttr(disabled),
    }
    return props.children({
      values,
      activeThumbIndex: model.active,
      dragging,
      disabled,
      orientation,
      root: (element) => amend(element, () => ({ ...stateAttrs, role: 'group' })),
      output: (element) => amend(element, () => ({ ...stateAttrs, 'aria-live': 'off' })),
      control: (element) => (
        <Port key={element.key} of={TrackDirection} on={({ rtl }) => send(Msg.FoundDirection({ rtl }))}>
          <Port
            of={TrackPointer}
            args={{ pressed: model.pressed, disabled, vertical: orientation === 'vertical' }}
            on={send}
          >
            {amend(element, () => stateAttrs)}
          </Port>
        </Port>
      ),
      track: (element) => amend(element, () => stateAttrs),
      indicator: (element) =>
        amend(element, () => ({
          ...stateAttrs,
          style: `--slider-indicator-start:${reversed ? 100 - end : start}%;--slider-indicator-size:${end - start}%`,
        })),
      // The index counts the sorted values from the lowest up. It is also written to data-index,
      // from which TrackPointer reads it back.
      thumb: (element, input, index = Array.isArray(props.value) ? undefined : 0) => {
        if (index === undefined) throw new Error('Slider: a thumb of a slider whose value is an array needs its index')
        const value = values[index]
        if (value === undefined) throw new Error(`Slider: no value for the thumb at index ${index}`)
        const percent = percentAt(index)
        return amend(element, (own) => ({
          ...stateAttrs,
          'data-index': String(index),
          'data-keyed': presentAttr(model.keyed),
          style: `--slider-thumb-position:${reversed ? 100 - percent : percent}%`,
          children: [
            own.children as ComponentChildren,
            <Port key="input" of={HoldValue} args={{ value: String(value) }}>
              {amend(input, () => ({
                type: 'range',
                min: scale.min,
                max: scale.max,
                step: scale.step,
                value: String(value),
                disabled,
                'aria-orientation': orientation,
                'aria-valuenow': value,
                style: inputStyle,
                onFocus: () => send(Msg.FocusedThumb({ index })),
                onBlur: () => send(Msg.BlurredThumb({ index })),
                onInput: (event: InputEvent) =>
                  send(Msg.UpdatedThumb({ index, value: (event.currentTarget as HTMLInputElement).value })),
                onKeyDown: (event: KeyboardEvent) => {
                  // Shift is let through because it chooses the larger distance; the other
                  // modifiers leave the key to the browser.
                  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
                  if (!/^(Arrow(Up|Down|Left|Right)|Page(Up|Down)|Home|End)$/.test(event.key)) return
                  // Otherwise the range input would step by itself too, and its input event would
                  // ask for a second change.
                  event.preventDefault()
                  send(Msg.PressedKey({ index, key: event.key, shift: event.shiftKey }))
                },
              }))}
            </Port>,
          ],
        }))
      },
    })
  },
})

type Model = SliderShape['model']
type Props = Inputs<SliderShape>

/**
 * Brings the props into the form that the thumb functions rely on: values on the scale and in
 * rising order. The gap counts whole steps, so a step of 5 with 1.5 steps between values gives 5 *
 * 2 = 10, and a negative count gives 0.
 */
function thumbsOf({ value, min = 0, max = 100, step = 1, minStepsBetweenValues = 0 }: Props): Thumbs {
  const scale: Scale = { min, max, step }
  const wanted = typeof value === 'number' ? [value] : value
  const values = wanted.map((each) => closestValue(each, scale)).sort((a, b) => a - b)
  return { scale, values, gap: roundTo(12, step * Math.max(0, Math.ceil(minStepsBetweenValues))) }
}

/**
 * A direction given from above wins over the one found in the document, and a vertical slider is
 * never reversed.
 */
const isReversed = (model: Model, { above, orientation }: Props) =>
  orientation !== 'vertical' && (above?.rtl ?? model.rtl)

/**
 * On a scale from 0 to 200 a fraction of 0.25 asks for 50, or for 150 when reversed.
 */
function drag(model: Model, props: Props, fraction: number): Model | readonly [Model, ReturnType<typeof Event.Moved>] {
  if (props.disabled) return model
  const thumbs = thumbsOf(props)
  const { min, max } = thumbs.scale
  const way = isReversed(model, props) ? 1 - fraction : fraction
  const wanted = closestValue(min + way * (max - min), thumbs.scale)
  const held = { index: model.pressed, before: model.pressedValues }
  const { index, values } = dragThumb(thumbs, held, wanted, props.thumbCollisionBehavior ?? 'push')
  // The hand can pass to another thumb without any value changing, so the index is stored in this
  // case too.
  if (!values) return set(model, { pressed: index })
  const value = shapedAs(props.value, values)
  return [set(model, { pressed: index, moved: value }), Event.Moved({ value })]
}

/** A change that is complete at once. */
function change(model: Model, props: Props, index: number, wanted: number) {
  const thumbs = thumbsOf(props)
  // The checks stand here because both keys and native input come this way, and either may name an
  // index that has no value.
  if (props.disabled || thumbs.values[index] === undefined || Number.isNaN(wanted)) return model
  // The neighbours limit the move: with values 20 and 40 and a gap of 5, End on the lower thumb
  // leads to 35.
  const values = withThumbAt(thumbs, index, closestValue(wanted, thumbs.scale))
  if (!values) return model
  const value = shapedAs(props.value, values)
  return [model, Event.Moved({ value }), Event.Committed({ value })] as const
}

/**
 * The owner gets back the shape it gave, so an array with a single value stays an array.
 */
const shapedAs = (given: SliderValue, values: readonly number[]): SliderValue =>
  typeof given === 'number' ? values[0]! : values

/** It lies over the thumb, unseen, so that a screen reader shows the right place. */
const inputStyle =
  'position:absolute;inset:0;width:100%;height:100%;margin:-1px;padding:0;border:0;overflow:hidden;clip-path:inset(50%);white-space:nowrap'
