import { isRtl } from '../direction.tsx'
import { setStyleProps } from '../document/inline-style.ts'

/**
 * The list of a select lies over its button, and the selected option exactly where the button shows it. What doesn't fit into
 * the window is reached by scrolling, and the list grows with that as long as there is room.
 */
export interface ListOverTrigger {
  /** Takes the room that has come free after scrolling. */
  grow(): void
  undo(): void
}

interface Elements {
  readonly positioner: HTMLElement
  readonly popup: HTMLElement
  /** What scrolls: the popup, or a list in it. */
  readonly list: HTMLElement
  readonly trigger: HTMLElement
  /** It is to lie over the button's text. */
  readonly option: HTMLElement
}

const MARGIN_PX = 10
const SIDE_INSET_PX = 5
/** A button closer to the edge of the window leaves no room for what comes before or after its option. */
const EDGE_PX = 20
const LEAST_HEIGHT_PX = 100

/** Null when the window leaves no room for it. */
export function layOverTrigger({ positioner, popup, list, trigger, option }: Elements): ListOverTrigger | null {
  const { clientWidth: windowWidth, clientHeight: windowHeight } = document.documentElement
  const button = trigger.getBoundingClientRect()
  const isNearEdge = button.top < EDGE_PX || button.bottom > windowHeight - EDGE_PX
  if (isNearEdge || (window.visualViewport?.scale ?? 1) !== 1) return null

  const [, limit] = /^([\d.]+)px$/.exec(getComputedStyle(popup).maxHeight) ?? []
  const most = limit ? Number(limit) : Number.POSITIVE_INFINITY
  const undoPopup = setStyleProps(popup, { height: '100%', 'max-height': 'none' }, 'important')
  // On its way in it may be smaller.
  const stand = { transition: 'none', transform: 'none', scale: 'none', translate: 'none' }
  const moveAgain = setStyleProps(popup, stand, 'important')
  list.scrollTop = 0
  const place = positioner.getBoundingClientRect()
  const value = (trigger.querySelector('[data-select-value]') ?? trigger).getBoundingClientRect()
  const text = (option.querySelector('[data-select-item-text]') ?? option).getBoundingClientRect()
  const full = popup.offsetHeight - list.clientHeight + list.scrollHeight
  const textMiddle = middleOf(text) - place.top

  /** The part of the whole list that is on the screen, when its beginning is at `origin`. */
  const shownPart = (origin: number, around: { readonly top: number; readonly bottom: number }) => {
    const top = Math.max(origin, MARGIN_PX)
    const bottom = Math.min(origin + full, windowHeight - MARGIN_PX)
    if (bottom - top <= most) return { top, bottom }
    const spare = most - (around.bottom - around.top)
    const start = clamp(around.top - spare / 2, top, bottom - most)
    return { top: start, bottom: start + most }
  }

  const origin = middleOf(value) - textMiddle
  let shown = shownPart(origin, { top: middleOf(value), bottom: middleOf(value) })
  if (shown.bottom - shown.top < Math.min(full, LEAST_HEIGHT_PX)) {
    moveAgain()
    undoPopup()
    return null
  }
  const left = place.left + (isRtl(trigger) ? value.right - text.right : value.left - text.left)
  const undoPositioner = setStyleProps(
    positioner,
    {
      position: 'fixed',
      right: 'auto',
      bottom: 'auto',
      'max-height': 'none',
      ...edges(shown),
      left: `${clamp(left, SIDE_INSET_PX, windowWidth - SIDE_INSET_PX - place.width)}px`,
    },
    'important',
  )
  list.scrollTop = shown.top - origin
  const undoOrigin = setStyleProps(popup, {
    'transform-origin': `50% ${clamp(((middleOf(value) - shown.top) / (shown.bottom - shown.top)) * 100, 0, 100)}%`,
  })
  moveAgain()
  return {
    grow() {
      const origin = shown.top - list.scrollTop
      const next = shownPart(origin, shown)
      if (next.bottom - next.top < shown.bottom - shown.top + 1) return
      shown = next
      for (const [name, value] of Object.entries(edges(shown))) positioner.style.setProperty(name, value, 'important')
      list.scrollTop = shown.top - origin
    },
    undo() {
      undoOrigin()
      undoPositioner()
      undoPopup()
    },
  }
}

const edges = ({ top, bottom }: { readonly top: number; readonly bottom: number }) => ({
  top: `${top}px`,
  height: `${bottom - top}px`,
})

const middleOf = ({ top, height }: DOMRect) => top + height / 2

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))
