/*
 * Draws the model picker and, on the desktop, the folder picker beside it. It keeps no state: what
 * is open, chosen or recent comes from the model, and what the person does goes back as a message.
 * The new choice shows once the model has changed.
 */
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { modelPickerRows } from '../../app/model/model-rows.ts'
import { ModelPicker } from '../../composer/pickers/model-picker.tsx'
import { WorkingDirPicker } from '../../composer/pickers/working-dir-picker.tsx'
import { canFetchModels } from '../cards/local-model-setup.ts'

export interface ContextStripProps {
  readonly model: AppModel
  readonly desktop: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** Which model answers, and the folder that it works in. */
export const ContextStrip = ({ model, desktop, onMessage }: ContextStripProps) => {
  // Both pickers are disabled while a prompt is being sent or answered, so model and folder can't
  // be switched from here under a running turn.
  const busy = model.submitting || model.streaming
  return (
    <div class="vx-context-strip" data-testid="app-context-strip">
      <ModelPicker
        open={model.modelPickerOpen}
        models={shownRows(model)}
        selectedModel={model.selectedModel}
        favoriteModels={model.favoriteModels}
        recentModels={model.recentModels}
        canDownloadLocal={canFetchModels(model.localModel) && model.localModel?.hardware.supported}
        disabled={busy}
        onRequestedOpen={() => onMessage(AppMsg.OpenedModelPicker())}
        onRequestedClose={() => onMessage(AppMsg.ClosedModelPicker())}
        onSelectedModel={({ modelId }) => onMessage(AppMsg.SettingsSelectedModel({ model: modelId }))}
        onToggledFavorite={(favorite) => onMessage(AppMsg.ToggledFavoriteModel(favorite))}
        onRequestedManage={() => onMessage(AppMsg.RequestedOpenSettings())}
        onRequestedDownloadLocal={(download) => onMessage(AppMsg.ModelPickerRequestedDownloadLocal(download))}
      />
      {desktop && (
        <WorkingDirPicker
          cwd={model.cwd}
          recentCwds={model.recentCwds}
          disabled={busy}
          testId="app-cwd-trigger"
          onSelectedDirectory={(chosen) => onMessage(AppMsg.SelectedCwd(chosen))}
          onRequestedBrowse={() => onMessage(AppMsg.RequestedPickCwd())}
        />
      )}
    </div>
  )
}

/**
 * Made once for the module instead of in each drawing, so whatever the returned function keeps
 * between calls is shared by all strips. It may stand below its use, because the component is
 * drawn only after the module has run.
 */
const shownRows = modelPickerRows()
