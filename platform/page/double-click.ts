/** What takes a press. Words may be double-clicked to select them. */
const controls = 'button, a, summary, [role=option], [role^=menuitem]'
/** What a second press would take back. */
const switches = 'summary, button:is([aria-expanded], [aria-pressed], [aria-checked], [aria-current=true])'

/**
 * Many people click everything twice. The second half of a double click counts only for what took the first: what that has
 * brought up below the pointer wasn't aimed at. For what opens or switches something it never counts. Until the returned
 * function is called.
 */
export function takeDoubleClicksForOne(): () => void {
  let pressed: Element | null = null
  /** What is open and closes with the first press is none any more at the second. */
  let wasSwitch = false
  const stopped = new AbortController()
  const hear = (event: MouseEvent) => {
    const control = (event.target as Element).closest(controls)
    if (event.detail < 2) {
      if (event.type !== 'mousedown') return
      pressed = control
      wasSwitch = control?.matches(switches) === true
    } else if (control && (control !== pressed || wasSwitch || control.matches(switches))) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
  for (const type of ['mousedown', 'click'] as const) {
    document.addEventListener(type, hear, { capture: true, signal: stopped.signal })
  }
  return () => stopped.abort()
}
