import { noSelectStyle } from '../parts.ts'

/** Lies between an open popup and the page, and takes the presses that are meant for the page. */
export const OverlayBlocker = ({ active }: { active: boolean }) => (
  // biome-ignore lint/a11y/noStaticElementInteractions: it does nothing with the press
  <div
    role="presentation"
    data-overlay-blocker=""
    inert={!active}
    style={`position:fixed;inset:0;z-index:-2;${noSelectStyle}`}
    onMouseDown={(event) => event.preventDefault()} // the focus stays in the popup
  />
)

export const isOverlayBlocker = (node: Node): boolean =>
  node instanceof Element && node.matches('[data-overlay-blocker]')

/** Cuts a hole into the blocker of a popup, so that the button below it can be pressed. */
export function cutOut(popup: Element, hole: Element | null): void {
  const blocker = popup.querySelector<HTMLElement>(':scope > [data-overlay-blocker]')
  if (blocker) blocker.style.clipPath = hole ? clipOut(hole.getBoundingClientRect()) : ''
}

/** Runs around the whole element, then the other way around the hole. */
const clipOut = ({ left, top, right, bottom }: DOMRect): string =>
  `polygon(0% 0%, 100% 0%, 100% 100%, 0% 100%, 0% 0%, ${[
    [left, top],
    [left, bottom],
    [right, bottom],
    [right, top],
    [left, top],
  ]
    .map(([x, y]) => `${x}px ${y}px`)
    .join(', ')})`
