/*
 * Opens and closes the visualisation panes by setting which pane the right side shows. Opening
 * also brings the chat to the front, since the pane is seen beside it. Closing acts only on the
 * pane that is named, so a late close can't shut another one.
 */
import { set } from '#platform/page/index.ts'
import type { AppModel, VizPane } from '../model/app-model.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import type { VizMessages } from '../model/messages/viz.ts'
import type { PageFacts } from '../model/page-facts.ts'
import { isChatShown, showChat } from '../model/show-conversation.ts'
import { canShowQwen4Viz } from '../model/shown-viz.ts'

/** The panes that show a model from inside. */
export const vizHandlers: AppHandlers<VizMessages> = {
  ToggledViz: (model, { pane }, { page }) => toggleViz(model, pane, page),
  OpenedViz: (model, { pane }, { page }) => openViz(model, pane, page),
  ClosedViz: (model, { pane }) => closeViz(model, pane),
  PoppedOutViz: (model, { pane }) => closeViz(model, pane),
}

/** One that is open behind another screen is brought to the front. */
export const toggleViz = (model: AppModel, pane: VizPane, page: PageFacts): AppModel =>
  model.rightPaneMode === pane && isChatShown(model) ? closeViz(model, pane) : openViz(model, pane, page)

function openViz(model: AppModel, pane: VizPane, page: PageFacts): AppModel {
  // The refusal comes before showChat, so a pane that can't be shown doesn't move the page either.
  if (pane === 'qwen4_inference' && !canShowQwen4Viz(model)) return model
  return set(showChat(model, page), { rightPaneMode: pane })
}

/**
 * The expanded state goes with the pane, so the next one opens at its normal width.
 */
const closeViz = (model: AppModel, pane: VizPane): AppModel =>
  model.rightPaneMode === pane ? set(model, { rightPaneMode: 'closed', rightPaneExpanded: false }) : model
