/*
 * Holds the record shapes for teams, members and invitations that the team calls return. The small
 * enums are shared between the records, and the details record gathers a team with its members and
 * invitations in one answer. Most schemas are paired with an interface of the same name, so one
 * import serves both for checking at run time and as a type.
 */
import type { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text } from './fields.ts'

/** Teams and who belongs to them, as the cloud tells it. */

export const TeamRole = oneOf('owner admin member viewer')
export const TeamPlan = oneOf('personal free pro enterprise')
export const TeamStatus = oneOf('active archived')
export const TeamVisibility = oneOf('private public')

export const PublicLink = record(text('label url'))
/**
 * Derived from the schema, so the type follows any change to the fields. A type and a value may
 * share a name in TypeScript.
 */
export interface PublicLink extends Schema.Schema.Type<typeof PublicLink> {}

/**
 * Missing and null differ here: `defaultModel` must be present but may be null,
 * `defaultEnvironmentId` may also be left out, and `visibility` may be missing but not null.
 */
export const TeamRecord = record({
  ...text('id name slug description'),
  ...maybe({ ...text('publicDescription'), publicLinks: list(PublicLink) }),
  plan: TeamPlan,
  status: TeamStatus,
  ...maybe({ visibility: TeamVisibility }),
  ...text('ownerAccountId'),
  /** The caller's own. */
  role: TeamRole,
  ...number('memberCount projectCount'),
  ...nullable(text('defaultModel')),
  ...maybe(nullable(text('defaultEnvironmentId'))),
  ...flag('allowGuestAccess'),
  ...number('createdAtMs updatedAtMs'),
})
export interface TeamRecord extends Schema.Schema.Type<typeof TeamRecord> {}

/**
 * `email` and `displayName` are required keys that can hold null, so a display needs something to
 * fall back on, such as the account id.
 */
export const TeamMemberRecord = record({
  ...text('teamId accountId'),
  role: TeamRole,
  ...nullable(text('email displayName')),
  ...number('joinedAtMs'),
})
export interface TeamMemberRecord extends Schema.Schema.Type<typeof TeamMemberRecord> {}

const InvitationStatus = oneOf('pending accepted revoked expired')

/**
 * `acceptedAtMs` is present in each invitation and null while there is no acceptance time. Expiry
 * shows both as a time and as a status of its own.
 */
export const TeamInvitationRecord = record({
  ...text('id teamId'),
  ...maybe(text('teamName')),
  ...text('email'),
  role: TeamRole,
  ...text('invitedByAccountId'),
  status: InvitationStatus,
  ...number('createdAtMs expiresAtMs'),
  ...nullable(number('acceptedAtMs')),
})
export interface TeamInvitationRecord extends Schema.Schema.Type<typeof TeamInvitationRecord> {}

export const TeamDetailsRecord = record({
  team: TeamRecord,
  members: list(TeamMemberRecord),
  invitations: list(TeamInvitationRecord),
  currentUserRole: TeamRole,
})
export interface TeamDetailsRecord extends Schema.Schema.Type<typeof TeamDetailsRecord> {}
