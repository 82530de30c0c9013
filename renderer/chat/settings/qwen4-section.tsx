import type { CompanionStatusView, LocalModelSnapshot, Qwen4LocalView } from '#shared/contracts/local-model.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { activeQwen4Variant } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { qwen4ModelLabel } from '../../base/model-labels.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { Badge } from '../../ui/primitives/badge.tsx'
import { messageMenu } from '../cards/message-menu.tsx'
import { ContextSelect } from './context-select.tsx'
import { VariantRow } from './variant-row.tsx'

export interface ModelSectionProps {
  readonly model: AppModel
  readonly snapshot: LocalModelSnapshot
  readonly onMessage: (message: AppMsg) => void
}

/** Qwen4, on which Agent Tavik runs without an account. */
export const Qwen4Section = ({ model, snapshot, qwen4, onMessage }: ModelSectionProps & { qwen4: Qwen4LocalView }) => {
  const busy = model.localModelActionBusy
  const active = activeQwen4Variant(snapshot)
  const variants = snapshot.variants.filter(({ modelFamily }) => modelFamily === 'qwen4-35b-a3b')
  const companion = { busy, onMessage }
  return (
    <SettingsSection
      title={qwen4ModelLabel()}
      testId="app-local-model-qwen4-section"
      rows={[
        ...variants.map((variant) => (
          <VariantRow key={variant.id} {...{ snapshot, variant, busy, onMessage }} active={variant === active} />
        )),
        <Row
          key="cost"
          size="settings"
          label="Price"
          control={<Badge testId="app-local-model-qwen4-cost-badge">$0.00</Badge>}
        />,
      ]}
      after={
        <AdvancedSettingsBlock
          id="local-qwen4"
          openIds={model.settingsAdvancedOpen}
          testId="app-local-model-advanced"
          onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
          rows={[
            active?.gpuResidentBytes && active.pleMmapBytes ? (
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
            <CompanionRow key="mtp" {...companion} of={qwen4.mtp} badgeTestId="app-local-model-qwen4-mtp-badge" />,
            <CompanionRow
              key="mmproj"
              {...companion}
              of={qwen4.mmproj}
              badgeTestId="app-local-model-qwen4-mmproj-badge"
            />,
            <Row
              key="context"
              size="settings"
              label="Context"
              testId="app-local-model-qwen4-ctx-row"
              control={
                <ContextSelect
                  label="Context of Qwen4"
                  chosen={qwen4.contextTokens}
                  automatic={qwen4.recommendedCtx}
                  most={qwen4.maxContextTokens}
                  onPicked={(value) => onMessage(AppMsg.LocalModelSelectedQwen4Context({ value }))}
                />
              }
            />,
          ]}
        />
      }
    />
  )
}

interface CompanionRowProps {
  readonly of: CompanionStatusView
  readonly badgeTestId: string
  readonly busy: boolean
  readonly onMessage: (message: AppMsg) => void
}

/** A file that adds an ability. Switched on, it is loaded if need be. */
const CompanionRow = ({ of: companion, badgeTestId, busy, onMessage }: CompanionRowProps) => {
  const { id: companionId, name, active, description, enabled, error, expectedBytes, installed } = companion
  const state = active ? 'Active' : installed ? 'Installed' : formatBytes(expectedBytes)
  return (
    <Row
      size="settings"
      title={name}
      subtitle={error ?? description}
      subtitleTone={error ? 'alert' : undefined}
      control={
        <>
          <Badge color={active ? 'success' : 'secondary'} testId={badgeTestId} attrs={{ 'aria-label': state }}>
            {state}
          </Badge>
          {messageMenu({
            label: `More for ${name}`,
            testId: `app-local-model-more-${companionId}`,
            disabled: busy,
            items: installed
              ? [
                  {
                    label: 'Delete',
                    danger: true,
                    message: AppMsg.LocalModelClickedRemoveQwen4Companion({ companionId }),
                  },
                ]
              : [{ label: 'Download', message: AppMsg.LocalModelClickedInstallQwen4Companion({ companionId }) }],
            onMessage,
          })}
          <SwitchControl
            checked={enabled}
            disabled={busy}
            ariaLabel={name}
            onCheckedChange={(on) => onMessage(AppMsg.LocalModelToggledQwen4Companion({ companionId, enabled: on }))}
          />
        </>
      }
    />
  )
}
