import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import type { IconName } from '../../ui/icons/icon-paths.ts'
import { SettingsView } from '../settings/settings-view.tsx'
import type { AppPart } from './app-part.ts'
import { loadedPart } from './loaded-part.tsx'

/** A screen that stands where the conversation does otherwise. That one stays below it, with what is being written. */
export interface Place {
  readonly id: string
  /** Stands in the header and in the sidebar. */
  readonly title: string
  readonly isOpen: (model: AppModel) => boolean
  readonly view: AppPart
  /** Its row at the top of the sidebar. Without one, another way leads there. */
  readonly row?: { readonly icon: IconName; readonly message: AppMsg }
}

/** The rows in the sidebar have this order. */
export const places: readonly Place[] = [
  { id: 'settings', title: 'Settings', isOpen: ({ settingsOpen }) => settingsOpen, view: SettingsView },
  {
    id: 'swarm',
    title: 'Swarm',
    isOpen: ({ activeView }) => activeView === 'swarm',
    view: loadedPart(async () => (await import('../../swarm/view/swarm-place.tsx')).SwarmPlace),
    row: { icon: 'grid-dots', message: AppMsg.SwarmOpenedView() },
  },
  {
    id: 'mesh',
    title: 'Mesh',
    isOpen: ({ activeView }) => activeView === 'mesh',
    view: loadedPart(async () => (await import('../../mesh/view/mesh-place.tsx')).MeshPlace),
    row: { icon: 'rings', message: AppMsg.MeshOpenedView() },
  },
]

export const openPlace = (model: AppModel) => places.find(({ isOpen }) => isOpen(model))
