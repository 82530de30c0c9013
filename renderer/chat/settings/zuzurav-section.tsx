import { activeZuzuravVariant } from '../../app/model/local-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { formatBytes } from '../../base/format.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { AdvancedSettingsBlock, SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { SwitchControl } from '../../ui/controls/switch-control.tsx'
import { messageMenu } from '../cards/message-menu.tsx'
import { ContextSelect } from './context-select.tsx'
import type { ModelSectionProps } from './qwen4-section.tsx'
import { VariantRow } from './variant-row.tsx'

/** Zuzurav 2 Mini, and files that the person brings. */
export const ZuzuravSection = ({ model, snapshot, onMessage }: ModelSectionProps) => {
  const busy = model.localModelActionBusy
  const active = activeZuzuravVariant(snapshot)
  const variants = snapshot.variants.filter(({ modelFamily }) => modelFamily !== 'qwen4-35b-a3b')
  const { duzeze, hardware } = snapshot
  const size = duzeze.installed ? 'Installed' : formatBytes(duzeze.expectedBytes)
  return (
    <SettingsSection
      title="Zuzurav 2 Mini"
      testId="app-local-model-zuzurav-section"
      rows={variants.map((variant) => (
        <VariantRow key={variant.id} {...{ snapshot, variant, busy, onMessage }} active={variant === active} />
      ))}
      after={
        <AdvancedSettingsBlock
          id="local-zuzurav"
          openIds={model.settingsAdvancedOpen}
          testId="app-local-model-zuzurav-advanced"
          onToggle={(id, open) => onMessage(AppMsg.SettingsToggledAdvanced({ id, open }))}
          rows={[
            <Row
              key="duzeze"
              size="settings"
              title="Fast Decode (DUzeze)"
              subtitle={duzeze.error ?? size}
              subtitleTone={duzeze.error ? 'alert' : undefined}
              control={
                <>
                  {messageMenu({
                    label: 'More for Fast Decode',
                    testId: 'app-local-model-more-duzeze',
                    disabled: busy,
                    items: duzeze.installed
                      ? [{ label: 'Delete', danger: true, message: AppMsg.LocalModelClickedRemoveDuzeze() }]
                      : [{ label: 'Download', message: AppMsg.LocalModelClickedInstallDuzeze() }],
                    onMessage,
                  })}
                  <SwitchControl
                    checked={duzeze.enabled}
                    disabled={busy}
                    ariaLabel="Fast Decode"
                    onCheckedChange={(enabled) => onMessage(AppMsg.LocalModelToggledDuzeze({ enabled }))}
                  />
                </>
              }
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
