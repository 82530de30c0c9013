import { SecretForm, type SecretFormProps } from '../../ui/controls/secret-form.tsx'
import { SettingsField } from './settings-fold.tsx'

/** Keeps a secret, with its name beside it. */
export const KeyForm = (props: SecretFormProps) => (
  <SettingsField label={props.label}>
    <SecretForm {...props} />
  </SettingsField>
)
