/*
 * Shows the running version with its update state, and a switch for notifications on the desktop.
 * One button serves both steps of an update: it asks for a check until a newer build can be
 * applied, then asks to apply it.
 */
import type { UpdateState } from '#shared/contracts/build.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { Row } from '../../ui/controls/rows/row.tsx'
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { SwitchRow } from './switch-row.tsx'

/** Which build runs, whether there is a newer one, and how it makes itself heard. */
export const ProgramSection = ({ model, desktop, onMessage }: AppPartProps) => {
  const { appVersion, updateState: update } = model
  // Without an update state this is false. A newer build that can't apply itself also leaves it
  // false, so the button goes on offering a check.
  const canApply = update?.status === 'available' && update.canAutoApply
  // The subtitle prefers the detail of the update. An empty detail falls through to the fixed
  // text, and a status without such a text, such as 'updating', shows none; the button's loading
  // state marks that one.
  return (
    <SettingsSection
      title="Program"
      rows={
        <>
          <Row
            size="settings"
            title={appVersion ?? 'Vantrel'}
            subtitle={update ? update.detail || updateTexts[update.status] : undefined}
            control={
              <Button
                color="secondary"
                variant="outline"
                size="sm"
                loading={update?.status === 'checking' || update?.status === 'updating'}
                onClick={() => onMessage(canApply ? AppMsg.RequestedApplyUpdate() : AppMsg.RequestedCheckForUpdate())}
              >
                {canApply ? 'Update' : 'Check for updates'}
              </Button>
            }
          />
          {desktop && (
            <SwitchRow
              title="Notifications"
              subtitle="When an agent has finished or needs you, and you are elsewhere."
              checked={model.settings.notificationsEnabled}
              onChange={(notificationsEnabled) =>
                onMessage(AppMsg.ChangedSettings({ changes: { notificationsEnabled } }))
              }
            />
          )}
        </>
      }
    />
  )
}

/** Said when the program has told nothing more exact. */
const updateTexts: Partial<Record<UpdateState['status'], string>> = {
  idle: '',
  checking: 'Looking for a newer one…',
  up_to_date: 'This is the newest.',
  available: 'There is a newer one.',
}
