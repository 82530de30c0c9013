import type { EngineModelRef } from '#platform/engine/index.ts'
import type { hostShellSandbox } from '../exec/sandbox/host-shell-sandbox.ts'
import type { VerifiedMemoryLedger } from '../memory/ledger/verified-memory-ledger.ts'
import type { openAgentStore } from '../memory/stores/agent-store.ts'
import type { AgentTavik } from '../tavik/core/agent-tavik.ts'
import type { TavikSymbolicStateLedger } from '../tavik/core/ledger.ts'
import type { SidecarCoordinator } from '../tavik/core/sidecars/coordinator.ts'
import type { DynamicToolRegistry } from '../tools/dynamic-tools.ts'
import type { pdfReader } from '../tools/pdf/read-pdf.ts'
import type { buildWorkspaceIndex, captureLandmarkSection } from '../tools/workspace/index/workspace-index.ts'
import type { languageTools } from '../tools/workspace/lsp/lsp-namespace.ts'

/**
 * Parts of the program that the harness works with. The assembly hands in those that are there. Without one the harness
 * leaves out what needs it, and pretends nothing.
 */
export interface HarnessNeighbours {
  readonly dynamicTools?: DynamicToolRegistry
  readonly lsp?: ReturnType<typeof languageTools>
  readonly workspaceIndex?: WorkspaceIndex
  readonly pdf?: typeof pdfReader
  readonly memory?: Pick<VerifiedMemoryLedger, 'buildActiveMemorySection' | 'remember' | 'revise' | 'forget' | 'search'>
  /** Files that agents keep between turns (`personal`: between conversations). */
  readonly openStore?: typeof openAgentStore
  readonly prepareHostShellSandbox?: ReturnType<typeof hostShellSandbox>
  readonly tavik?: AgentTavik
  readonly sidecars?: SidecarCoordinator
  /** The tools of the session work in a virtual machine, on files that this computer doesn't know. */
  readonly isInVm?: (sessionId: string) => boolean
  /** What answers in the place of a model: its name, "" where nobody knows it. Undefined for the model itself. */
  readonly servedInPlaceOf?: (model: EngineModelRef) => string | undefined
  /** Other coding agents; nothing while none of them can be used. */
  readonly delegates?: () => DelegateOrchestrator | undefined
  /** Names of those that are switched on, in a fixed order. */
  readonly enabledDelegates?: (sessionId: string) => readonly string[]
  /** The lines of a sealed transcript, in the clear; undefined for any other file. */
  readonly openMirrorText?: (file: string, key?: Uint8Array) => string | undefined
}

/** Of what the index tells, the harness reads these. */
type IndexFacts = Pick<
  Awaited<ReturnType<typeof buildWorkspaceIndex>>,
  'workspaceRoot' | 'fileCount' | 'dirCount' | 'mode' | 'elapsedMs' | 'merkleRoot' | 'simhash256' | 'landmarks'
>

export interface WorkspaceIndex {
  readonly captureLandmarkSection: typeof captureLandmarkSection
  readonly buildWorkspaceIndex: (...asked: Parameters<typeof buildWorkspaceIndex>) => Promise<IndexFacts>
}

/** Hands work to other coding agents. It stands above the harness, which therefore says what it needs. */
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
    readonly ledger?: TavikSymbolicStateLedger
    readonly signal: AbortSignal
    /** Hears of the copy of the project in which the other agent works. */
    readonly onCopy: (folder: string) => void
    /** Called before its work lands in these files. Gives what is to be called after it. */
    readonly keepFiles: (paths: readonly string[]) => Promise<() => Promise<void>>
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
      readonly classEDiffReceiptSha256: string | null
      readonly localVerifyExitCode: number | null
      readonly worktreePath: string | null
    }
  }>
}
