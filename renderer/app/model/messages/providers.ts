import type { ClaudeDelegateStatus, ErgoStatus, FireworksStatus, SubqStatus } from '#shared/contracts/status.ts'
import type { TBenchTaskSummary } from '#shared/contracts/tbench.ts'
import type { ModelPickerEntry } from '#shared/models/picker-models.ts'
import type { ClaudeDelegateSettings, ClaudePermissionMode } from '../providers.ts'

/** A status that the host pushes. With it may come the list of models that follows from it. */
interface Pushed<Status> {
  status: Status
  models?: readonly ModelPickerEntry[]
}

/** How saving, clearing or testing went. The draft of a key is emptied only once the key is stored or gone. */
interface Settled<Status> {
  ok: boolean
  status: Status | null
  models?: readonly ModelPickerEntry[]
  clearDraft?: boolean
  error: string | null
}

/** Model servers and keys of the person's own, and coding agents to delegate to. */
export interface ProviderMessages {
  ErgoStatusReceived: Pushed<ErgoStatus>
  ErgoUrlDraftChanged: { value: string }
  ErgoApiKeyDraftChanged: { value: string }
  ErgoClickedSaveAndTest: {}
  ErgoClickedTest: {}
  ErgoClickedRemove: {}
  /** `savedUrl` is the address as it was sent. */
  ErgoActionSettled: Settled<ErgoStatus> & { savedUrl?: string }
  RequestedOpenErgoSettings: {}

  SubqStatusReceived: Pushed<SubqStatus>
  SubqApiKeyDraftChanged: { value: string }
  SubqClickedSaveAndTest: {}
  SubqClickedClearKey: {}
  SubqClickedTest: {}
  SubqActionSettled: Settled<SubqStatus>
  RequestedOpenSubqSettings: {}

  FireworksStatusReceived: Pushed<FireworksStatus>
  FireworksApiKeyDraftChanged: { value: string }
  FireworksClickedSaveAndTest: {}
  FireworksClickedClearApiKey: {}
  FireworksClickedTest: {}
  FireworksActionSettled: Settled<FireworksStatus>
  RequestedOpenFireworksSettings: {}

  ClaudeDelegateStatusReceived: { status: ClaudeDelegateStatus; prefs?: ClaudeDelegateSettings | null }
  ClaudeDelegateToggledEnabled: { enabled: boolean }
  ClaudeDelegateAuthModeSelected: { authMode: ClaudeDelegateStatus['authMode'] }
  ClaudeDelegatePermissionModeSelected: { permissionMode: ClaudePermissionMode }
  ClaudeDelegateToggledWorktreeDefault: { worktreeByDefault: boolean }
  ClaudeDelegateBinaryPathDraftChanged: { value: string }
  ClaudeDelegateModelDraftChanged: { value: string }
  ClaudeDelegateBudgetDraftChanged: { value: string }
  ClaudeDelegateApiKeyDraftChanged: { value: string }
  ClaudeDelegateClickedSaveConfig: {}
  ClaudeDelegateClickedSaveApiKey: {}
  ClaudeDelegateClickedClearApiKey: {}
  ClaudeDelegateClickedTest: {}
  ClaudeDelegateActionSettled: {
    ok: boolean
    status: ClaudeDelegateStatus | null
    prefs?: ClaudeDelegateSettings | null
    clearApiKeyDraft?: boolean
    error: string | null
  }
  RequestedOpenClaudeDelegateSettings: {}

  TBenchCatalogReceived: { tasks: readonly TBenchTaskSummary[] }
}
