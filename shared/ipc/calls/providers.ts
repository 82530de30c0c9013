import type { DesktopPrefs } from '../../contracts/prefs.ts'
import type { ErgoStatus, FireworksStatus, SubqStatus } from '../../contracts/status.ts'
import type { ModelPickerEntry } from '../../models/picker-models.ts'

/** What is known of the servers and keys of the person's own, and the models that there are with them. */
export interface ProviderStates {
  ergoStatus: ErgoStatus
  subqStatus: SubqStatus
  fireworksStatus: FireworksStatus
  models: readonly ModelPickerEntry[]
}

type With<Status extends keyof ProviderStates> = Pick<ProviderStates, Status | 'models'>

/** Whoever changes one learns at once whether it works. */
export interface ProviderCalls {
  ergoGetStatus(): With<'ergoStatus'>
  /** Both keep what isn't said. */
  ergoSetEndpoint(said: { url?: string; apiKey?: string }): With<'ergoStatus'> & { prefs: Readonly<DesktopPrefs> }
  fireworksGetStatus(): With<'fireworksStatus'>
  fireworksSetApiKey(said: { apiKey: string }): With<'fireworksStatus'>
  fireworksClearApiKey(): With<'fireworksStatus'>
  subqGetStatus(): With<'subqStatus'>
  subqSetConfig(said: { apiKey?: string }): With<'subqStatus'>
}
