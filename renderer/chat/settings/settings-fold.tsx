import type { ComponentChildren } from 'preact'
import { AppMsg } from '../../app/model/messages.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { Collapsible } from '../../ui/headless/collapsible.tsx'
import type { StatusRingProps } from '../../ui/primitives/status-ring.tsx'

export interface SettingsFoldProps {
  /** Its place in the list of those that are unfolded. */
  readonly id: string
  readonly openIds: readonly string[]
  readonly name: string
  readonly ring: StatusRingProps
  readonly state: string
  readonly testId: string
  readonly onMessage: (message: AppMsg) => void
  readonly children: ComponentChildren
}

/** A row that names something and how it stands, and unfolds its settings. */
export const SettingsFold = ({ id, openIds, name, ring, state, testId, onMessage, children }: SettingsFoldProps) => {
  const open = openIds.includes(id)
  return (
    <Collapsible open={open}>
      {({ root, panel }) =>
        root(
          // biome-ignore lint/a11y/useSemanticElements: as the list around it
          <div class="vx-settings-fold" role="listitem" data-testid={testId}>
            <Row
              isInItem
              size="settings"
              title={name}
              ring={ring}
              subtitle={state}
              expanded={open}
              onSelect={() => onMessage(AppMsg.SettingsToggledAdvanced({ id, open: !open }))}
            />
            {panel(
              <div class="vx-collapsible-panel">
                <div class="vx-settings-form">{children}</div>
              </div>,
            )}
          </div>,
        )
      }
    </Collapsible>
  )
}

/** A form that is the row of a list. */
export const FormRow = ({ children }: { children: ComponentChildren }) => (
  // biome-ignore lint/a11y/useSemanticElements: as the list around it
  <div class="vx-settings-form-row" role="listitem">
    {children}
  </div>
)

/** A field or a control with its name beside it. */
export const SettingsField = ({ label, children }: { label: string; children: ComponentChildren }) => (
  <div class="vx-settings-field">
    <span>{label}</span>
    {children}
  </div>
)
