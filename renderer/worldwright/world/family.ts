import { Schema } from 'effect'
import { maybeText, text } from '#shared/json/schemas.ts'

/** What parents allow their children. The game server keeps these records, and the page shows them. */

const time = Schema.Finite
const maybeTime = Schema.optional(time)

/** One join of one world, every join of that world, or every world of that host. */
export const ParentGrantScope = Schema.Literals(['one_time_world', 'standing_world', 'standing_host'])
export type ParentGrantScope = typeof ParentGrantScope.Type

export const ParentGrant = Schema.Struct({
  grantId: text,
  parentContact: text,
  childActorId: text,
  scope: ParentGrantScope,
  worldId: maybeText,
  hostActorId: maybeText,
  grantedAtMs: time,
  expiresAtMs: maybeTime,
  revokedAtMs: maybeTime,
})
export interface ParentGrant extends Schema.Schema.Type<typeof ParentGrant> {}

/** A line of a family's history. */
export const ParentApprovalEvent = Schema.Struct({
  eventId: text,
  childActorId: text,
  childName: text,
  worldId: text,
  worldName: text,
  hostActorId: text,
  hostName: text,
  action: Schema.Literals(['requested', 'approved', 'denied', 'joined', 'revoked']),
  wallTimeMs: time,
})
export interface ParentApprovalEvent extends Schema.Schema.Type<typeof ParentApprovalEvent> {}

/** A child waits to be let in. */
export const ParentJoinRequest = Schema.Struct({
  requestId: text,
  worldId: text,
  worldName: text,
  inviteCode: text,
  childActorId: text,
  childName: text,
  status: Schema.Literals(['pending', 'approved', 'denied']),
  createdAtMs: time,
  resolvedAtMs: maybeTime,
  hostActorId: maybeText,
  hostName: maybeText,
  parentContact: maybeText,
  expiresAtMs: maybeTime,
  scope: Schema.optional(ParentGrantScope),
  /** The grant that an approval made. */
  grantId: maybeText,
})
export interface ParentJoinRequest extends Schema.Schema.Type<typeof ParentJoinRequest> {}
