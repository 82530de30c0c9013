import type { HarnessDiagnostics } from './harness-diagnostics.ts'

/** What the harness asks of the engine host and tells it. */
export interface HarnessHost {
  readonly getCwd: (sessionId?: string) => string
  readonly getActiveProviderAndContext: (sessionId: string) => ProviderAndContext | undefined
  /** The session's model knows no tools. Undefined before its server has run. */
  readonly canOnlyTalk?: (sessionId: string) => boolean | undefined
  readonly getPinnedContext: () => string
  readonly getTimezone: () => string
  readonly resolveConversationId: (sessionId: string) => string | null
  /** Where the tools of a session run, also those of its subagents. Null: on this computer. */
  readonly getSessionContainer: (sessionId: string) => ContainerBinding | null
  /** Not null: on another computer, where none of the files is that this one knows. */
  readonly getSessionRemoteExecution?: (
    sessionId: string,
  ) => { readonly cwd: string; readonly bundle?: { readonly client: object } } | null
  /** The person wants to be asked before every change. */
  readonly asksBeforeActions: () => boolean
  /** What the person has typed to begin or steer the running turn; "" when somebody else speaks. */
  readonly saidByPerson: (sessionId: string) => string
  /** Where the host keeps its files, if not in the usual places. */
  readonly paths: {
    readonly sessions?: string
    readonly projects?: string
    readonly searchDb?: string
    readonly stores?: string
  }

  readonly diagnostics: HarnessDiagnostics
  readonly isManualCompactionInFlight: (sessionId: string) => boolean
  readonly onCompactionCompleted: (sessionId: string) => void
  readonly onSamplingRepeatBumpChange: (sessionId: string, active: boolean, level?: number) => void
  /** The turn began by itself, because something that ran in the background has ended. */
  readonly isAutonomousTurn: (sessionId: string) => boolean
  readonly onTurnAcknowledged: (sessionId: string) => void
  /** Of a permission request or a question. */
  readonly hasPendingSessionApproval: (sessionId: string) => boolean
  /** Of the latest model request; each is told once. */
  readonly consumeLatestStepReasoningTokens: (sessionId: string) => number | undefined
}

export interface ProviderAndContext {
  readonly providerID: string
  /** How much the model can read at once. */
  readonly contextTokens: number
}

export interface ContainerBinding {
  readonly containerName: string
  /** The program that talks to the container service, and the service's address unless it is the usual one. */
  readonly dockerBin: string
  readonly dockerHost?: string
  /** The working folder inside; "" for `/app`. */
  readonly containerWorkdir: string
  /** The folder on this computer that mirrors it. */
  readonly hostMirrorDir: string
  /** Takes the scripts that start commands inside. */
  readonly launcherDir: string
}
