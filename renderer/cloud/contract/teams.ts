/*
 * Declares the calls to create, change and list teams, to manage members and invitations, and to
 * read public teams. Field groups such as the presentation and settings are defined once and
 * spread into several inputs, so public and internal calls stay alike. Internal calls with the
 * same shape as their public one are generated; those that need more about the caller are written
 * out.
 */
import { Schema } from 'effect'
import { group, internalMutation, internalQuery, mutation, query, refusal, twinsOf } from './define.ts'
import { either, flag, list, maybe, nullable, number, oneOf, orNull, record, text } from './fields.ts'
import {
  PublicLink,
  TeamDetailsRecord,
  TeamInvitationRecord,
  TeamMemberRecord,
  TeamPlan,
  TeamRecord,
  TeamRole,
  TeamStatus,
  TeamVisibility,
} from './team-records.ts'

/** Teams, who belongs to them, and what the public sees. How they are stored is the backend's business. */

/** What a team says of itself. */
const presentation = { ...text('description publicDescription'), publicLinks: list(PublicLink) }
/**
 * Each setting may be left out but not sent as null, although a team record can report null for
 * `defaultModel`.
 */
const TeamSettings = record(maybe({ ...text('defaultModel defaultEnvironmentId'), ...flag('allowGuestAccess') }))

/**
 * Wrapped under its own key so that it can be spread into the optional part of both create and
 * update.
 */
const settings = {
  settings: TeamSettings,
}

/**
 * The view for people outside the team: it leaves out the owner, the members count, the plan and
 * the caller's role. `visibility` accepts only `public`, so a private team cannot pass this
 * schema. The presentation fields are required here, though optional when a team is created.
 */
const PublicTeam = record({
  ...text('id name slug'),
  ...presentation,
  visibility: oneOf('public'),
  ...number('publicProjectCount createdAtMs updatedAtMs'),
})

const TeamList = record({ teams: list(TeamRecord), pendingInvitations: list(TeamInvitationRecord) })
/** Whoever has an account joins at once, all others get an invitation. */
const TeamInviteResult = record({
  kind: oneOf('added invited'),
  ...nullable({ member: TeamMemberRecord, invitation: TeamInvitationRecord }),
})

/**
 * Kept apart from the union because creating a team can fail only this way: there is no team yet
 * to be missing or closed to the caller.
 */
const InvalidTeamError = refusal('InvalidTeamError', text('reason'))
const TeamError = either(
  InvalidTeamError,
  refusal('TeamNotFoundError', text('teamId')),
  refusal('TeamAccessDeniedError', text('reason')),
)

/**
 * Only the name is required. `createInternal` adds the account and its optional email and display
 * name to the same fields.
 */
const newTeam = {
  ...text('name'),
  ...maybe({ ...presentation, plan: TeamPlan, visibility: TeamVisibility, ...settings }),
}

/**
 * Functions whose internal form can be generated from the public one. Put a function here only if
 * its twin needs no extra arguments of its own; `inviteMember`, for one, takes target details
 * internally and is therefore written by hand. `update` also carries `status`, which is how a team
 * becomes archived, as there is no call to delete one.
 */
const withSameTwin = {
  get: query(text('teamId'), orNull(TeamDetailsRecord)),
  update: mutation(
    {
      ...text('teamId'),
      ...maybe({
        ...text('name'),
        ...presentation,
        plan: TeamPlan,
        status: TeamStatus,
        visibility: TeamVisibility,
        ...settings,
      }),
    },
    TeamRecord,
    TeamError,
  ),
  revokeInvitation: mutation(text('inviteId'), Schema.Boolean, TeamError),
  updateMemberRole: mutation({ ...text('teamId memberAccountId'), role: TeamRole }, TeamMemberRecord, TeamError),
  removeMember: mutation(text('teamId memberAccountId'), Schema.Boolean, TeamError),
}
/**
 * Each twin takes the public name with `Internal` added, as in `getInternal`.
 */
const twins = twinsOf(withSameTwin)

/**
 * The generated twins are picked by name, so a function added to `withSameTwin` is not published
 * until it is listed here, once for each form. Internal calls name the acting `accountId`
 * explicitly; `listInternal` may add an email, which is what invitations are addressed to. An
 * unknown slug or team reads as null.
 */
export const teams = group('teams', {
  tables: {},
  functions: {
    list: query({}, TeamList),
    get: withSameTwin.get,
    create: mutation(newTeam, TeamRecord, InvalidTeamError),
    update: withSameTwin.update,
    inviteMember: mutation({ ...text('teamId email'), ...maybe({ role: TeamRole }) }, TeamInviteResult, TeamError),
    acceptInvitation: mutation(text('inviteId'), TeamRecord, TeamError),
    revokeInvitation: withSameTwin.revokeInvitation,
    updateMemberRole: withSameTwin.updateMemberRole,
    removeMember: withSameTwin.removeMember,
    listInternal: internalQuery({ ...text('accountId'), ...maybe(text('email')) }, TeamList),
    getInternal: twins.getInternal,
    createInternal: internalMutation(
      { ...text('accountId'), ...maybe(text('email displayName')), ...newTeam },
      TeamRecord,
      InvalidTeamError,
    ),
    updateInternal: twins.updateInternal,
    listPublicInternal: internalQuery({}, list(PublicTeam)),
    getPublicBySlugInternal: internalQuery(text('slug'), orNull(PublicTeam)),
    inviteMemberInternal: internalMutation(
      { ...text('accountId teamId email'), ...maybe({ role: TeamRole, ...text('targetAccountId targetDisplayName') }) },
      TeamInviteResult,
      TeamError,
    ),
    acceptInvitationInternal: internalMutation(
      { ...text('accountId'), ...maybe(text('email displayName')), ...text('inviteId') },
      TeamRecord,
      TeamError,
    ),
    revokeInvitationInternal: twins.revokeInvitationInternal,
    updateMemberRoleInternal: twins.updateMemberRoleInternal,
    removeMemberInternal: twins.removeMemberInternal,
  },
})
