/*
 * Holds the commands by which a page changes account data in the cloud, each a row with its route,
 * its fields and the way its answer becomes a result. Rows made with `cloudCommand` read something
 * out of the answer in `done`, and a plain text returned there turns into a failure with that
 * text. Rows made with `cloudWrite` only tell whether the request went through. On a page without
 * the cloud `noop` answers instead, mostly with a made-up success, so callers handle the same
 * results in both places.
 */
import { Effect, Schema } from 'effect'
import { hostCommand, type Tagged, tagged } from '#platform/page/index.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { callMobileBridge, hasMobileBridge } from '../../host-bridge/phone-bridge.ts'
import { flag, list, maybe, nullable, number, text } from '../contract/fields.ts'
import { TeamPlan, type TeamRecord, TeamRole, TeamStatus, TeamVisibility } from '../contract/team-records.ts'
import { RepoRef } from '../contract/thread-settings.ts'
import { CreatedConversationAnswer, DesktopTokenAnswer, SavedEnvironmentAnswer } from '../records/command-answers.ts'
import { InvitationAnswer, TeamAnswer } from '../records/team-answers.ts'
import { cloudCommand, cloudWrite } from './cloud-command.ts'
import { LOCAL_ACCOUNT_ID, noCloud, slugOf } from './without-cloud.ts'
import { sendCloudWrite, WriteOutcome } from './write.ts'

/** What people change of their account: conversations, environments, who is signed in, computers and teams. */

interface Results {
  Created: { id: string; title: string }
  Saved: { id: string }
  /** `next` is a path of the page. */
  Verified: { next: string }
  Issued: { command: string; origin: string; expiresAtMs: number }
}
const Result = tagged<Results>()

interface TeamResults {
  Saved: { team: TeamRecord }
  Done: { kind: 'added' | 'invited'; email: string; emailDelivered?: boolean; emailError?: string | null }
}
const TeamResult = tagged<TeamResults>()
export type SavedTeam = Tagged<TeamResults, 'Saved'>

/**
 * With `record`, a failure is told with the method and the filled-in path of the request.
 */
const told = { failure: ['record'] } as const
/** What concerns one thing doesn't wait for another. */
const toldAtOnce = { ...told, mode: 'concurrent' } as const

/**
 * Shared by the rows that answer with a team. An answer that decodes but has no team still fails
 * the command, with the text given here.
 */
const savedTeam = {
  answer: TeamAnswer,
  done: ({ team }: typeof TeamAnswer.Type) => (team ? TeamResult.Saved({ team }) : 'Missing team in response.'),
}

const WRONG_CODE = "That code didn't work. Check it and try again."
const FIRST_PAGE = '/chat'

export const accountCommands = {
  CreateConversation: cloudCommand(
    'vantrel/CreateConversation',
    'POST /api/v1/conversations',
    maybe(text('title teamId projectId')),
    {
      // An empty title is sent, whereas empty ids are left out: a title and a `teamId` that are
      // both empty give a body with only the title.
      body: ({ title, teamId, projectId }) => ({
        ...(title !== undefined && { title }),
        ...(teamId && { teamId }),
        ...(projectId && { projectId }),
      }),
      failure: ['code'],
      answer: CreatedConversationAnswer,
      // The default `{}` lets an answer without a conversation end in the failure text; taking
      // `id` out of undefined would throw.
      done: ({ conversation: { id, title = '' } = {} }) =>
        id ? Result.Created({ id, title }) : 'Missing conversation id',
      noop: ({ title = '' }) => Result.Created({ id: crypto.randomUUID(), title }),
    },
  ),
  /** A null removes the value. */
  UpdateConversationMeta: cloudWrite(
    'vantrel/UpdateConversationMeta',
    'PATCH /api/v1/conversations/{id}/meta',
    {
      ...text('id'),
      ...maybe({
        ...text('title'),
        ...flag('pinned archived'),
        ...nullable(number('archivedAtMs settledAtMs snoozedUntilMs')),
        ...flag('autoSettleOptOut'),
        ...number('lastReadAtMs'),
        ...flag('unread isSideChat'),
        ...nullable(text('teamId projectId')),
        ...flag('isShared'),
      }),
    },
    told,
  ),

  SaveEnvironment: cloudCommand(
    'vantrel/SaveEnvironment',
    'POST /api/environments',
    {
      ...maybe({ ...text('id'), ...nullable(text('teamId')) }),
      ...text('name'),
      ...maybe(text('description image')),
      repos: list(RepoRef),
      ...maybe({ ...text('setupCommand'), ...flag('isDefault') }),
    },
    {
      // An empty `id` is left out of the body, as if none had been given.
      body: ({ id, ...environment }) => ({ ...(id && { id }), ...environment }),
      failure: ['body'],
      answer: SavedEnvironmentAnswer,
      // When the answer names no environment, the id that the caller gave stands in.
      done: ({ environment }, { id = '' }) => Result.Saved({ id: environment?.id ?? id }),
      noop: ({ id }) => Result.Saved({ id: id || crypto.randomUUID() }),
    },
  ),
  DeleteEnvironment: cloudWrite('vantrel/DeleteEnvironment', 'DELETE /api/environments/{id}', text('id'), {
    failure: ['body'],
  }),

  StartMagicAuth: cloudWrite('vantrel/StartMagicAuth', 'POST /api/auth/workos/magic/start', text('email'), {
    failure: ['plain', 'Could not send log-in code. Try again.'],
  }),
  VerifyMagicAuth: cloudCommand(
    'vantrel/VerifyMagicAuth',
    'POST /api/auth/workos/magic/verify',
    { ...text('email code'), ...maybe(text('next')) },
    {
      leavesOutEmpty: true,
      failure: ['plain', WRONG_CODE],
      answer: Schema.Unknown,
      // The server's path comes first, then the caller's, then the first page, and both paths must
      // pass `ownPath`. If the server says `//elsewhere` and the caller gave `/settings`, the
      // result is `/settings`.
      done: (answer, { next }) =>
        Result.Verified({ next: ownPath(recordOf(answer)?.next) ?? ownPath(next) ?? FIRST_PAGE }),
      noop: ({ next }) => Result.Verified({ next: ownPath(next) ?? FIRST_PAGE }),
    },
  ),
  /** On a phone its app holds the session. */
  Logout: hostCommand<{}, WriteOutcome>('vantrel/Logout', { mode: 'queue' }).hosts({
    // Whether there is a phone bridge is asked at each call. With one, the app is told to sign out
    // and the page sends no logout request itself.
    layerBrowser: () => (hasMobileBridge() ? signOutOfPhone : sendCloudWrite('POST', '/api/auth/logout', {})),
    layerNoop: () => Effect.succeed(WriteOutcome.Ok()),
  }),
  DisconnectGitHub: cloudWrite('vantrel/DisconnectGitHub', 'POST /api/auth/github/disconnect', {}, told),

  /** The person runs the command on the computer that shall join the account. */
  MintDesktopToken: cloudCommand(
    'vantrel/MintDesktopToken',
    'POST /api/desktop/token',
    {},
    {
      failure: ['body'],
      answer: DesktopTokenAnswer,
      // An answer without an expiry gets the present moment, not an open end. Without a command
      // there is nothing to run, so that is a failure.
      done: ({ command, origin = '', expiresAtMs = Date.now() }) =>
        command ? Result.Issued({ command, origin, expiresAtMs }) : 'Missing bridge command in server response.',
      // The command can only come from the server, so no success is made up here.
      noop: () => noCloud,
    },
  ),
  RevokeDesktopHost: cloudWrite(
    'vantrel/RevokeDesktopHost',
    'POST /api/desktop/hosts/{hostId}/revoke',
    text('hostId'),
    {
      ...toldAtOnce,
      // Stands in for the body made from the fields, which would be empty, as `hostId` goes into
      // the path.
      body: () => ({ reason: 'Revoked from Vantrel Web UI' }),
    },
  ),

  CreateTeam: cloudCommand(
    'vantrel/CreateTeam',
    'POST /api/teams',
    { ...text('name'), ...maybe({ ...text('description'), plan: TeamPlan, visibility: TeamVisibility }) },
    { ...savedTeam, noop: ({ name }) => localTeam(name) },
  ),
  UpdateTeam: cloudCommand(
    'vantrel/UpdateTeam',
    'PATCH /api/teams/{teamId}',
    {
      ...text('teamId'),
      ...maybe({
        ...text('name description'),
        plan: TeamPlan,
        status: TeamStatus,
        visibility: TeamVisibility,
        ...text('defaultModel defaultEnvironmentId'),
      }),
    },
    {
      ...savedTeam,
      // Takes `teamId` out, since it is in the path already, and nests the two defaults under
      // `settings`. A new name with an empty `defaultModel` becomes `name` beside `settings: {
      // defaultModel: '' }`: an empty text is sent, and only undefined counts as not given.
      body({ teamId: _, defaultModel, defaultEnvironmentId, ...changes }) {
        const settings = {
          ...(defaultModel !== undefined && { defaultModel }),
          ...(defaultEnvironmentId !== undefined && { defaultEnvironmentId }),
        }
        // Without either default the key `settings` is missing altogether, so a mere change of
        // name sends no empty object.
        return { ...changes, ...(Object.keys(settings).length > 0 && { settings }) }
      },
      // Keeps the id of the team, so the caller gets back the one it asked to change.
      noop: ({ teamId, name = 'Team' }) => localTeam(name, teamId),
    },
  ),
  InviteTeamMember: cloudCommand(
    'vantrel/InviteTeamMember',
    'POST /api/teams/{teamId}/members',
    { ...text('teamId email'), role: TeamRole },
    {
      answer: InvitationAnswer,
      // An answer without a `kind` counts as an invitation. The address is given back trimmed and
      // in lower case, while the request carries it as it was typed.
      done: ({ kind = 'invited', ...delivery }, { email }) =>
        TeamResult.Done({ kind, email: email.trim().toLowerCase(), ...delivery }),
      noop: ({ email }) => TeamResult.Done({ kind: 'invited', email, emailDelivered: true }),
    },
  ),
  UpdateTeamMemberRole: cloudWrite(
    'vantrel/UpdateTeamMemberRole',
    'PATCH /api/teams/{teamId}/members/{memberAccountId}',
    { ...text('teamId memberAccountId'), role: TeamRole },
    told,
  ),
  RemoveTeamMember: cloudWrite(
    'vantrel/RemoveTeamMember',
    'DELETE /api/teams/{teamId}/members/{memberAccountId}',
    text('teamId memberAccountId'),
  ),
  AcceptTeamInvitation: cloudCommand(
    'vantrel/AcceptTeamInvitation',
    'POST /api/teams/invitations/{inviteId}/accept',
    text('inviteId'),
    { ...savedTeam, noop: () => localTeam('Invited Team') },
  ),
  RevokeTeamInvitation: cloudWrite(
    'vantrel/RevokeTeamInvitation',
    'DELETE /api/teams/invitations/{inviteId}',
    text('inviteId'),
  ),
}

/** Only pages of this origin: an address with two slashes leads elsewhere, and browsers read `\` as a slash. */
function ownPath(next: unknown): string | undefined {
  const path = textOf(next)
  // Undefined for a refused path lets the `??` of the callers go on to the next candidate. `/chat`
  // and a lone `/` pass; `chat`, `//host` and `/\host` don't.
  return path && /^\/(?![/\\])/.test(path) ? path : undefined
}

/**
 * Turns both outcomes of the bridge call into a `WriteOutcome`, so a refusal by the app arrives as
 * a result with its message, not as a failed effect.
 */
const signOutOfPhone = Effect.match(callMobileBridge('account.logout'), {
  onSuccess: () => WriteOutcome.Ok(),
  onFailure: ({ message }) => WriteOutcome.Failed({ message }),
})

/**
 * Makes up the team that a page without the cloud answers with, owned by the local account and
 * with that one member. Without an `id` each call gives a new one. A name that leaves an empty
 * slug gets `team`, and a single reading of the clock keeps both timestamps equal.
 */
function localTeam(name: string, id: string = crypto.randomUUID()): SavedTeam {
  const nowMs = Date.now()
  return TeamResult.Saved({
    team: {
      id,
      name,
      slug: slugOf(name) || 'team',
      description: '',
      plan: 'free',
      status: 'active',
      role: 'owner',
      ownerAccountId: LOCAL_ACCOUNT_ID,
      memberCount: 1,
      projectCount: 0,
      defaultModel: null,
      allowGuestAccess: false,
      createdAtMs: nowMs,
      updatedAtMs: nowMs,
    },
  })
}
