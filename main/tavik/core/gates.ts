/*
 * Decides whether a tool call may run, must be approved by the person, or is refused. Two pure
 * gates turn a request into a decision with a reason: one weighs how far an effect can be undone
 * against the proven subgoals, the other covers handing work to another agent.
 * evaluateAuthorityGates builds the request from the live session, picks one of the gates, and
 * turns its decision into a message. It alone changes state, by removing a one-time approval from
 * the session. In both gates the checks run from hard refusals to softer asks, so their order
 * decides which reason is reported.
 */
import type { ToolAuthorityClass, ToolCapability } from './authority.ts'
import { delegateModeRanks, detectDelegateToolCall } from './delegate-calls.ts'
import type { LandmarkGuard } from './landmarks.ts'

export interface AuthorityDecision {
  readonly decision: 'allow' | 'ask' | 'deny'
  readonly reason: string
}

export interface ReversibilityRequest {
  /**
   * A whole number from 1 to 4; 4 is the tier that has to wait for proof.
   */
  readonly reversibilityTier: number
  readonly hasReversiblePass: boolean
  readonly unlockedSubgoals: number
  readonly regressedSubgoals: number
  readonly configuredDecision: AuthorityDecision['decision']
  readonly capability: ToolCapability
  readonly tainted: boolean
  readonly insideWorkspace: boolean
}

export interface DelegateGateRequest {
  readonly delegateConnected: boolean
  readonly secretScrubbed: boolean
  /** Its name or its rank. */
  readonly mode: string | number
  /**
   * A plain string, unlike in ReversibilityRequest, so the gate has to refuse unknown values
   * itself.
   */
  readonly configuredDecision: string
  readonly tainted: boolean
  readonly insideWorkspace: boolean
}

const deny = (reason: string): AuthorityDecision => ({ decision: 'deny', reason })
const ask = (reason: string): AuthorityDecision => ({ decision: 'ask', reason })
const allow = (reason: string): AuthorityDecision => ({ decision: 'allow', reason })

const narrowed = ask('tainted_session_narrowed_always_allow_to_ask')
/**
 * Its reason is compared in evaluateAuthorityGates to choose the message, so both places must use
 * this constant.
 */
const inPlaceNeedsApproval = ask('in_place_delegate_requires_explicit_approval')
const outside = deny('outside_workspace_denied')

/** What can't be taken back waits until a check has passed and every subgoal is reached. */
export function evaluateReversibilityGate(request: ReversibilityRequest): AuthorityDecision {
  const { capability, configuredDecision, regressedSubgoals, reversibilityTier, unlockedSubgoals } = request
  // Membership in the list also refuses fractions and NaN, which a range comparison could let
  // through.
  if (![1, 2, 3, 4].includes(reversibilityTier)) return deny('invalid_reversibility_tier')
  if (unlockedSubgoals < 0 || regressedSubgoals < 0) return deny('invalid_subgoal_count')
  if (!request.insideWorkspace) return outside
  // The first unmet condition names the refusal: with a passed check, 2 unlocked and 1 regressed
  // subgoals, the reason ends in unlocked_subgoals(2). Lower tiers skip all three conditions.
  if (reversibilityTier === 4) {
    if (!request.hasReversiblePass) return deny('irreversible_effect_blocked_until_reversible_check_passes')
    if (unlockedSubgoals > 0) return deny(`irreversible_effect_blocked_unlocked_subgoals(${unlockedSubgoals})`)
    if (regressedSubgoals > 0) return deny(`irreversible_effect_blocked_regressed_subgoals(${regressedSubgoals})`)
  }
  // Comes after the tier 4 conditions, so a configured ask can't turn an unproven irreversible
  // effect into something a person may simply approve.
  if (configuredDecision !== 'allow') return configured(configuredDecision)
  const canHarm = capability === 'critical' || capability === 'send'
  // Taint narrows only these two capabilities; a tainted session can still read without being
  // asked.
  return request.tainted && canHarm ? narrowed : allow('policy_admitted')
}

/**
 * Judges work handed to another agent. Connection, scrubbing, mode and place must all hold before
 * the configured decision counts, and a decision other than the three known words is denied.
 */
export function evaluateDelegateGate(request: DelegateGateRequest): AuthorityDecision {
  const { configuredDecision } = request
  if (!request.delegateConnected) return deny('delegate_not_connected')
  if (!request.secretScrubbed) return deny('unscrubbed_delegate_egress_denied')
  const rank = rankOf(request.mode)
  // An unknown name has become rank 0 by now and a number arrives unchanged, so this one test
  // refuses both 'constructor' and 1.5.
  if (!Object.values<number>(delegateModeRanks).includes(rank)) return deny('invalid_delegate_mode')
  if (!request.insideWorkspace) return outside
  if (configuredDecision === 'ask' || configuredDecision === 'deny') return configured(configuredDecision)
  if (configuredDecision !== 'allow') return deny('invalid_configured_decision')
  // Taint is told before the in-place mode, so a tainted in-place delegation raises one ask, with
  // the taint reason.
  if (request.tainted) return narrowed
  return rank === delegateModeRanks.in_place ? inPlaceNeedsApproval : allow('delegate_policy_admitted')
}

const configured = (decision: 'ask' | 'deny'): AuthorityDecision => ({ decision, reason: `configured_${decision}` })

/**
 * The Map sees only the table's own entries; indexing the object directly would find inherited
 * names such as 'constructor'.
 */
const rankOf = (mode: string | number) =>
  typeof mode === 'number' ? mode : (new Map<string, number>(Object.entries(delegateModeRanks)).get(mode) ?? 0)

/** What the gates read of a session. */
export interface GatedSession {
  readonly sessionTainted: boolean
  readonly taintSources: readonly string[]
  /** Signatures of approaches that the person has allowed once; `*` stands for any. */
  readonly oneShotTaintApprovals: Set<string>
  readonly landmarkGuard: Pick<LandmarkGuard, 'getLandmarkCounts'>
}

/** What stands against a tool call of Agent Tavik. An approval that it needs is used up. */
export function evaluateAuthorityGates(
  toolName: string,
  input: unknown,
  approachSignature: string,
  session: GatedSession,
  { capability, reversibilityTier }: ToolAuthorityClass,
): { readonly blockedMessage: string | null; readonly countedTaintAsk: boolean; readonly reason: string } {
  // With these fixed values an ask can come only from taint or from in-place delegation, which is
  // why two ask messages are enough below.
  const common = { configuredDecision: 'allow', tainted: session.sessionTainted, insideWorkspace: true } as const
  // A call that only asks for a delegate's status hands over no work, so it is judged by its
  // capability and tier like other tools.
  const delegation = detectDelegateToolCall(toolName, input)
  const { hasReversiblePass, regressedSubgoals, unlockedSubgoals } = session.landmarkGuard.getLandmarkCounts()
  const { decision, reason } =
    delegation && !delegation.isStatusOnly
      ? evaluateDelegateGate({ ...common, delegateConnected: true, secretScrubbed: true, mode: delegation.mode })
      : evaluateReversibilityGate({
          ...common,
          capability,
          reversibilityTier,
          hasReversiblePass,
          unlockedSubgoals,
          regressedSubgoals,
        })

  // Returns before the approvals are touched: a yes from the person neither lifts a denial nor is
  // spent on one.
  if (decision === 'deny') {
    const blockedMessage = `[Tavik Authority Reversibility/Landmark Gate: DENY] ${reason}. Pass reversible verification and lock all subgoal landmarks before executing irreversible effects.`
    return { blockedMessage, countedTaintAsk: false, reason }
  }
  const { oneShotTaintApprovals: approvals } = session
  // The short circuit matters: an allowed call spends nothing, and the exact approval goes before
  // the wildcard, so one call uses up at most one of them.
  if (decision === 'allow' || approvals.delete(approachSignature) || approvals.delete('*')) {
    return { blockedMessage: null, countedTaintAsk: false, reason }
  }
  const sources = session.taintSources.join(', ') || 'untrusted_external_input'
  const blockedMessage =
    reason === inPlaceNeedsApproval.reason
      ? `[Tavik Authority Delegate Gate: ASK] Direct 'in_place' external delegation bypasses isolated git worktree quarantine and requires explicit interactive approval for (${approachSignature}). Prefer mode='worktree_patch' or approve once.`
      : `[Tavik Authority Taint Narrowing: ASK] Session is tainted (${sources}); 'Always Allow' on '${capability}' capability narrowed to explicit interactive approval for (${approachSignature}).`
  // True for both kinds of ask, in-place delegation included, not just for taint.
  return { blockedMessage, countedTaintAsk: true, reason }
}
