/*
 * Opens and closes the swarm view.
 */
import { set } from '#platform/page/index.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import { FetchLocalModelState } from '../model/commands/providers.ts'
import type { SwarmMessages } from '../model/messages/swarm.ts'

export const swarmHandlers: AppHandlers<SwarmMessages> = {
  // The sidebar is never opened here, only closed on a narrow page. In the browser `page.desktop`
  // is false and takes the request's place.
  SwarmOpenedView: (model, _, { page }) => [
    set(model, { activeView: 'swarm', settingsOpen: false, sidebarOpen: model.sidebarOpen && !page.narrow() }),
    page.desktop && FetchLocalModelState(),
  ],
  SwarmClosedView: (model) => set(model, { activeView: 'chat' }),
}
