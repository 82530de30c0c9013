import type { Schema } from 'effect'
import { flag, list, maybe, nullable, oneOf, record, text } from '../contract/fields.ts'
import { TeamInvitationRecord, TeamRecord } from '../contract/team-records.ts'

/** What the cloud answers to requests about teams. */

export const TeamsAnswer = record(maybe({ teams: list(TeamRecord), pendingInvitations: list(TeamInvitationRecord) }))
export const TeamAnswer = record(maybe({ team: TeamRecord }))
export const InvitationAnswer = record(
  maybe({ kind: oneOf('added invited'), ...flag('emailDelivered'), ...nullable(text('emailError')) }),
)

/** `confirmed` when the list came from the cloud, not from what was kept here. */
export const TeamListRecord = record({
  teams: list(TeamRecord),
  pendingInvitations: list(TeamInvitationRecord),
  ...maybe(flag('confirmed')),
})
export interface TeamListRecord extends Schema.Schema.Type<typeof TeamListRecord> {}
