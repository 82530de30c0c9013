/*
 * Joins the model, handlers, subscriptions and view of the chat page into one component.
 */
import { component } from '#platform/page/index.ts'
import { initAppModel } from '../app/model/app-model.ts'
import type { AppShape } from '../app/model/app-shape.ts'
import { appSubscriptions } from '../app/subscriptions/app-subscriptions.ts'
import { appHandlers } from '../app/update/app-handlers.ts'
import { AppView } from '../chat/shell/app-view.tsx'
import { findDesktopWindow, knownAtStart } from './desktop-window.ts'

/** The program of the chat page. */
export const VantrelApp = component<AppShape>('VantrelApp', {
  // The page facts come in as props; the host's state is looked up again here, since those facts
  // don't carry it.
  init: ({ page }) => initAppModel(page, knownAtStart(findDesktopWindow())),
  update: appHandlers,
  subscriptions: appSubscriptions,
  view: AppView,
})
