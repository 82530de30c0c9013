import type { UpdateState } from '#shared/contracts/build.ts'
import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
} from '#shared/contracts/composer-payload.ts'
import type { HarnessId } from '../../cloud/records/provider-accounts.ts'
import type { BusSession } from '../../cloud/records/session-bus.ts'
import type { OutboxEntry } from '../../cloud/sync/outbox-entry.ts'
import type { VoiceState } from '../../composer/model.ts'
import type { RsiLoopOverrides } from '../../rsi/loop-overrides.ts'
import type { AppRoute } from './app-routes.ts'

/** What the web application shows: one page of the site, with a conversation, a project or a team's document on it. */
export interface WebAppModel
  extends LayoutFields,
    SessionFields,
    ComposerFields,
    VoiceSettings,
    VoiceFields,
    McpElicitationFields,
    TeamDocFields,
    FindFields,
    OutboxFields,
    UndoFields,
    AccessibilityFields {
  route: AppRoute
  invalidations: Invalidations
  /** The clock by which balances are shown. */
  nowMs: number
  webUpdate: UpdateState | null
  rsiLoopOverrides?: RsiLoopOverrides
}

interface LayoutFields {
  theme: 'system' | 'light' | 'dark'
  isMobile: boolean
  isWide: boolean
  isUltrawide: boolean
  sidebarOpen: boolean
  sidebarSearchOpen: boolean
  /** Whether the sidebar was open before only the conversation was shown. */
  preZenSidebarOpen: boolean
  projectOverviewOpen: boolean
  projectSettingsOpen: boolean
  threadRightSidebarOpen: boolean
  approvalsDrawerOpen: boolean
  recoveryModalOpen: boolean
  /** Most recently used first. */
  mruThreadIds: readonly string[]
}

interface SessionFields {
  sessionId: string
  /** The session that the server has confirmed. */
  verifiedExistingSessionId?: string | null
  unsavedDraftSessionId: string | null
  model: string
  providerAccountId: string | null
  selectedRuntimeId: string | null
  harness: HarnessId | null
  effort: string
  gated: boolean
  executionMode: 'ask' | 'plan' | 'auto'
  activeEnvId: string | null
  activeTeamId: string | null
  activeProjectId: string | null
  activeConversationArchived: boolean
  /** An agent elsewhere, whose chat can only be read. */
  activeExternalSession: BusSession | null
}

export interface PendingPrompt {
  sessionId: string
  text: string
  attachments?: readonly ImageAttachment[]
  fileAttachments?: readonly FileAttachment[]
  contextChips?: readonly ContextChip[]
  /** It is there once the conversation has so many messages. */
  minCount: number
}

/** A prompt that was put aside. */
export interface StashEntry {
  id: string
  createdAtMs: number
  prompt: string
  chips: readonly ContextChip[]
  attachments: readonly ImageAttachment[]
  fileAttachments: readonly FileAttachment[]
}

interface ComposerFields {
  dispatchMode: FollowUpDelivery
  stashEntries: readonly StashEntry[]
  pendingPrompt: PendingPrompt | null
  pendingSteers: readonly PendingPrompt[]
  composerHasError: boolean
  dismissedWorkerError: string | null
  dismissedStreamError: string | null
  dismissedSuggestionIds: readonly string[]
}

/** Raising one of the numbers reads its group of queries anew. */
export interface Invalidations {
  /** What the browser remembers has been read. */
  hydrated: boolean
  environments: number
  teams: number
  projects: number
  auth: number
  balance: number
  introspect: number
  sidebar: number
  desktop: number
}

export interface VoiceSettings {
  voiceAutoSpeak: boolean
  voiceSpeechRate: number
  /** So much silence ends what is said. */
  voiceVadSilenceMs: number
  voiceMicrophoneDeviceId: string
  voiceSilenceFiltering: boolean
  voiceRemoveFillerWords: boolean
  voiceCustomDictionary: readonly string[]
}

interface VoiceFields {
  voiceState: VoiceState
  voiceDuplexActive: boolean
  voiceLevel: number
  voicePartial: string
  voiceError: string | null
  speakingMessageId: string | null
}

/** What tools of connected servers ask, by the key of the request. */
interface McpElicitationFields {
  resolvedMcpElicitations: Readonly<Record<string, 'accepted' | 'declined' | 'cancelled' | 'signed_in'>>
  submittingMcpElicitationKey: string | null
  mcpElicitationErrors: Readonly<Record<string, string>>
}

export type TeamDocSync = 'idle' | 'saving' | 'offline' | 'rejected'

interface TeamDocFields {
  lastAutoOpenedDocKey: string | null
  teamDocTitle: string
  teamDocSync: TeamDocSync
  teamDocShareOpen: boolean
}

interface FindFields {
  findOpen: boolean
  findCaseSensitive: boolean
  findQuery: string
  findActiveIndex: number
  scrollToMessageIndex: number | null
}

/** What waits for a network. */
interface OutboxFields {
  outboxOnline: boolean
  outboxSyncing: boolean
  outboxItems: readonly OutboxEntry[]
  /** The thread that a link has asked for before it was known. */
  pendingDeepLinkThreadId: string | null
}

/** Says what was just done, and offers to take it back for a while. */
export interface UndoToast {
  id: string
  notice: string
  /** Taking it back changes the thread to this. */
  threadId: string
  undo: 'unarchive' | 'unsettle' | 'unsnooze'
}

interface UndoFields {
  undoToast: UndoToast | null
  /** It is being taken back. */
  undoBusy: boolean
}

export type ActivityLogMode = 'show_all' | 'hide_successful' | 'hide_all' | 'zen'
export type AnnouncerLevel = 'status' | 'messages' | 'everything'

interface AccessibilityFields {
  activityLogMode: ActivityLogMode
  advancedProjectView: boolean
  announcerLevel: AnnouncerLevel
  announcerPolite: string
  announcerAssertive: string
  focusedLandmark: string | null
  keybindingOverrides: readonly { command: string; key: string }[]
}
