/*
 * Names what can happen in the web application as one map from message name to payload, and
 * derives from it a tagged union and its constructors. The map is joined from smaller interfaces
 * by subject, so a message added to one of them reaches both. Payloads borrow types from
 * WebAppModel where they mirror its fields, which keeps the two in step. Some work is told in
 * pairs, such as RequestedSignOut and later SettledSignOut with its outcome.
 */
import { type Tagged, tagged } from '#platform/page/index.ts'
import type { UpdateState } from '#shared/contracts/build.ts'
import type {
  ContextChip,
  FileAttachment,
  FollowUpDelivery,
  ImageAttachment,
} from '#shared/contracts/composer-payload.ts'
import type { EnvironmentRepoRef } from '../../cloud/records/environments.ts'
import type { BusSession } from '../../cloud/records/session-bus.ts'
import type { ChosenModel } from '../../composer/models/chosen-model.ts'
import type { SlashCommandName } from '../../composer/suggest/slash-commands.ts'
import type { RsiLoopOverride } from '../../rsi/loop-overrides.ts'
import type { AppRoute } from './app-routes.ts'
import type { LocalFolderPickResult } from './desktop-account.ts'
import type {
  ActivityLogMode,
  AnnouncerLevel,
  StashEntry,
  TeamDocSync,
  UndoToast,
  VoiceSettings,
  WebAppModel,
} from './web-app-model.ts'

/**
 * How an action ended when success has nothing more to tell. Results with data of their own, such
 * as SettledNewConversation, spell out their own union.
 */
export type Outcome = Tagged<{ Ok: {}; Failed: { message: string } }>

/** Every message of the web application with its payload. */
export interface WebAppMessages
  extends NavigationMessages,
    AccountMessages,
    SessionMessages,
    ProjectMessages,
    TeamDocMessages,
    ThreadMessages,
    ReadingMessages,
    OutboxMessages,
    VoiceMessages,
    McpMessages,
    LoopMessages {}

export type WebAppMsg = Tagged<WebAppMessages>
/**
 * Shares its name with the type above, so one import serves both to annotate a message and to
 * build one, as in `WebAppMsg.SyncedBalanceClock()`.
 */
export const WebAppMsg = tagged<WebAppMessages>()

interface Viewport {
  isMobile: boolean
  isWide: boolean
  /**
   * Optional here but required in the model, so whoever stores a viewport has to settle on a value
   * when it is left out.
   */
  isUltrawide?: boolean
}

interface NavigationMessages {
  ChangedRoute: { route: AppRoute }
  HydratedBrowser: Viewport
  ChangedViewport: Viewport
  ToggledSidebar: {}
  ClosedSidebar: {}
  /**
   * Carries the wanted state, unlike ToggledSidebar, whose empty payload leaves the new state to
   * follow from the current one.
   */
  ToggledSidebarSearch: { open: boolean }
  FocusedSidebarSearch: {}
  OpenedChat: {}
  OpenedChatWithPrompt: { prompt: string }
  OpenedEnvironments: {}
  OpenedTeams: {}
  OpenedProjects: {}
  OpenedInbox: {}
  /**
   * Any text is allowed as the tab, so it has to be normalized before use, as MeshRoute does with
   * the name from an address.
   */
  OpenedMesh: { tab?: string }
  OpenedSettings: { section?: string }
  OpenedDeepLink: { url: string }
  RequestedOpenPath: { url: string }
  ToggledThreadRightSidebar: {}
  ToggledApprovalsDrawer: {}
  OpenedRecoveryModal: {}
  ClosedRecoveryModal: {}
  WebUpdateChanged: { state: UpdateState }
  ReloadedForWebUpdate: {}
}

/** Who is signed in, and a desktop program around the page. */
interface AccountMessages {
  RefreshedAuth: {}
  RefreshedBalance: {}
  /**
   * Sent by `webAppNews` when the balance query holds a value and is not loading.
   */
  SyncedBalanceClock: {}
  RefreshedIntrospect: {}
  RequestedSignOut: {}
  SettledSignOut: { result: Outcome }
  RetriedCloudSync: {}
  CompletedResetCloudSync: {}
  RequestedPickFolder: {}
  /**
   * Cancelled is also what the web answers, where there is no folder to pick, so it is no error to
   * report.
   */
  SettledPickFolder: { result: LocalFolderPickResult }
  RequestedDesktopSignIn: {}
  SettledDesktopLogin: {}
  SettledDesktopAction: { result: Outcome }
  RefreshedDesktopHost: {}
  ReceivedDesktopMenuAction: { action: string }
  ChangedDesktopAccount: {}
}

/**
 * One of several sessions started together. Each has its own model, branch and target, so nothing
 * here may be taken from the session that is shown.
 */
interface LaunchedSession extends ChosenModel {
  sessionId: string
  title: string
  branchName: string
  executionTarget: string
  desktopHostId?: string
  projectId?: string
}

/** The conversation, and what answers in it. */
interface SessionMessages {
  SelectedModel: ChosenModel & { hasMessages?: boolean }
  SettledProviderSwitch: { result: Outcome }
  LaunchedMultiModelSessions: { sessions: readonly LaunchedSession[] }
  /**
   * The type does not tie `desktopHostId` to the desktop target: it can be missing there, and a
   * receiver has to allow for that.
   */
  HandedOffSessionTarget: { target: 'cloud' | 'desktop'; desktopHostId?: string }
  SelectedEffort: { effort: string }
  /**
   * Taken from the model, so a mode added there is accepted here without a second edit.
   */
  SelectedMode: { mode: WebAppModel['executionMode'] }
  ToggledGated: {}
  SelectedConversation: { id: string; archived?: boolean }
  /**
   * The project can be left out, null or an id, and the type keeps the first two apart: null names
   * no project, while leaving it out says nothing about one.
   */
  StartedNewConversation: { projectId?: string | null }
  SettledNewConversation: { result: Tagged<{ Created: { id: string; title: string }; Failed: { message: string } }> }
  ForkedFromMessage: { messageId?: string; turnId?: string }
  /**
   * `conversationId` can be null whatever `ok` says, so it needs its own check before anything
   * opens it.
   */
  SettledForkConversation: { ok: boolean; conversationId: string | null; message: string }
  SettledSessionUtility: { ok: boolean; message: string }
  OpenedExternalSession: { session: BusSession }
  ClosedExternalSession: {}

  SubmittedComposerTask: {
    task: string
    attachments?: readonly ImageAttachment[]
    fileAttachments?: readonly FileAttachment[]
    contextChips?: readonly ContextChip[]
    /**
     * Travels with the message because WebAppModel keeps no count of messages, while a
     * PendingPrompt needs one for its `minCount`.
     */
    messageCount: number
  }
  SubmittedComposerSteer: { steer: string; messageCount: number }
  ExecutedSlashCommand: { command: SlashCommandName; args: string; messageCount: number }
  PickedSuggestion: Workplace & { prompt: string; messageCount: number }
  EditedPrompt: { text: string }
  ChangedDispatchMode: { mode: FollowUpDelivery }
  UpdatedStashEntries: { entries: readonly StashEntry[] }
  ChangedComposerError: { hasError: boolean }
  /**
   * Carries the text of the error and not a mere flag. The model remembers that text, so a
   * different error later can be told from the dismissed one.
   */
  DismissedWorkerError: { error: string }
  DismissedStreamError: { error: string }
  DismissedEmptySuggestion: { id: string }
}

/** Where a suggested task runs. */
interface Workplace {
  environmentId: string
  repos: readonly EnvironmentRepoRef[]
  setupCommand: string
}

interface ProjectMessages {
  SelectedEnvironment: { id: string }
  RefreshedEnvironments: { selectId?: string }
  SelectedTeam: { teamId: string | null }
  RefreshedTeams: { selectTeamId?: string | null }
  SelectedProject: { projectId: string | null; defaultEnvironmentId?: string | null; defaultModel?: string | null }
  RefreshedProjects: { selectProjectId?: string | null }
  OpenedProjectWorkspace: { projectId: string }
  ToggledProjectOverview: {}
  OpenedProjectOverview: {}
  ClosedProjectOverview: {}
  OpenedProjectSettings: {}
  ClosedProjectSettings: {}
  ChangedAdvancedProjectView: { enabled: boolean }
}

interface TeamDocMessages {
  /**
   * A null `docId` opens the documents of the team without naming one of them.
   */
  OpenedTeamDocs: { teamId: string; docId: string | null }
  ChangedTeamDocHeader: { title: string; sync: TeamDocSync }
  SetTeamDocShare: { open: boolean }
  RequestedCopyTeamDocLink: { teamId: string; docId: string }
  RequestedArchiveTeamDoc: { teamId: string; docId: string }
}

interface ThreadMessages {
  RequestedCopyChat: { text: string }
  RestoredActiveArchivedThread: {}
  CompletedThreadHygieneRequest: { ok: boolean; message: string }
  ShownUndoToast: { toast: UndoToast }
  /**
   * The id tells which toast ran out. If toast a has given way to toast b, a late expiry of a does
   * not match b and can be ignored.
   */
  ExpiredUndoToast: { toastId: string }
  DismissedUndoToast: { toastId: string }
  /** Without an id, by the keyboard: the one that is shown. */
  TriggeredUndoToast: { toastId?: string }
  CompletedUndoToast: { ok: boolean; message: string }
}

/** Finding, listening and moving about by keyboard. */
interface ReadingMessages {
  OpenedFindInThread: {}
  ClosedFindInThread: {}
  ChangedFindQuery: { query: string }
  ToggledFindCaseSensitive: {}
  /**
   * The model holds the active index but not the number of matches, so `totalMatches` comes along:
   * without it a step by `delta` could not be kept within the matches.
   */
  MovedFindMatch: { delta: number; totalMatches: number; targetMessageIndex?: number }
  ChangedActivityLogMode: { mode: ActivityLogMode }
  CycledActivityLogMode: {}
  ToggledZenMode: {}
  ChangedAnnouncerLevel: { level: AnnouncerLevel }
  AnnouncedPolite: { text: string }
  AnnouncedAssertive: { text: string }
  CycledFocusLandmark: { direction: 'next' | 'prev' }
  DispatchedKeybindingCommand: { command: string }
  /**
   * The same pair of command and key that the model lists in `keybindingOverrides`.
   */
  UpdatedKeybindingOverride: { command: string; key: string }
  ResetKeybindingCommand: { command: string }
  ResetAllKeybindings: {}
}

interface OutboxMessages {
  ReceivedOutboxSnapshot: { online: boolean; syncing: boolean; items: WebAppModel['outboxItems'] }
  ClickedSyncOutbox: {}
  ClickedRetryOutboxItem: { id: string }
  ClickedDiscardOutboxItem: { id: string }
}

interface VoiceMessages {
  ToggledDictation: {}
  ToggledLiveVoice: {}
  StoppedVoice: {}
  ToggledSpeakMessage: { messageId: string; text: string }
  /**
   * Holds only the settings that changed; a setting that is left out is not being cleared.
   */
  UpdatedVoiceSettings: Partial<VoiceSettings>
  /**
   * The full settings and the full state of the voice at one moment, in contrast to the partial
   * update above. The picked names are model fields, so renaming one there breaks this type at
   * compile time.
   */
  ReceivedVoiceSnapshot: VoiceSettings &
    Pick<
      WebAppModel,
      'voiceState' | 'voiceDuplexActive' | 'voiceLevel' | 'voicePartial' | 'voiceError' | 'speakingMessageId'
    >
  ReceivedVoiceFinalTranscript: { text: string }
  ReceivedVoiceAutoSubmit: { text: string }
  /** The newest reply, for the voice that reads it and for a document that it speaks of. */
  UpdatedSessionAssistantVoice: {
    sessionId: string
    /**
     * Empty as long as the thread has no reply, as `newestReply` fills it.
     */
    messageId: string
    text: string
    complete: boolean
    hasExistingThread?: boolean
    sessionTeamId?: string | null
    sessionProjectId?: string | null
    /**
     * `newestReply` sets the three `detected` fields together, or leaves them all out when the
     * reply names no document.
     */
    detectedDocId?: string | null
    detectedDocTeamId?: string | null
    detectedDocFromWriteTool?: boolean
  }
}

interface RunningTurn {
  running: boolean
  activeTurn: boolean
}

/** Tools of connected servers, and the panels that they show. */
interface McpMessages {
  DecidedMcpElicitation: RunningTurn & {
    messageId: string
    requestKey: string
    mode: 'form' | 'url' | 'oauth'
    action: 'accept' | 'decline' | 'cancel'
    /**
     * JSON kept as text, so it must be parsed before use, and parsing can fail.
     */
    contentJson?: string
    connectorId?: string
    toolName?: string
    requestState?: string
    toolArgumentsJson?: string
    projectId?: string
  }
  /**
   * `mode` and `action` are plain strings here, wider than the closed sets in
   * DecidedMcpElicitation, so a choice by them needs a fallback.
   */
  SettledMcpElicitation: { stateKey: string; mode: string; action: string; result: Outcome }
  RequestedMcpAppToolCall: RunningTurn & {
    connectorId?: string
    toolName: string
    argumentsJson: string
    projectId?: string
  }
  SentMcpAppMessage: Workplace & RunningTurn & { text: string; projectId?: string; messageCount: number }
  RequestedMcpAppOpenLink: { url: string }
}

/** What a person decides on the cards of self-improvement loops. */
interface LoopMessages {
  SelectedRsiPresetCap: { loopId: string; capMicros: number }
  StartedRsiLoopFromCard: { loopId: string; selectedCapMicros: number }
  /** Without an amount, to the next one that people choose. */
  RaisedRsiCapFromCard: { loopId: string; nextCapMicros?: number }
  ResumedRsiLoopFromCard: { loopId: string }
  /**
   * `override` can be null whether or not the action went well, so `ok` alone does not promise
   * one.
   */
  SettledRsiCardAction: { loopId: string; ok: boolean; override: RsiLoopOverride | null }
}
