/*
 * Builds the settings of the Qwen4 family from the snapshot, the Qwen4 view and the app model, and
 * keeps no state of its own. Variants and the price stand in the open; memory, companions, context
 * and the way to more models go into the advanced block. Controls send an AppMsg through
 * onMessage, and the section changes once new props come back. What otherModel returns decides
 * most of the rows: with another model, memory and companions go, and if that model is on a
 * server, price and context go too.
 */
import type { CompanionStatusView, Qwen4LocalView } from '#shared/contracts/local-model.ts'
import { activeQwen4Variant, otherModel } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { qwen4ModelLabel } from '../../base/model-labels.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { canFetchModels, runsHere } from '../cards/local-model-setup.ts'
import { CompanionRow } from './companion-row.tsx'
import { ContextSelect } from './context-select.tsx'
import type { LocalModelsProps } from './local-models.tsx'
import { VariantRow } from './variant-row.tsx'

/** Qwen4, on which Agent Tavik runs without an account. */
export const Qwen4Section = ({ model, snapshot, qwen4, onMessage }: LocalModelsProps & { qwen4: Qwen4LocalView }) => {
  // One flag for the whole section: an action on one variant or companion is passed as busy to all
  // the others as well.
  const busy = model.localModelActionBusy
  // The rows compare with `variant === active`, by identity, so this has to be the very object
  // from snapshot.variants. An equal copy would mark no row as active.
  const active = activeQwen4Variant(snapshot)
  // What answers in its place has neither its needs nor its companions.
  const other = otherModel(snapshot)
  // The title depends on what is left here: one variant that isn't custom is enough for the Qwen4
  // label, so a custom file beside an ordinary variant still stands under that label.
  const variants = snapshot.variants.filter((variant) => variant.modelFamily === 'qwen4-35b-a3b' && runsHere(variant))
  // Both companions share this row, and their messages differ by companionId alone. Download and
  // remove are finished messages, while toggle is a function, because the new state is known only
  // when somebody switches.
  const companion = (shown: CompanionStatusView, testId: string) => {
    // The id is also the key of the row. Both companions land in the same list of rows, so their
    // ids must differ.
    const { id: companionId, name } = shown
    return (
      <CompanionRow
        key={companionId}
        name={name}
        busy={busy}
        testId={testId}
        onMessage={onMessage}
        companion={shown}
        canFetch={canFetchModels(snapshot)}
        download={AppMsg.LocalModelClickedInstallQwen4Companion({ companionId })}
        remove={AppMsg.LocalModelClickedRemoveQwen4Companion({ companionId })}
        toggle={(enabled) => AppMsg.LocalModelToggledQwen4Companion({ companionId, enabled })}
      />
    )
  }
  // A row that doesn't apply leaves false or null in its list. `!other?.isOnServer` also holds
  // when there is no other model: price and context show for Qwen4 itself and for another model on
  // this computer, whose name then goes into the label of the context. The memory row needs both
  // byte counts, so a missing count or a 0 hides the whole row rather than half of the sum.
  return (
    <SettingsSection
      // Someone's own file may be any model.
      title={variants.every(({ isCustom }) => isCustom) ? 'Own model' : qwen4ModelLabel()}
      testId="app-local-model-qwen4-section"
      rows={[
        ...variants.map((variant) => (
          <VariantRow
            key={variant.id}
            snapshot={snapshot}
            variant={variant}
            busy={busy}
            onMessage={onMessage}
            active={variant === active}
          />
        )),
        !other?.isOnServer && (
          <Row
            key="cost"
            size="settings"
            label="Price"
            control={<Badge testId="app-local-model-qwen4-cost-badge">$0.00</Badge>}
          />
        ),
      ]}
      after={
        <AdvancedSettingsBlock
          id="local-qwen4"
          openIds={model.settingsAdvancedOpen}
          testId="app-local-model-advanced"
          onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
          rows={[
            !other && active?.gpuResidentBytes && active.pleMmapBytes ? (
              <Row
                key="memory"
                size="settings"
                label="Memory"
                control={
                  <span data-testid="app-local-model-qwen4-memory-split">
                    {formatBytes(active.gpuResidentBytes)} GPU + {formatBytes(active.pleMmapBytes)} disk
                  </span>
                }
              />
            ) : null,
            !other && companion(qwen4.mtp, 'app-local-model-qwen4-mtp-badge'),
            !other && companion(qwen4.mmproj, 'app-local-model-qwen4-mmproj-badge'),
            !other?.isOnServer && (
              <Row
                key="context"
                size="settings"
                label="Context"
                testId="app-local-model-qwen4-ctx-row"
                control={
                  <ContextSelect
                    label={`Context of ${other?.name ?? 'Qwen4'}`}
                    chosen={qwen4.contextTokens}
                    automatic={qwen4.recommendedCtx}
                    most={qwen4.maxContextTokens}
                    onPicked={(value) => onMessage(AppMsg.LocalModelSelectedQwen4Context({ value }))}
                  />
                }
              />
            ),
            <Row
              key="swarm"
              size="settings"
              label="More models"
              subtitle="Files that other people share."
              control={
                <Button
                  color="secondary"
                  variant="outline"
                  size="sm"
                  testId="app-local-model-open-swarm-client"
                  onClick={() => onMessage(AppMsg.SwarmOpenedView())}
                >
                  Open Swarm
                </Button>
              }
            />,
          ]}
        />
      }
    />
  )
}
