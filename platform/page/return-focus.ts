/** What had the focus last, or should have it. */
let last: HTMLElement | null = null

/** For a control that can't take the focus yet, because it is disabled. */
export function focusWhenEnabled(control: HTMLElement): void {
  last = control
}

/**
 * A control that is disabled while its work is under way loses the focus. When it can be used again, it gets that back,
 * unless the person has gone on meanwhile. Until the returned function is called.
 */
export function returnFocus(root: Element): () => void {
  /** The person was at the keyboard last. */
  let isByKey = false
  const enabled = new MutationObserver((records) => {
    const control = records.find(({ target }) => target === last)?.target as HTMLElement | undefined
    // The focus is nowhere, or with the dialog around the control.
    if (!control || control.matches(':disabled') || !document.activeElement?.contains(control)) return
    const focusVisible = isByKey || !control.matches('button') // fields always show where one types
    control.focus({ preventScroll: true, focusVisible } as FocusOptions)
  })
  enabled.observe(root, { attributeFilter: ['disabled'], subtree: true })

  const stopped = new AbortController()
  const listen = <Name extends 'focusin' | 'keydown' | 'pointerdown'>(
    name: Name,
    hear: (target: HTMLElement) => void,
  ) =>
    document.addEventListener(name, ({ target }) => hear(target as HTMLElement), {
      capture: true,
      signal: stopped.signal,
    })
  listen('focusin', (target) => {
    if (!last || !target.contains(last)) last = target
  })
  listen('keydown', () => (isByKey = true))
  listen('pointerdown', (target) => {
    isByKey = false
    if (!last?.contains(target)) last = null
  })
  return () => {
    enabled.disconnect()
    stopped.abort()
  }
}
