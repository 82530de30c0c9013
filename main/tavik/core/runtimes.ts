import { sessionState } from '../../base/session-state.ts'
import type { StepZeroBriefing } from './briefing/build-briefing.ts'
import { type BudgetMode, parseBudgetMode, usualBudgetMode } from './budget-mode.ts'
import { renewConstraints, seedCompactionImmuneConstraints } from './constraints.ts'
import { HypothesisTracker, type TavikPrediction } from './hypotheses.ts'
import { LandmarkGuard } from './landmarks.ts'
import {
  changeSymbolicLedger,
  goalText,
  placeholderGoal,
  readSymbolicLedger,
  seedSymbolicLedger,
  symbolicLedgerPath,
  type TavikSymbolicStateLedger,
} from './ledger.ts'
import type { ConversationTaint } from './taint.ts'

/** Whose ledger it is, and what it is made of when there is none yet. */
export interface TavikSession {
  readonly sessionsRoot: string
  readonly sessionID: string
  readonly cwd: string
  readonly initialPromptText: string
  readonly userSecurityConstraints: readonly string[]
}

export type EpochBoundary = 'subgoal_locked' | 'hypothesis_falsified' | 'pressure_threshold'

/** For the next command that fits. */
export interface StagedPrediction extends Omit<TavikPrediction, 'approachSignature'> {
  /** Part of the command; without it the next one counts. */
  readonly commandOrSignature?: string
}

/** A briefing holds only for the conversation and the place for which it was written. */
export interface PlacedBriefing extends StepZeroBriefing {
  /** Of the first prompt, whose files stand in it. A checkpoint has none. */
  readonly promptId?: string
  /** "" for tools that work elsewhere. */
  readonly folder: string
}

/** What Agent Tavik knows of a session while that is in memory. */
export interface SymbolicLedgerRuntime extends ConversationTaint {
  ledger: TavikSymbolicStateLedger
  budgetMode: BudgetMode
  /** The one that the model was told last. The usual one needs no words. */
  lastEmittedBudgetMode: BudgetMode
  /** Why the conversation's older part is to be replaced by a checkpoint. */
  pendingEpochBoundaryReason: EpochBoundary | null
  epochRecompiles: number
  zeroLlmToolPrunes: number
  /** How many messages were shortened by leaving out results of tools. */
  stage1PrunedRawCount: number
  /** Null until one was written. */
  briefing: PlacedBriefing | null
  ranDistinguishingProbeSinceHypotheses: boolean
  stagedPrediction: StagedPrediction | null
  /** An edit of one of these files puts the subgoal's check in question. */
  readonly subgoalAffectedPaths: Map<string, readonly string[]>
  /** Signatures of approaches that the person has allowed once; `*` stands for any. */
  readonly oneShotTaintApprovals: Set<string>
  readonly hypothesisTracker: HypothesisTracker
  readonly landmarkGuard: LandmarkGuard
}

interface Kept {
  creating?: Promise<SymbolicLedgerRuntime>
  runtime?: SymbolicLedgerRuntime
}

/** One record for each session, filled from its ledger when it is first asked for. */
export class TavikRuntimes {
  readonly #kept = sessionState((): Kept => ({}))
  readonly #taintOf: (sessionId: string) => Promise<ConversationTaint>

  constructor(taintOf: (sessionId: string) => Promise<ConversationTaint>) {
    this.#taintOf = taintOf
  }

  of(session: TavikSession): Promise<SymbolicLedgerRuntime> {
    const kept = this.#kept.of(session.sessionID)
    kept.creating ??= this.#create(session).then(
      (runtime) => {
        kept.runtime = runtime
        return runtime
      },
      (error) => {
        kept.creating = undefined
        throw error
      },
    )
    return kept.creating
  }

  peek(sessionId: string): SymbolicLedgerRuntime | undefined {
    return this.#kept.peek(sessionId)?.runtime
  }

  async #create(session: TavikSession): Promise<SymbolicLedgerRuntime> {
    const taint = await this.#taintOf(session.sessionID)
    return createSymbolicLedgerRuntime(session, taint)
  }
}

export async function createSymbolicLedgerRuntime(
  { cwd, initialPromptText, sessionID, sessionsRoot, userSecurityConstraints }: TavikSession,
  taint: ConversationTaint,
): Promise<SymbolicLedgerRuntime> {
  const file = symbolicLedgerPath(sessionsRoot, sessionID)
  const goal = goalText(initialPromptText)
  const stored = await readSymbolicLedger(file)
  const known = stored ?? seedSymbolicLedger(goal || placeholderGoal)
  const seeded = await seedCompactionImmuneConstraints(cwd, userSecurityConstraints)
  const ledger = {
    ...known,
    compactionImmuneConstraints: renewConstraints(known.compactionImmuneConstraints, seeded),
  }
  if (goal && !stored) await changeSymbolicLedger(file, (written) => written ?? ledger)

  const hypothesisTracker = trackerFor(ledger)
  return {
    ledger,
    budgetMode: parseBudgetMode(initialPromptText),
    lastEmittedBudgetMode: usualBudgetMode,
    pendingEpochBoundaryReason: null,
    epochRecompiles: 0,
    zeroLlmToolPrunes: 0,
    stage1PrunedRawCount: 0,
    briefing: null,
    ranDistinguishingProbeSinceHypotheses: hypothesisTracker.getActiveHypothesisCount() < 2,
    stagedPrediction: null,
    subgoalAffectedPaths: new Map(),
    oneShotTaintApprovals: new Set(),
    hypothesisTracker,
    landmarkGuard: guardFor(ledger),
    taintSources: taint.taintSources,
    get sessionTainted() {
      return taint.sessionTainted
    },
    set sessionTainted(isTainted) {
      taint.sessionTainted = isTainted
    },
  }
}

function trackerFor({ activeHypotheses, falsifiedDeadEnds }: TavikSymbolicStateLedger): HypothesisTracker {
  const tracker = new HypothesisTracker()
  for (const { claim, distinguishingProbe, id } of activeHypotheses)
    tracker.addHypothesis(id, claim, distinguishingProbe)
  for (const { approachSignature, counterexampleSummary, witnessSeq } of falsifiedDeadEnds) {
    tracker.seedFalsifiedDeadEnd(approachSignature, counterexampleSummary, witnessSeq)
  }
  tracker.allowRetries() // nobody knows what was done since
  return tracker
}

function guardFor({ subgoals }: TavikSymbolicStateLedger): LandmarkGuard {
  const guard = new LandmarkGuard()
  for (const { id, lockedAtSeq = 1, status, title, verifyCommand } of subgoals) {
    guard.registerSubgoal(id, title, verifyCommand)
    if (status === 'verified_locked') guard.recordStepCheck(id, 0, lockedAtSeq)
  }
  return guard
}
