import type { ModelMessage } from '#platform/engine/index.ts'
import type { SeenLines } from './seen-lines.ts'
import { type CheckReceipt, freshReceipts, type TurnReceipts } from './turn-receipts.ts'

/**
 * What the harness knows of a session: all that its hooks read and change in the course of turns. It lives as long as the
 * session is in memory.
 */
export type HarnessSessionState = ReturnType<typeof createHarnessSessionState>

export const createHarnessSessionState = (cwd: string) => ({
  /** That of its worktree for a worker that has one. */
  cwd,
  lastProviderID: '',
  /** The window of that provider's model. */
  lastContextTokens: 0,

  // Worked out once for each folder
  staticMultiRepoSection: null as string | null,
  staticGitSnapshotSection: null as string | null,
  staticLandmarkSection: null as string | null,
  /** What had changed before the agent began. */
  initialDirtyPaths: null as ReadonlySet<string> | null,

  // Files and commands
  /** Numbers each touch of a file. */
  seq: 0,
  /** Numbers each edit: what was seen before one may no longer be true. */
  editEpoch: 0,
  viewedAbsPaths: new Set<string>(),
  editedAbsPaths: new Set<string>(),
  /** By their absolute paths, behind all links. */
  trackedFiles: new Map<string, TrackedFile>(),
  /** When the agent has last read or written other files, by the transcript. Null until somebody asks. */
  lastKnownAt: null as ReadonlyMap<string, number> | null,
  trackedCmds: [] as TrackedCommand[],
  /** `seq` at the last commit that went well. What it has left out was left out on purpose. */
  committedSeq: 0,
  lastEditedPath: '',
  sameFileChurn: 0,

  // Loops
  recentToolWindow: [] as readonly ToolCallRecord[],
  turnStepCount: 0,
  seenTurnStepKeys: new Set<string>(),
  consecutiveReadOnlySteps: 0,
  seenReadOnlyStepKeys: new Set<string>(),
  readOnlySpinCueSent: false,
  stepWrapUpCueSent: false,
  samplingRepeatBumpLevel: 0 as 0 | 1 | 2,
  failStreak: 0,
  /** Calls in a row that were refused since they only look, or failed just as before. */
  idleCalls: 0,
  pmBacktracks: 0,

  // The turn, and what it may claim at its end
  receipts: freshReceipts() as TurnReceipts,
  lastCheck: null as CheckReceipt | null,
  faithRetries: 0,
  isAutonomousWakeupTurn: false,
  latestWakeupText: '',
  turnAcknowledgedQuietly: false,
  originalUserGoal: '',
  latestUserTurnText: '',
  /** Rules that the person once gave, in their words. */
  userSecurityConstraints: [] as readonly string[],

  // Goals
  isGoalModeTurn: false,
  goalModeStatus: 'inactive' as 'inactive' | 'active' | 'complete',
  goalVerifyGateRetries: 0,
  cleanVerifyReceipts: [] as VerifyReceipt[],

  // The prompt as it was sent
  contextTurnCount: 0,
  /** From when the prompt began, so that its beginning stays the same. */
  frozenSessionDate: '',
  frozenPrefixBaseline: null as FrozenPrefix | null,
  lastPrefixFingerprint: null as PrefixFingerprint | null,
  lastEmittedContextState: null as ContextState | null,
  lastEmittedDelegatesKey: null as string | null,
  /** Come back at their place in every later request, until a compaction. */
  stickyContextDeltas: [] as { readonly msgIndex: number; readonly deltaBlock: string }[],
  lastProjectedMcpDigest: '',
  lastEstimatedPromptTokens: 0,
  maskedCallStubs: new Map<string, string>(),
  lastObsMaskTurn: -100,
  longReasoningState: null as LongReasoningNoticeState | null,
  checkStoredTruncationNextContext: true,
  emittedTruncationRecoveryKeys: new Set<string>(),

  // Compactions and forks
  compactionEpoch: 0,
  lastCompactionTurn: -100,
  justCompactedPendingCheck: false,
  activeSpeculativeCutover: null as SpeculativeCutover | null,
  isForkChild: false,
  lastSentParentForkSnapshot: null as ForkSnapshot | null,

  // Small models that look on
  sidecarTrajectorySteps: [] as TrajectoryStep[],
  sidecarTargetFoundAtStep: null as number | null,
  sidecarSemanticFaithRetries: 0,
  sidecarLastAsyncCompactorEpoch: -1,
})

/** Forgets what was worked out of the old folder; what the agent has done stays. */
export function moveHarnessSession(state: HarnessSessionState, cwd: string): void {
  Object.assign(state, {
    cwd,
    staticMultiRepoSection: null,
    staticGitSnapshotSection: null,
    staticLandmarkSection: null,
    initialDirtyPaths: null,
    lastKnownAt: null,
    frozenPrefixBaseline: null,
    lastEmittedContextState: null,
    stickyContextDeltas: [],
    lastPrefixFingerprint: null,
  } satisfies Partial<HarnessSessionState>)
}

/** Counts the steps of a turn anew. */
export function resetTurnStepState(state: HarnessSessionState): void {
  Object.assign(state, {
    turnStepCount: 0,
    recentToolWindow: [],
    consecutiveReadOnlySteps: 0,
    readOnlySpinCueSent: false,
    stepWrapUpCueSent: false,
    idleCalls: 0,
  } satisfies Partial<HarnessSessionState>)
  state.seenTurnStepKeys.clear()
  state.seenReadOnlyStepKeys.clear()
}

export interface TrackedFile {
  readonly relPath: string
  readonly absPath: string
  edited: boolean
  editCount: number
  recencySeq: number
  /** `seq` at its last edit; 0 for one that was only read. */
  editedSeq: number
  existsAtLastTouch: boolean
  /** As the agent has last read or written it, and nobody else. "" for what only the transcript may know. */
  diskHash: string
  /** As the agent has last read it, or it or one of its commands has left it. "" for what is gone. */
  leftHash: string
  /** Undefined as long as the agent has read nothing of it. */
  seen?: SeenLines
}

export interface TrackedCommand {
  /** Its beginning. */
  readonly command: string
  readonly exitOk: boolean
  readonly editEpoch: number
  readonly repoHash: string
}

/** What an ended call has shown, to compare later ones with. */
export interface ToolCallRecord {
  /** Equal for calls that do the same. */
  readonly sig: string
  readonly tool: string
  readonly summary: string
  /** Equal for results that say the same. */
  readonly result: string
  /** The file that it has shown. */
  readonly readFile?: string
  /** Equal for a failure that looks the same. Absent when the call went well. */
  readonly failure?: string
  /** Another one as soon as the model no longer sees earlier results. */
  readonly view: string
  /** Things may be different since. */
  readonly mayChange: boolean
  /** It can be once too often, other than what goes well and may change something, or waits. */
  readonly canRepeat: boolean
  /** Equal for commands that print parts of one file, where they have shown nothing new. */
  readonly sliceTargetKey?: string
}

export interface VerifyReceipt {
  readonly childSessionID: string
  readonly summary: string
  readonly verifiedAtMs: number
}

export interface FrozenPrefix {
  readonly providerId: string
  readonly contextTier: string
  readonly customSysPrompt: string
  readonly includeDelegateAgentTool: boolean
}

export interface PrefixFingerprint {
  readonly compactionEpoch: number
  readonly providerId: string
  readonly modelId: string
  readonly systemDigest: string
  readonly toolsDigest: string
  readonly toolDigests: Readonly<Record<string, string>>
  readonly prefixMessageDigests: readonly string[]
}

/** What the model was told of the session's surroundings, each as rendered. */
export interface ContextState {
  readonly activeMemory: string
  readonly pinnedContext: string
  readonly timezone: string
  /** In that time zone. */
  readonly date: string
  readonly dynamicCatalog?: string
}

export interface LongReasoningNoticeState {
  readonly remainingDelayCalls: number
  readonly peakReasoningTokens: number
}

export interface SpeculativeCutover {
  readonly rawSnapshotCount: number
  /** How many there were up to the person's newest words, of which it tells, too. Their digest: a fork has other ids. */
  readonly knownCount: number
  readonly knownDigest: string
  /** Stands in the place of those messages. It is made once: a model that has read it would have to read all anew. */
  readonly checkpoint: ModelMessage
}

/** What was last sent to the model, for a forked subagent to begin with. */
export interface ForkSnapshot {
  readonly providerID: string
  readonly modelID: string
  readonly system: readonly { readonly type: 'text'; readonly text: string }[]
  readonly tools: Readonly<Record<string, { readonly description: string; readonly input: object }>>
  readonly messages: readonly ModelMessage[]
}

export interface TrajectoryStep {
  readonly step: number
  readonly tool: string
  readonly target: string
  readonly isMutation: boolean
  readonly matchesGoal: boolean
}
