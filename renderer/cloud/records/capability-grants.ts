import { Schema } from 'effect'
import { number, text } from '#shared/json/schemas.ts'
import {
  CapabilityEffect,
  CapabilityEvalRun,
  CapabilityScope,
  DeclaredEffects,
  type DeclaredEffectsPatch,
  ToolCapability,
} from './tool-capabilities.ts'

/** Who may call which tool, what it may do then, and what was called. */

/** `evaluation` only lets the tool run its test cases. */
export const GrantPurpose = Schema.Literals(['evaluation', 'operational'])
export type GrantPurpose = typeof GrantPurpose.Type

export const CapabilityGrant = Schema.Struct({
  schema: Schema.Literal('vantrel.grant.v1'),
  grantId: text,
  issuerAccountId: text,
  /** Who may call the tool. */
  principalId: text,
  capabilityId: text,
  capabilityRevision: Schema.optional(number),
  purpose: GrantPurpose,
  effects: DeclaredEffects,
  scope: CapabilityScope,
  /** The run of the test cases that it rests on. */
  basisEvalRunId: Schema.NullOr(text),
  expiresAtMs: number,
  revokedAtMs: Schema.NullOr(number),
  createdAtMs: number,
})
export interface CapabilityGrant extends Schema.Schema.Type<typeof CapabilityGrant> {}

/** Asks a person to let a tool be used. */
export const CapabilityAdmissionRequest = Schema.Struct({
  requestId: text,
  capabilityId: text,
  name: text,
  description: text,
  version: text,
  revision: number,
  evalRunId: text,
  evalPassedCount: number,
  evalTotalCount: number,
  evalRanAtMs: number,
  declaredEffects: DeclaredEffects,
  requestedEffects: DeclaredEffects,
  scope: CapabilityScope,
  status: Schema.Literals(['pending', 'approved', 'rejected']),
  createdAtMs: number,
})
export interface CapabilityAdmissionRequest extends Schema.Schema.Type<typeof CapabilityAdmissionRequest> {}

export interface CapabilityAdmissionAction {
  readonly action?: 'request' | 'approve' | 'reject'
  readonly requestedEffects?: DeclaredEffectsPatch
  readonly approvedEffects?: DeclaredEffectsPatch
  readonly scope?: CapabilityScope
  /** How long the grant holds. */
  readonly ttlMs?: number
  readonly principalId?: string
  readonly requestId?: string
  readonly reason?: string
}

export interface CapabilityInvokeInput {
  readonly input: unknown
  readonly requiredEffects?: readonly CapabilityEffect[]
  readonly targetPath?: string
  readonly targetHost?: string
  readonly principalId?: string
  readonly grantId?: string
}

/** A call that was made. */
export const CapabilityReceipt = Schema.Struct({
  receiptId: text,
  capabilityId: text,
  capabilityVersion: text,
  capabilityRevision: number,
  grantId: text,
  accountId: text,
  principalId: text,
  checkedEffects: Schema.Array(CapabilityEffect),
  ok: Schema.Boolean,
  output: Schema.Unknown,
  error: Schema.NullOr(text),
  executedAtMs: number,
  durationMs: number,
})
export interface CapabilityReceipt extends Schema.Schema.Type<typeof CapabilityReceipt> {}

/** A tool with all that is known of its use. */
export const CapabilityDetail = Schema.Struct({
  capability: ToolCapability,
  latestEval: Schema.NullOr(CapabilityEvalRun),
  activeGrant: Schema.NullOr(CapabilityGrant),
  pendingAdmission: Schema.NullOr(CapabilityAdmissionRequest),
  receiptCount: number,
})
export interface CapabilityDetail extends Schema.Schema.Type<typeof CapabilityDetail> {}
