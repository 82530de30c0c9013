/*
 * Joins the chat page's parts into one component: a first model from the page and what the desktop
 * window knows at the start, handlers that change it, and subscriptions and a view that follow it.
 */
import { component } from '#platform/page/index.ts'
import { AppView } from '../../chat/shell/app-view.tsx'
import { initAppModel } from '../model/app-model.ts'
import type { AppShape } from '../model/app-shape.ts'
import { appSubscriptions } from '../subscriptions/app-subscriptions.ts'
import { appHandlers } from '../update/app-handlers.ts'
import { findDesktopWindow, knownAtStart } from './desktop-window.ts'

/** The program of the chat page. */
export const VantrelApp = component<AppShape>('VantrelApp', {
  init: ({ page }) => initAppModel(page, knownAtStart(findDesktopWindow())),
  update: appHandlers,
  subscriptions: appSubscriptions,
  view: AppView,
})
