/*
 * Lists the variants of one model family and the files a person has added, with an advanced block
 * for the decoding companion and the context size. The rows, the companion and the context choice
 * read the same snapshot, and their presses leave as messages through `onMessage`, so what is
 * shown changes when a new snapshot comes in.
 */
import { activeZuzuravVariant } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { canFetchModels, runsHere } from '../cards/local-model-setup.ts'
import { CompanionRow } from './companion-row.tsx'
import { ContextSelect } from './context-select.tsx'
import type { LocalModelsProps } from './local-models.tsx'
import { VariantRow } from './variant-row.tsx'

/** Zuzurav 2 Mini, and files that the person brings. */
export const ZuzuravSection = ({ model, snapshot, onMessage }: LocalModelsProps) => {
  // One flag for the whole section: while an action runs on one variant, the buttons of the others
  // and of the companion wait too.
  const busy = model.localModelActionBusy
  // The rows compare it by identity, so it has to be the very object in `snapshot.variants`; a
  // copy would leave no row marked.
  const active = activeZuzuravVariant(snapshot)
  // One family is left out by name and any other passes, so a new family would appear here unless
  // it is excluded as well.
  const variants = snapshot.variants.filter((variant) => variant.modelFamily !== 'qwen4-35b-a3b' && runsHere(variant))
  // Without variants the advanced block goes too, as its settings would apply to nothing.
  if (variants.length === 0) return null
  // The upper limit of the context is the larger of the recommended and the effective size. With
  // 32768 recommended and 65536 in effect it is 65536, so the size in use stays within the range.
  const { hardware } = snapshot
  return (
    <SettingsSection
      title="Zuzurav 2 Mini"
      testId="app-local-model-zuzurav-section"
      rows={variants.map((variant) => (
        <VariantRow
          key={variant.id}
          snapshot={snapshot}
          variant={variant}
          busy={busy}
          onMessage={onMessage}
          active={variant === active}
        />
      ))}
      after={
        <AdvancedSettingsBlock
          id="local-zuzurav"
          openIds={model.settingsAdvancedOpen}
          testId="app-local-model-zuzurav-advanced"
          onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
          rows={[
            <CompanionRow
              key="duzeze"
              name="Fast Decode (DUzeze)"
              companion={snapshot.duzeze}
              canFetch={canFetchModels(snapshot)}
              busy={busy}
              testId="app-local-model-duzeze-badge"
              download={AppMsg.LocalModelClickedInstallDuzeze()}
              remove={AppMsg.LocalModelClickedRemoveDuzeze()}
              toggle={(enabled) => AppMsg.LocalModelToggledDuzeze({ enabled })}
              onMessage={onMessage}
            />,
            <Row
              key="context"
              size="settings"
              label="Context"
              control={
                <ContextSelect
                  label="Context of Zuzurav 2 Mini"
                  chosen={snapshot.contextTokens}
                  automatic={hardware.recommendedCtx}
                  most={Math.max(hardware.recommendedCtx, snapshot.effectiveContextTokens)}
                  onPicked={(value) => onMessage(AppMsg.LocalModelSelectedContext({ value }))}
                />
              }
            />,
          ]}
        />
      }
    />
  )
}
