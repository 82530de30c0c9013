import { Schema } from 'effect'
import { flag, maybeTexts, number, text } from '#shared/json/schemas.ts'

/** Small tools that people and agents define, and prove with test cases before anyone may call them. */

export const CapabilityEffect = Schema.Literals(['reads', 'writes', 'network', 'process', 'delegates'])
export type CapabilityEffect = typeof CapabilityEffect.Type

const bounds = { allowedPaths: maybeTexts, allowedHosts: maybeTexts, maxCallsPerRun: Schema.optional(number) }

export const CapabilityScope = Schema.Struct(bounds)
export interface CapabilityScope extends Schema.Schema.Type<typeof CapabilityScope> {}

/** What a tool does to the world around it. */
export const DeclaredEffects = Schema.Struct({
  reads: flag,
  writes: flag,
  network: flag,
  process: flag,
  delegates: flag,
  ...bounds,
  /** Of what it reads. */
  maxRows: Schema.optional(number),
})
export interface DeclaredEffects extends Schema.Schema.Type<typeof DeclaredEffects> {}

export type DeclaredEffectsPatch = Partial<DeclaredEffects>

export const CapabilityStatus = Schema.Literals(['draft', 'evaluated', 'admitted', 'revoked'])
export type CapabilityStatus = typeof CapabilityStatus.Type

export const CapabilityImplementationKind = Schema.Literals(['declarative_pipeline', 'sandbox_script'])
export type CapabilityImplementationKind = typeof CapabilityImplementationKind.Type

/** An input, and what the tool must make of it. */
export const CapabilityEvalCase = Schema.Struct({
  caseId: text,
  description: text,
  /** Whether the tool is the right one for the input at all. */
  kind: Schema.optional(Schema.Literals(['should_fire', 'should_not_fire'])),
  input: Schema.Unknown,
  expectedOutput: Schema.optional(Schema.Unknown),
  expectedContains: maybeTexts,
  mustNotContain: maybeTexts,
  expectedMinItems: Schema.optional(number),
  requiredEffects: Schema.optional(Schema.Array(CapabilityEffect)),
})
export interface CapabilityEvalCase extends Schema.Schema.Type<typeof CapabilityEvalCase> {}

const definition = {
  capabilityId: text,
  version: text,
  name: text,
  description: text,
  /** A JSON Schema as text. */
  inputSchemaJson: text,
  declaredEffects: DeclaredEffects,
  implementationKind: CapabilityImplementationKind,
  implementationSource: text,
}

export const ToolCapability = Schema.Struct({
  ...definition,
  revision: number,
  evalCases: Schema.Array(CapabilityEvalCase),
  status: CapabilityStatus,
  activeGrantId: Schema.optional(Schema.NullOr(text)),
  createdAtMs: number,
  updatedAtMs: number,
})
export interface ToolCapability extends Schema.Schema.Type<typeof ToolCapability> {}

/** Creates a tool, or revises the one that has the id. */
export type CapabilityDraftInput = Pick<
  ToolCapability,
  'name' | 'description' | 'implementationKind' | 'implementationSource' | 'evalCases'
> &
  Partial<Pick<ToolCapability, 'capabilityId' | 'version' | 'inputSchemaJson'>> & {
    readonly declaredEffects: DeclaredEffectsPatch
  }

export interface CapabilityEvalOptions {
  readonly timeoutMs?: number
}

export const EvalCaseResult = Schema.Struct({
  caseId: text,
  description: text,
  passed: flag,
  actualOutput: Schema.Unknown,
  expectedOutput: Schema.optional(Schema.Unknown),
  diff: Schema.NullOr(text),
  error: Schema.NullOr(text),
  durationMs: number,
})
export interface EvalCaseResult extends Schema.Schema.Type<typeof EvalCaseResult> {}

const outcome = { evalRunId: text, passed: flag, passedCount: number, totalCount: number, ranAtMs: number }

export const CapabilityEvalRun = Schema.Struct({
  ...outcome,
  capabilityId: text,
  capabilityRevision: number,
  caseResults: Schema.Array(EvalCaseResult),
  /** The grant that the tool ran under. */
  grantId: text,
  durationMs: number,
})
export interface CapabilityEvalRun extends Schema.Schema.Type<typeof CapabilityEvalRun> {}

export const CapabilityEvalSummary = Schema.Struct(outcome)
export interface CapabilityEvalSummary extends Schema.Schema.Type<typeof CapabilityEvalSummary> {}

/** A tool as it is shared with others, signed. */
export const CapabilityManifest = Schema.Struct({
  schema: Schema.Literal('vantrel.nip-ext.manifest.v1'),
  manifestId: text,
  ...definition,
  evalSummary: CapabilityEvalSummary,
  contentDigest: text,
  signatureAlgorithm: Schema.Literals(['hmac-sha256', 'ed25519']),
  signerKeyId: text,
  publicKeyPem: Schema.optional(text),
  signature: text,
  exportedAtMs: number,
  /** Those that were taken out before. */
  scrubbedFields: Schema.Array(text),
})
export interface CapabilityManifest extends Schema.Schema.Type<typeof CapabilityManifest> {}
