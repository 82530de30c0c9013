import type { AntigravityDelegateStatus } from '../../contracts/antigravity-status.ts'
import type { DesktopPrefs } from '../../contracts/prefs.ts'

interface Standing {
  antigravityDelegateStatus: AntigravityDelegateStatus
  prefs: Readonly<DesktopPrefs>
}

/** Google Antigravity: whether agents may hand it tasks, how it gets here, and how it signs in. */
export interface AntigravityDelegateCalls {
  /** As far as it is known. News of it come as an event. */
  delegateAntigravityGetStatus(): Standing
  /** Keeps what isn't said. */
  delegateAntigravitySetConfig(config: Partial<AntigravityDelegateConfig>): Standing
  delegateAntigravityInstallCli(): Standing
  /** The sign-in goes on in the browser, at the address if one came. */
  delegateAntigravityStartLogin(): Standing & { authorizeUrl?: string }
  delegateAntigravitySubmitLoginCode(said: { code: string }): Standing
  delegateAntigravityCancelLogin(): Standing
  delegateAntigravitySetApiKey(said: { apiKey: string }): Standing
  delegateAntigravityClearApiKey(): Standing
  delegateAntigravityTest(): Standing
}

/** Its settings, by the names that they have among all settings. */
export type AntigravityDelegateConfig = {
  [Name in keyof DesktopPrefs as Name extends `antigravityDelegate${infer Field}`
    ? Uncapitalize<Field>
    : never]: DesktopPrefs[Name]
}
