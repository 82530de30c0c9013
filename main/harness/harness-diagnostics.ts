import type { PromptTokenBreakdown } from './stream/prompt-tokens.ts'

/** How often the harness has stepped in since the engine began. */
export type HarnessDiagnostics = ReturnType<typeof makeHarnessDiagnostics>

export const makeHarnessDiagnostics = () => ({
  // Context
  compactions: 0,
  compactionCooldownGuards: 0,
  compactionOvershootWarnings: 0,
  compactionGrowthGuardSkips: 0,
  speculativeCompactionsStarted: 0,
  speculativeCompactionsCommitted: 0,
  speculativeCompactionsDiscarded: 0,
  speculativeCompactionTimeSavedMs: 0,
  obsMasks: 0,
  memTraceDrifts: 0,
  workingSetRestores: 0,
  knowledgeRecalls: 0,
  prefixInvalidations: 0,
  /** Of the latest one. */
  lastPrefixInvalidationCauses: [] as readonly string[],
  contextDeltasEmitted: 0,
  dynamicCatalogUpdatesEmitted: 0,
  longReasoningReminders: 0,
  tieredModelRoutes: 0,
  tieredTitleRoutes: 0,
  tieredSubagentFastRoutes: 0,
  promptTokenBreakdown: null as PromptTokenBreakdown | null,

  // Calls
  editGroundWarnings: 0,
  depSyncHints: 0,
  toolPulseCues: 0,
  loopHardBlocks: 0,
  pmCoderBacktracks: 0,
  tccBlocks: 0,
  fileLockContentionWaits: 0,
  degenerateQuestionBlocks: 0,
  mcpTwoStepEscalations: 0,
  subagentRoleViolations: 0,
  forkSubagentSpawns: 0,
  recursiveForkBlocks: 0,
  worktreeWorkerSpawns: 0,
  dynamicToolLookups: 0,
  dynamicToolCalls: 0,
  dynamicToolNamespaceRepairs: 0,
  dynamicToolArgFlattenRepairs: 0,
  programmaticBatchCalls: 0,
  programmaticBatchInnerCalls: 0,
  conversationSearches: 0,
  ackNotificationsAccepted: 0,
  ackNotificationsRefused: 0,

  // Results
  spilledToolOutputs: 0,
  spilledToolOutputBytes: 0,
  storeQuotaRejections: 0,
  shellSandboxWraps: 0,
  bareGitEscapesScrubbed: 0,
  shellOutputWatchdogKills: 0,

  // Ends of turns
  faithCheckRetries: 0,
  goalVerifyGateBlocks: 0,
  goalVerifiedCompletions: 0,
  streamLoopsAborted: 0,
  steerPreemptions: 0,

  // Agent Tavik
  sidecarShadowEvaluations: 0,
  sidecarQuarantineBlocks: 0,
  tavikEpochRecompiles: 0,
  tavikZeroLlmToolPrunes: 0,
  tavikStepZeroBriefings: 0,
  tavikCounterexampleBlocks: 0,
  tavikDistinguishingProbeBlocks: 0,
  tavikTaintNarrowingAsks: 0,
  tavikLandmarkRegressions: 0,
  tavikPredictionChecksTotal: 0,
  tavikPredictionChecksMatched: 0,
  /** How often predictions came true, in percent. */
  tavikPredictionCalibrationPct: 100,
  tavikClassEExecCalls: 0,
  tavikClassEExecRefusals: 0,
})
