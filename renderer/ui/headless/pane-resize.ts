import { port } from '#platform/page/index.ts'

/** Panes at the right that a person makes wider or narrower. */

const NARROWEST_PX = 340
const WIDEST_PX = 900
const USUAL_PX = 460
const KEY_STEP_PX = 24

/** The width that a pane gets: at most 60 % of its window, unless that is too little to read in. */
export function clampRightPaneWidth(widthPx: number, windowWidthPx = 0): number {
  const share = windowWidthPx > 0 ? Math.floor(windowWidthPx * 0.6) : WIDEST_PX
  const widest = Math.min(WIDEST_PX, Math.max(NARROWEST_PX, share))
  return Math.min(widest, Math.max(NARROWEST_PX, Number.isFinite(widthPx) ? Math.round(widthPx) : USUAL_PX))
}

/** `commit` is false while the edge is still being dragged. */
export interface PaneResized {
  readonly widthPx: number
  readonly commit: boolean
}

/** The left edge of a pane, its first child: it is dragged, or moved with the arrow keys. */
export const AttachRightPaneResize = port<PaneResized>('vantrel/AttachRightPaneResize', (handle, _, emit) => {
  const widthNow = () => Math.round(handle.parentElement?.getBoundingClientRect().width ?? 0) || USUAL_PX
  let endDrag = () => {}

  const begin = (event: PointerEvent) => {
    if (event.pointerType === 'mouse' && event.button !== 0) return
    event.preventDefault()
    endDrag()
    const startPx = widthNow()
    let widthPx = startPx
    const dragging = new AbortController()
    const { signal } = dragging
    endDrag = () => {
      dragging.abort()
      delete handle.dataset.dragging
      delete handle.parentElement?.dataset.resizing
    }
    handle.dataset.dragging = 'true'
    if (handle.parentElement) handle.parentElement.dataset.resizing = 'true'

    const drag = ({ clientX }: PointerEvent) => {
      widthPx = clampRightPaneWidth(startPx + event.clientX - clientX, innerWidth)
      emit({ widthPx, commit: false })
    }
    const release = () => {
      endDrag()
      emit({ widthPx, commit: true })
    }
    addEventListener('pointermove', drag, { signal })
    addEventListener('pointerup', release, { signal })
    addEventListener('pointercancel', release, { signal })
  }

  const step = (event: KeyboardEvent) => {
    const wider = { ArrowLeft: KEY_STEP_PX, ArrowRight: -KEY_STEP_PX }[event.key]
    if (wider === undefined) return
    event.preventDefault()
    emit({ widthPx: clampRightPaneWidth(widthNow() + wider, innerWidth), commit: true })
  }

  handle.addEventListener('pointerdown', begin)
  handle.addEventListener('keydown', step)
  return {
    detach() {
      endDrag()
      handle.removeEventListener('pointerdown', begin)
      handle.removeEventListener('keydown', step)
    },
  }
})
