import { hostCommand } from '#platform/page/index.ts'
import type { AppMsg } from '../messages.ts'
import type { TeamChoice } from '../teams-projects.ts'

/** Teams and projects in the cloud. Of two loads only the later one answers. */

/** The teams, and the projects of the one that is chosen among them. */
export const FetchAppTeamsProjects = hostCommand<TeamChoice, AppMsg<'TpWorkspaceDataLoaded'>>(
  'vantrel/FetchAppTeamsProjects',
  { mode: 'switch' },
)

export const FetchAppTeamDetails = hostCommand<{ teamId: string }, AppMsg<'TpTeamDetailsLoaded'>>(
  'vantrel/FetchAppTeamDetails',
  { mode: 'switch' },
)

export const FetchAppProjectWorkspace = hostCommand<{ projectId: string }, AppMsg<'TpProjectWorkspaceLoaded'>>(
  'vantrel/FetchAppProjectWorkspace',
  { mode: 'switch' },
)

/** Remembers the active team for the next start; null forgets it. */
export const RememberActiveTeam = hostCommand<{ teamId: string | null }>('vantrel/RememberActiveTeam', {
  mode: 'queue',
})

interface CloudChange {
  method: 'POST' | 'PATCH' | 'DELETE'
  path: string
  body?: object
  successNotice: string
}

/** What is selected or loaded again once the change is made comes back with the answer. */
export const RunAppTeamMutation = hostCommand<
  CloudChange & { selectCreatedTeam?: boolean; reloadTeamId?: string },
  AppMsg<'TpTeamMutationSettled'>
>('vantrel/RunAppTeamMutation')

export const RunAppProjectMutation = hostCommand<
  CloudChange & { openReturnedProject?: boolean; closedProject?: boolean },
  AppMsg<'TpProjectMutationSettled'>
>('vantrel/RunAppProjectMutation')

export const SendAppCoordinatorMessage = hostCommand<
  { projectId: string; text: string },
  AppMsg<'TpCoordinatorMessageSettled'>
>('vantrel/SendAppCoordinatorMessage')

export const SpawnAppProjectThread = hostCommand<
  { projectId: string; title: string; prompt: string },
  AppMsg<'TpSpawnedThreadSettled'>
>('vantrel/SpawnAppProjectThread')
