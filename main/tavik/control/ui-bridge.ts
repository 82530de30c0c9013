import type { JsonRecord } from '#shared/json/fields.ts'

/** What the person's window does for whoever drives the program from outside. */
export interface AgentTavikUiBridge {
  getSelectedModel(): string
  /** Also saves it. */
  setSelectedModel(model: string): void
  getActiveCwd(): string
  /** False when it is no folder, or when the shown turn works in the old one. */
  setActiveCwd(folder: string): boolean
  selectConversationInUi(conversationId: string): void
  startNewChatInUi(): void
  focusWindow(): void
  /** Somebody may be typing there. */
  hasFocus(): boolean
  /** Shows a prompt that a program has sent. */
  notifyProgrammaticPromptToUi(prompt: {
    readonly conversationId: string
    readonly text: string
    readonly model: string
    readonly title: string
    readonly cwd: string
    /** The window goes there. */
    readonly focusConversation: boolean
  }): void
  /** Runs what is typed there as a command. False while the agent is at work in the conversation. */
  runCommand(text: string, conversationId: string): boolean
  interruptCommand(conversationId: string): void
  listModels(): Promise<readonly object[]>
  getRoutingSnapshot(conversationId?: string): RoutingSnapshot
  getExtraStatus(): ExtraStatus
  /** Agents' commands run in a sandbox, which hides the secrets of this program from them. */
  hasCommandSandbox(): Promise<boolean>
  readonly hosts: ConnectedHosts
  readonly inferControl: InferControl
}

/** The rented GPU of a conversation, by its id or that of its session; by default of the shown one. */
export interface InferControl {
  status(asked: { readonly sessionId?: string }): JsonRecord
  /** Fails when the person says no. */
  connectInvite(asked: { readonly invite: string; readonly sessionId?: string }): Promise<JsonRecord>
  disconnect(asked: { readonly sessionId?: string }): Promise<JsonRecord>
}

/** Where the model and the tools of a conversation run: `local`, or the id of a host. */
export interface RoutingSnapshot {
  readonly inferenceTarget: string
  readonly executionTarget: string
  readonly executionCwd: string
  readonly secretEgressPolicy: string
  readonly failoverPolicy: string
  readonly shareInferenceOverTailnet: boolean
  readonly idleUnloadMin: number
}

export interface ExtraStatus extends JsonRecord {
  readonly mode: 'local' | 'cloud'
  readonly localOnlyMode: boolean
  readonly runtimeTrack: 'local' | 'pro'
}

/** Other computers that can take over. */
export interface ConnectedHosts {
  list(options: { readonly force: boolean }): Promise<readonly JsonRecord[]>
  qualify(host?: string): Promise<JsonRecord & { readonly ok: boolean }>
  setInferenceTarget(target: string, conversationId?: string): Promise<RoutingSnapshot>
  setExecutionTarget(target: string, cwd?: string, conversationId?: string): Promise<RoutingSnapshot>
}
