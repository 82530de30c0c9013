/*
 * Lists one foldable form for each provider that providerForms finds in the model; which forms are
 * unfolded is kept in the app model, not here.
 */
import { SettingsSection } from '../../ui/controls/rows/settings-section.tsx'
import type { AppPartProps } from '../shell/app-part.ts'
import { providerForms } from './provider-forms.ts'
import { ProviderSection } from './provider-section.tsx'

/** Models that neither come with the program nor cost credits. */
export const ServersSection = ({ model, onMessage }: AppPartProps) => {
  const forms = providerForms(model)
  // Without this, the title would stand over an empty list.
  if (forms.length === 0) return null
  return (
    <SettingsSection
      title="Own servers and keys"
      rows={forms.map((form) => (
        <ProviderSection key={form.id} form={form} openIds={model.settingsAdvancedOpen} onMessage={onMessage} />
      ))}
    />
  )
}
