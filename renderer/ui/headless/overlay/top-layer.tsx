import type { VNode } from 'preact'
import { Port, port } from '#platform/page/index.ts'
import { amend, noSelectStyle } from '../parts.ts'

export interface Presence {
  /** Above everything else on the page, whatever clips or covers the place where it is drawn. */
  readonly topLayer?: boolean
  readonly shown: boolean
}

/**
 * Shows an overlay's outermost element. Wrap further ports around the result: they find the element on the screen, to
 * measure it and to move the focus there.
 */
export function topLayerPresence(element: VNode, { topLayer = true, shown }: Presence): VNode {
  if (!topLayer) return amend(element, () => ({ hidden: !shown }))
  return (
    <Port key={element.key} of={ShowPopover} args={{ shown }}>
      {amend(element, () => ({ popover: 'manual' }))}
    </Port>
  )
}

const ShowPopover = port('ui/ShowPopover', (element, { shown }: { shown: boolean }) => {
  const show = () => {
    // The browser would focus a field that asks for it; whoever shows the overlay first notes where the focus was.
    const { inert } = element
    element.inert = true
    element.showPopover()
    element.inert = inert
  }
  if (shown) show()
  return { change: (next) => (next.shown ? show() : element.hidePopover()) }
})

/** Lies over the whole page. */
export const overlayInsetStyle = (fixed: boolean, interactive: boolean): string =>
  `position:${fixed ? 'fixed' : 'absolute'};inset:0;width:auto;height:auto;max-width:none;max-height:none;margin:0;${noSelectStyle}${interactive ? '' : ';pointer-events:none'}`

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
