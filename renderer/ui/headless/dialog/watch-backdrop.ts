import { isTopmostOverlay } from '../overlay/layers.ts'
import { type InteractionType, isOnScrollbar, pointerKind } from '../pointer.ts'
import { captureClickAfterPress } from '../press.ts'

interface BackdropWatcher {
  readonly isModal: () => boolean
  readonly listens: () => boolean
  readonly pressed: (by: InteractionType) => void
}

/**
 * Tells of presses beside the popup of a modal dialog. With a mouse, both ends of the press have to lie there: one may begin to mark a
 * text in the popup and let go outside.
 */
export function watchBackdrop(
  portal: HTMLElement,
  popup: Element,
  signal: AbortSignal,
  { isModal, listens, pressed }: BackdropWatcher,
): void {
  const isBeside = (target: EventTarget | null): target is Element =>
    isModal() &&
    target instanceof Element &&
    target !== portal &&
    portal.contains(target) &&
    !popup.contains(target) &&
    (target.contains(popup) || target.matches('[role="presentation"]'))
  let beganBeside = false

  const begin = (event: PointerEvent) => {
    const { target, button, isPrimary, pointerType } = event
    beganBeside =
      listens() &&
      isTopmostOverlay(portal) &&
      isPrimary &&
      button === 0 &&
      isBeside(target) &&
      !isOnScrollbar(target, event)
    if (!beganBeside || pointerType !== 'touch') return
    beganBeside = false
    // The rest of the touch would act on what lies below the dialog.
    event.preventDefault()
    captureClickAfterPress(document, event, (click, finish) => {
      click.preventDefault()
      click.stopPropagation()
      finish()
    })
    pressed('touch')
  }
  const end = ({ target }: PointerEvent) => {
    if (!isBeside(target)) beganBeside = false
  }
  const click = (event: MouseEvent) => {
    const byKeyOrScript = event.detail === 0 && listens() && isTopmostOverlay(portal)
    // The second click of a double one was meant for the button that has opened the dialog.
    const isMeant = event.detail < 2 && isBeside(event.target)
    if (isMeant && (beganBeside || byKeyOrScript)) pressed(pointerKind((event as PointerEvent).pointerType))
    beganBeside = false
  }
  document.addEventListener('pointerdown', begin, { capture: true, signal })
  document.addEventListener('pointerup', end, { capture: true, signal })
  document.addEventListener('click', click, { capture: true, signal })

  const keepFocus = (event: MouseEvent) => {
    if (isBeside(event.target)) event.preventDefault()
  }
  portal.addEventListener('mousedown', keepFocus, { signal })

  const keepStill = (event: TouchEvent) => {
    if (isModal() && event.touches.length < 2 && !popup.contains(event.target as Node)) event.preventDefault()
  }
  portal.addEventListener('touchmove', keepStill, { passive: false, signal })
}
