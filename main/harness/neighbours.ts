import type { EngineToolResult, JsonSchema, RegisteredTool, ShellCreateEvent } from '#platform/engine/index.ts'
import type { SidecarCoordinator, TavikCore, TavikLedger } from './tavik-neighbours.ts'

/**
 * Parts of the program that the harness works with. The assembly hands in those that are there. Without one the harness
 * leaves out what needs it, and pretends nothing.
 */
export interface HarnessNeighbours {
  readonly dynamicTools?: DynamicToolRegistry
  readonly lsp?: LspNamespace
  readonly workspaceIndex?: WorkspaceIndex
  readonly pdf?: PdfReader
  readonly memory?: MemoryLedger
  readonly openStore?: OpenAgentStore
  readonly confinement?: Confinement
  readonly prepareHostShellSandbox?: PrepareShellSandbox
  readonly tavik?: TavikCore
  readonly sidecars?: SidecarCoordinator
  /** The tools of the session work in a virtual machine, on files that this computer doesn't know. */
  readonly isInVm?: (sessionId: string) => boolean
  /** Other coding agents; nothing while none of them can be used. */
  readonly delegates?: () => DelegateOrchestrator | undefined
  /** Names of those that are switched on, in a fixed order. */
  readonly enabledDelegates?: (sessionId: string) => readonly string[]
  /** The lines of a sealed transcript, in the clear; undefined for any other file. */
  readonly openMirrorText?: (file: string, key?: Uint8Array) => string | undefined
}

// Tools

export interface DynamicToolRegistry {
  setReloadHook(reload: () => Promise<void>): void
  connectNamespace(namespace: DynamicNamespace): Promise<void>
  disconnectNamespace(name: string): Promise<boolean>
  syncEngineTools(tools: readonly RegisteredTool[], options?: SyncOptions): void
  /** "" when every tool stands in the model's own list. */
  buildCatalogSection(options?: {
    readonly omitOnDemandBatchFromSystem?: boolean
    readonly omitDelegateAgentFromSystem?: boolean
  }): string
  exportProjectedNamespaces(): readonly ProjectedNamespace[]
  listNamespaces(): readonly {
    readonly namespace: string
    readonly note: string
    readonly tools: readonly DynamicToolEntry[]
  }[]
  getExternalNamespaceRegistrations(): readonly DynamicNamespace[]
  /** The tool behind the gateway that a model has called by its bare name. */
  resolveDirectOffloadedTool(toolName: string): DynamicToolEntry | undefined
  resolveCall(input: unknown): ResolvedDynamicCall | { readonly ok: false; readonly error: string }
  /** The answer of `get_dynamic_tools`. */
  lookup(input: unknown): string
}

export interface SyncOptions {
  readonly suppressEngineSessionSearch?: boolean
  readonly allowProgrammaticBatchTool?: boolean
  readonly suppressDelegateTool?: boolean
}

export interface DynamicNamespace {
  readonly namespace: string
  readonly description?: string
  readonly tools: readonly DynamicTool[]
  readonly deniedTools?: readonly string[]
  readonly requireApprovalByDefault?: boolean
}

export interface DynamicTool {
  readonly name: string
  readonly description: string
  readonly inputSchema: JsonSchema
  /** The action of its permission, when that isn't `mcp.<namespace>.<name>`. */
  readonly permission?: string
  readonly requiresApproval?: boolean
  readonly readOnly?: boolean
  readonly execute: (
    input: Readonly<Record<string, unknown>>,
    context: { readonly sessionID: string; readonly cwd: string; readonly signal: AbortSignal },
  ) => Promise<string | { readonly text: string; readonly metadata?: Readonly<Record<string, unknown>> }>
}

export interface DynamicToolEntry {
  readonly namespace: string
  readonly toolName: string
  readonly description: string
  readonly inputSchema: JsonSchema
  /** The engine's id of the tool. */
  readonly targetId: string
  /** `external`: of an MCP server or a plugin. */
  readonly source: string
  readonly requiresApproval: boolean
  readonly explicitlyDenied: boolean
}

export interface ResolvedDynamicCall {
  readonly ok: true
  readonly entry: DynamicToolEntry
  readonly arguments: Readonly<Record<string, unknown>>
  readonly namespaceRepaired: boolean
  readonly flattenedRepaired: boolean
  readonly requestApproval: boolean
  readonly approvalReason: string
}

export interface ProjectedNamespace {
  readonly namespace: string
  readonly source: string
  readonly description: string
  readonly instructions: string
  readonly tools: readonly { readonly name: string; readonly description: string; readonly jsonSchema: JsonSchema }[]
}

export interface LspNamespace {
  readonly namespace: DynamicNamespace
  dispose(): void | Promise<void>
}

export interface WorkspaceIndex {
  readonly captureLandmarkSection: (folder: string, options?: { readonly indexRootDir?: string }) => Promise<string>
  readonly buildWorkspaceIndex: (
    folder: string,
    options?: { readonly indexRootDir?: string; readonly maxLandmarks?: number },
  ) => Promise<{
    readonly workspaceRoot: string
    readonly fileCount: number
    readonly dirCount: number
    readonly mode: string
    readonly elapsedMs: number
    readonly merkleRoot: string
    readonly simhash256: string
    readonly landmarks: readonly unknown[]
  }>
}

export interface PdfReader {
  /** The body of the tool `read_pdf`. Its path is one that the session may read. */
  readonly read: (
    input: Readonly<Record<string, unknown>>,
    session: { readonly cwd: string; readonly providerID: string; readonly signal: AbortSignal },
  ) => Promise<EngineToolResult>
  /** What a model reads below the result of a `read` that gave it a PDF. */
  readonly summarize: (
    file: string,
    limits: { readonly maxPages: number; readonly maxChars: number; readonly timeoutMs: number },
  ) => Promise<string>
}

// Memory

export type MemoryScope = 'user' | 'project' | 'session'
export interface MemoryPlace {
  readonly projectRoot: string
  readonly sessionId: string
}
export interface MemoryChange {
  readonly ok: boolean
  readonly scope?: MemoryScope
  readonly key?: string
  readonly version?: number
  readonly hash?: string
  readonly conflict?: boolean
  readonly error?: string
}
export interface MemoryLedger {
  /** "" without facts. */
  buildActiveMemorySection(place: MemoryPlace): Promise<string>
  remember(
    fact: MemoryPlace & { readonly key: string; readonly value: string; readonly scope: MemoryScope },
  ): Promise<MemoryChange>
  revise(
    fact: MemoryPlace & {
      readonly key: string
      readonly value: string
      readonly scope: MemoryScope
      readonly reason: 'correction' | 'update' | 'resolve'
    },
  ): Promise<MemoryChange>
  forget(fact: MemoryPlace & { readonly key: string; readonly scope: MemoryScope }): Promise<MemoryChange>
  search(
    query: string,
    options: MemoryPlace & { readonly limit?: number },
  ): Promise<{
    readonly ok: boolean
    readonly matches?: readonly {
      readonly scope: MemoryScope
      readonly key: string
      readonly version: number
      readonly value: string
      readonly conflict: boolean
    }[]
    readonly error?: string
  }>
}

/** Files that agents keep between turns (`personal`: between conversations). Makes the store's folders. */
export type OpenAgentStore = (place: {
  readonly storeRoot: string
  readonly quotaBytes?: number
}) => Promise<AgentStore>
export interface AgentStore {
  /** Keeps the store as long as the holder exists. */
  acquirePin(holder: string): Promise<void>
  checkQuotaForWrite(
    relPath: string,
    size: number,
  ): Promise<{ readonly allowed: boolean; readonly projectedBytes: number; readonly quotaBytes: number }>
  /** Learns of a file that was written past it. */
  reconcileDiskMutation(
    absPath: string,
  ): Promise<
    | { readonly ok: true; readonly relPath: string; readonly syncBlockedSecret: string | null }
    | { readonly ok: false; readonly reason: 'quota_exceeded' | 'invalid_path'; readonly message: string }
  >
  close(): Promise<void>
}

// Where commands run

/** Changes a command that is about to start so that it runs in a sandbox, where the computer has one. */
export type PrepareShellSandbox = (
  shell: ShellCreateEvent,
  options: {
    readonly enabled: boolean
    readonly sessionsRoot: string
    readonly sessionId: string
    readonly workspaceRoot: string
    readonly extraAllowedWriteDirs: readonly string[]
    readonly extraDeniedWriteDirs: readonly string[]
    readonly maxShellOutputBytes: number
  },
) => Promise<{ readonly wrapped: boolean; readonly pidFilePath?: string }>

/** What may be touched, and what a command has changed. */
export interface Confinement {
  /** Why a call is refused; null when it isn't. */
  readonly checkToolPathConfinement: (
    tool: string,
    input: Readonly<Record<string, unknown>>,
    cwd: string,
    home: string,
    limits: {
      readonly confineCwd: boolean
      /** The system asks the person before a program looks into certain folders of theirs. */
      readonly guardsPrivateFolders: boolean
      readonly allowedReadPrefixes: readonly string[]
      readonly allowedWritePrefixes: readonly string[]
      readonly readOnlyManagedPrefixes: readonly string[]
    },
  ) => Promise<string | null>
  readonly snapshotShellWriteTargets: (command: {
    readonly cwd: string
    readonly command: string
    readonly trackedRelPaths: readonly string[]
  }) => Promise<ShellWriteSnapshot>
  /** Paths from the folder that the command has changed or made. */
  readonly diffShellWriteTargets: (command: {
    readonly cwd: string
    readonly command: string
    readonly before: ShellWriteSnapshot
    readonly initialDirtyPaths: ReadonlySet<string>
  }) => Promise<readonly string[]>
  readonly snapshotBareGitState: (cwd: string) => Promise<BareGitSnapshot>
  readonly scrubPlantedGitArtifacts: (
    before: BareGitSnapshot,
  ) => Promise<{ readonly scrubbed: boolean; readonly details: readonly string[] }>
}
export interface ShellWriteSnapshot {
  readonly dirtyPaths: readonly string[]
  readonly fileStates: ReadonlyMap<string, string>
}
export interface BareGitSnapshot {
  readonly folder: string
  readonly isGitFolder: boolean
  readonly entries: readonly string[]
  readonly hadDotGit: boolean
}

// Other coding agents

export interface DelegateOrchestrator {
  delegate(request: {
    readonly parentSessionId: string
    readonly target: 'antigravity' | 'claude'
    readonly prompt: string
    readonly description: string
    readonly mode: 'read_only' | 'worktree_patch' | 'in_place'
    readonly verifyCommand?: string
    readonly sessionHandleOrId?: string
    readonly model?: string
    readonly effort?: 'low' | 'medium' | 'high' | 'max'
    readonly maxBudgetUsd?: number
    readonly repoRootCwd: string
    readonly taintState: 'tainted' | 'clean'
    readonly userApprovedAsk: boolean
    readonly ledger?: TavikLedger
    readonly signal: AbortSignal
  }): Promise<{
    readonly ok: boolean
    readonly summaryText: string
    readonly unifiedDiffPreview: string
    readonly verifyOutput: string
    readonly receipt: {
      readonly handle: string
      readonly target: string
      readonly subagentId: string
      readonly costUsd: number
      readonly changedFiles: readonly string[]
      readonly patchLandingStatus: string
      readonly classEDiffReceiptSha256?: string
      readonly localVerifyExitCode: number | null
      readonly worktreePath?: string
    }
  }>
}
