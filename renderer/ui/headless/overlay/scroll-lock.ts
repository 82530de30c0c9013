import { setStyleProps } from '../document/inline-style.ts'

/** A popup that was opened with a finger and leaves this much of the window free lets the page scroll on. */
const FREE_WIDTH_PX = 20

let locks = 0
let unlock: () => void

/** Keeps the page from scrolling behind a popup until all who asked for it have called the returned function. */
export function lockScrollFor(popup: HTMLElement, byTouch: boolean): () => void {
  if (byTouch && popup.offsetWidth < document.documentElement.clientWidth - FREE_WIDTH_PX) return () => {}
  if (locks++ === 0) unlock = lockPage()
  return () => {
    if (--locks === 0) unlock()
  }
}

function lockPage(): () => void {
  const { documentElement: root, body } = document
  const rootStyle = getComputedStyle(root)
  const scroller = rootStyle.overflowY === 'visible' ? body : root
  if (['hidden', 'clip'].includes(getComputedStyle(scroller).overflowY)) return () => {}

  const hasScrollbar = window.innerWidth > root.clientWidth
  const gutter = rootStyle.scrollbarGutter.includes('both-edges') ? 'stable both-edges' : 'stable'
  // What the scrollbar took stays free, so that nothing on the page moves.
  const freeGutter = hasScrollbar ? setStyleProps(root, { 'scrollbar-gutter': gutter }) : () => {}
  const freeScroller = setStyleProps(scroller, { 'overflow-x': 'hidden', 'overflow-y': 'hidden' })
  return () => {
    freeScroller()
    freeGutter()
  }
}
