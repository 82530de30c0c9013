/*
 * Draws the foldable block about model files: their folder, where downloads come from, sharing,
 * and the keys for it. Rows whose part of the snapshot is absent drop out, so the list differs
 * between hosts and states. Typed keys live as drafts in the model: each input sends a changed
 * draft, while saving and clearing send messages that carry no value, so the receiver has to take
 * the draft from the model. Whether the block is open is kept in the model too, under the id
 * 'local-sources'.
 */
import { AppMsg } from '../../app/model/messages.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock } from '../../ui/controls/rows/settings-section.tsx'
import { SelectControl } from '../../ui/controls/select-control.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { KeyForm } from './key-form.tsx'
import type { LocalModelsProps } from './local-models.tsx'
import { FormRow } from './settings-fold.tsx'
import { SwitchRow } from './switch-row.tsx'

/** Where the files of models come from and lie, and whether others get them from here. */
export const ModelSources = ({ model, snapshot, onMessage }: LocalModelsProps) => {
  // `bootstrap` and `swarmSeeding` may be missing, and each guards its own rows. The upload limit
  // also needs sharing to be switched on, whereas the download order and the publishing key stay
  // when it is off.
  const { bootstrap, hfTokenConfigured, modelsRootDir, swarmSeeding } = snapshot
  // Blocks the import and both key forms during an action. Showing the folder and the switches
  // stay possible.
  const busy = model.localModelActionBusy
  // Entries of `rows` may be falsy where a guard fails, so whatever takes this list must tolerate
  // such gaps. The keys keep the remaining rows apart when one comes or goes.
  return (
    <AdvancedSettingsBlock
      id="local-sources"
      label="Files"
      openIds={model.settingsAdvancedOpen}
      testId="app-local-model-sources"
      onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
      rows={[
        <Row
          key="folder"
          size="settings"
          title="Folder"
          subtitle={modelsRootDir}
          control={
            <>
              <Button {...quiet} onClick={() => onMessage(AppMsg.LocalModelClickedRevealDir())}>
                Show
              </Button>
              <Button {...quiet} disabled={busy} onClick={() => onMessage(AppMsg.LocalModelClickedImportGguf())}>
                Import
              </Button>
            </>
          }
        />,
        bootstrap && (
          <SwitchRow
            key="bootstrap"
            title="Begin with a small model"
            subtitle={bootstrap.statusText ?? 'It answers while the right one is on its way.'}
            checked={bootstrap.enabled}
            onChange={(enabled) => onMessage(AppMsg.LocalModelToggledBootstrap({ enabled }))}
          />
        ),
        swarmSeeding && (
          <SwitchRow
            key="seed"
            title="Share models with others"
            checked={swarmSeeding.enabled}
            onChange={(enabled) => onMessage(AppMsg.LocalModelToggledSwarmSeed({ enabled }))}
          />
        ),
        swarmSeeding?.enabled && (
          <Row
            key="limit"
            size="settings"
            label="Upload limit"
            control={
              <SelectControl
                value={String(swarmSeeding.maxUploadMbps)}
                items={uploadLimits(swarmSeeding.maxUploadMbps).map((limit) => ({
                  value: String(limit),
                  label: limit === 0 ? 'No limit' : `${limit} MB/s`,
                }))}
                ariaLabel="Upload limit"
                onPicked={({ value }) => onMessage(AppMsg.LocalModelSelectedSwarmUploadLimit({ value }))}
              />
            }
          />
        ),
        swarmSeeding && (
          <SwitchRow
            key="first"
            title="Download from Hugging Face first"
            checked={swarmSeeding.hfFirst}
            onChange={(enabled) => onMessage(AppMsg.LocalModelToggledSwarmHfFirst({ enabled }))}
          />
        ),
        <FormRow key="token">
          <KeyForm
            label="Hugging Face token"
            placeholder="For models behind a login"
            draft={model.localModelHfTokenDraft}
            isSaved={hfTokenConfigured}
            busy={busy}
            onInput={(value) => onMessage(AppMsg.LocalModelHfTokenDraftChanged({ value }))}
            onSave={() => onMessage(AppMsg.LocalModelClickedSaveHfToken())}
            onClear={() => onMessage(AppMsg.LocalModelClickedClearHfToken())}
          />
        </FormRow>,
        swarmSeeding && (
          <FormRow key="key">
            <KeyForm
              label="Driftmark key"
              placeholder="To publish models"
              draft={model.localModelDriftmarkKeyDraft}
              isSaved={swarmSeeding.driftmarkKeyConfigured}
              busy={busy}
              onInput={(value) => onMessage(AppMsg.LocalModelDriftmarkKeyDraftChanged({ value }))}
              onSave={() => onMessage(AppMsg.LocalModelClickedSaveDriftmarkKey())}
              onClear={() => onMessage(AppMsg.LocalModelClickedClearDriftmarkKey())}
            />
          </FormRow>
        ),
      ]}
    />
  )
}

/**
 * Shared look of the two folder buttons. `as const` keeps the literal types, since plain strings
 * would be too wide for props that take only certain words.
 */
const quiet = { color: 'secondary', variant: 'ghost', size: 'sm' } as const

/**
 * Zero is shown as 'No limit', the others as a number with its unit.
 */
const usualLimits = [0, 5, 10, 25, 50, 100]

/**
 * A limit that isn't among the usual ones is added, so that the select has an item for its current
 * value. With 25 the usual list itself is returned, so callers must not change it; with 30 the
 * result is 0, 5, 10, 25, 50, 100, 30, the added one last and unsorted. The select works with
 * strings, so the picked limit leaves in its message as '30', not as a number.
 */
const uploadLimits = (chosen: number) => (usualLimits.includes(chosen) ? usualLimits : [...usualLimits, chosen])
