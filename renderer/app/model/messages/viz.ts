import type { VizPane } from '../app-model.ts'

type Pane = { pane: VizPane }

/** The panes that show a model from inside. What one shows is its own matter. */
export interface VizMessages {
  ToggledViz: Pane
  OpenedViz: Pane
  ClosedViz: Pane
  /** It has a window of its own from now on. */
  PoppedOutViz: Pane
}
