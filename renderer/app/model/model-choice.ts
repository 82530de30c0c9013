import { cloudModelCatalog, defaultCloudModelId } from '#shared/models/cloud-models.ts'
import { type ModelPickerEntry, pickerModels } from '#shared/models/picker-models.ts'

/** Which models there are and which one answers. */
export interface ModelChoiceFields {
  selectedModel: string
  /** The person has chosen the model since the conversation was opened. */
  sessionModelExplicitlyChanged: boolean
  availableModels: readonly ModelPickerEntry[]
  modelPickerOpen: boolean
  favoriteModels: readonly string[]
  /** Newest first. */
  recentModels: readonly string[]
}

/** What is offered until the host has told its list. */
export const defaultAvailableModels: readonly ModelPickerEntry[] = [
  { ...pickerModels.agentTavik, ready: true },
  ...cloudModelCatalog.slice(0, 3),
]

export const initialModelChoice: Readonly<ModelChoiceFields> = {
  selectedModel: defaultCloudModelId,
  sessionModelExplicitlyChanged: false,
  availableModels: defaultAvailableModels,
  modelPickerOpen: false,
  favoriteModels: [],
  recentModels: [],
}

/** Where a browser remembers the lists of the model picker. */
export const FAVORITE_MODELS_KEY = 'vx.modelPicker.favorites.v1'
export const RECENT_MODELS_KEY = 'vx.modelPicker.recent.v1'
