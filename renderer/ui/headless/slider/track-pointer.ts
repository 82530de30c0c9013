/*
 * Watches the slider's control for a press, picks the thumb that is meant, and reports the press,
 * the moves and the release as messages with a fraction of the control's length. The slider
 * answers through change, whose args say which thumb is in hand now. Both sides share state, the
 * latest args, and endDrag, which is set only while a drag runs and is the one way to end it.
 */
import { port, type Tagged } from '#platform/page/index.ts'
import { focusElement } from '../document/focus.ts'
import { trackPointerDrag } from '../press.ts'
import { Msg, type SliderPointerMessages } from './shape.ts'

interface ControlState {
  /** The thumb that is being dragged, or -1. */
  readonly pressed: number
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
      // A drag under way blocks a second press, for instance by another finger.
      if (state.disabled || endDrag || event.button !== 0 || event.defaultPrevented) return
      const at = positionOf(event, state.vertical)
      const distance = (thumb: Thumb) => Math.abs(at - middleOf(thumb.element, state.vertical))
      const thumbs = thumbsIn(control)
      const touched = thumbs.find(({ element }) => element.contains(event.target as Node))
      // Of two that are equally close, the later one.
      const { element: thumb, input } =
        touched ?? thumbs.toReversed().sort((a, b) => distance(a) - distance(b))[0] ?? {}
      // Without any thumb there is nothing to move, and the press is left to others.
      if (!input || !thumb) return
      event.preventDefault()
      const onThumb = touched !== undefined
      // Whoever takes hold of the thumb beside its middle doesn't want it to jump there.
      const grabbedAt = onThumb ? at - middleOf(thumb, state.vertical) : 0
      // If the middle lies at 100 and the press came at 104, then 4 is taken off every position,
      // so a pointer at 154 puts the middle at 150.
      const fraction = (event: PointerEvent) =>
        fractionAt(control, positionOf(event, state.vertical) - grabbedAt, state.vertical)

      const release = trackPointerDrag(
        control,
        event.pointerId,
        (move) => {
          // A move with no button down doesn't belong to the drag any more.
          if (move.buttons !== 0) emit(Msg.MovedPointer({ fraction: fraction(move) }))
        },
        () => endDrag?.(),
      )
      endDrag = () => {
        // Cleared first, so that a second call while the drag is being released finds nothing to
        // do and ReleasedPointer is sent once.
        endDrag = undefined
        release()
        emit(Msg.ReleasedPointer())
      }
      focusElement(input, false)
      emit(Msg.PressedPointer({ index: Number(thumb.dataset.index), fraction: fraction(event), onThumb }))
    }

    control.addEventListener('pointerdown', press)
    return {
      change(next) {
        // Must be worked out before state is replaced, as it compares the two.
        const isOther = next.pressed >= 0 && next.pressed !== state.pressed
        state = next
        // The new state is already in place here, and the release is reported like any other.
        if (next.disabled) endDrag?.()
        // The one in hand may be another than the one that was touched.
        const input =
          isOther && thumbsIn(control).find(({ element }) => element.dataset.index === String(next.pressed))?.input
        if (input && input !== input.ownerDocument.activeElement) focusElement(input, false)
      },
      detach() {
        control.removeEventListener('pointerdown', press)
        // A control that goes away in the middle of a drag still reports the release.
        endDrag?.()
      },
    }
  },
)

interface Thumb {
  readonly element: HTMLElement
  readonly input: HTMLInputElement
}

/**
 * An element with an index but no range input is left out, since it could not take the focus.
 */
const thumbsIn = (control: Element): readonly Thumb[] =>
  [...control.querySelectorAll<HTMLElement>('[data-index]')].flatMap((element) => {
    const input = element.querySelector<HTMLInputElement>('input[type=range]')
    return input ? { element, input } : []
  })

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
  // Vertical runs upward: with the bottom at 300 and the top at 100, a pointer at 250 gives -50 /
  // -200 = 0.25.
  const [start, end] = vertical
    ? [bottom - inset('bottom'), top + inset('top')]
    : [left + inset('left'), right - inset('right')]
  // A control without length would divide by zero. Beyond the ends the result lies below 0 or
  // above 1.
  return start === end ? 0 : (position - start) / (end - start)
}
