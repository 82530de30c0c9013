import type { PluginHandle } from '#platform/engine/index.ts'
import type { FileOperationLockManager } from '../exec/workspace/file-locks.ts'
import type { RunningCalls } from './calls/call-facts.ts'
import type { HarnessConfig } from './core/harness-config.ts'
import type { HarnessSessionState } from './core/harness-session.ts'
import type { FolderChoices, HarnessFolders, SessionFolders } from './folders.ts'
import type { HarnessDiagnostics } from './harness-diagnostics.ts'
import type { HarnessHost, ProviderAndContext } from './host.ts'
import type { HarnessNeighbours } from './neighbours.ts'
import type { ProviderScope } from './provider-scope.ts'

export interface HarnessPluginOptions {
  readonly host: HarnessHost
  readonly neighbours?: HarnessNeighbours
  readonly config?: Partial<HarnessConfig>
  /** One for the whole program, so that nobody writes a file at the same time as another. */
  readonly fileLocks: FileOperationLockManager
  /** Besides those that the host names. */
  readonly folders?: Pick<FolderChoices, 'stores'>
  /**
   * The account of the person at the computer, also when they work without the cloud; undefined without one. What agents
   * find of earlier work is that account's, and everybody's.
   */
  readonly whoIsHere?: () => string | undefined
  /** Of the index of working folders. */
  readonly indexDir?: string
  readonly storeQuotaBytes?: number
  readonly toolOutputQuotaBytes?: number
  /** Opens sealed transcripts. */
  readonly transcriptKey?: () => Uint8Array | undefined
  /** Null and absent: every provider's sessions. */
  readonly providerIDs?: readonly string[] | null
  readonly providerID?: string | null
  /** The engine has started, and the harness is switched on. */
  readonly onStart?: (harness: HarnessPluginContext) => void
}

/** What all hooks and tools of the harness share. */
export interface HarnessPluginContext {
  readonly engine: PluginHandle
  readonly host: HarnessHost
  readonly neighbours: HarnessNeighbours
  readonly options: Omit<HarnessPluginOptions, 'host' | 'neighbours' | 'config'>
  readonly cfg: HarnessConfig
  readonly diag: HarnessDiagnostics
  readonly providers: ProviderScope
  readonly folders: HarnessFolders
  readonly fileLocks: FileOperationLockManager
  readonly calls: RunningCalls
  readonly mcp: McpApprovals
  /** Set by whoever brings it. */
  watchdog?: ShellOutputWatchdog

  /** Made at the first question; a new working folder voids what was worked out of the old one. */
  readonly sessionState: (sessionId: string) => HarnessSessionState
  /** Where a session works: its worktree, if it has one. */
  readonly sessionCwd: (sessionId: string) => string
  /** `contextTokens` of the event that a hook gets is better, where there is one. */
  readonly providerAndContext: (sessionId: string, providerHint?: string) => ProviderAndContext
  /** Files that had changed before the agent began, from the session's folder. Looked up once for each folder. */
  readonly initialDirtyPaths: (sessionId: string) => Promise<ReadonlySet<string>>
  /** Opens the session's stores of files and gives their places; nothing when there are no stores. */
  readonly mountedStores: (sessionId: string) => Promise<Pick<SessionFolders, 'store' | 'personalStore'> | undefined>
  /** How much livelier the session's local model is to be, since it repeats itself. */
  readonly setRepeatBumpLevel: (sessionId: string, level: 0 | 1 | 2) => void
}

/** What tools of MCP servers may do, by the action of their permission. Filled when tools are registered. */
export interface McpApprovals {
  readonly denied: Set<string>
  /** Need the person's approval, and a reason from the model. */
  readonly asking: Set<string>
  /** Need none. An action in none of the sets keeps the engine's own answer. */
  readonly free: Set<string>
  /** Why the model wants it, by `approvalKey`. */
  readonly reasons: Map<string, string>
}

export const approvalKey = (sessionId: string, action: string): string => `${sessionId}::${action}`

/** Ends commands whose output would fill the disk. */
export interface ShellOutputWatchdog {
  registerPidFile(file: string): void
  registerOutputFile(file: string, pid?: number): void
}
