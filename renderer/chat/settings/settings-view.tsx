/*
 * Lays out the settings page: first the sections that need nothing from the host, then those that
 * stand on its answers. The same `close` serves the Back button and the ScreenKeys port around the
 * page. Each section gets the same props as the page and decides itself what to draw.
 */
import { Port } from '#platform/page/index.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { ScreenKeys } from '../../ui/headless/screen-keys.ts'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { LoadingRing } from '../../ui/primitives/status-ring.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { hostSections, settingsSections } from './sections.ts'
import './settings-view.css'

/** Everything that can be set, in place of the conversation. What the host hasn't told of isn't shown. */
export const SettingsView = (props: AppPartProps) => {
  // Worked out anew on each render, so the ring goes as soon as the last of the three host
  // statuses is there. Outside the desktop app this is false from the start.
  const isWaiting = isHostSilent(props)
  const close = () => props.onMessage(AppMsg.ClosedSettings())
  // The host's sections are rendered during the waiting too; the attribute data-waiting merely
  // marks their container for the styles. `|| undefined` removes it afterwards, as a false would
  // be written out as text and still match a selector for the attribute.
  return (
    <Port of={ScreenKeys} on={close}>
      <main class="vx-settings" aria-label="Settings" tabIndex={-1} data-testid="app-settings">
        <div class="vx-settings-column">
          <div class="vx-settings-back">
            <Button
              color="secondary"
              variant="ghost"
              size="sm"
              testId="app-settings-close"
              attrs={{ title: 'Back (Esc)' }}
              onClick={close}
            >
              <Icon name="arrow-left" />
              Back
            </Button>
          </div>
          {settingsSections.map((Section) => (
            <Section key={settingsSections.indexOf(Section)} {...props} />
          ))}
          <div class="vx-settings-of-host" data-waiting={isWaiting || undefined}>
            {isWaiting && (
              <div class="vx-settings-waiting">
                <LoadingRing size={14} label="Loading" />
              </div>
            )}
            {hostSections.map((Section) => (
              <Section key={hostSections.indexOf(Section)} {...props} />
            ))}
          </div>
        </div>
      </main>
    </Port>
  )
}

/** Just after the start. Sections that came one by one would push away what somebody is about to click. */
const isHostSilent = ({ desktop, model }: AppPartProps) =>
  desktop && (!model.localModel?.hardware.probed || !model.ergoStatus || !model.claudeDelegateStatus)
