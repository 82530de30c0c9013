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
