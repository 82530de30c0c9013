import type { DelegateId } from '#shared/commands/delegate-command.ts'
import type { UpdateState } from '#shared/contracts/build.ts'
import { defaultDesktopPrefs, type PageSettings } from '#shared/contracts/prefs.ts'
import { type ColorThemeId, darklit } from '#shared/theme/darklit.ts'
import { type AccountFields, initialAccount } from './account.ts'
import { type ChatInfoFields, initialChatInfo } from './chat-info.ts'
import { type ComposerFields, initialComposer } from './composer-fields.ts'
import { initialSidebar, type SidebarFields } from './conversations.ts'
import { type EnvironmentState, initialEnvironments } from './environments.ts'
import type { VoiceCall } from './messages/voice.ts'
import type { AppMsg } from './messages.ts'
import { initialModelChoice, type ModelChoiceFields } from './model-choice.ts'
import type { PageFacts } from './page-facts.ts'
import type { Place } from './place.ts'
import { initialProviders, type ProviderFields } from './providers.ts'
import { noRequests, type RequestFields } from './requests.ts'
import { noTeamsProjects, type TeamsProjectsState } from './teams-projects.ts'
import { emptyTranscript, type TranscriptFields } from './transcript.ts'
import { noWork, type WorkFields } from './work.ts'

/** All that the page shows. Every message makes the next model of it; nothing is changed in place. */
export interface AppModel
  extends AccountFields,
    SidebarFields,
    TranscriptFields,
    ComposerFields,
    ModelChoiceFields,
    ProviderFields,
    WorkFields,
    RequestFields,
    ChatInfoFields {
  /** Where the person was when the page was loaded again, until that is shown. */
  placeBefore: Place | null
  /**
   * The folder that the person has named for a new chat, at the start of the program or since, until they speak or go
   * elsewhere. Empty without one.
   */
  askedFolder: string
  activeView: 'chat' | 'swarm' | 'mesh'
  voiceCall: VoiceCall
  settingsOpen: boolean
  /** Sections of the settings that are unfolded. */
  settingsAdvancedOpen: readonly string[]
  /** The pane at the right. The chat info is shown when none is open. */
  rightPaneMode: RightPaneMode
  rightPaneExpanded: boolean
  rightPaneWidthPx: number

  /** Teams and projects. */
  tp: TeamsProjectsState
  /** Where chats run. */
  env: EnvironmentState

  /** The working folder. */
  cwd: string
  /** The current one first. */
  recentCwds: readonly string[]
  /** The person's settings, as far as a page may change them. */
  settings: ShownSettings
  colorTheme: ColorThemeId
  /** Ask before tool actions. */
  interactiveApprovals: boolean
  /** Other coding agents that are switched on. */
  delegates: readonly DelegateId[]
  appVersion: string | null
  updateState: UpdateState | null
  toastNotice: string | null
  /** Takes back what the toast tells of. */
  toastUndo: AppMsg | null
  /** Grows with every toast, so that the timer of an older one doesn't end it. */
  toastGen: number
}

/** The page has its own word for the two others: what is drawn, and what no host has told yet. */
export type ShownSettings = Omit<PageSettings, 'colorTheme' | 'interactiveApprovals'>

export type RightPaneMode = 'closed' | 'subagent' | 'jobs' | 'approvals' | VizPane
/** Panes that show a model from inside. */
export type VizPane = 'qwen4_inference' | 'surgery_studio'

/** What is remembered from earlier visits or told by the host before the page draws. */
export type KnownAtStart = Partial<
  Pick<
    AppModel,
    | 'cwd'
    | 'recentCwds'
    | 'colorTheme'
    | 'appVersion'
    | 'favoriteModels'
    | 'recentModels'
    | 'tp'
    | 'env'
    | 'placeBefore'
    | 'askedFolder'
  >
>

export function initAppModel(page: PageFacts, known: KnownAtStart = {}): AppModel {
  const wide = !page.narrow()
  return {
    ...initialAccount,
    ...initialSidebar,
    ...emptyTranscript,
    ...initialComposer,
    ...initialModelChoice,
    ...initialProviders,
    ...noWork,
    ...noRequests,
    ...initialChatInfo,
    sidebarOpen: wide,
    chatInfoOpen: wide,
    closedByWidth: wide ? [] : ['sidebar', 'chat info'],
    placeBefore: null,
    askedFolder: '',
    activeView: 'chat',
    voiceCall: 'none',
    settingsOpen: false,
    settingsAdvancedOpen: [],
    rightPaneMode: 'closed',
    rightPaneExpanded: false,
    rightPaneWidthPx: 460,
    tp: noTeamsProjects,
    env: initialEnvironments,
    cwd: '',
    recentCwds: [],
    settings: defaultDesktopPrefs,
    colorTheme: darklit.id,
    interactiveApprovals: false,
    delegates: [],
    appVersion: null,
    updateState: null,
    toastNotice: null,
    toastUndo: null,
    toastGen: 0,
    ...known,
  }
}
