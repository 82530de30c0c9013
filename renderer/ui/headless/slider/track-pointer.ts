import { port, type Tagged } from '#platform/page/index.ts'
import { focusElement } from '../document/focus.ts'
import { trackPointerDrag } from '../press.ts'
import { Msg, type SliderPointerMessages } from './shape.ts'

interface ControlState {
  readonly disabled: boolean
  readonly vertical: boolean
}

/** Turns what a pointer does on the slider into fractions of its length. */
export const TrackPointer = port<Tagged<SliderPointerMessages>, ControlState>(
  'ui/Slider/TrackPointer',
  (control, args, emit) => {
    let state = args
    let endDrag: (() => void) | undefined

    const press = (event: PointerEvent) => {
      if (state.disabled || endDrag || event.button !== 0 || event.defaultPrevented) return
      const input = control.querySelector<HTMLElement>('input[type=range]')
      const thumb = input?.parentElement
      if (!input || !thumb) return
      event.preventDefault()
      const onThumb = thumb.contains(event.target as Node)
      // Whoever takes hold of the thumb beside its middle doesn't want it to jump there.
      const grabbedAt = onThumb ? positionOf(event, state.vertical) - middleOf(thumb, state.vertical) : 0
      const fraction = (at: PointerEvent) =>
        fractionAt(control, positionOf(at, state.vertical) - grabbedAt, state.vertical)

      const release = trackPointerDrag(
        control,
        event.pointerId,
        (move) => {
          if (move.buttons !== 0) emit(Msg.MovedPointer({ fraction: fraction(move) }))
        },
        () => endDrag?.(),
      )
      endDrag = () => {
        endDrag = undefined
        release()
        emit(Msg.ReleasedPointer())
      }
      focusElement(input, false)
      emit(Msg.PressedPointer({ fraction: fraction(event), onThumb }))
    }

    control.addEventListener('pointerdown', press)
    return {
      change(next) {
        state = next
        if (next.disabled) endDrag?.()
      },
      detach() {
        control.removeEventListener('pointerdown', press)
        endDrag?.()
      },
    }
  },
)

const positionOf = ({ clientX, clientY }: PointerEvent, vertical: boolean) => (vertical ? clientY : clientX)

function middleOf(element: Element, vertical: boolean): number {
  const { left, top, width, height } = element.getBoundingClientRect()
  return vertical ? top + height / 2 : left + width / 2
}

/** From the left, or from the bottom, within the control's border and padding. */
function fractionAt(control: Element, position: number, vertical: boolean): number {
  const { left, right, top, bottom } = control.getBoundingClientRect()
  const style = getComputedStyle(control)
  const inset = (side: string) =>
    Number.parseFloat(style.getPropertyValue(`border-${side}-width`)) +
    Number.parseFloat(style.getPropertyValue(`padding-${side}`))
  const [start, end] = vertical
    ? [bottom - inset('bottom'), top + inset('top')]
    : [left + inset('left'), right - inset('right')]
  return start === end ? 0 : (position - start) / (end - start)
}
