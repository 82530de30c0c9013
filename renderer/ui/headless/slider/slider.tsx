import type { ComponentChildren } from 'preact'
import { component, HoldValue, type Inputs, Port, set } from '#platform/page/index.ts'
import { Direction, TrackDirection } from '../direction.tsx'
import { amend, presentAttr } from '../parts.ts'
import { closestValue, percentOf, type Scale, steppedValue } from './scale.ts'
import { Event, Msg, type SliderShape } from './shape.ts'
import { TrackPointer } from './track-pointer.ts'

/** A value on a scale, moved by the pointer or by keys. */
export const Slider = component<SliderShape>('Slider', {
  init: () => ({ pressed: false, moved: null, keyed: false, rtl: false }),
  reads: { above: Direction },
  update: {
    PressedPointer: (model, { fraction, onThumb }, props) => {
      if (props.disabled) return model
      const pressed = set(model, { pressed: true, moved: null, keyed: false })
      return onThumb ? pressed : drag(pressed, props, fraction)
    },
    MovedPointer: (model, { fraction }, props) => (model.pressed ? drag(model, props, fraction) : model),
    ReleasedPointer: (model, _, { disabled }) => [
      set(model, { pressed: false, moved: null }),
      model.moved !== null && !disabled && Event.Committed({ value: model.moved }),
    ],
    PressedKey: (model, { key, shift }, props) => {
      const scale = scaleOf(props)
      const value = closestValue(props.value, scale)
      const keyed = set(model, { keyed: true })
      if (key === 'Home') return change(keyed, props, scale.min)
      if (key === 'End') return change(keyed, props, scale.max)
      const isUp =
        key === 'ArrowUp' || key === 'PageUp' || key === (isReversed(model, props) ? 'ArrowLeft' : 'ArrowRight')
      const distance = shift || key.startsWith('Page') ? (props.largeStep ?? 10) : scale.step
      return change(keyed, props, steppedValue(value, isUp ? distance : -distance, scale))
    },
    UpdatedThumb: (model, { value }, props) => (value.trim() ? change(model, props, Number(value)) : model),
    FoundDirection: (model, { rtl }) => set(model, { rtl }),
  },
  view: ({ model, props, send }) => {
    const { orientation = 'horizontal', disabled = false } = props
    const scale = scaleOf(props)
    const value = closestValue(props.value, scale)
    const percent = percentOf(value, scale)
    const reversed = isReversed(model, props)
    const dragging = model.pressed && !disabled
    const stateAttrs = {
      'data-dragging': presentAttr(dragging),
      'data-orientation': orientation,
      'data-disabled': presentAttr(disabled),
    }
    return props.children({
      value,
      dragging,
      disabled,
      orientation,
      root: (element) => amend(element, () => ({ ...stateAttrs, role: 'group' })),
      output: (element) => amend(element, () => ({ ...stateAttrs, 'aria-live': 'off' })),
      control: (element) => (
        <Port key={element.key} of={TrackDirection} on={({ rtl }) => send(Msg.FoundDirection({ rtl }))}>
          <Port of={TrackPointer} args={{ disabled, vertical: orientation === 'vertical' }} on={send}>
            {amend(element, () => stateAttrs)}
          </Port>
        </Port>
      ),
      track: (element) => amend(element, () => stateAttrs),
      indicator: (element) =>
        amend(element, () => ({
          ...stateAttrs,
          style: `--slider-indicator-start:${reversed ? 100 - percent : 0}%;--slider-indicator-size:${percent}%`,
        })),
      thumb: (element, input) =>
        amend(element, (own) => ({
          ...stateAttrs,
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
                onInput: (event: InputEvent) =>
                  send(Msg.UpdatedThumb({ value: (event.currentTarget as HTMLInputElement).value })),
                onKeyDown: (event: KeyboardEvent) => {
                  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return
                  if (!/^(Arrow(Up|Down|Left|Right)|Page(Up|Down)|Home|End)$/.test(event.key)) return
                  event.preventDefault()
                  send(Msg.PressedKey({ key: event.key, shift: event.shiftKey }))
                },
              }))}
            </Port>,
          ],
        })),
    })
  },
})

type Model = SliderShape['model']
type Props = Inputs<SliderShape>

const scaleOf = ({ min = 0, max = 100, step = 1 }: Props): Scale => ({ min, max, step })

const isReversed = (model: Model, { above, orientation }: Props) =>
  orientation !== 'vertical' && (above?.rtl ?? model.rtl)

function drag(model: Model, props: Props, fraction: number): Model | readonly [Model, ReturnType<typeof Event.Moved>] {
  const scale = scaleOf(props)
  const way = isReversed(model, props) ? 1 - fraction : fraction
  const value = closestValue(scale.min + way * (scale.max - scale.min), scale)
  if (props.disabled || value === closestValue(props.value, scale)) return model
  return [set(model, { moved: value }), Event.Moved({ value })]
}

/** A change that is complete at once. */
function change(model: Model, props: Props, wanted: number) {
  const scale = scaleOf(props)
  const value = closestValue(wanted, scale)
  if (props.disabled || Number.isNaN(value) || value === closestValue(props.value, scale)) return model
  return [model, Event.Moved({ value }), Event.Committed({ value })] as const
}

/** It lies over the thumb, unseen, so that a screen reader shows the right place. */
const inputStyle =
  'position:absolute;inset:0;width:100%;height:100%;margin:-1px;padding:0;border:0;overflow:hidden;clip-path:inset(50%);white-space:nowrap'
