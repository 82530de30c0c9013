import { AppMsg } from '../../app/model/messages.ts'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { SavedPermissions } from './saved-permissions.tsx'
import { SwitchRow } from './switch-row.tsx'

/** What agents may do without asking. */
export const PermissionsSection = ({ model, desktop, onMessage }: AppPartProps) =>
  desktop ? (
    <SettingsSection
      title="Permissions"
      testId="app-settings-permissions"
      rows={
        <SwitchRow
          title="Ask before tool actions"
          subtitle="Every change waits for your word, not only what can't be taken back. Unless you set it, it is on until you choose a folder."
          checked={model.interactiveApprovals}
          onChange={(enabled) => onMessage(AppMsg.SettingsToggledApprovals({ enabled }))}
        />
      }
      after={<SavedPermissions />}
    />
  ) : null
