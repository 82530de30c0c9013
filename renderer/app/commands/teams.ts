/*
 * Loads teams, projects and their details from the cloud, and sends the changes that people make
 * to them. Requests go through askCloud, which gives data and error side by side, and the
 * normalizers turn raw records into the app's own before a message is built. A failed request
 * therefore still settles with a message. The active team ties the loading together, because the
 * projects can be asked for only once it has been chosen.
 */
import { Effect, Layer } from 'effect'
import { booleanOf, type JsonRecord, listOf, recordOf, textOf, trimmedTextOf } from '#shared/json/fields.ts'
import { writeStoredActiveTeamId } from '../../base/active-team.ts'
import {
  normalizeProjectRecord,
  normalizeProjectWorkspace,
  normalizeTeamDetails,
  normalizeTeamInvitation,
  normalizeTeamRecord,
} from '../../cloud/records/teams.ts'
import {
  FetchAppProjectWorkspace,
  FetchAppTeamDetails,
  FetchAppTeamsProjects,
  RememberActiveTeam,
  RunAppProjectMutation,
  RunAppTeamMutation,
  SendAppCoordinatorMessage,
  SpawnAppProjectThread,
} from '../model/commands/teams.ts'
import { AppMsg } from '../model/messages.ts'
import { chooseActiveTeam } from '../model/teams-projects.ts'
import { askCloud } from './ask-cloud.ts'

/**
 * Holds for titles cut from a prompt; a title that was given is sent at its full length.
 */
const LONGEST_TITLE = 64

/** Teams and projects in the cloud. */
export const teamCommands = Layer.mergeAll(
  FetchAppTeamsProjects.layer((choice) =>
    Effect.gen(function* () {
      // Neither request needs the other, so they run at once.
      const [told, environments] = yield* Effect.all(
        [askCloud('GET', '/api/teams'), askCloud('GET', '/api/environments')],
        {
          concurrency: 'unbounded',
        },
      )
      // Null means that the teams couldn't be loaded, while an empty list means that there are
      // none.
      const teams = told.data && listOf(told.data.teams, normalizeTeamRecord)
      // Without a list there is nothing to choose from, so the current choice stands.
      const activeTeamId = teams ? chooseActiveTeam(teams, choice) : choice.activeTeamId
      // When the teams failed, their own reply stands in for that of the projects. No second
      // request is made, and the error below is then the one from the teams.
      const listed = teams ? yield* askCloud('GET', projectsOf(activeTeamId)) : told
      // Failed environments show only as null cachedRepos. They don't set the error, since teams
      // and projects are usable without them.
      return AppMsg.TpWorkspaceDataLoaded({
        teams,
        pendingInvitations: listOf(told.data?.pendingInvitations, normalizeTeamInvitation),
        projects: teams && listed.data && listOf(listed.data.projects, normalizeProjectRecord),
        cachedRepos: environments.data && listOf(environments.data.cachedRepos, filledTextOf),
        activeTeamId,
        error: listed.error,
      })
    }),
  ),
  FetchAppTeamDetails.layer(({ teamId }) =>
    Effect.map(askCloud('GET', `/api/teams/${encodeURIComponent(teamId)}`), ({ data, error }) =>
      AppMsg.TpTeamDetailsLoaded({ details: data && normalizeTeamDetails(teamId, data), error }),
    ),
  ),
  FetchAppProjectWorkspace.layer(({ projectId }) =>
    Effect.map(askCloud('GET', projectPath(projectId, 'workspace')), ({ data, error }) => {
      const workspace = normalizeProjectWorkspace(data)
      // An answer that can't be read as a workspace counts as a failure too, with the stock
      // sentence when the request itself gave no error.
      const failure = workspace ? null : (error ?? 'Could not load project workspace.')
      return AppMsg.TpProjectWorkspaceLoaded({ workspace, error: failure })
    }),
  ),
  RememberActiveTeam.layer(({ teamId }) => Effect.sync(() => writeStoredActiveTeamId(teamId))),

  RunAppTeamMutation.layer(({ method, path, body, successNotice, selectCreatedTeam, reloadTeamId }) =>
    Effect.map(askCloud(method, path, body), ({ data, error }) => {
      if (error !== null) return AppMsg.TpTeamMutationSettled({ ok: false, notice: null, error })
      // A created team is selected only on request. If its record can't be read, selectTeamId is
      // undefined and the change still counts as done.
      const team = selectCreatedTeam ? normalizeTeamRecord(data?.team) : null
      // A body with an email may be an invitation. When the answer isn't one to an invitation, the
      // command's own notice is used.
      const notice = inviteNotice(data ?? {}, textOf(recordOf(body)?.email)) ?? successNotice
      return AppMsg.TpTeamMutationSettled({ ok: true, notice, error, selectTeamId: team?.id, reloadTeamId })
    }),
  ),
  RunAppProjectMutation.layer(({ method, path, body, successNotice, openReturnedProject, closedProject }) =>
    Effect.map(askCloud(method, path, body), ({ data, error }) => {
      if (error !== null) return AppMsg.TpProjectMutationSettled({ ok: false, notice: null, error })
      const openProjectId = openReturnedProject ? normalizeProjectRecord(data?.project)?.id : undefined
      return AppMsg.TpProjectMutationSettled({ ok: true, notice: successNotice, error, openProjectId, closedProject })
    }),
  ),
  SendAppCoordinatorMessage.layer(({ projectId, text }) =>
    Effect.map(askCloud('POST', projectPath(projectId, 'coordinator/message'), { text }), ({ data, error }) =>
      data
        ? AppMsg.TpCoordinatorMessageSettled({
            ok: true,
            summary: trimmedTextOf(data.summary) ?? 'Coordinator processed your request.',
            error: null,
          })
        : AppMsg.TpCoordinatorMessageSettled({
            ok: false,
            summary: null,
            error: error ?? 'Could not send message to coordinator.',
          }),
    ),
  ),
  SpawnAppProjectThread.layer(({ projectId, title, prompt }) => {
    // Title and prompt stand in for each other. An empty title with a prompt of 100 letters gives
    // a title of its first 64; with both empty the title is "Project thread" and the prompt stays
    // empty.
    const thread = { title: title || prompt.slice(0, LONGEST_TITLE) || 'Project thread', prompt: prompt || title }
    return Effect.map(askCloud('POST', projectPath(projectId, 'threads'), thread), ({ data, error }) => {
      if (!data) {
        return AppMsg.TpSpawnedThreadSettled({ ok: false, error: error ?? 'Could not start project thread.' })
      }
      // The id inside the thread goes before the one beside it. Without either the thread still
      // counts as started, with conversationId undefined.
      const conversationId = trimmedTextOf(recordOf(data.thread)?.conversationId) ?? trimmedTextOf(data.conversationId)
      return AppMsg.TpSpawnedThreadSettled({ ok: true, conversationId, error: null })
    })
  }),
)

/**
 * For team "a b" the query begins with "teamId=a%20b&"; without a team it holds only
 * includeArchived.
 */
const projectsOf = (teamId: string | null) =>
  `/api/projects?${teamId ? `teamId=${encodeURIComponent(teamId)}&` : ''}includeArchived=true`

/**
 * Only the id is encoded. The part is put in as it is, because "coordinator/message" needs its
 * slash.
 */
const projectPath = (projectId: string, part: string) => `/api/projects/${encodeURIComponent(projectId)}/${part}`

/** As it was sent, unless it is blank. */
const filledTextOf = (value: unknown) => (trimmedTextOf(value) ? textOf(value) : undefined)

/** Whether someone was added at once or invited, and whether they have been told. */
function inviteNotice({ kind, emailDelivered, emailError }: JsonRecord, invited = ''): string | null {
  const email = invited.trim().toLowerCase()
  if (!email) return null
  // Three cases matter here: true, false, and undefined when the answer doesn't say. Only a plain
  // false counts as a failed mail.
  const isTold = booleanOf(emailDelivered)
  const failure = isTold === false ? trimmedTextOf(emailError) : undefined
  if (kind === 'added') {
    if (isTold) return `Added ${email} to the team and sent a notification email.`
    return `Added ${email} directly to the team${failure ? ` (email notification failed: ${failure})` : ''}.`
  }
  if (kind !== 'invited') return null
  if (isTold) return `Sent invitation email to ${email} (valid 7 days).`
  if (isTold === undefined) return `Sent invitation to ${email} (valid 7 days).`
  // Only a mail that wasn't delivered gets this far. With a reason the notice tells it; without
  // one it names the page to share instead.
  const pending = `Created pending invitation for ${email} (valid 7 days)`
  return failure
    ? `${pending}, but email delivery failed (${failure}).`
    : `${pending}. Share /teams?tab=invitations so they can log in and accept.`
}
