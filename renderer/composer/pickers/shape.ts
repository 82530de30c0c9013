import { tagged } from '#platform/page/index.ts'
import type { ModelPickerOption } from '../../base/model-labels.ts'

export interface ModelPickerShape {
  props: {
    open: boolean
    selectedModel: string
    models: readonly ModelPickerOption[]
    favoriteModels: readonly string[]
    /** The last one first. */
    recentModels: readonly string[]
    disabled?: boolean
    /** Local models can be fetched to this machine. */
    canDownloadLocal?: boolean
    /** A button leads to the settings of the models; it is there when left out. */
    showManageButton?: boolean
    manageLabel?: string
    /** The dialog is opened from elsewhere. */
    hideTrigger?: boolean
    testId?: string
  }
  model: {
    query: string
    /** The highlighted model, as long as it is listed. */
    activeId: string
  }
  messages: {
    ClickedTrigger: {}
    Opened: {}
    ClosedDialog: {}
    UpdatedQuery: { value: string }
    MovedActive: { delta: 1 | -1 }
    HoveredRow: { modelId: string }
    SubmittedActive: {}
    ClickedRow: { modelId: string }
    ToggledActiveFavorite: {}
    ClickedRowFavorite: { modelId: string }
    ClickedManage: {}
    ClickedDownloadLocal: { modelId: string }
  }
  events: {
    RequestedOpen: {}
    RequestedClose: {}
    SelectedModel: { modelId: string }
    ToggledFavorite: { modelId: string }
    RequestedManage: {}
    RequestedDownloadLocal: { modelId: string }
  }
}

export const Msg = tagged<ModelPickerShape['messages']>()
export const Event = tagged<ModelPickerShape['events']>()
