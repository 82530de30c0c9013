import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import type { GitStatusSnapshot } from '#shared/contracts/git.ts'
import type { DesktopPrefs } from '#shared/contracts/prefs.ts'
import type { DesktopIpcChannel } from '#shared/ipc/channels.ts'
import type { AgentWorkerEvent, IdeEvent } from '#shared/ipc/events.ts'
import type { DesktopLogger } from '../base/logger.ts'
import type { DesktopStore } from '../base/settings/desktop-store.ts'
import type { SecretSlot } from '../base/settings/secret-slot.ts'
import type { TBenchPracticeCoordinator } from '../bench/tbench/coordinator.ts'
import type { VantrelEngine } from '../engine/vantrel-engine.ts'
import type { SplitRouting } from '../exec/routing/split-routing.ts'
import type { Harness } from '../harness/harness.ts'
import type { CloudAccount } from '../host/account/cloud-account.ts'
import type { WindowKind } from '../host/windows/desktop-window.ts'
import type { ProviderStatuses } from '../inference/status/provider-statuses.ts'
import type { LocalModelController } from '../local-servers/controller/local-model-controller.ts'
import type { DesktopLocalKeyManager } from '../memory/keys/local-key-manager.ts'
import type { LocalMemoryBridge } from '../memory/local-memory-bridge.ts'
import type { LocalProjectsStore } from '../memory/projects/local-projects-store.ts'
import type { LocalTranscriptsStore } from '../memory/recordings/local-transcripts-store.ts'
import type { AgentTavikControlCoordinator } from '../tavik/control/coordinator.ts'
import type { AuthCoordinator } from './auth/auth-coordinator.ts'
import type { ProgramFastPath } from './fast-path.ts'
import type { FeatureSet } from './feature-set.ts'
import type { LocalServers } from './local-servers.ts'
import type { OutsideAgents } from './outside-agents.ts'
import type { PromptIntake } from './prompts/prompt-intake.ts'
import type { TypedCommands } from './prompts/typed-commands.ts'
import type { ChatStates } from './pushes/chat-states.ts'
import type { OpenRequests } from './pushes/open-requests.ts'
import type { ReplyPreviews } from './pushes/reply-previews.ts'
import type { Updater } from './updates/updater.ts'
import type { FolderSwitch } from './working-folder.ts'

/**
 * The one record by which the parts of the main process reach each other: services, what the program's state is, and
 * what changes it. It lives until the program quits.
 */
export interface DesktopRuntime {
  readonly logger: DesktopLogger
  readonly store: DesktopStore
  readonly windowBus: WindowBus
  readonly engine: VantrelEngine
  readonly features: FeatureSet
  readonly authManager: CloudAccount
  readonly authCoordinator: AuthCoordinator
  readonly updater: Updater
  readonly openRequests: OpenRequests
  readonly chatStates: ChatStates
  readonly prompts: PromptIntake
  readonly typedCommands: TypedCommands
  /** Absent without the system's keyring. */
  readonly localKeyManager: DesktopLocalKeyManager | undefined
  /** Seals what is kept of conversations outside the engine. */
  readonly transcriptKey: Buffer | undefined
  /** The next two are opened by whoever first asks for them. */
  readonly localProjectsStore: LocalProjectsStore
  readonly localTranscriptsStore: LocalTranscriptsStore
  readonly localMemoryBridge: LocalMemoryBridge
  readonly localServers: LocalServers
  /** Whom the person uses with a server or a key of their own. */
  readonly providers: ProviderStatuses
  readonly localModels: LocalModelController
  readonly harness: Harness
  /** Which other computers run models and tools. */
  readonly splitRouting: SplitRouting
  /** Rules that answer simple prompts without a model. */
  readonly fastPath: ProgramFastPath
  /** By which programs outside drive Agent Tavik. */
  readonly tavikControl: AgentTavikControlCoordinator
  /** Other coding agents that ours can hand tasks to. */
  readonly outsideAgents: OutsideAgents
  readonly practice: TBenchPracticeCoordinator

  /** As they are stored now. */
  readonly prefs: Readonly<DesktopPrefs>
  /** Saves some settings, tells everyone who depends on them, and gives all of them. */
  applyPrefs(patch: Partial<DesktopPrefs>): Readonly<DesktopPrefs>
  /** A blank id chooses Agent Tavik. */
  selectModel(id: string): Readonly<DesktopPrefs>
  /** Of a secret that the keyring seals. */
  secret(name: string): SecretSlot

  /** Somebody is signed in. Until the cloud has answered, whoever was when the program ended. */
  authVerified: boolean
  /** Agents work without the cloud now. The setting of this name is what the next start begins with. */
  localOnlyMode: boolean
  /** The account of the person at the computer, also in "Local". It decides which chats are found. */
  readonly whoIsHere: () => string | undefined

  readonly activeCwd: string
  /** Newest first; begins with the active folder. */
  readonly recentCwds: readonly string[]
  /** The folder that was chosen last, if that was in the window in which the person works now. */
  readonly folderChosenHere: string | undefined
  /** While the folder that was chosen for a chat hasn't answered. Fails without an answer, until another one is chosen. */
  folderHearing(conversationId: string): Promise<void>
  /** False when it is no folder, or when the shown turn still works in the old one. */
  applyWorkingDirectory(folder: string): boolean
  /** For a folder that a page names: asks before it opens one that wasn't open before. `from` a chat that is only opened. */
  requestWorkingDirectory(folder: string, conversationId?: string, from?: 'choice' | 'chat'): Promise<FolderSwitch>
  /** Lets the person choose one. */
  pickWorkingDirectory(): Promise<boolean>
  /** The window shows a new chat there, if the person knows the folder or says yes to it. */
  beginChatIn(folder: string): Promise<void>

  /** The beginning of each running answer, by conversation, for the notification at its end. */
  readonly replyPreviews: ReplyPreviews
}

/** Everything that the main process says to its pages by itself. */
export interface WindowBus {
  /** The main window that had the focus last. */
  primaryWindow(): ShellWindow | null
  windowCount(): number
  pushEventToWeb(event: AgentWorkerEvent): void
  pushIdeEventToWeb(event: IdeEvent): void
  sendToFocusedRenderer(channel: DesktopIpcChannel, payload?: unknown): void
  /** Without an id nobody waits for the answer, and none is sent. */
  pushRpcReplyToWeb(id: string, result: unknown, target: ShellPage): void
  pushSubmitAckToWeb(id: string, accepted: boolean, target: ShellPage): void
  /** Puts the cursor where the person types prompts. */
  focusWebInput(): void
  pushCwdStateToWeb(choice?: { isChosen: true }): void
  /**
   * Reads the state of the active folder and tells the pages. `fresh` doesn't take the answer of a read that is under
   * way, for those who have just changed something.
   */
  refreshGitStatusAndPush(options?: { fresh?: boolean; minIntervalMs?: number }): Promise<GitStatusSnapshot>
  readonly lastGitSnapshot: GitStatusSnapshot | null
  /** Makes a window one of the main windows, unless it is a pop-out, and keeps its page up to date. */
  attachWindowListeners(window: ShellWindow, kind?: WindowKind): void
}
