import { rootOf } from './nodes.ts'

/** Elements that the Tab key may stop at, before their state is looked at. */
const candidates = [
  ...['a[href]', 'area[href]', 'button', 'input:not([type="hidden"])', 'select', 'textarea', 'iframe'],
  ...['summary', 'details', 'audio[controls]', 'video[controls]', '[tabindex]', '[contenteditable]'],
].join()

/** What the Tab key stops at inside a container, in the order of the document. */
export const tabbableElements = (container: ParentNode): ReadonlyArray<HTMLElement> =>
  [...container.querySelectorAll<HTMLElement>(candidates)].filter(isTabbable)

export const isTabbable = (element: HTMLElement): boolean =>
  effectiveTabIndex(element) >= 0 && isShownAndEnabled(element) && !isSkippedRadio(element)

export const isShownAndEnabled = (element: Element): boolean =>
  element.checkVisibility({ visibilityProperty: true }) && !element.matches(':disabled') && !element.closest('[inert]')

/** The browser takes focus to some elements whose own `tabIndex` says that it doesn't. */
export function effectiveTabIndex(element: HTMLElement): number {
  if (element.hasAttribute('tabindex')) return element.tabIndex
  const hasOwnMarker = element.matches('details') && !element.querySelector(':scope > summary')
  const isEditor = element.isContentEditable && !element.parentElement?.isContentEditable
  return hasOwnMarker || isEditor ? 0 : element.tabIndex
}

/** A group of radio buttons is one stop: the checked one, else the first. */
function isSkippedRadio(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || !element.name || element.checked)
    return false
  const radios = [...rootOf(element).querySelectorAll<HTMLInputElement>('input[type="radio"]')]
  const group = radios.filter(({ name, form }) => name === element.name && form === element.form)
  return group.some(({ checked }) => checked) || group[0] !== element
}
