/*
 * Says which functions of the backend are followed and how each answer becomes a message for the
 * page. A feed joins a path and its arguments with a `read` that decodes the untyped value first
 * and then builds the message with the account's id. One fixed set of feeds serves the account,
 * while the others are made for the id of a team or a project. No state is held here: whoever
 * follows a feed passes its path and arguments on and calls `read` with what comes back.
 */
import { type JsonRecord, listOf, recordOf, textOf } from '#shared/json/fields.ts'
import { normalizeDesktopHostRecord } from '../app/model/desktop-hosts.ts'
import { AppMsg } from '../app/model/messages.ts'
import type { CloudNews } from '../app/subscriptions/cloud-live.ts'
import {
  normalizeProjectRecord,
  normalizeProjectWorkspace,
  normalizeTeamDetails,
  normalizeTeamInvitation,
  normalizeTeamRecord,
} from '../cloud/records/teams.ts'
import { decodeAccountProfile, decodeCreditStatus, decodeGitHubStatus } from '../cloud/sync/account-records.ts'
import { CONVERSATION_LIST, toConversationSummaries, toldSince } from '../cloud/sync/conversation-summaries.ts'

/** A value that the cloud keeps for the account, and what the page makes of it. */
export interface CloudFeed {
  /** The backend's function, `group:name`. */
  readonly path: string
  /**
   * Part of the question put to the backend, so feeds with the same path but another team or
   * project ask for different values.
   */
  readonly args: JsonRecord
  /** Null when the value tells nothing. */
  read(value: unknown, accountId: string): CloudNews | null
}

/**
 * `Value` is inferred from `decode`, so `tell` gets a decoded value and needn't handle null
 * itself.
 */
function feed<Value>(
  path: string,
  args: JsonRecord,
  decode: (told: unknown) => Value | null,
  tell: (accountId: string, value: Value) => CloudNews,
): CloudFeed {
  const read = (told: unknown, accountId: string) => {
    const value = decode(told)
    // Only null stops here. An empty list goes on to `tell`, so the page hears that the last item
    // is gone; a value that isn't a list at all leaves the page as it was.
    return value === null ? null : tell(accountId, value)
  }
  return { path, args, read }
}

/** Nothing at all is told apart from an empty list. */
const list =
  <Item>(decode: (told: unknown) => Item | null) =>
  (told: unknown) =>
    Array.isArray(told) ? listOf(told, decode) : null

/** What is followed of every account. */
export const accountFeeds: readonly CloudFeed[] = [
  feed(
    'conversations:list',
    CONVERSATION_LIST,
    (rows) => (Array.isArray(rows) ? rows : null),
    (accountId, rows) => {
      // `toldSince` gets the number of rows as they came from the cloud, not the number of
      // summaries made from them.
      const conversations = toConversationSummaries(rows, accountId)
      return AppMsg.ConversationsSynced({ accountId, conversations, since: toldSince(conversations, rows.length) })
    },
  ),
  feed(
    'teams:list',
    {},
    (told) => recordOf(told) ?? null,
    (accountId, { teams, pendingInvitations }) =>
      AppMsg.TpTeamsLiveSynced({
        accountId,
        teams: listOf(teams, normalizeTeamRecord),
        pendingInvitations: listOf(pendingInvitations, normalizeTeamInvitation),
      }),
  ),
  feed('environments:list', {}, list(reposOf), (accountId, repos) =>
    AppMsg.TpCachedReposLiveSynced({ accountId, cachedRepos: [...new Set(repos.flat())] }),
  ),
  feed('github:getStatus', {}, decodeGitHubStatus, (accountId, status) =>
    AppMsg.GitHubStatusLiveSynced({ accountId, ...status }),
  ),
  feed('accounts:me', {}, decodeAccountProfile, (accountId, profile) =>
    AppMsg.AccountProfileLiveSynced({ accountId, ...profile }),
  ),
  feed('desktop:listHosts', {}, list(normalizeDesktopHostRecord), (accountId, hosts) =>
    AppMsg.DesktopHostsLiveSynced({ accountId, hosts }),
  ),
]

/** Without a team, the projects and credits of the person alone. */
export const projectFeeds = (teamId: string): readonly CloudFeed[] => [
  feed(
    'projects:list',
    { ...(teamId && { teamId }), includeArchived: true },
    list(normalizeProjectRecord),
    (accountId, projects) => AppMsg.TpProjectsLiveSynced({ accountId, teamId: teamId || null, projects }),
  ),
  feed('accounts:getCreditStatus', teamId ? { teamId } : {}, decodeCreditStatus, (accountId, credits) =>
    AppMsg.CreditsLiveSynced({ accountId, credits }),
  ),
]

/**
 * The id is used twice: as the argument of the query, and again when the answer is normalized.
 */
export const teamDetailsFeed = (teamId: string): CloudFeed =>
  feed(
    'teams:get',
    { teamId },
    (told) => recordOf(told) ?? null,
    (accountId, told) => AppMsg.TpTeamDetailsLiveSynced({ accountId, details: normalizeTeamDetails(teamId, told) }),
  )

/**
 * The normalizer is itself the decoder here, so a null from it means that no message is sent.
 */
export const workspaceFeed = (projectId: string): CloudFeed =>
  feed('projectWorkspace:getWorkspace', { projectId }, normalizeProjectWorkspace, (accountId, workspace) =>
    AppMsg.TpProjectWorkspaceLiveSynced({ accountId, workspace }),
  )

/** The repositories of an environment, each a text or a record. */
function reposOf(environment: unknown): string[] {
  // For a record, `repo` is taken before `slug`. The text ` a/b ` becomes `a/b`, and one of blanks
  // alone becomes null through `||` and is left out. The feed of environments flattens these lists
  // and passes them through a `Set`, so a repository named by two environments is told once.
  return listOf(recordOf(environment)?.repos, (repo) => {
    const told = recordOf(repo)
    return (textOf(repo) ?? textOf(told?.repo) ?? textOf(told?.slug))?.trim() || null
  })
}
