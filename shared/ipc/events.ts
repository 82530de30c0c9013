import type {
  BackgroundJobRecord,
  SessionWakeup,
  SubagentActivityDelta,
  SubagentRecord,
  SubagentState,
  WorkStatus,
} from '../contracts/agent-work.ts'
import type { AntigravityDelegateStatus } from '../contracts/antigravity-status.ts'
import type { UpdateState } from '../contracts/build.ts'
import type { ChatStates } from '../contracts/chat-state.ts'
import type { FileAttachment, FollowUpDelivery, ImageAttachment } from '../contracts/composer-payload.ts'
import type { GitStatusSnapshot } from '../contracts/git.ts'
import type { LocalModelSnapshot } from '../contracts/local-model.ts'
import type { McpConnector } from '../contracts/mcp-connector.ts'
import type { DesktopPrefs } from '../contracts/prefs.ts'
import type { PendingPermission, PermissionReply, QuestionRequest } from '../contracts/questions.ts'
import type { Qwen4TelemetryFrame, Qwen4ViewerSettings } from '../contracts/qwen4-telemetry.ts'
import type { ClaudeDelegateStatus, ErgoStatus, FireworksStatus, SubqStatus } from '../contracts/status.ts'
import type { TBenchTaskSummary } from '../contracts/tbench.ts'
import type { SessionUsage, TurnStats } from '../contracts/turn-stats.ts'
import type { ModelPickerEntry } from '../models/picker-models.ts'
import type { AllCalls } from './calls/all.ts'

/** What goes over the agent channel and what the main process tells its pages. */

/** What a person says to an agent. Answered by an `AgentAck`. */
export type PromptMethod = 'submit' | 'steer' | 'delegateDirect' | 'tbenchCommand'

/** What a page wants done without an answer; what changes is pushed to all pages. */
export type SilentMethod =
  | ('getUpdateState' | 'checkForUpdate' | 'applyUpdate')
  | ('getAuth' | 'networkOnline')
  | ('getCwd' | 'pickCwd' | 'setCwd')
  | ('setConversation' | 'prewarmInference' | 'interrupt')
  /** `authLogout` follows once the page has stored what its agents said. Whoever quits before is logged out, too. */
  | 'announceLogout'

/** Of other programs that show the page. */
type MethodElsewhere = 'setEnvironment' | 'setColorTheme' | 'previewColorTheme' | 'setGated'

/** A page asks the agent side for something. The parameters of the method stand beside its name. */
export interface PageMessage {
  method: PromptMethod | SilentMethod | MethodElsewhere | keyof AllCalls
  /** Names the answer. Without it none comes. */
  id?: string
  readonly [parameter: string]: unknown
}

/** A prompt: for a new turn (`submit`) or into the running one (`steer`). Answered by an `AgentAck`. */
export interface AgentPrompt extends PageMessage, PromptTraits {
  method: 'submit' | 'steer'
  conversationId?: string
  text: string
  attachments?: readonly Pick<ImageAttachment, 'id' | 'name' | 'mimeType' | 'data'>[]
  fileAttachments?: readonly Pick<
    FileAttachment,
    'id' | 'name' | 'mimeType' | 'sizeBytes' | 'category' | 'extractedText' | 'dataBase64' | 'status'
  >[]
}

/** What a prompt says besides its words. What is false or empty stays out of the message. */
export interface PromptTraits {
  /** `steer` goes into the running turn. */
  delivery?: FollowUpDelivery
  /** The turn that begins with it, for its window. */
  turnId?: string
  /** The person has another chat before them, perhaps a new one, which this prompt doesn't begin. */
  isBehind?: boolean
  /** For this prompt alone. */
  model?: string
  /** A model has to answer, no rule. */
  bypassFastPath?: boolean
  /** It was sent before, and takes the place of that prompt if nobody has answered it. */
  isRetry?: boolean
  /** The rule whose answer wasn't enough. */
  escalateFastPathRuleId?: string
  /** What was said before, when the conversation comes from the cloud and the engine doesn't know it. */
  recall?: readonly RecallEntry[]
}

/** A turn that may have run on another computer. */
export interface RecallEntry {
  readonly task: string
  readonly reply: string
  /** Names of the pictures that came with the task. The page shows them, and the agent can only ask for them. */
  readonly pictures?: readonly string[]
}

export interface AgentRpcReply {
  id: string
  result: unknown
}

/** Whether the main process took the prompt. */
export interface AgentAck {
  id: string
  accepted: boolean
}

export type AuthState = 'signed_in' | 'checking' | 'local_only' | 'signed_out'

/** An event without a conversation belongs to the turn that the page shows. */
interface OfConversation {
  conversationId?: string
}

/** What happens in turns, and to what they depend on. Pushed to every main window. */
export type AgentWorkerEvent =
  | {
      kind: 'auth'
      state: AuthState
      /** Whose account gets what is said now. */
      accountId: string
      /** In "Local", who is still logged in on this computer. */
      email: string
      label: string
      /** The cloud has ended the session. Nobody has logged in since, or chosen to do without. */
      hasEnded?: boolean
    }
  | ({ kind: 'update' } & UpdateState)
  | ({
      kind: 'cwd'
      cwd: string
      recentCwds: readonly string[]
      /** The person has just chosen it for a new chat. */
      isChosen?: true
    } & OfConversation)
  | { kind: 'creditsRefresh' }
  | { kind: 'appVersion'; version: string }
  | { kind: 'colorTheme'; colorTheme: string }
  /** A program outside has sent a prompt; the page shows it as if it had been typed. */
  | {
      kind: 'programmatic_prompt'
      conversationId: string
      text: string
      model: string
      title: string
      /** Where the conversation works. */
      cwd: string
      focusConversation: boolean
    }
  | ({ kind: 'programmatic_ui_sync'; selectedModel?: string } & OfConversation)
  /** A person has said something in one of the windows, which knows it by `turnId`. The others show it, too. */
  | ({ kind: 'prompted'; text: string; model: string; turnId: string } & OfConversation)
  /** A prompt was refused. `turnId` names one that was taken, and that the agent doesn't get after all. */
  | ({ kind: 'error'; message: string; turnId?: string } & OfConversation)
  /** The agent began by itself. */
  | ({ kind: 'turn_started'; sessionId: string; autonomous: boolean } & OfConversation)
  | ({
      kind: 'turn_status'
      phase: string
      detail?: string
      sessionId?: string
      /** The name of the model that really answers, where that may be another one than the chosen. */
      servedName?: string
    } & OfConversation)
  /** The agent has read a prompt that was said into its turn. What it says and does from now on answers that. */
  | ({ kind: 'steered'; turnId?: string } & OfConversation)
  /** The model begins an answer. `again`: its last attempt failed, and what it thought and said then no longer counts. */
  | ({ kind: 'answer_started'; again: boolean } & OfConversation)
  | ({ kind: 'thought'; text: string } & OfConversation)
  | ({ kind: 'reply'; text: string } & OfConversation)
  /** A tool call begins; `command` or `view` follows when it has ended. */
  | ({ kind: 'ask'; command: string; ticket: number } & OfConversation)
  /** The last lines that a command has printed so far. They take the place of those told before. */
  | ({ kind: 'command_output'; command: string; ticket: number; output: string } & OfConversation)
  | ({ kind: 'command'; command: string; exit: number; timed_out: boolean; output: string } & OfConversation)
  /** `output` says why it couldn't be read. */
  | ({ kind: 'view'; path: string; found: boolean; output?: string } & OfConversation)
  | ({ kind: 'question_asked' } & QuestionRequest)
  | ({
      kind: 'ended'
      /**
       * `finished`, `acknowledged`, `interrupted`, `auth_required`, `error` or another word for a failure; `length` or
       * `content_filter` when the answer was cut off there.
       */
      ending: string
      text: string
      stats?: TurnStats
      /** Given when the turn ended before an agent had its prompt. */
      turnId?: string
      /** No agent has heard of the prompt: the program has answered it. */
      isByProgram?: true
    } & OfConversation)
  /**
   * The last turns of a conversation were taken back, or put back: load it again. With `files` what they did to files, too,
   * but for `skippedFiles`, where somebody else has changed the same places. With `keepsWords` only the files have changed,
   * and there is nothing to load.
   */
  | ({
      kind: 'reverted'
      files: boolean
      skippedFiles: readonly string[]
      /** They may be somebody else's work, so they stay until `ideRevertUnclear` takes them back, too. */
      unclearFiles: readonly string[]
      putBack?: boolean
      keepsWords?: boolean
    } & OfConversation)
  | ({
      kind: 'subagent_spawned'
      ticket: number
      /** `pending:` and the call, until the subagent's session is known. */
      id: string
      parentSessionId: string
      agent: string
      description: string
      prompt: string
      directory: string
      status: WorkStatus
      output?: string
    } & OfConversation)
  | ({ kind: 'subagent_update'; subagent: SubagentRecord } & OfConversation)
  | ({ kind: 'subagent_activity'; subagentId: string; delta: SubagentActivityDelta } & OfConversation)
  | ({ kind: 'subagents_sync'; parentSessionId: string; subagents: readonly SubagentState[] } & OfConversation)
  | ({ kind: 'job_update'; job: BackgroundJobRecord } & OfConversation)
  | ({ kind: 'jobs_sync'; parentSessionId: string; jobs: readonly BackgroundJobRecord[] } & OfConversation)
  | {
      kind: 'session_wakeups_sync'
      conversationId: string
      sessionId: string
      wakeups: readonly SessionWakeup[]
      /** They are news, not a list that is read again. */
      notify: boolean
    }

/**
 * The state of everything around the turns. Pushed to every main window. What is `unknown` here belongs to one feature,
 * whose page reads it with a decoder of its own.
 */
export type IdeEvent =
  | { kind: 'prefs'; prefs: DesktopPrefs }
  | { kind: 'cwd'; cwd: string; recentCwds: readonly string[] }
  | { kind: 'git'; snapshot: GitStatusSnapshot }
  | { kind: 'diagnostics'; diagnostics: unknown }
  /** Whenever one has changed. */
  | { kind: 'chat_states'; chatStates: ChatStates }
  /** What a person has changed of a conversation's entry in the list, or the name of a new one. */
  | { kind: 'conversation_changed'; id: string; title?: string; pinned?: boolean; archived?: boolean }
  | { kind: 'usage'; usage: SessionUsage }
  | { kind: 'permission_asked'; request: PendingPermission }
  | { kind: 'permission_replied'; id: string; reply: PermissionReply }
  | { kind: 'question_asked'; request: QuestionRequest }
  | { kind: 'question_resolved'; id: string; status: 'replied' | 'cancelled' }
  | { kind: 'local_model'; snapshot: LocalModelSnapshot }
  | { kind: 'ergo_status'; ergoStatus: ErgoStatus; models: readonly ModelPickerEntry[] }
  | { kind: 'subq_status'; subqStatus: SubqStatus; models: readonly ModelPickerEntry[] }
  | { kind: 'fireworks_status'; fireworksStatus: FireworksStatus; models: readonly ModelPickerEntry[] }
  | { kind: 'claude_delegate_status'; claudeDelegateStatus: ClaudeDelegateStatus; prefs: DesktopPrefs }
  | {
      kind: 'antigravity_delegate_status'
      antigravityDelegateStatus: AntigravityDelegateStatus
      prefs: DesktopPrefs
    }
  | { kind: 'qwen4_inference_telemetry'; frame: Qwen4TelemetryFrame }
  | { kind: 'qwen4_inference_prefs'; qwen4Viewer: Qwen4ViewerSettings }
  | { kind: 'qwen4_inference_popout'; poppedOut: boolean }
  | { kind: 'qwen4_inference_toggle' }
  | { kind: 'surgery_studio_popout'; poppedOut: boolean }
  | { kind: 'dictation_event'; event: unknown }
  | { kind: 'mcp_state'; mcpState: { servers: readonly McpConnector[] } }
  | { kind: 'diff_comments_updated'; repoRoot: string; comments: readonly unknown[] }
  | { kind: 'split_routing'; routing: unknown }
  | { kind: 'runner_event'; event: unknown }
  | { kind: 'tbench_catalog'; tbenchTasks: readonly TBenchTaskSummary[] }
  | { kind: 'pro_interaction_resumed'; interactionId: string; conversationId: string; mode: 'auto' | 'confirm' }
  | {
      kind: 'pro_interaction_confirm_ready'
      interactionId: string
      conversationId: string
      respondentLabel: string
      appliedConstraintRule: string
    }
