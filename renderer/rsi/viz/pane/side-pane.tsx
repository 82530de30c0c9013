import type { ComponentChildren } from 'preact'
import { Port } from '#platform/page/index.ts'
import type { AppModel, VizPane } from '../../../app/model/app-model.ts'
import { AppMsg } from '../../../app/model/messages.ts'
import { AttachRightPaneResize, clampRightPaneWidth, type PaneResized } from '../../../ui/headless/pane-resize.ts'
import './viz-pane.css'

/** What a pane gets that shows a model from inside. */
export interface VizPaneProps {
  readonly model: AppModel
  /** The page runs in a window of the desktop program. */
  readonly desktop: boolean
  /** The pane has the window to itself. */
  readonly isPopout?: boolean
  readonly onMessage: (message: AppMsg) => void
}

export interface SidePaneProps extends VizPaneProps {
  readonly mode: VizPane
  readonly label: string
  readonly onResized?: (resized: PaneResized) => void
  readonly children: ComponentChildren
}

/** Stands beside the conversation, as wide as the person likes, or fills a window of its own. */
export const SidePane = ({ mode, label, isPopout, model, onMessage, onResized, children }: SidePaneProps) => {
  if (isPopout) {
    const testId = mode === 'surgery_studio' ? 'app-surgery-studio-popout-shell' : 'app-qwen4-viz-popout-shell'
    return (
      <main class="vx-viz-popout" aria-label={label} data-testid={testId}>
        {children}
      </main>
    )
  }
  const { rightPaneExpanded, rightPaneWidthPx } = model
  const widthPx = clampRightPaneWidth(rightPaneWidthPx, innerWidth)
  return (
    <aside
      class="vx-viz-side"
      style={`--pane-width: ${rightPaneExpanded ? '75%' : `${widthPx}px`}`}
      aria-label={label}
      data-pane-mode={mode}
      data-expanded={rightPaneExpanded ? 'true' : 'false'}
      data-width-px={widthPx}
      data-testid="app-right-pane"
    >
      <Port
        of={AttachRightPaneResize}
        on={(resized) => {
          onMessage(AppMsg.RightPaneResized(resized))
          onResized?.(resized)
        }}
      >
        {/* biome-ignore lint/a11y/useSemanticElements: a rule can't be moved */}
        <div
          class="vx-viz-splitter"
          role="separator"
          tabIndex={0}
          aria-orientation="vertical"
          aria-label="Resize right pane"
          aria-valuemin={clampRightPaneWidth(0, innerWidth)}
          aria-valuemax={clampRightPaneWidth(innerWidth, innerWidth)}
          aria-valuenow={widthPx}
          data-width-px={widthPx}
          data-testid="app-right-pane-splitter"
        />
      </Port>
      {children}
    </aside>
  )
}
