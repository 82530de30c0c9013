import type { ModelMessage } from '#platform/engine/index.ts'
import type { TrackedCommand, TrackedFile, TrajectoryStep } from '../guards/harness-session.ts'

/** What Agent Tavik keeps of a session, and how it judges calls. */
export interface TavikCore {
  readonly runtimes: {
    /** Reads the session's ledger, or makes one of the first words of its person. */
    of(session: TavikSession): Promise<TavikRuntime>
    peek(sessionId: string): TavikRuntime | undefined
  }
  /** Brings the ledger up to date and stores it. */
  readonly updateSymbolicLedgerAfterStep: (
    runtime: TavikRuntime,
    session: TavikSession & TavikWork,
  ) => Promise<TavikLedger>
  readonly parseBudgetMode: (text: string, usual?: BudgetMode) => BudgetMode
  readonly renderBudgetObjective: (mode: BudgetMode) => string
  readonly renderConversationCheckpoint: (
    ledger: TavikLedger,
    summary: string,
    trigger: string,
    epoch: number,
  ) => string
  readonly runStepZeroJudgment: (request: { readonly rootCwd: string; readonly prompt: string }) => Promise<{
    readonly briefing: {
      readonly renderedEpochZeroBriefing: string
      readonly resolvedFullTargetPaths: readonly string[]
    }
    readonly scorerElapsedMs: number
    readonly usedBrevletCheckpointVocab: boolean
    readonly usedLiveSidecarEndpoint: boolean
  }>
  readonly injectStepZeroBriefing: (message: ModelMessage, briefing: string) => ModelMessage
  readonly toolResultPruner: (
    messages: readonly ModelMessage[],
    options: { readonly keepRecentToolMessages?: number; readonly minPruneChars?: number },
  ) => { readonly messages: ModelMessage[]; readonly prunedPartsCount: number }
  readonly approachSignatureForToolCall: (tool: string, input: Readonly<Record<string, unknown>>) => string
  readonly classifyToolAuthority: (tool: string, input: Readonly<Record<string, unknown>>) => ToolAuthority
  readonly evaluateAuthorityGates: (
    tool: string,
    input: Readonly<Record<string, unknown>>,
    approachSignature: string,
    runtime: TavikRuntime,
    authority: ToolAuthority,
  ) => { readonly blockedMessage: string | null; readonly countedTaintAsk: boolean }
}

export type BudgetMode = 'thorough' | 'fast' | 'minimal-actions'
export type EpochBoundary = 'subgoal_locked' | 'hypothesis_falsified' | 'pressure_threshold'

/** Whose ledger it is, and what it is made of when there is none yet. */
export interface TavikSession {
  readonly sessionsRoot: string
  readonly sessionID: string
  readonly cwd: string
  readonly initialPromptText: string
  readonly userSecurityConstraints: readonly string[]
}
export interface TavikWork {
  readonly originalUserGoal: string
  readonly latestUserTurnText: string
  readonly trackedFiles: readonly TrackedFile[]
  readonly trackedCmds: readonly TrackedCommand[]
  readonly seq: number
}

export interface TavikLedger {
  readonly goalContract: { readonly verbatimPrompt: string; readonly acceptanceChecks: readonly string[] }
  readonly subgoals: readonly TavikSubgoal[]
}
export interface TavikSubgoal {
  readonly id: string
  readonly title: string
  readonly verifyCommand: string
  readonly status: 'pending' | 'in_progress' | 'verified_locked'
  readonly lockedAtSeq?: number
}

export interface TavikRuntime {
  ledger: TavikLedger
  budgetMode: BudgetMode
  lastEmittedBudgetMode: BudgetMode | null
  pendingEpochBoundaryReason: EpochBoundary | null
  epochRecompiles: number
  zeroLlmToolPrunes: number
  stage1PrunedRawCount: number
  /** Null until it was tried; "" when there is none. */
  stepZeroBriefing: string | null
  stepZeroElapsedMs: number
  stepZeroUsedBrevletSidecar: boolean
  sessionTainted: boolean
  taintSources: string[]
  ranDistinguishingProbeSinceHypotheses: boolean
  regressedSubgoalsCount: number
  stagedPrediction: StagedPrediction | null
  readonly subgoalAffectedPaths: Map<string, readonly string[]>
  readonly oneShotTaintApprovals: Set<string>
  readonly hypothesisTracker: HypothesisTracker
  readonly landmarkGuard: LandmarkGuard
}

export interface StagedPrediction {
  readonly commandOrSignature?: string
  readonly expectedExit: number
  readonly expectedSignalSubstring?: string
  readonly testsHypothesisId: string
}
/** Of a call that runs. */
export interface Prediction {
  readonly testsHypothesisId: string
  readonly approachSignature: string
  readonly expectedExit: number
  readonly expectedSignalSubstring?: string
}

export interface HypothesisTracker {
  addHypothesis(id: string, claim: string, distinguishingProbe?: string): void
  removeHypothesis(id: string): boolean
  recordPredictionOutcome(
    prediction: Prediction,
    outcome: { readonly actualExit: number; readonly output: string; readonly seq: number },
  ): { readonly matched: boolean; readonly falsifiedNow: boolean }
  checkActionAdmissible(action: {
    readonly approachSignature: string
    readonly isProductionSourceMutation: boolean
    readonly ranDistinguishingProbe: boolean
  }): { readonly allowed: boolean; readonly reason?: string }
  getPredictionCalibrationPct(): number
  getPredictionCounts(): { readonly total: number; readonly matched: number }
  getActiveHypothesisCount(): number
  seedFalsifiedDeadEnd(approachSignature: string, summary: string, witnessSeq: number): void
  exportSnapshot(): { readonly activeHypotheses: readonly object[]; readonly falsifiedDeadEnds: readonly object[] }
}

export interface LandmarkGuard {
  registerSubgoal(id: string, title: string, verifyCommand: string): void
  recordStepCheck(
    subgoalId: string | null,
    exitCode: number | null,
    seq: number,
  ): { readonly lockedCount: number; readonly regressedLockedSubgoal: boolean; readonly stalled: boolean }
  getLandmarkCounts(): {
    readonly hasReversiblePass: boolean
    readonly totalSubgoals: number
    readonly lockedSubgoals: number
    readonly unlockedSubgoals: number
  }
  exportSubgoals(): readonly TavikSubgoal[]
}

export interface ToolAuthority {
  readonly capability: 'read' | 'write' | 'send' | 'critical'
  readonly reversibilityTier: 1 | 2 | 3 | 4
  readonly isReadOnlyProbe: boolean
  readonly isProductionSourceMutation: boolean
  readonly taintSource: string | null
}

// Small models that look on

export type SidecarRole = 'router_rescue' | 'trajectory_supervisor' | 'working_set_compactor' | 'semantic_faith_critic'
export type SidecarMode = 'off' | 'shadow' | 'active'

export interface SidecarCoordinator {
  getMode(): SidecarMode
  getRoleEffectiveMode(role: SidecarRole): SidecarMode
  recordObservation(observation: {
    readonly sessionId: string
    readonly role: SidecarRole
    readonly mode: SidecarMode
    readonly stepOrTurn: number
    readonly summary: string
    readonly prediction: unknown
  }): void
  routeSidecarTier(prompt: {
    readonly promptTokens: number
    readonly estimatedFilesToTouch: number
    readonly isAuxiliarySystemOneTask: boolean
    readonly requiresMultiRepoOrDeepRefactor: boolean
    readonly offlineLocalOnlyMode: boolean
    readonly localBrevletHealthy: boolean
    readonly localZuzuravHealthy: boolean
  }): { readonly chosenTier: string; readonly scores: readonly object[]; readonly reason: string }
  goalMentionsTarget(goal: string, target: string): boolean
  superviseTrajectory(work: {
    readonly immutableUserGoal: string
    readonly stepNumber: number
    readonly editEpoch: number
    readonly targetFoundAtStep: number | null
    readonly recentSteps: readonly TrajectoryStep[]
    readonly distinctFilesViewed: number
  }): {
    readonly topLabel: string
    readonly probabilities: Readonly<Record<string, number>>
    readonly tailCueIfActive: string | null
  }
  buildFrontierRescueBrief(work: {
    readonly immutableUserGoal: string
    readonly verifiedMemTraceCitations: readonly { readonly relPath: string; readonly diskHash: string }[]
    readonly gitDiffStat: string
    readonly blockerSummary: string
    readonly maxTokens?: number
  }): { readonly brief: string; readonly estimatedTokens: number }
  buildGroundedFindingsDigest(work: {
    readonly cwd: string
    readonly immutableUserGoal: string
    readonly draft: {
      readonly verifiedFindings: readonly { readonly path: string; readonly note: string }[]
      readonly discardedPaths: readonly string[]
      readonly nextConcreteEdit: { readonly path: string; readonly summary: string } | null
    }
  }): Promise<{
    readonly verifiedFindings: readonly object[]
    readonly droppedHallucinatedPaths: readonly string[]
    readonly estimatedTokens: number
  }>
  evaluateSemanticFaithCheck(reply: {
    readonly immutableUserGoal: string
    readonly editedRelPaths: readonly string[]
    readonly draftReply: string
    readonly layer1DeterministicCorrection: string | null
    readonly priorSemanticRetries: number
  }): {
    readonly status: 'layer1_enforced' | 'aligned' | 'partial_goal_completion'
    readonly confidence: number
    readonly shouldTriggerSelfCheck: boolean
    readonly correctionPrompt: string | null
  }
}
