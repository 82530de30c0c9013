import type { DesktopPrefs } from '../../contracts/prefs.ts'
import type { ClaudeDelegateStatus } from '../../contracts/status.ts'

interface Standing {
  claudeDelegateStatus: ClaudeDelegateStatus
  prefs: Readonly<DesktopPrefs>
}

/** The outside coding agent of this name: whether agents may use it, and how it signs in. */
export interface ClaudeDelegateCalls {
  delegateClaudeSetConfig(config: { enabled?: boolean; authMode?: string }): Standing
  delegateClaudeSetApiKey(said: { apiKey: string }): Standing
  delegateClaudeClearApiKey(): Standing
  delegateClaudeTest(): Standing
}
