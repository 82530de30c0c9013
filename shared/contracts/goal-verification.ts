/*
 * Describes, as Effect schemas, the record that is left when the completion of a goal was checked.
 * Single checks are gathered into the stage A result, and the receipt wraps that together with a
 * stage B verdict when there is one. Each schema is a runtime value that can decode unknown data,
 * and the type of the same name is derived from it, so a field is changed in one place only.
 */
import { Schema } from 'effect'

/** One deterministic check of a goal, with the facts that its kind has. */
export const GoalVerificationCheck = Schema.Struct({
  receiptId: Schema.String,
  kind: Schema.Literals(['verify_command', 'git_state', 'file_exists', 'action_receipts']),
  label: Schema.String,
  passed: Schema.Boolean,
  summary: Schema.String,
  command: Schema.optional(Schema.String),
  exitCode: Schema.optional(Schema.NullOr(Schema.Number)),
  durationMs: Schema.optional(Schema.Number),
  outputTail: Schema.optional(Schema.String),
  branch: Schema.optional(Schema.String),
  headSha: Schema.optional(Schema.String),
  remoteSha: Schema.optional(Schema.String),
  pushed: Schema.optional(Schema.Boolean),
  dirtyFiles: Schema.optional(Schema.Array(Schema.String)),
  filePath: Schema.optional(Schema.String),
  fileSizeBytes: Schema.optional(Schema.Number),
  missingClaims: Schema.optional(Schema.Array(Schema.String)),
  committedReceiptIds: Schema.optional(Schema.Array(Schema.String)),
})
/**
 * The schema doesn't tie the optional fields to `kind`: a `git_state` check without `branch` still
 * decodes, so readers have to test for each one. `exitCode` can be missing or null, which are two
 * different cases.
 */
export interface GoalVerificationCheck extends Schema.Schema.Type<typeof GoalVerificationCheck> {}

/** The outcome of the deterministic checks. */
export const GoalStageAResult = Schema.Struct({
  passed: Schema.Boolean,
  checks: Schema.Array(GoalVerificationCheck),
  failureChecklist: Schema.Array(Schema.String),
  durationMs: Schema.Number,
  checkedAt: Schema.Number,
})
/**
 * Decoding doesn't compare `passed` with `checks`, so whoever builds the result keeps the two in
 * agreement.
 */
export interface GoalStageAResult extends Schema.Schema.Type<typeof GoalStageAResult> {}

/** The verdict of the model that read the receipts. */
export const GoalStageBVerdict = Schema.Struct({
  receiptId: Schema.String,
  verdict: Schema.Literals(['approved', 'rejected']),
  citedReceipts: Schema.Array(Schema.String),
  validCitedReceipts: Schema.optional(Schema.Array(Schema.String)),
  failureChecklist: Schema.Array(Schema.String),
  summary: Schema.String,
  readOnlyEnforced: Schema.Boolean,
  verifierModel: Schema.optional(Schema.String),
  failClosedReason: Schema.optional(Schema.String),
  durationMs: Schema.Number,
  verifiedAt: Schema.Number,
})
export interface GoalStageBVerdict extends Schema.Schema.Type<typeof GoalStageBVerdict> {}

/**
 * Decoding refuses any other word, so a new status has to be added here before a receipt can carry
 * it.
 */
export const GoalStatus = Schema.Literals(['active', 'auditing', 'complete', 'blocked', 'budget_limited', 'failed'])
export type GoalStatus = typeof GoalStatus.Type

/** What a reply shows once the completion of a goal was verified. */
export const GoalVerificationReceipt = Schema.Struct({
  kind: Schema.Literal('goal_verification_receipt'),
  goalId: Schema.String,
  turnId: Schema.optional(Schema.String),
  iteration: Schema.Number,
  maxIterations: Schema.Number,
  status: GoalStatus,
  objective: Schema.optional(Schema.String),
  stageA: GoalStageAResult,
  stageB: Schema.optional(GoalStageBVerdict),
  failureChecklist: Schema.Array(Schema.String),
  verifiedAt: Schema.Number,
})
export interface GoalVerificationReceipt extends Schema.Schema.Type<typeof GoalVerificationReceipt> {}
