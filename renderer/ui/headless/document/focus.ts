import type { InteractionType } from '../pointer.ts'
import { deepActiveElement } from './nodes.ts'

/**
 * Whether the element shows a focus ring. Of an element that a program focuses, the browser can't know whether the person
 * is at the keyboard, so every widget decides: true or false, or undefined to leave it to the browser.
 */
export type FocusRing = boolean | undefined

/** Focuses without scrolling. */
export function focusElement(element: HTMLElement, ring?: FocusRing): void {
  element.focus({ preventScroll: true, focusVisible: ring } as FocusOptions)
}

export const isFocusVisible = (element: Element): boolean => element.matches(':focus-visible')

/** For what opens or closes: by how that was done, else by what the element that has the focus shows. */
export function focusVisibleFor(method: InteractionType | null | undefined, focused: Element | null): FocusRing {
  if (method) return method === 'keyboard'
  const element = deepActiveElement(focused)
  return element?.matches(':focus:not(:focus-visible)') ? false : undefined
}

/** Fields that take text always show where one types. */
export const focusVisibleForField = (element: Element, ring: FocusRing): FocusRing =>
  ring === false && takesText(element) ? undefined : ring

const inputsWithoutText = [
  ...['button', 'checkbox', 'color', 'file', 'hidden', 'image', 'radio', 'range', 'reset', 'submit'],
]

function takesText(element: Element): boolean {
  if (element.matches('input')) return !inputsWithoutText.includes((element as HTMLInputElement).type)
  return element.matches('textarea') || (element as HTMLElement).isContentEditable
}

/** Keeps a press that has already begun from taking the focus back to where it lands. */
export function suppressQueuedMouseDown(element: Element | null | undefined): void {
  if (!element) return
  const now = performance.now()
  const listener = (event: Event) => {
    if (event.timeStamp <= now) event.preventDefault()
  }
  element.addEventListener('mousedown', listener, { once: true })
  setTimeout(() => element.removeEventListener('mousedown', listener))
}
