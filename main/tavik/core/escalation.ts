/*
 * Decides whether a task stays with the local model or goes to another agent, which may need
 * approval first. evaluateTwoGateEscalation asks the delegate gate, whose denial ends the matter,
 * then looks for a direct trigger, and only then weighs confidence against cost in
 * evaluateConfidenceCascade. There the confidence may pass through a calibration map, and a
 * refused map keeps the task local. Probabilities are compared as whole ten thousandths, and a
 * cost of -1 means that there is no usable figure. Nothing is kept between calls.
 */
import { applyCalibrationMap, type CalibrationRefusal } from './calibration.ts'
import { type DecisionOverrides, isUnitProbability, resolveDecisionThreshold } from './decision-settings.ts'
import type { CalibrationMap } from './decisions.ts'
import { type AuthorityDecision, type DelegateGateRequest, evaluateDelegateGate } from './gates.ts'

export type TaintState = 'clean' | 'tainted'
export type EscalationVerdict = 'stay_local' | 'allow' | 'ask_taint'

/** What the gate for other agents looks at. */
export interface DelegateGateInput {
  readonly delegateConnected: boolean
  readonly mode?: DelegateGateRequest['mode']
  readonly configuredDecision?: string
  readonly taintState?: TaintState
  readonly secretScrubbed?: boolean
  readonly insideWorkspace?: boolean
}

interface Calibration {
  readonly map: CalibrationMap
  readonly modelIdentity: string
  readonly questionSetDigest: string
  readonly minSamples?: number
}

/** What an attempt costs, and what it costs when it fails. */
export interface LossSpec {
  readonly computeCents: number
  readonly lambdaTimeBps: number
  readonly tAgentSec: number
  /** How likely it succeeds, in ten thousandths. */
  readonly passBps: number
  readonly fallbackCents: number
}

export interface CascadeRequest extends DelegateGateInput {
  /** How sure the local model is to succeed. */
  readonly localConfidenceProb: number
  readonly calibration?: Calibration
  readonly decisionOverrides?: DecisionOverrides
  /**
   * Both losses must be in the same unit, since they are compared directly.
   */
  readonly expectedLossLocal: number
  readonly expectedLossCloud: number
}

export interface ConfidenceCascadeResult {
  readonly decision: EscalationVerdict
  readonly reason: string
  readonly rawLocalConfidence: number
  readonly calibratedLocalConfidence: number
  /** -1 when there is no such number. */
  readonly localConfidenceBps: number
  readonly minLocalConfidenceBps: number
  readonly expectedLossLocal: number
  readonly expectedLossCloud: number
  /**
   * False without a map, after a refusal, and when the gate denied before calibrating.
   */
  readonly calibrationApplied: boolean
  readonly calibrationRefusalReason: CalibrationRefusal | null
  readonly authorityGateDecision: AuthorityDecision['decision']
}

/** How the local run goes, and what is known of its chances. */
export interface CascadeContext {
  /** The person has asked for another agent. */
  readonly explicitUserTag?: boolean
  readonly initialTokens?: number
  readonly consecutiveThinkCaps?: number
  readonly madeEdit?: boolean
  readonly unchangedFailCycles?: number
  readonly localConfidenceProb?: number
  readonly calibration?: Calibration
  readonly decisionOverrides?: DecisionOverrides
  /**
   * A given loss wins over one worked out from the spec.
   */
  readonly expectedLossLocal?: number
  readonly expectedLossCloud?: number
  /**
   * Without passBps, the local confidence takes its place.
   */
  readonly localLossSpec?: Omit<LossSpec, 'passBps'> & Partial<Pick<LossSpec, 'passBps'>>
  readonly cloudLossSpec?: LossSpec
}

export interface EscalationDecision {
  readonly decision: EscalationVerdict
  readonly trigger: 'none' | 'pre_turn' | 'progress_stall' | 'confidence_cascade'
  readonly reason: string
  readonly authorityGateDecision: AuthorityDecision['decision']
  /**
   * Null unless the cascade was reached; one that says to stay is kept too, for its figures.
   */
  readonly confidenceCascade: ConfidenceCascadeResult | null
}

/**
 * A prompt of exactly this many tokens doesn't trigger yet.
 */
const largePrompt = 200_000

/**
 * Whether a task goes to another agent: at once when the person wants it, when it is very large or when the local run is
 * stuck; otherwise when the local model isn't sure enough and the other one costs less.
 */
export function evaluateTwoGateEscalation(request: DelegateGateInput & CascadeContext): EscalationDecision {
  const gate = askDelegateGate(request)
  const stay = (reason: string, confidenceCascade: ConfidenceCascadeResult | null = null): EscalationDecision => ({
    decision: 'stay_local',
    trigger: 'none',
    reason,
    confidenceCascade,
    authorityGateDecision: gate.decision,
  })
  // Comes before the triggers, so even an explicit wish can't override a denial.
  if (gate.decision === 'deny') return stay(gate.reason)

  const trigger = openGate(request)
  if (trigger) {
    // Whatever the gate neither allows nor denies becomes ask_taint.
    return {
      decision: gate.decision === 'allow' ? 'allow' : 'ask_taint',
      trigger,
      reason: `two_gate_${trigger}_escalation`,
      authorityGateDecision: gate.decision,
      confidenceCascade: null,
    }
  }

  const { localConfidenceProb } = request
  if (localConfidenceProb === undefined) return stay('stay_local_default')
  // The losses are spread last because the request may hold them as undefined, and the worked-out
  // ones must replace that.
  const cascade = evaluateConfidenceCascade({
    ...request,
    localConfidenceProb,
    ...expectedLosses(request, localConfidenceProb),
  })
  if (cascade.decision === 'stay_local') return stay(cascade.reason, cascade)
  return {
    decision: cascade.decision,
    trigger: 'confidence_cascade',
    reason: cascade.reason,
    authorityGateDecision: gate.decision,
    confidenceCascade: cascade,
  }
}

/** Escalates only when the local model isn't sure enough and the other one is expected to cost less. */
export function evaluateConfidenceCascade(request: CascadeRequest): ConfidenceCascadeResult {
  const { expectedLossCloud, expectedLossLocal, localConfidenceProb: raw } = request
  const minLocalConfidenceBps = toBps(
    resolveDecisionThreshold('delegate.escalate.confidence', request.decisionOverrides),
  )
  const gate = askDelegateGate(request)
  const calibrated = gate.decision === 'deny' ? undefined : calibrate(raw, request.calibration)
  const confidence = calibrated?.ok ? calibrated.calibratedProbability : raw
  const result = (decision: EscalationVerdict, reason: string): ConfidenceCascadeResult => ({
    decision,
    reason,
    minLocalConfidenceBps,
    expectedLossLocal,
    expectedLossCloud,
    rawLocalConfidence: raw,
    calibratedLocalConfidence: confidence,
    localConfidenceBps: Number.isFinite(confidence) ? toBps(confidence) : -1,
    calibrationApplied: calibrated?.ok ?? false,
    calibrationRefusalReason: calibrated && !calibrated.ok ? calibrated.reason : null,
    authorityGateDecision: gate.decision,
  })
  if (gate.decision === 'deny') return result('stay_local', gate.reason)
  // A refused map doesn't fall back on the raw confidence for the decision: the task stays local.
  if (calibrated && !calibrated.ok) return result('stay_local', `calibration_refused:${calibrated.reason}`)
  const isLoss = (loss: number) => Number.isFinite(loss) && loss >= 0
  // Catches the -1 that stands for bad or missing figures before it could pass for the cheaper
  // cost.
  if (!isUnitProbability(confidence) || !isLoss(expectedLossLocal) || !isLoss(expectedLossCloud)) {
    return result('stay_local', 'invalid_cascade_inputs')
  }
  if (toBps(confidence) >= minLocalConfidenceBps) return result('stay_local', 'local_confidence_sufficient')
  // Equal costs keep the work local.
  if (expectedLossCloud >= expectedLossLocal) return result('stay_local', 'cloud_not_cheaper_than_local')
  return gate.decision === 'allow'
    ? result('allow', 'confidence_cascade_escalate')
    : result('ask_taint', 'confidence_cascade_escalate_requires_approval')
}

/** In ten thousandths of a cent; -1 for figures that make no sense. */
export function expectedLossCents(spec: LossSpec): number {
  const { computeCents, fallbackCents, lambdaTimeBps, passBps, tAgentSec } = spec
  // A NaN figure passes here and gives NaN, which isLoss in the cascade then refuses.
  if (Math.min(computeCents, lambdaTimeBps, tAgentSec, passBps, fallbackCents) < 0 || passBps > 10_000) return -1
  // Each factor loses its fraction before multiplying, which keeps the sum whole: passBps 7500
  // with a fallback of 8 cents gives 2500 * 8 = 20000.
  const fallback = (10_000 - Math.trunc(passBps)) * Math.trunc(fallbackCents)
  return Math.trunc(computeCents) * 10_000 + Math.trunc(lambdaTimeBps) * Math.trunc(tAgentSec) + fallback
}

/** The same triggers for callers that know no more than whether a delegate is there and what the agent has read. */
export function classifyTwoGateEscalation(
  request: Required<
    Pick<
      CascadeContext,
      'explicitUserTag' | 'initialTokens' | 'consecutiveThinkCaps' | 'madeEdit' | 'unchangedFailCycles'
    >
  > & { readonly delegateConnected: boolean; readonly taintState: TaintState },
): EscalationVerdict {
  // Asks no gate, so a mode or configured decision has no say here.
  if (!request.delegateConnected || !openGate(request)) return 'stay_local'
  return request.taintState === 'tainted' ? 'ask_taint' : 'allow'
}

/**
 * Undefined means that neither trigger applies. pre_turn is tested first and so wins when both do.
 * Two think caps count only while no edit was made; three unchanged failures count regardless.
 * Absent counters are 0.
 */
function openGate(run: CascadeContext): 'pre_turn' | 'progress_stall' | undefined {
  const { consecutiveThinkCaps = 0, explicitUserTag, initialTokens = 0, madeEdit, unchangedFailCycles = 0 } = run
  if (explicitUserTag || initialTokens > largePrompt) return 'pre_turn'
  if ((consecutiveThinkCaps >= 2 && !madeEdit) || unchangedFailCycles >= 3) return 'progress_stall'
}

/**
 * Fills in what the caller left out: worktree_patch, allow, scrubbed and inside the workspace, and
 * an absent taintState counts as not tainted. A caller that knows otherwise has to say so, or the
 * gate won't hear of it.
 */
const askDelegateGate = (request: DelegateGateInput): AuthorityDecision =>
  evaluateDelegateGate({
    delegateConnected: request.delegateConnected,
    mode: request.mode ?? 'worktree_patch',
    configuredDecision: request.configuredDecision ?? 'allow',
    tainted: request.taintState === 'tainted',
    secretScrubbed: request.secretScrubbed ?? true,
    insideWorkspace: request.insideWorkspace ?? true,
  })

const calibrate = (rawProbability: number, calibration: Calibration | undefined) =>
  calibration && applyCalibrationMap(calibration.map, { ...calibration, rawProbability })

/**
 * Uses the calibrated confidence, so that the cost rests on the same figure as the threshold
 * check. A refused map leaves the raw one here, but the cascade then stays local anyway.
 */
function expectedLosses(context: CascadeContext, raw: number) {
  const { cloudLossSpec, expectedLossCloud, expectedLossLocal, localLossSpec } = context
  const calibrated = calibrate(raw, context.calibration)
  const probability = calibrated?.ok ? calibrated.calibratedProbability : raw
  // Clamped so that a confidence out of range still gives a valid passBps; the cascade refuses
  // such a confidence itself.
  const passBps = toBps(Math.min(1, Math.max(0, probability)))
  return {
    expectedLossLocal:
      expectedLossLocal ??
      (localLossSpec ? expectedLossCents({ ...localLossSpec, passBps: localLossSpec.passBps ?? passBps }) : -1),
    expectedLossCloud: expectedLossCloud ?? (cloudLossSpec ? expectedLossCents(cloudLossSpec) : -1),
  }
}

/**
 * Rounds to a whole number, so 0.33333 gives 3333 and comparisons are free of float noise.
 */
const toBps = (probability: number) => Math.round(probability * 10_000)
