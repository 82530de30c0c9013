/*
 * Declares the reads of pull requests and issues as a table of definitions handed to `cloudQuery`.
 * An entry joins a path builder, the schema of the answer, the shared error class, a fallback
 * message and an empty answer for `noop`. Paths within one project grow in layers: `project` gives
 * the base, `pullRequest` extends it, and the entry adds its own tail. The two inbox entries have
 * fixed paths instead and hand the project over in the search.
 */
import { Data } from 'effect'
import {
  IssueDetailResult,
  IssueInbox,
  IssueList,
  PullRequestDetailResult,
  PullRequestInbox,
  ReviewGuideResult,
} from '../../records/pull-requests.ts'
import { segment, withSearch } from '../ask-for.ts'
import { cloudQuery, type QueryFailure } from '../queries/cloud-query.ts'

/** Pull requests and issues: those of one project, and those of all. */

export class SourceControlQueryError extends Data.TaggedError('SourceControlQueryError')<QueryFailure> {}

interface OfProject {
  readonly projectId: string
  /**
   * No path builder here reads it, so a new number changes the arguments of a query but not the
   * address that is asked.
   */
  readonly refresh: number
}
interface OfPullRequest extends OfProject {
  readonly prId: string
}

type Tracker = 'github' | 'gitlab' | 'linear' | 'jira'
type IssueStates = 'open' | 'closed' | 'all'

/**
 * One class serves the whole table, so code that handles this tag can't tell from it which query
 * failed.
 */
const failure = SourceControlQueryError
const project = ({ projectId }: OfProject) => `/api/projects/${segment(projectId)}`
const pullRequest = (args: OfPullRequest) => `${project(args)}/prs/${segment(args.prId)}`

export const sourceControlQueries = {
  ProjectPrDetailQuery: cloudQuery('vantrel/ProjectPrDetailQuery', {
    path: (args: OfPullRequest) => `${pullRequest(args)}/detail`,
    answer: PullRequestDetailResult,
    failure,
    fallback: 'Failed to load pull request detail',
    noop: () => ({ detail: null }),
  }),
  ProjectPrReviewGuideQuery: cloudQuery('vantrel/ProjectPrReviewGuideQuery', {
    path: (args: OfPullRequest & { readonly headSha: string | null }) =>
      withSearch(`${pullRequest(args)}/review-guide`, { headSha: args.headSha }),
    answer: ReviewGuideResult,
    failure,
    fallback: 'Failed to load review guide',
    noop: () => ({ guide: null, stale: false, currentHeadSha: null }),
  }),
  ProjectIssuesQuery: cloudQuery('vantrel/ProjectIssuesQuery', {
    path: (
      args: OfProject & { readonly tracker: Tracker | 'all'; readonly state: IssueStates; readonly query: string },
    ) => withSearch(`${project(args)}/issues`, { tracker: args.tracker, state: args.state, query: args.query }),
    answer: IssueList,
    failure,
    fallback: 'Failed to load project issues',
    noop: () => ({ items: [], nextCursor: null, trackers: [] }),
  }),
  /** `scope` is the repository or the project of the tracker that holds it. */
  ProjectIssueDetailQuery: cloudQuery('vantrel/ProjectIssueDetailQuery', {
    // What is left in `args` still holds `projectId`, which is what `project` reads. `tracker`
    // goes into the path as it is because its type allows just four plain words, while `key` is
    // free text and needs `segment`.
    path: ({ key, scope, tracker, ...args }: OfProject & { tracker: Tracker; scope: string; key: string }) =>
      withSearch(`${project(args)}/issues/${tracker}/${segment(key)}`, { scope }),
    answer: IssueDetailResult,
    failure,
    fallback: 'Failed to load issue details',
    noop: () => ({ issue: null }),
  }),
  InboxPullRequestsQuery: cloudQuery('vantrel/InboxPullRequestsQuery', {
    path: ({ projectId, q, sort, state }: PullRequestSearch) =>
      withSearch('/api/inbox/pull-requests', { state, sort, q, projectId }),
    answer: PullRequestInbox,
    failure,
    fallback: 'Failed to load pull requests inbox',
    // The counts have the same four names as the values of `state` in the search.
    noop: () => ({ items: [], projects: [], counts: { open: 0, merged: 0, closed: 0, all: 0 } }),
  }),
  InboxIssuesQuery: cloudQuery('vantrel/InboxIssuesQuery', {
    path: ({ projectId, q, status, tracker }: IssueSearch) =>
      withSearch('/api/inbox/issues', { status, tracker, q, projectId }),
    answer: IssueInbox,
    failure,
    fallback: 'Failed to load issues inbox',
    noop: () => ({ items: [], projects: [], trackers: [] }),
  }),
}

/** `projectId` is empty for those of all. */
interface PullRequestSearch extends OfProject {
  readonly q: string
  readonly state: 'open' | 'merged' | 'closed' | 'all'
  readonly sort: 'updated' | 'created' | 'largest' | 'smallest'
}
interface IssueSearch extends OfProject {
  readonly q: string
  /**
   * Takes the same values as `state` in the issues of one project, but the name itself goes into
   * the search, so the two can't be swapped.
   */
  readonly status: IssueStates
  readonly tracker: Tracker | 'all'
}
