import type { DesktopPrefs } from '../../contracts/prefs.ts'
import type { ClaudeDelegateStatus } from '../../contracts/status.ts'

interface Standing {
  claudeDelegateStatus: ClaudeDelegateStatus
  prefs: Readonly<DesktopPrefs>
}

/** The outside coding agent of this name: whether agents may use it, and how it signs in. */
export interface ClaudeDelegateCalls {
  delegateClaudeGetStatus(): Standing
  /** Keeps what isn't said. */
  delegateClaudeSetConfig(config: Partial<ClaudeDelegateConfig>): Standing
  delegateClaudeSetApiKey(said: { apiKey: string }): Standing
  delegateClaudeClearApiKey(): Standing
  delegateClaudeTest(): Standing
}

/** Its settings, by the names that they have among all settings. */
export type ClaudeDelegateConfig = {
  [Name in keyof DesktopPrefs as Name extends `claudeDelegate${infer Field}`
    ? Uncapitalize<Field>
    : never]: DesktopPrefs[Name]
}
