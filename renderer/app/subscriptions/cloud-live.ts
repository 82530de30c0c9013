import { Context, Effect, Option } from 'effect'
import { subscription } from '#platform/page/index.ts'
import type { AppMsg } from '../model/messages.ts'

/** What the cloud tells of an account by itself. */
export type CloudNews = AppMsg<
  | 'ConversationsSynced'
  | 'ConversationSynced'
  | 'CreditsLiveSynced'
  | 'GitHubStatusLiveSynced'
  | 'AccountProfileLiveSynced'
  | 'DesktopHostsLiveSynced'
  | 'TpTeamsLiveSynced'
  | 'TpTeamDetailsLiveSynced'
  | 'TpCachedReposLiveSynced'
  | 'TpProjectsLiveSynced'
  | 'TpProjectWorkspaceLiveSynced'
  | 'CloudRefused'
>

/** The page's live connection to the cloud. What begins returns the function that ends it. */
export interface CloudLive {
  /** Drops what was watched before. */
  follow(accountId: string, hear: (news: CloudNews) => void): () => void
  watchConversation(conversationId: string): () => void
  /** The projects and the credits of a team, or without one of the person. */
  watchProjects(teamId: string): () => void
  watchTeamDetails(teamId: string): () => void
  watchWorkspace(projectId: string): () => void
  /** Reads everything now, unless that was done a moment ago; `force` asks for it all the same. */
  refresh(options?: { force?: boolean }): void
}

/** A program without it follows nothing. */
export const CloudLive = Context.Service<CloudLive>('vantrel/CloudLive')

/** Follows the account, and catches up when the person or the network comes back. */
export const accountLive = subscription<CloudNews, { accountId: string }>(
  'vantrel/AppConvexAccountLive',
  (emit, { accountId }) =>
    whileLive((cloud) => {
      const stopFollowing = cloud.follow(accountId, emit)
      const listening = new AbortController()
      const { signal } = listening
      addEventListener('focus', () => cloud.refresh(), { signal })
      addEventListener('online', () => cloud.refresh({ force: true }), { signal })
      document.addEventListener('visibilitychange', () => document.hidden || cloud.refresh(), { signal })
      return () => {
        listening.abort()
        stopFollowing()
      }
    }),
)

/** Follows one thing more of the account, which is among the arguments because a new one watches anew. */
const watching = (name: string, begin: (cloud: CloudLive, id: string) => () => void) =>
  subscription<never, { accountId: string; id: string }>(name, (_, { id }) => whileLive((cloud) => begin(cloud, id)))

export const conversationLive = watching('vantrel/AppConvexConversationLive', (cloud, id) =>
  cloud.watchConversation(id),
)
export const projectsLive = watching('vantrel/AppConvexProjectsTeamLive', (cloud, id) => cloud.watchProjects(id))
export const teamDetailsLive = watching('vantrel/AppConvexTeamDetailsLive', (cloud, id) => cloud.watchTeamDetails(id))
export const workspaceLive = watching('vantrel/AppConvexProjectWorkspaceLive', (cloud, id) => cloud.watchWorkspace(id))

const whileLive = (begin: (cloud: CloudLive) => () => void) =>
  Effect.flatMap(Effect.serviceOption(CloudLive), (cloud) =>
    Option.isNone(cloud)
      ? Effect.void
      : Effect.callback<never>(() => {
          const end = begin(cloud.value)
          return Effect.sync(end)
        }),
  )
