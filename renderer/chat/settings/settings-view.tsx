import { Port, port } from '#platform/page/index.ts'
import type { AppModel } from '../../app/model/app-model.ts'
import { AppMsg } from '../../app/model/messages.ts'
import { RowList } from '../../ui/controls/rows/row.tsx'
import { Icon } from '../../ui/icons/icon.tsx'
import { Button } from '../../ui/primitives/button.tsx'
import { AccountSection } from './account-section.tsx'
import { ClaudeSection } from './claude-section.tsx'
import { LocalModels } from './local-models.tsx'
import { ProgramSection } from './program-section.tsx'
import { providerForms } from './provider-forms.ts'
import { ProviderSection } from './provider-section.tsx'
import './settings-view.css'

export interface SettingsViewProps {
  readonly model: AppModel
  readonly onMessage: (message: AppMsg) => void
}

/** Everything that can be set, in place of the conversation. What the host hasn't told of isn't shown. */
export const SettingsView = ({ model, onMessage }: SettingsViewProps) => {
  const { claudeDelegateStatus, localModel: snapshot, settingsAdvancedOpen } = model
  const forms = providerForms(model)
  return (
    <Port of={TakeFocus}>
      <main
        class="vx-settings"
        aria-label="Settings"
        tabIndex={-1}
        data-testid="app-settings"
        onKeyDown={(event) => {
          if (event.key === 'Escape' && !event.defaultPrevented) onMessage(AppMsg.ClosedSettings())
        }}
      >
        <div class="vx-settings-column">
          <Button
            color="secondary"
            variant="ghost"
            size="sm"
            className="vx-settings-back"
            testId="app-settings-close"
            attrs={{ title: 'Back (Esc)' }}
            onClick={() => onMessage(AppMsg.ClosedSettings())}
          >
            <Icon name="arrow-left" />
            Back
          </Button>
          <AccountSection model={model} onMessage={onMessage} />
          <ProgramSection version={model.appVersion} update={model.updateState} onMessage={onMessage} />
          {snapshot && <LocalModels {...{ model, snapshot, onMessage }} />}
          {(forms.length > 0 || claudeDelegateStatus) && (
            <section class="vx-settings-section">
              <h2 class="vx-settings-title">Own servers and keys</h2>
              <RowList label="Own servers and keys">
                {forms.map((form) => (
                  <ProviderSection key={form.id} form={form} openIds={settingsAdvancedOpen} onMessage={onMessage} />
                ))}
                {claudeDelegateStatus && (
                  <ClaudeSection model={model} status={claudeDelegateStatus} onMessage={onMessage} />
                )}
              </RowList>
            </section>
          )}
        </div>
      </main>
    </Port>
  )
}

/** The keyboard goes on where the person looks, unless a form has opened that wants to be filled in. */
const TakeFocus = port('chat/TakeFocus', (element) => {
  if (!element.contains(document.activeElement)) element.focus({ preventScroll: true })
})
