/*
 * Puts the codes of loop records into words for cards. Statuses, target kinds and confidentiality
 * tiers have tables typed by their unions, so a new code doesn't compile until it has a label.
 * Cutoff reasons also go the other way, from a report's free wording to a code, which fold-loop.ts
 * needs to tell whether a threshold is a cap.
 */
import { redactTokens } from '#shared/text/redact.ts'
import { formatRsiUsd } from './formats.ts'
import {
  type RsiConfidentialityTier,
  type RsiCutoffReason,
  type RsiLever,
  type RsiLoopStatus,
  type RsiTargetKind,
  rsiMoney,
} from './records.ts'

/** How the values of loop records are called on cards. */

export const rsiLoopStatusLabels: Readonly<Record<RsiLoopStatus, string>> = {
  draft: 'Draft',
  calibrating: 'Calibrating',
  ready: 'Ready',
  active: 'Active',
  conserving_85: 'Conserving 85%',
  paused_user: 'Paused',
  paused_cutoff: 'Paused',
  frozen_overfit_audit: 'Audit Freeze',
  archived: 'Archived',
}

export const rsiTargetKindLabels: Readonly<Record<RsiTargetKind, string>> = {
  codebase: 'Repo Performance',
  coding_agent: 'PR Replay',
  support_ops: 'Support Ops',
  company_operator: 'Operator Alignment',
  browser_workflow: 'Browser Workflow',
  model_surgery: 'Model Surgery',
  custom: 'Custom Scorer',
}

export const rsiConfidentialityLabels: Readonly<Record<RsiConfidentialityTier, string>> = {
  standard_zdr: 'Standard ZDR',
  hardened_os: 'Hardened OS',
  measured_bare_metal: 'Bare Metal',
  confidential_silicon: 'Confidential Silicon',
  local_enrolled_only: 'Local Host $0.00',
}

/** `L-C` */
export const rsiLeverShortLabel = (lever: RsiLever): string => lever.slice(0, 3)

const rungLabels: Readonly<Record<string, string>> = {
  rung_0_preflight: 'Rung 0 Preflight',
  rung_0_5_fast_screen: 'Rung 0.5 Fast Screen',
  rung_1_canary: 'Rung 1 Canary',
  rung_2_dev_ablation: 'Rung 2 Dev Ablation',
  rung_3_confirm_abba: 'Rung 3 Blind Judge',
  rung_4_vault_audit: 'Rung 4 Vault Audit',
}
/**
 * Rungs are open strings: one that the table lacks is shown as it came, after redaction.
 */
export const rsiRungLabel = (rung: string): string => rungLabels[rung] ?? redactTokens(rung)

/**
 * The threshold is in millionths of a dollar: 10,000,000 gives `Monthly $10.00 cap reached`. A
 * threshold of 0 is kept, since only a missing one takes the default.
 */
export function rsiCutoffReasonText(reason: RsiCutoffReason, threshold?: number): string {
  switch (reason) {
    case 'monthly_cap':
      return `Monthly ${formatRsiUsd(threshold ?? rsiMoney.usualCap)} cap reached`
    case 'reserve_floor':
      return `${formatRsiUsd(threshold ?? rsiMoney.reserveFloor)} reserve floor reached`
    case 'credit_exhausted':
      return 'USD credits exhausted'
    case 'failure_streak':
      return 'Paused after verifier errors'
  }
}

/** The kind of reason that a report tells in its own words. */
export function normalizeRsiCutoffReason(told = ''): RsiCutoffReason {
  // The order settles overlaps: `credit floor` is a floor. What matches nothing, or is missing,
  // ends as monthly_cap.
  if (/floor/i.test(told)) return 'reserve_floor'
  if (/exhaust|credit/i.test(told)) return 'credit_exhausted'
  return /fail|streak/i.test(told) ? 'failure_streak' : 'monthly_cap'
}

export const prLabel = (prNumber: number): string => `PR #${Math.max(1, Math.trunc(prNumber))}`
