/*
 * Describes pull requests, review guides and issues from several services in shapes they share,
 * with types taken from the schemas. Small pieces such as `Person`, `Label` and `IssueState` recur
 * throughout. Groups of fields that more than one record needs (`opened`, `author`,
 * `trackerState`, `projects`) are plain objects, to be spread into a `record`. Summaries feed the
 * lists and inboxes, while details are wrapped in results that can also say that there is nothing
 * to show.
 */
import type { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../contract/fields.ts'
import { PullRequestStatus } from '../contract/project-records.ts'

/**
 * Pull requests and issues of a project's repositories and trackers, as the cloud gathers them. Times are texts where the
 * service elsewhere tells them, and milliseconds where the cloud does.
 */

const IssueTracker = oneOf('github gitlab linear jira')
/**
 * Which version of a file a line number counts in. A removed line exists only in the old one, so a
 * number without its side can point to the wrong code.
 */
const ReviewSide = oneOf('old new')

/** A pull request that a thread of a project has opened. */
const opened = {
  ...text('id projectId conversationId repoSlug'),
  ...number('prNumber'),
  ...text('title url branchName'),
  status: PullRequestStatus,
  ...number('additions deletions ciPassed ciInProgress ciFailed'),
  ...flag('autoFixCi autoMerge'),
  ...number('createdAtMs updatedAtMs'),
}
/**
 * The fields stay apart in `opened` because `PullRequestInbox` spreads them too, with
 * `projectName` and `provider` added. A field added there changes both records.
 */
export const PullRequestRecord = record(opened)
export interface PullRequestRecord extends Schema.Schema.Type<typeof PullRequestRecord> {}

/**
 * Only `login` is required. `name` and `avatarUrl` may be missing or null, but `isBot` stands
 * outside `nullable`: it may be missing, not null.
 */
const Person = record({ ...text('login'), ...maybe({ ...nullable(text('name avatarUrl')), ...flag('isBot') }) })
const Label = record({ ...text('name'), ...maybe(nullable(text('color description'))) })
/**
 * Made to be spread: the record then has an `author` key that may be null. Commits don't use it,
 * since theirs may also be missing.
 */
const author = nullable({ author: Person })

/** With `path` and `line` when it stands beside the code. */
const PullRequestComment = record({
  ...text('id'),
  kind: oneOf('comment review review_comment'),
  ...author,
  ...text('body createdAt'),
  ...maybe(nullable({ ...text('updatedAt url reviewState path'), ...number('line'), side: ReviewSide })),
})

/**
 * Comments come in two places: `comments` holds those of the pull request, and each review thread
 * has its own list of the same shape. A thread's `line` may be null, so code that places threads
 * beside the diff needs a case for that. `mergeable` has three answers, as null is neither yes nor
 * no. `previousPath` is optional whatever the `status` of a file, so even a renamed one may come
 * without it.
 */
export const PullRequestDetail = record({
  provider: oneOf('github gitlab'),
  ...text('host repoSlug'),
  ...number('prNumber'),
  ...text('title body url'),
  status: PullRequestStatus,
  ...flag('draft'),
  ...author,
  ...text('headBranch baseBranch headSha'),
  ...number('additions deletions'),
  ...nullable({ ...flag('mergeable'), ...text('mergeableState') }),
  labels: list(Label),
  reviewers: list(Person),
  checks: list(
    record({
      ...text('name'),
      status: oneOf('queued in_progress success failure neutral skipped cancelled timed_out action_required'),
      ...maybe(nullable(text('id conclusion url description startedAt completedAt'))),
    }),
  ),
  commits: list(
    record({
      ...text('oid message committedAt'),
      ...maybe(nullable({ author: Person, ...text('url'), ...number('additions deletions') })),
    }),
  ),
  comments: list(PullRequestComment),
  reviewThreads: list(
    record({
      ...text('id path'),
      ...nullable(number('line')),
      ...maybe(nullable(number('oldLine'))),
      side: ReviewSide,
      ...flag('isResolved isOutdated'),
      comments: list(PullRequestComment),
    }),
  ),
  files: list(
    record({
      ...text('path patch'),
      ...maybe({ ...nullable(text('previousPath')), ...flag('binary') }),
      status: oneOf('added modified deleted renamed'),
      ...number('additions deletions'),
    }),
  ),
  ...number('ciPassed ciInProgress ciFailed'),
  ...texts('approvedByLogins changesRequestedByLogins'),
  ...text('createdAt updatedAt'),
  ...maybe(nullable(text('mergedAt closedAt'))),
})
export interface PullRequestDetail extends Schema.Schema.Type<typeof PullRequestDetail> {}

/**
 * A null `detail` is a valid answer, so success in reading this record doesn't mean that there is
 * a pull request. `warning` can come along with a detail.
 */
export const PullRequestDetailResult = record({
  ...nullable({ detail: PullRequestDetail }),
  ...maybe({ source: oneOf('live cached'), ...nullable(text('warning')) }),
})
export interface PullRequestDetailResult extends Schema.Schema.Type<typeof PullRequestDetailResult> {}

/** A walk through a change, which a model wrote for the commit `headSha`. */
export const ReviewGuide = record({
  provider: oneOf('github gitlab'),
  ...text('repoSlug'),
  ...number('prNumber'),
  ...text('headSha generatedAt modelProvider model overview'),
  stops: list(
    record({
      ...text('title summary'),
      ...nullable({
        attention: record({ kind: oneOf('risk tradeoff contract product accessibility'), ...text('note') }),
      }),
      excerpts: list(record({ ...text('path'), side: ReviewSide, ...number('start end'), ...maybe(text('caption')) })),
      files: list(record({ ...text('path'), ...maybe(text('note')) })),
      notes: list(record({ ...text('path title body'), ...number('line') })),
      ...texts('questions'),
    }),
  ),
})
export interface ReviewGuide extends Schema.Schema.Type<typeof ReviewGuide> {}

/** `stale` when the pull request has newer commits. */
export const ReviewGuideResult = record({
  ...nullable({ guide: ReviewGuide }),
  ...flag('stale'),
  ...nullable(text('currentHeadSha')),
  ...maybe(nullable(text('error'))),
})
export interface ReviewGuideResult extends Schema.Schema.Type<typeof ReviewGuideResult> {}

/**
 * `category` is the part that code can branch on, the same for all four trackers. `name` is free
 * text, so two states such as "To do" and "In progress" can both be `open`.
 */
const IssueState = record({ category: oneOf('open closed'), ...text('name'), ...maybe(nullable(text('closeReason'))) })

/** `scope` is the repository or the project of the tracker that holds it. */
export const IssueSummary = record({
  tracker: IssueTracker,
  ...text('host scope key displayKey title url'),
  ...author,
  state: IssueState,
  ...text('createdAt updatedAt'),
  ...nullable(text('closedAt')),
  assignees: list(Person),
  labels: list(Label),
  ...number('commentCount'),
  linkedThreads: list(
    record({ ...text('projectId conversationId title'), ...maybe(text('branchName')), ...number('linkedAtMs') }),
  ),
})
export interface IssueSummary extends Schema.Schema.Type<typeof IssueSummary> {}

/**
 * Starts from all fields of the summary, so a detail can be used wherever a summary is expected,
 * and a field added there appears here. The spread has to stay first if a field below is ever to
 * replace one of the same name.
 */
export const IssueDetail = record({
  ...IssueSummary.fields,
  ...text('body'),
  /** Those that the tracker offers. */
  states: list(IssueState),
  comments: list(
    record({
      ...text('id'),
      ...author,
      ...text('body createdAt'),
      ...maybe({ ...nullable(text('url')), ...flag('internal') }),
    }),
  ),
  events: list(
    record({
      ...text('id'),
      kind: oneOf('state-changed closed reopened labeled unlabeled assigned unassigned renamed mentioned'),
      ...nullable({ actor: Person }),
      ...text('createdAt'),
      ...nullable(text('detail')),
    }),
  ),
  linkedPullRequests: list(
    record({
      provider: oneOf('github gitlab'),
      ...text('repoSlug'),
      ...number('number'),
      ...text('title url'),
      state: oneOf('open merged closed'),
      ...maybe(flag('isDraft closesIssue')),
    }),
  ),
  ...maybe(flag('supportsInternalComments')),
})
export interface IssueDetail extends Schema.Schema.Type<typeof IssueDetail> {}

/**
 * `nullable` wraps the field and not the record: an answer without an issue is an object whose
 * `issue` is null, never a bare null.
 */
export const IssueDetailResult = record(nullable({ issue: IssueDetail }))
export interface IssueDetailResult extends Schema.Schema.Type<typeof IssueDetailResult> {}

/**
 * Each tracker has its own `error`, so the items of one can arrive together with the failure of
 * another. `IssueInbox` spreads the same fields and adds the project, since there the trackers of
 * many projects stand in one list.
 */
const trackerState = {
  tracker: IssueTracker,
  ...text('host scope'),
  ...flag('configured'),
  ...maybe(nullable(text('error'))),
}

/**
 * `nextCursor` is null when there is nothing to continue from. The two inboxes below have no such
 * cursor.
 */
export const IssueList = record({
  items: list(IssueSummary),
  ...nullable(text('nextCursor')),
  trackers: list(record(trackerState)),
})
export interface IssueList extends Schema.Schema.Type<typeof IssueList> {}

/**
 * Both inboxes spread this list. Their items also carry a `projectId`, which leads to the entry
 * here that has the slug.
 */
const projects = { projects: list(record(text('id name slug'))) }

/** Those of all projects. */
export const PullRequestInbox = record({
  items: list(record({ ...opened, ...text('projectName'), provider: oneOf('github gitlab') })),
  ...projects,
  counts: record(number('open merged closed all')),
})
export interface PullRequestInbox extends Schema.Schema.Type<typeof PullRequestInbox> {}

/** Those of all projects. */
export const IssueInbox = record({
  items: list(record({ ...text('projectId projectName'), issue: IssueSummary })),
  ...projects,
  trackers: list(record({ ...text('projectId projectName'), ...trackerState })),
})
export interface IssueInbox extends Schema.Schema.Type<typeof IssueInbox> {}
