import { Schema } from 'effect'
import { maybeFlag, maybeNumber, maybeText } from '../json/schemas.ts'

/** What an agent asks of a person, in the program or by mail, chat or message, and how the answer takes it further. */

export const InteractionTargetKind = Schema.Literals([
  'conversation',
  'managed_session',
  'workflow_run',
  'work_item',
  'capability_call',
  'acp_delegation',
])
export type InteractionTargetKind = typeof InteractionTargetKind.Type

export const InteractionKind = Schema.Literals([
  'question',
  'approval',
  'tool_approval',
  'action_approval',
  'disclosure_signoff',
  'custom_tool',
  'elicitation',
  'secret_request',
  'review',
])
export type InteractionKind = typeof InteractionKind.Type

export const InteractionState = Schema.Literals([
  'draft',
  'open',
  'viewed',
  'resolved',
  'declined',
  'expired',
  'withdrawn',
])
export type InteractionState = typeof InteractionState.Type

/** Whether the answer goes on in the agent's session by itself, after a word of the person, or not at all. */
export const InteractionResumeMode = Schema.Literals(['auto', 'confirm', 'manual'])
export type InteractionResumeMode = typeof InteractionResumeMode.Type

export const InteractionChannel = Schema.Literals(['in_app', 'email', 'slack', 'sms', 'mcp_push'])
export type InteractionChannel = typeof InteractionChannel.Type

export const InteractionDeliveryStatus = Schema.Literals(['queued', 'sent', 'replied', 'bounced', 'failed'])
export type InteractionDeliveryStatus = typeof InteractionDeliveryStatus.Type

export const LocalSessionHarness = Schema.Literals(['claude', 'codex', 'vantrel-desktop', 'cli'])
export type LocalSessionHarness = typeof LocalSessionHarness.Type

export const InteractionChoice = Schema.Struct({
  id: Schema.String,
  label: Schema.String,
  description: maybeText,
  recommended: maybeFlag,
  /** Whoever chooses this has to say why. */
  requireReason: maybeFlag,
})
export interface InteractionChoice extends Schema.Schema.Type<typeof InteractionChoice> {}

export const InteractionLink = Schema.Struct({ label: Schema.String, url: Schema.String })
export interface InteractionLink extends Schema.Schema.Type<typeof InteractionLink> {}

/** One delivery outside the program. */
export const InteractionExternalBinding = Schema.Struct({
  channel: InteractionChannel,
  recipient: Schema.String,
  subject: maybeText,
  externalThreadId: maybeText,
  externalMessageId: maybeText,
  replyTokenDigest: maybeText,
  deliveredAtMs: maybeNumber,
  deliveryStatus: InteractionDeliveryStatus,
  errorMessage: maybeText,
})
export interface InteractionExternalBinding extends Schema.Schema.Type<typeof InteractionExternalBinding> {}

/** The session on a person's machine that waits for the answer. */
export const LocalSessionBinding = Schema.Struct({
  harness: LocalSessionHarness,
  localSessionId: Schema.String,
  cwd: maybeText,
  hostId: maybeText,
  /** When that side said that it goes on. */
  resumeAckedAtMs: maybeNumber,
})
export interface LocalSessionBinding extends Schema.Schema.Type<typeof LocalSessionBinding> {}

/** A reply from outside that isn't applied yet. */
export const PendingExternalReply = Schema.Struct({
  channel: InteractionChannel,
  respondentLabel: Schema.String,
  choiceId: maybeText,
  choiceLabel: maybeText,
  freeformText: maybeText,
  rawText: Schema.String,
  receivedAtMs: Schema.Number,
  externalMessageId: maybeText,
})
export interface PendingExternalReply extends Schema.Schema.Type<typeof PendingExternalReply> {}

export const InteractionContext = Schema.Struct({
  supportingContext: maybeText,
  requireReason: maybeFlag,
  contextLinks: Schema.optional(Schema.Array(InteractionLink)),
  /** The asking session has read what it can't trust, and where that came from. */
  sessionTainted: maybeFlag,
  taintSources: Schema.optional(Schema.Array(Schema.String)),
  localSessionBinding: Schema.optional(LocalSessionBinding),
  /** It was withdrawn, and its session still has to be told. */
  withdrawResumePending: maybeFlag,
  withdrawResumeAckedAtMs: maybeNumber,
  pendingExternalReply: Schema.optional(PendingExternalReply),
})
export interface InteractionContext extends Schema.Schema.Type<typeof InteractionContext> {}

export const InteractionResolution = Schema.Struct({
  /** Where it was answered. */
  channel: InteractionChannel,
  outcome: Schema.optional(Schema.Literals(['resolved', 'withdrawn'])),
  respondentAccountId: maybeText,
  respondentLabel: Schema.String,
  choiceId: maybeText,
  choiceLabel: maybeText,
  freeformText: maybeText,
  reason: maybeText,
  resolvedAtMs: Schema.Number,
  resumedSession: Schema.Boolean,
  resumedConversationId: maybeText,
  /** The rule that the session follows from now on because of the answer. */
  appliedConstraintRule: maybeText,
})
export interface InteractionResolution extends Schema.Schema.Type<typeof InteractionResolution> {}

export const DecisionInteraction = Schema.Struct({
  interactionId: Schema.String,
  projectId: maybeText,
  teamId: maybeText,
  accountId: Schema.String,
  recipientAccountId: maybeText,
  recipientRef: maybeText,
  targetKind: InteractionTargetKind,
  targetId: Schema.String,
  targetSubId: maybeText,
  kind: InteractionKind,
  state: InteractionState,
  title: Schema.String,
  prompt: Schema.String,
  supportingContext: maybeText,
  choices: Schema.Array(InteractionChoice),
  allowFreeform: Schema.Boolean,
  requireReason: maybeFlag,
  contextLinks: Schema.optional(Schema.Array(InteractionLink)),
  draftPayloadJson: maybeText,
  contextArtifactId: maybeText,
  resumeMode: InteractionResumeMode,
  localSessionBinding: Schema.optional(LocalSessionBinding),
  externalBindings: Schema.Array(InteractionExternalBinding),
  hasPendingExternalReply: Schema.Boolean,
  pendingExternalReply: Schema.optional(PendingExternalReply),
  resolution: Schema.optional(InteractionResolution),
  resolvedByAccountId: maybeText,
  resolvedByLabel: maybeText,
  deadlineMs: maybeNumber,
  createdMs: Schema.Number,
  updatedMs: Schema.Number,
  resolvedMs: maybeNumber,
})
export interface DecisionInteraction extends Schema.Schema.Type<typeof DecisionInteraction> {}

/** Where replies go that name no interaction. */
export const AttentionRoutingRule = Schema.Struct({
  ruleId: Schema.String,
  accountId: Schema.String,
  senderPattern: Schema.String,
  subjectContains: maybeText,
  targetProjectId: Schema.String,
  targetConversationId: maybeText,
  autoInject: Schema.Boolean,
  enabled: Schema.Boolean,
  hitCount: Schema.Number,
  createdMs: Schema.Number,
  updatedMs: Schema.Number,
})
export interface AttentionRoutingRule extends Schema.Schema.Type<typeof AttentionRoutingRule> {}
