import type { AccountCalls } from './account.ts'
import type { AgentWorkCalls } from './agent-work.ts'
import type { AntigravityDelegateCalls } from './antigravity-delegate.ts'
import type { ArtifactCalls } from './artifacts.ts'
import type { AttachmentCalls } from './attachments.ts'
import type { ClaudeDelegateCalls } from './claude-delegate.ts'
import type { ConnectedServerCalls } from './connected-servers.ts'
import type { ConversationCalls } from './conversations.ts'
import type { FileCalls } from './files.ts'
import type { GitCalls } from './git.ts'
import type { InferenceHudCalls } from './inference-hud.ts'
import type { InteractionCalls } from './interactions.ts'
import type {
  DriftmarkCalls,
  ModelChoiceCalls,
  ModelCompanionCalls,
  ModelFileCalls,
  ModelServerCalls,
  SurgeryStudioCalls,
  SurgicalLoraCalls,
} from './local-models.ts'
import type { PermissionCalls } from './permissions.ts'
import type { PracticeCalls } from './practice.ts'
import type { ProviderCalls } from './providers.ts'
import type { SessionCalls } from './sessions.ts'
import type { SplitRoutingCalls } from './split-routing.ts'
import type { VantrelOsCalls } from './vantrel-os.ts'
import type { DictationCalls, VoiceCalls } from './voice.ts'
import type { WalletCalls } from './wallet.ts'
import type { WorkspaceCalls } from './workspace.ts'

/** Every call that pages can make. */
export interface AllCalls
  extends AccountCalls,
    AgentWorkCalls,
    AntigravityDelegateCalls,
    ArtifactCalls,
    AttachmentCalls,
    ClaudeDelegateCalls,
    ConnectedServerCalls,
    ConversationCalls,
    DictationCalls,
    DriftmarkCalls,
    FileCalls,
    GitCalls,
    InferenceHudCalls,
    InteractionCalls,
    ModelChoiceCalls,
    ModelCompanionCalls,
    ModelFileCalls,
    ModelServerCalls,
    PermissionCalls,
    PracticeCalls,
    ProviderCalls,
    SessionCalls,
    SplitRoutingCalls,
    SurgeryStudioCalls,
    SurgicalLoraCalls,
    VantrelOsCalls,
    VoiceCalls,
    WalletCalls,
    WorkspaceCalls {}
