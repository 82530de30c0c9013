/*
 * Switches between the mesh view and the chat; opening the mesh closes the settings, and the
 * sidebar too on a narrow page.
 */
import { set } from '#platform/page/index.ts'
import type { AppHandlers } from '../model/app-shape.ts'
import type { MeshMessages } from '../model/messages/mesh.ts'

export const meshHandlers: AppHandlers<MeshMessages> = {
  MeshOpenedView: (model, _, { page }) =>
    set(model, { activeView: 'mesh', settingsOpen: false, sidebarOpen: model.sidebarOpen && !page.narrow() }),
  MeshClosedView: (model) => set(model, { activeView: 'chat' }),
}
