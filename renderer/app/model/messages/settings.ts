import type { DelegateId } from '#shared/commands/delegate-command.ts'
import type { ModelPickerEntry } from '#shared/models/picker-models.ts'
import type { ShownSettings } from '../app-model.ts'

/** Settings, the choice of the model and of the folder, updates and signing out. */
export interface SettingsMessages {
  RequestedOpenSettings: {}
  RequestedOpenCredits: {}
  RequestedOpenLocalModelsSettings: {}
  RequestedOpenVisionSettings: {}
  ToggledSettings: {}
  ClosedSettings: {}
  SettingsToggledAdvanced: { id: string; open: boolean }
  SettingsToggledApprovals: { enabled: boolean }
  /** Changes and keeps any of `model.settings`. */
  ChangedSettings: { changes: Partial<ShownSettings> }
  OpenedRecoveryModal: {}
  ClosedRecoveryModal: {}

  OpenedModelPicker: {}
  ClosedModelPicker: {}
  ToggledFavoriteModel: { modelId: string }
  SettingsSelectedModel: { model: string }
  ModelPickerRequestedDownloadLocal: { modelId?: string }
  /** An empty list of models leaves the known one. */
  IdePreferencesSynced: {
    selectedModel: string
    interactiveApprovals: boolean
    settings?: Partial<ShownSettings>
    delegates: readonly DelegateId[]
    models: readonly ModelPickerEntry[]
  }

  RequestedPickCwd: {}
  SelectedCwd: { path: string }
  /** Installs a newer version that is known, else looks for one where the person reads what came of it. */
  RequestedNewestVersion: {}
  RequestedCheckForUpdate: {}
  RequestedApplyUpdate: {}
  RequestedLogout: {}
}
