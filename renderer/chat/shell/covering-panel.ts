import { isModalOpen, port } from '#platform/page/index.ts'

export type Panel = 'sidebar' | 'pane'

/**
 * Where there is room for one column only, a panel lies above the conversation. It has the keys then: nobody types into a
 * field that they can't see, and Escape closes the panel instead of stopping the answer.
 */
export const CoveringPanel = port<Panel, { readonly sidebarOpen: boolean; readonly rightPane: string }>(
  'chat/CoveringPanel',
  (body, first, emit) => {
    let args = first
    let shown: Panel | null = null
    /** What had the focus when the panel came. */
    let left: HTMLElement | null = null
    const main = body.querySelector<HTMLElement>('.vx-app-main')!
    const columns = body.querySelector<HTMLElement>('.vx-app-content-split')!

    const settle = () => {
      const sidebar = args.sidebarOpen ? body.querySelector<HTMLElement>('.vx-sidebar') : null
      const pane = args.rightPane === 'closed' ? null : (columns.lastElementChild as HTMLElement)
      const panel = [sidebar, pane].find((panel) => panel && getComputedStyle(panel).position === 'absolute')
      const before = shown
      shown = panel ? (panel === sidebar ? 'sidebar' : 'pane') : null

      const focused = document.activeElement as HTMLElement
      if (shown && !before) left = main.contains(focused) ? focused : null
      main.inert = shown === 'sidebar'
      for (const column of columns.children) (column as HTMLElement).inert = shown === 'pane' && column !== panel
      if (shown === before) return
      if (panel) {
        panel.tabIndex = -1
        if (!panel.contains(focused)) panel.focus({ preventScroll: true })
      } else if (focused === document.body || !focused.checkVisibility()) {
        // The composer, or a place that was opened from the panel.
        const others = columns.querySelectorAll<HTMLElement>('[data-vx-editor], :scope > [tabindex="-1"]')
        for (const element of [left, ...others]) {
          element?.focus({ preventScroll: true })
          if (element?.matches(':focus')) break
        }
      }
    }
    const close = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented || !shown || isModalOpen()) return
      event.preventDefault()
      emit(shown)
    }

    window.addEventListener('keydown', close)
    // A window that gets narrower, and a pane whose code comes late.
    const sizes = new ResizeObserver(settle)
    sizes.observe(body)
    const panes = new MutationObserver(settle)
    panes.observe(columns, { childList: true })
    return {
      change(next) {
        args = next
        settle()
      },
      detach() {
        window.removeEventListener('keydown', close)
        sizes.disconnect()
        panes.disconnect()
      },
    }
  },
)
