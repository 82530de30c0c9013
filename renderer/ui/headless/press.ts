/** A click may still follow this long after the finger is up. */
const CLICK_AFTER_RELEASE_MS = 400

/**
 * Follows one pointer until it is released, wherever it goes. `end` may be called more than once: the returned function
 * stops it all.
 */
export function trackPointerDrag(
  element: Element,
  pointerId: number,
  move: (event: PointerEvent) => void,
  end: () => void,
): () => void {
  const { ownerDocument: document } = element
  const stopped = new AbortController()
  const listen = <Name extends 'pointermove' | 'pointerup' | 'pointercancel' | 'lostpointercapture'>(
    target: Document | Element,
    type: Name,
    heard: (event: PointerEvent) => void,
  ) =>
    target.addEventListener(
      type,
      (event) => {
        if ((event as PointerEvent).pointerId === pointerId) heard(event as PointerEvent)
      },
      { signal: stopped.signal },
    )
  try {
    element.setPointerCapture(pointerId)
  } catch {
    // The pointer is already gone; its events still reach the document.
  }
  listen(document, 'pointermove', (event) => {
    move(event)
    if (event.buttons === 0) end()
  })
  listen(document, 'pointerup', end)
  listen(document, 'pointercancel', end)
  listen(element, 'lostpointercapture', end)
  document.defaultView?.addEventListener('blur', end, { signal: stopped.signal })
  return () => {
    stopped.abort()
    if (element.hasPointerCapture(pointerId)) element.releasePointerCapture(pointerId)
  }
}

/** Hands the click that a press will end with to `heard`, which may cancel it and finish. */
export function captureClickAfterPress(
  document: Document,
  press: PointerEvent,
  heard: (click: MouseEvent, finish: () => void) => void,
  done?: () => void,
): void {
  const finished = new AbortController()
  const finish = () => {
    if (finished.signal.aborted) return
    finished.abort()
    done?.()
  }
  const options = { capture: true, signal: finished.signal }
  document.addEventListener('click', (click) => heard(click, finish), options)
  document.addEventListener('pointerdown', (event) => event !== press && finish(), options)
  document.addEventListener('pointercancel', ({ pointerId }) => pointerId === press.pointerId && finish(), options)
  document.addEventListener(
    'pointerup',
    ({ pointerId }) => pointerId === press.pointerId && setTimeout(finish, CLICK_AFTER_RELEASE_MS),
    options,
  )
}
