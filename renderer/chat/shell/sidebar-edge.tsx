/*
 * Draws the handle that sets the sidebar's width and attaches the listeners that move it. The
 * slider's `aria-valuenow` is the working state: handlers read the width from it and write back
 * what `setSidebarWidth` returns. Moving shows a width, settling also stores it.
 */
import { memo, Port, port } from '#platform/page/index.ts'
import { readSidebarWidth, setSidebarWidth, sidebarWidths, storeSidebarWidth } from '../../base/sidebar-width.ts'

const KEY_STEP_PX = 12

/** The right edge of the sidebar: it is dragged, or moved with the arrow keys. A double click puts it back. */
export const SidebarEdge = memo(() => (
  <Port of={MoveEdge}>
    <div
      class="vx-sidebar-edge"
      role="slider"
      tabIndex={0}
      aria-label="Width of the sidebar"
      aria-valuemin={sidebarWidths.least}
      aria-valuemax={sidebarWidths.most}
      aria-valuenow={readSidebarWidth()}
      data-testid="app-sidebar-edge"
    />
  </Port>
))

const MoveEdge = port('chat/MoveSidebarEdge', (edge) => {
  const listening = new AbortController()
  const { signal } = listening
  const widthNow = () => Number(edge.ariaValueNow)
  // What `setSidebarWidth` returns may differ from what was asked, as at a limit, so that result
  // is kept and not `widthPx`.
  const move = (widthPx: number) => {
    edge.ariaValueNow = String(setSidebarWidth(widthPx))
  }
  const settle = (widthPx: number) => {
    move(widthPx)
    storeSidebarWidth(widthNow())
  }

  edge.addEventListener(
    'pointerdown',
    (event) => {
      if (event.button !== 0) return
      event.preventDefault()
      edge.setPointerCapture(event.pointerId)
    },
    { signal },
  )
  edge.addEventListener(
    'pointermove',
    ({ clientX, pointerId }) => {
      const left = edge.parentElement?.getBoundingClientRect().left ?? 0
      // Without this check, merely hovering over the edge would resize the sidebar.
      if (edge.hasPointerCapture(pointerId)) move(clientX - left)
    },
    { signal },
  )
  // This ends a drag however the capture is lost, so the width is stored once and not at each
  // move.
  edge.addEventListener('lostpointercapture', () => settle(widthNow()), { signal })
  edge.addEventListener('dblclick', () => settle(sidebarWidths.usual), { signal })
  edge.addEventListener(
    'keydown',
    (event) => {
      const step = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[event.key]
      if (step === undefined) return
      event.preventDefault()
      settle(widthNow() + step)
    },
    { signal },
  )
  return { detach: () => listening.abort() }
})
