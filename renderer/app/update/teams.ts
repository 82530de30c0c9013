/*
 * Keeps the account's teams in `model.tp` and turns what a person does with them into requests.
 * Lists arrive by live sync or by a load; both pass through enterTeam when the active team may
 * change, and then through withTeams. Changes go through `change`, which sets `busy` and sends a
 * single mutation; TpTeamMutationSettled clears it, closes the form on success and fetches the
 * lists again. Handlers that have nothing to do return the model as it is.
 */
import { set } from '#platform/page/index.ts'
import { PERSONAL } from '../../base/active-team.ts'
import { isOfAccount } from '../model/account.ts'
import type { AppModel } from '../model/app-model.ts'
import type { AppHandlers, AppRequest, AppStep } from '../model/app-shape.ts'
import { FetchAppCredits } from '../model/commands/account.ts'
import {
  FetchAppTeamDetails,
  FetchAppTeamsProjects,
  RememberActiveTeam,
  RunAppTeamMutation,
} from '../model/commands/teams.ts'
import type { TeamMessages } from '../model/messages/teams.ts'
import {
  chooseActiveTeam,
  noTeamForm,
  noTexts,
  setTp,
  type TeamsProjectsState,
  visibleTeams,
} from '../model/teams-projects.ts'
import { proposePrompt } from './submit-prompt.ts'

/**
 * What the server is sent as plan or role comes from these lists; knownOr replaces other values.
 */
const plans = ['personal', 'free', 'pro', 'enterprise']
const roles = ['owner', 'admin', 'member', 'viewer']

/** The account's teams: which one is active, who is in them, and what changes them. */
export const teamHandlers: AppHandlers<TeamMessages> = {
  TpTeamsLiveSynced: (model, { accountId, teams, pendingInvitations }) => {
    if (!isOfAccount(model, accountId)) return model
    // chooseActiveTeam sees the state from before this sync, including whether teams were loaded
    // already. It must run before withTeams, which sets `loaded`.
    const activeTeamId = chooseActiveTeam(teams, model.tp)
    const [entered, ...requests] = activeTeamId === model.tp.activeTeamId ? [model] : enterTeam(model, activeTeamId)
    // withTeams comes after entering, because it may fall back to the active team as the inspected
    // one.
    return [withTeams(entered, { teams, pendingInvitations }), ...requests]
  },
  TpTeamDetailsLiveSynced: (model, { accountId, details }) =>
    isOfAccount(model, accountId) && [null, details.teamId].includes(model.tp.inspectedTeamId)
      ? setTp(model, { teamDetails: details })
      : model,
  TpCachedReposLiveSynced: (model, { accountId, cachedRepos }) =>
    isOfAccount(model, accountId) ? setTp(model, { cachedRepos }) : model,

  TpOpenedTeams: (model, _, { page }) => {
    const { teams, inspectedTeamId, activeTeamId } = model.tp
    // The team already looked at comes first, then the active one, then the first visible one.
    // With no team at all it stays null and no details are fetched.
    const teamId = inspectedTeamId ?? activeTeamId ?? visibleTeams(teams)[0]?.id ?? null
    const [chat, prefill] = proposePrompt(model, 'Show my teams', page)
    // Built on the model that already shows the chat, so that change isn't lost.
    const [next, load] = loadTeams(setTp(chat, { inspectedTeamId: teamId }))
    return [next, prefill, load, teamId !== null && FetchAppTeamDetails({ teamId })]
  },
  TpBackToChat: (model) => set(model, { settingsOpen: false, activeView: 'chat' }),
  TpRefreshedAll: loadTeams,
  TpPickedTeamContext: (model, { teamId }) => {
    // The load is made from the entered model, so it asks for the new team and not the one just
    // left.
    const [entered, ...requests] = enterTeam(set(model, { activeView: 'chat' }), teamId)
    const [next, load] = loadTeams(setTp(entered, { activeProjectId: null, workspace: null }))
    return [next, ...requests, load]
  },
  TpWorkspaceDataLoaded: (model, { teams, pendingInvitations, projects, cachedRepos, activeTeamId, error }) => {
    // Without a new error the earlier one stays. Loading ends either way.
    const settled = setTp(model, { loading: false, error: error ?? model.tp.error })
    // Null means the load failed. Lists and active team stay as they were.
    if (!teams) return settled
    const [entered, ...requests] = enterTeam(settled, activeTeamId)
    const { tp } = entered
    // The fallback is read from the entered model: enterTeam has emptied the projects if the team
    // changed, so a missing list can't bring back those of the former team.
    const lists = { projects: projects ?? tp.projects, cachedRepos: cachedRepos ?? tp.cachedRepos }
    return [setTp(withTeams(entered, { teams, pendingInvitations }), lists), ...requests]
  },
  TpInspectedTeam: inspectTeam,
  TpStartedInvite: inspectTeam,
  TpTeamDetailsLoaded: (model, { details, error }) => {
    const { tp } = model
    // The person may have turned to another team while this was loading. Such details are dropped,
    // but an error is still shown.
    const isExpected = details?.teamId === tp.inspectedTeamId
    return setTp(model, { teamDetails: isExpected ? details : tp.teamDetails, error: error ?? tp.error })
  },

  TpStartedCreateTeam: (model) => setTp(model, { ...noTeamForm, ...noTexts, teamFormMode: 'create' }),
  // The drafts start from the team as it is now. An id that isn't in the list opens no form.
  TpStartedEditTeam: (model, { teamId }) => {
    const team = model.tp.teams.find(({ id }) => id === teamId)
    if (!team) return model
    return setTp(model, {
      teamFormMode: 'edit',
      teamEditingId: teamId,
      teamDraftName: team.name,
      teamDraftDescription: team.description,
      teamDraftPlan: team.plan || noTeamForm.teamDraftPlan,
      ...noTexts,
    })
  },
  // The drafts themselves aren't touched here, only the mode, the edited id and the error.
  TpCancelledTeamForm: (model) => setTp(model, { ...closedForm, error: null }),
  TpTeamDraftChanged: (model, { field, value }) => {
    const fields = { name: 'teamDraftName', description: 'teamDraftDescription', plan: 'teamDraftPlan' } as const
    return setTp(model, { [fields[field]]: value })
  },
  TpSubmittedTeamForm: (model) => {
    const { teamFormMode, teamEditingId, teamDraftName, teamDraftDescription, teamDraftPlan } = model.tp
    const name = teamDraftName.trim()
    // A name of nothing but spaces sends nothing and leaves the form open.
    if (!name) return model
    const body = { name, description: teamDraftDescription.trim(), plan: knownOr('free', plans, teamDraftPlan) }
    return teamFormMode === 'edit' && teamEditingId
      ? change(model, {
          method: 'PATCH',
          path: teamPath(teamEditingId),
          body,
          successNotice: `Updated team "${name}".`,
        })
      : change(model, {
          method: 'POST',
          path: teamPath(),
          body,
          successNotice: `Created team "${name}".`,
          selectCreatedTeam: true,
        })
  },
  // Archiving is an ordinary update of the status, so the record isn't deleted.
  TpArchivedTeam: (model, { teamId }) =>
    change(model, {
      method: 'PATCH',
      path: teamPath(teamId),
      body: { status: 'archived' },
      successNotice: 'Team archived.',
    }),

  TpInviteFieldChanged: (model, { field, value }) =>
    setTp(model, field === 'email' ? { teamInviteEmail: value } : { teamInviteRole: value }),
  TpSentTeamInvite: (model) => {
    const email = model.tp.teamInviteEmail.trim()
    // Only a rough check: without an @ nothing is sent, and what was typed stays in the field.
    if (!email.includes('@')) return model
    const body = { email, role: knownOr('member', roles, model.tp.teamInviteRole) }
    return changeMembers(model, { method: 'POST', body, successNotice: `Invited ${email}.` })
  },
  TpChangedMemberRole: (model, { memberAccountId, role }) => {
    // An unknown role becomes 'member', so a wrong value can't give more rights than that.
    const body = { role: knownOr('member', roles, role) }
    return changeMembers(model, { method: 'PATCH', memberAccountId, body, successNotice: 'Updated member role.' })
  },
  TpRemovedMember: (model, { memberAccountId }) =>
    changeMembers(model, { method: 'DELETE', memberAccountId, successNotice: 'Member removed.' }),
  TpAcceptedInvite: (model, { inviteId }) =>
    change(model, {
      method: 'POST',
      path: teamPath('invitations', inviteId, 'accept'),
      body: {},
      successNotice: 'Invitation accepted.',
      selectCreatedTeam: true,
    }),
  TpRevokedInvite: (model, { inviteId }) =>
    change(model, {
      method: 'DELETE',
      path: teamPath('invitations', inviteId),
      successNotice: 'Invitation revoked.',
      reloadTeamId: model.tp.inspectedTeamId ?? undefined,
    }),
  // Also follows a failed change, so `busy` ends in both cases.
  TpTeamMutationSettled: (model, { ok, notice, error, selectTeamId, reloadTeamId }) => {
    // Nobody waits for it when another person has signed in.
    if (!model.tp.busy) return model
    const settled = setTp(model, { busy: false, error, notice })
    // After a failure the form stays open with its drafts, so the person can try again.
    if (!ok) return settled
    // Without a team to select the active one stays. Otherwise it is entered first, and the fetch
    // below carries its id.
    const [entered, ...requests] = selectTeamId ? enterTeam(settled, selectTeamId) : [settled]
    return [
      setTp(entered, { ...closedForm, teamInviteEmail: '' }),
      ...requests,
      fetchTeams(entered.tp),
      reloadTeamId !== undefined && FetchAppTeamDetails({ teamId: reloadTeamId }),
    ]
  },
}

const closedForm = { teamFormMode: 'none', teamEditingId: null } as const

/**
 * From now on the person works in this team, also after the next start. Its projects are still to come. A chat that is about
 * to begin in a project of another team stays out of that one.
 */
function enterTeam(model: AppModel, teamId: string | null): AppStep {
  const { activeTeamId, projects, rememberedTeamId } = model.tp
  const isActive = teamId === activeTeamId
  // In rememberedTeamId, null means that no choice is known and PERSONAL that the person chose no
  // team. Both count as null here. With 'a' remembered and no team active, entering null still
  // goes on, to put PERSONAL in place of 'a'.
  const isRemembered = teamId === (rememberedTeamId === PERSONAL ? null : rememberedTeamId)
  if (isActive && isRemembered) return [model]
  // If only the remembered team differs, the projects and the chosen project stay, as they belong
  // to the team that is active anyway. Credits are fetched per team and only for someone signed
  // in.
  return [
    setTp(isActive ? model : set(model, { newChatProjectId: null }), {
      activeTeamId: teamId,
      rememberedTeamId: teamId ?? PERSONAL,
      projects: isActive ? projects : [],
    }),
    RememberActiveTeam({ teamId }),
    model.authState === 'signed_in' && FetchAppCredits({ teamId }),
  ]
}

function withTeams(model: AppModel, lists: Pick<TeamsProjectsState, 'teams' | 'pendingInvitations'>): AppModel {
  const { inspectedTeamId, activeTeamId } = model.tp
  const visible = visibleTeams(lists.teams)
  // An archived or missing team can't stay inspected. The active one takes its place, else the
  // first visible one, else none.
  const isInspected = visible.some(({ id }) => id === inspectedTeamId)
  return setTp(model, {
    ...lists,
    inspectedTeamId: isInspected ? inspectedTeamId : (activeTeamId ?? visible[0]?.id ?? null),
    loaded: true,
    loading: false,
  })
}

/**
 * Old error and notice go away when loading begins. A load may run while a change does: `loading`
 * and `busy` are separate.
 */
export function loadTeams(model: AppModel): readonly [AppModel, AppRequest] {
  return [setTp(model, { loading: true, ...noTexts }), fetchTeams(model.tp)]
}

export const fetchTeams = ({ activeTeamId, rememberedTeamId, loaded }: TeamsProjectsState) =>
  FetchAppTeamsProjects({ activeTeamId, rememberedTeamId, loaded })

/**
 * Details of the same team stay visible while they are fetched anew. Those of another team go at
 * once, so they never appear under the wrong one.
 */
function inspectTeam(model: AppModel, { teamId }: { teamId: string }): AppStep {
  const { teamDetails } = model.tp
  return [
    setTp(model, {
      inspectedTeamId: teamId,
      teamDetails: teamDetails?.teamId === teamId ? teamDetails : null,
      ...noTexts,
    }),
    FetchAppTeamDetails({ teamId }),
  ]
}

type Change = Parameters<typeof RunAppTeamMutation>[0]

/** One at a time. */
const change = (model: AppModel, mutation: Change): AppStep =>
  model.tp.busy ? [model] : [setTp(model, { busy: true, ...noTexts }), RunAppTeamMutation(mutation)]

/** Changes who is in the inspected team, or what one of them may do. */
function changeMembers(
  model: AppModel,
  { memberAccountId, ...mutation }: Omit<Change, 'path'> & { memberAccountId?: string },
): AppStep {
  const teamId = model.tp.inspectedTeamId
  // Without an inspected team there is no path to send to.
  if (!teamId) return [model]
  // An invitation has no member id and goes to `/api/teams/a/members`; a change to member m1 goes
  // to `/api/teams/a/members/m1`. The id is taken out of the mutation, as it belongs in the path.
  const member = memberAccountId === undefined ? [] : [memberAccountId]
  return change(model, { ...mutation, path: teamPath(teamId, 'members', ...member), reloadTeamId: teamId })
}

/**
 * Each part is encoded by itself, so a slash within an id can't add a level. Without parts it is
 * `/api/teams`.
 */
const teamPath = (...parts: readonly string[]) => ['/api/teams', ...parts.map(encodeURIComponent)].join('/')

/**
 * The match is exact: 'Admin' isn't 'admin' and gives the fallback.
 */
const knownOr = (fallback: string, known: readonly string[], value: string) =>
  known.includes(value) ? value : fallback
