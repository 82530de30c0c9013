/*
 * Draws the outer frame of the chat from ready-made parts and flags, and keeps no state of its
 * own. What is open comes in as `sidebarOpen` and `rightPaneMode`, which go to data attributes and
 * to the `CoveringPanel` port. A wish to close goes back to the caller through the two callbacks,
 * and the frame changes only when it is drawn again with other values.
 */
import type { ComponentChildren } from 'preact'
import { Port } from '#platform/page/index.ts'
import { CoveringPanel } from './covering-panel.ts'
import { SidebarEdge } from './sidebar-edge.tsx'
import './viewport-frame.css'

export interface ViewportFrame {
  readonly platform: 'desktop' | 'mobile' | 'web'
  readonly sidebarOpen: boolean
  /** Only the conversation is shown. */
  readonly focusMode: boolean
  /** Names the pane at the right; `closed` without one. */
  readonly rightPaneMode: string
  readonly header: ComponentChildren
  readonly sidebar: ComponentChildren
  readonly center: ComponentChildren
  /**
   * Drawn whenever it is given, whatever `rightPaneMode` says, so the caller has to keep the two
   * in step.
   */
  readonly rightPanel?: ComponentChildren
  /** What lies above all of it. */
  readonly overlays?: ComponentChildren
  readonly sidebarBackdropTestId?: string
  /**
   * Called by a click on the backdrop, which is there only while `sidebarOpen` holds, and by the
   * port when it reports `sidebar`.
   */
  readonly onCloseSidebar: () => void
  /**
   * Called for whatever the port reports other than `sidebar`.
   */
  readonly onClosePane: () => void
}

/** Lays out the workspace: the header, and below it sidebar, centre and right pane. */
export const renderAppViewportFrame = (frame: ViewportFrame) => (
  <div
    class="vx-app-workspace"
    data-chat-shell="unified"
    data-platform={frame.platform}
    data-sidebar-open={frame.sidebarOpen ? 'true' : 'false'}
    data-focus-mode={frame.focusMode ? 'true' : undefined}
  >
    {frame.header}
    <Port
      of={CoveringPanel}
      args={{ sidebarOpen: frame.sidebarOpen, rightPane: frame.rightPaneMode }}
      on={(panel) => (panel === 'sidebar' ? frame.onCloseSidebar() : frame.onClosePane())}
    >
      <div class="vx-app-body">
        {frame.sidebarOpen && (
          <button
            type="button"
            class="vx-sidebar-backdrop"
            data-slot="sidebar-backdrop"
            aria-label="Close sidebar"
            data-testid={frame.sidebarBackdropTestId ?? 'mobile-sidebar-backdrop'}
            onClick={() => frame.onCloseSidebar()}
          />
        )}
        {frame.sidebar}
        <SidebarEdge />
        <div class="vx-app-main">
          <div class="vx-app-content-split" data-right-pane-mode={frame.rightPaneMode}>
            {frame.center}
            {frame.rightPanel}
          </div>
        </div>
      </div>
    </Port>
    {frame.overlays}
  </div>
)
