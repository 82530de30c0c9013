import { Schema } from 'effect'
import { maybeText, text } from '#shared/json/schemas.ts'

/** What agents do in a browser that the person has signed in to. */

const freeActions = [
  'navigate_granted',
  'scroll',
  'screenshot',
  'extract_dom',
  'snapshot_a11y',
  'read_console',
  'wait',
] as const

const actionsToApprove = [
  'click_submit',
  'type_sensitive',
  'fill_form',
  'form_submit',
  'submit',
  'http_mutation',
  'mutate',
  'send',
  'delete',
  'purchase',
  'download',
  'upload',
  'oauth_consent',
  'cross_origin_nav',
  'type',
  'click',
] as const

export const BrowserActionKind = Schema.Literals([...freeActions, ...actionsToApprove])
export type BrowserActionKind = typeof BrowserActionKind.Type

/** Whether the person must agree first. Requests may name kinds that we don't know: those need it too. */
export const needsApproval = (actionKind: string): boolean => !freeActions.some((free) => free === actionKind)

/** What an agent wants to do. */
export const BrowserActionRequest = Schema.Struct({
  kind: text,
  summary: maybeText,
  targetUrl: maybeText,
  selector: maybeText,
  label: maybeText,
  method: maybeText,
  isSubmit: Schema.optional(Schema.Boolean),
  fieldType: maybeText,
  screenshotDataUrl: maybeText,
  /** From an approval that was given. */
  approvalToken: maybeText,
})
export interface BrowserActionRequest extends Schema.Schema.Type<typeof BrowserActionRequest> {}

/** Asks the person to agree to one action. */
export const BrowserActionApproval = Schema.Struct({
  approvalId: text,
  sessionId: text,
  origin: text,
  actionKind: text,
  summary: text,
  reason: text,
  targetUrl: maybeText,
  selector: maybeText,
  screenshotDataUrl: maybeText,
  expiresAtMs: Schema.Number,
})
export interface BrowserActionApproval extends Schema.Schema.Type<typeof BrowserActionApproval> {}

/** An answer that only names the approval. */
export type BrowserActionApprovalRef = Pick<BrowserActionApproval, 'approvalId'>
