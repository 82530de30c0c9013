/*
 * Checks the team handlers by sending messages through the real update function and looking at the
 * next model and the commands asked for. The cases follow a team's life on the page: the first
 * choice, losing membership, switching, a failed load, and changes sent to the server. Where a
 * message must be ignored, `toBe` checks that the very same model object comes back.
 */
import { expect, test } from 'vitest'
import { PERSONAL } from '../../base/active-team.ts'
import { normalizeTeamRecord } from '../../cloud/records/teams.ts'
import type { AppModel } from '../model/app-model.ts'
import { AppMsg } from '../model/messages.ts'
import { namesOf, signedIn, tell } from './tell.fixture.ts'

/**
 * The normalizer's type allows for no record; these always have an id and a name, hence the `!`.
 */
const team = (id: string, more: object = {}) => normalizeTeamRecord({ id, name: `Team ${id}`, ...more })!
const withTp = (changes: Partial<AppModel['tp']>): AppModel => ({ ...signedIn, tp: { ...signedIn.tp, ...changes } })
const news = (...teams: ReturnType<typeof team>[]) =>
  AppMsg.TpTeamsLiveSynced({ accountId: 'acc', teams, pendingInvitations: [] })

test('the page begins with the team of last time, or with one that has projects', () => {
  const busy = team('b', { projectCount: 2 })
  const first = (rememberedTeamId: string | null) =>
    tell(withTp({ rememberedTeamId }), news(team('a'), busy)).model.tp.activeTeamId
  // 'a' is in the list and wins. 'gone' isn't, and null means no choice was made, so both take
  // 'b', which has projects. PERSONAL is a choice of its own and stays without a team.
  expect([first('a'), first('gone'), first(null), first(PERSONAL)]).toEqual(['a', 'b', 'b', null])
  // After the first load no team is picked any more, even though 'b' still has projects.
  expect(tell(withTp({ loaded: true }), news(team('a'), busy)).model.tp.activeTeamId).toBe(null)
})

test('whoever is no longer in a team works for themselves', () => {
  const inTeam = withTp({ loaded: true, activeTeamId: 'a', rememberedTeamId: 'a', inspectedTeamId: 'a' })
  const left = tell(inTeam, news(team('a', { status: 'archived' }), team('b')))
  // The archived team stays in the list but can't be worked in or inspected, so the inspection
  // moves on to 'b'.
  expect(left.model.tp).toMatchObject({ activeTeamId: null, inspectedTeamId: 'b', teams: [{ id: 'a' }, { id: 'b' }] })
  expect(left.asked).toEqual([
    ['RememberActiveTeam', { teamId: null }],
    ['FetchAppCredits', { teamId: null }],
  ])
  // News of another account must not reach this model.
  const other = AppMsg.TpTeamsLiveSynced({ accountId: 'other', teams: [], pendingInvitations: [] })
  expect(tell(inTeam, other).model).toBe(inTeam)
})

test('a chat that was about to begin in a project of the team stays out of it after a change to another one', () => {
  const inTeam = { ...withTp({ loaded: true, activeTeamId: 'a', rememberedTeamId: 'a' }), newChatProjectId: 'crane' }
  const after = (teamId: string | null) => tell(inTeam, AppMsg.TpPickedTeamContext({ teamId })).model.newChatProjectId
  // Picking the team that is already active keeps the project; another team or none drops it.
  expect([after('a'), after('b'), after(null)]).toEqual(['crane', null, null])
})

test('a load that failed leaves what is known', () => {
  const known = withTp({ loaded: true, loading: true, activeTeamId: 'a', teams: [team('a')], cachedRepos: ['o/r'] })
  // Null lists say that nothing was loaded, unlike empty ones, which would replace what is known.
  const nothing = { teams: null, pendingInvitations: [], projects: null, cachedRepos: null, activeTeamId: 'a' }
  const failed = tell(known, AppMsg.TpWorkspaceDataLoaded({ ...nothing, error: 'Cloud bridge unavailable.' }))
  expect(failed.model.tp).toEqual({ ...known.tp, loading: false, error: 'Cloud bridge unavailable.' })
  expect(failed.asked).toEqual([])
})

test('one change at a time', () => {
  // The name has spaces around it and 'gold' is no known plan, so the request must carry "Red" and
  // 'free'.
  const form = withTp({ loaded: true, teamFormMode: 'create', teamDraftName: ' Red ', teamDraftPlan: 'gold' })
  const sent = tell(form, AppMsg.TpSubmittedTeamForm())
  expect(sent.asked).toEqual([
    [
      'RunAppTeamMutation',
      {
        method: 'POST',
        path: '/api/teams',
        body: { name: 'Red', description: '', plan: 'free' },
        successNotice: 'Created team "Red".',
        selectCreatedTeam: true,
      },
    ],
  ])
  // The first change is still under way, so the second is dropped and not queued.
  expect(tell(sent.model, AppMsg.TpArchivedTeam({ teamId: 'a' })).model).toBe(sent.model)

  const settled = { ok: true, notice: 'Created team "Red".', error: null, selectTeamId: 'red' }
  const done = tell(sent.model, AppMsg.TpTeamMutationSettled(settled))
  expect(done.model.tp).toMatchObject({
    busy: false,
    teamFormMode: 'none',
    activeTeamId: 'red',
    notice: settled.notice,
  })
  // The new team is entered before the lists are fetched, so that the fetch already asks for it.
  expect(namesOf(done)).toEqual(['RememberActiveTeam', 'FetchAppCredits', 'FetchAppTeamsProjects'])
  // No change was under way, so this answer belongs to nobody here.
  expect(tell(signedIn, AppMsg.TpTeamMutationSettled(settled)).model).toBe(signedIn)
})

test('members are changed in the team that is looked at', () => {
  // No team is inspected yet, so the invitation has nowhere to go.
  const invite = withTp({ teamInviteEmail: ' a@b.c ', teamInviteRole: 'king' })
  expect(tell(invite, AppMsg.TpSentTeamInvite()).asked).toEqual([])
  // The slash in the id must not split the path: it becomes %2F there, while reloadTeamId keeps
  // the plain id. The unknown role 'king' becomes 'member'.
  const inspecting = { ...invite, tp: { ...invite.tp, inspectedTeamId: 'a/b' } }
  expect(tell(inspecting, AppMsg.TpSentTeamInvite()).asked[0]?.[1]).toMatchObject({
    path: '/api/teams/a%2Fb/members',
    body: { email: 'a@b.c', role: 'member' },
    reloadTeamId: 'a/b',
  })
})
