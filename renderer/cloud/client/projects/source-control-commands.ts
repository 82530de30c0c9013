/*
 * Sends what people do with pull requests and issues to the cloud and tells them how it went.
 * Commands built with act ignore the content of the answer and return a ready sentence. The two
 * that start work return a thread, and the one for the review guide returns the parsed guide.
 * Field tables shared by several commands hold the ids that the routes name in braces. Without the
 * cloud, act gives a sentence and placeholder gives a thread.
 */
import { Schema } from 'effect'
import { type Tagged, tagged } from '#platform/page/index.ts'
import { flag, list, maybe, number, oneOf, record, text, texts } from '../../contract/fields.ts'
import { StartedThreadAnswer, type ThreadRecord } from '../../records/projects.ts'
import { ReviewGuideResult } from '../../records/pull-requests.ts'
import { cloudCommand, type Route } from '../cloud-command.ts'
import { madeUpThread } from './made-up-records.ts'

/** What people do with pull requests and issues of a project, wherever these are kept. */

interface Results {
  /** For people. */
  Ok: { message: string }
  /**
   * Holds the answer whole, since it tells besides the guide whether that is stale.
   */
  Generated: { result: ReviewGuideResult }
  Spawned: { thread: ThreadRecord }
}
const Result = tagged<Results>()
export type Told = Tagged<Results, 'Ok'>

type Fields = Schema.Struct.Fields

/** `said` tells that it is done; `noop` when nothing was asked. */
const act = <const Given extends Fields>(
  name: string,
  route: Route,
  fields: Given,
  failure: string,
  said: string | ((args: Schema.Struct.Type<Given>) => string),
  noop?: string,
) => {
  // A function is used where the sentence depends on the arguments, as for a thread that is
  // resolved or reopened.
  const tell = (args: Schema.Struct.Type<Given>) => Result.Ok({ message: typeof said === 'string' ? said : said(args) })
  return cloudCommand(name, route, fields, {
    failure: ['status', failure],
    answer: Schema.Unknown,
    // The schema accepts any answer, so success rests on the request alone and the sentence is
    // made from what was asked.
    done: (_, args) => tell(args),
    // A separate noop sentence keeps a command from claiming a change that nobody made: it says
    // "Thread updated." and not "Thread resolved.". Where none is given, the usual sentence serves
    // for both.
    noop: (args) => (noop ? Result.Ok({ message: noop }) : tell(args)),
  })
}

/**
 * For the two commands that start work. They spread it first and add their own failure text and
 * noop.
 */
const started = {
  answer: StartedThreadAnswer,
  // This schema requires the thread, so an answer without one fails to parse and needs no check
  // here.
  done: ({ thread }: typeof StartedThreadAnswer.Type) => Result.Spawned({ thread }),
}

/**
 * The names have to match the places in the routes: {projectId} and {prId} are filled from these
 * fields.
 */
const ofPullRequest = text('projectId prId')
/**
 * The tracker and key fill places in the path of an existing issue, while the scope has no place
 * there. CreateIssue takes only the tracker from this table, since a new issue has no key yet.
 */
const ofIssue = { ...text('projectId'), tracker: oneOf('github gitlab linear jira'), ...text('key scope') }

/**
 * Failure texts are given per command, next to the status, so that a failed request still names
 * what the person tried to do.
 */
export const sourceControlCommands = {
  SubmitPrReview: act(
    'vantrel/SubmitPrReview',
    'POST /api/projects/{projectId}/prs/{prId}/reviews',
    {
      ...ofPullRequest,
      verdict: oneOf('approve request_changes comment'),
      ...text('body'),
      comments: list(
        record({ ...text('path'), ...number('line'), ...maybe({ side: oneOf('old new') }), ...text('body') }),
      ),
    },
    'Failed to submit review',
    'Review submitted.',
  ),
  AddPrComment: act(
    'vantrel/AddPrComment',
    'POST /api/projects/{projectId}/prs/{prId}/comments',
    { ...ofPullRequest, ...text('body') },
    'Failed to post comment',
    'Comment posted.',
  ),
  ReplyPrReviewThread: act(
    'vantrel/ReplyPrReviewThread',
    'POST /api/projects/{projectId}/prs/{prId}/threads/{threadId}/reply',
    { ...ofPullRequest, ...text('threadId body') },
    'Failed to reply to review thread',
    'Reply posted.',
  ),
  ResolvePrReviewThread: act(
    'vantrel/ResolvePrReviewThread',
    'POST /api/projects/{projectId}/prs/{prId}/threads/{threadId}/resolve',
    { ...ofPullRequest, ...text('threadId'), ...flag('resolved') },
    'Failed to update thread state',
    ({ resolved }) => (resolved ? 'Thread resolved.' : 'Thread reopened.'),
    'Thread updated.',
  ),
  UpdatePrReviewers: act(
    'vantrel/UpdatePrReviewers',
    'POST /api/projects/{projectId}/prs/{prId}/reviewers',
    { ...ofPullRequest, ...texts('add remove') },
    'Failed to update reviewers',
    'Reviewers updated.',
  ),
  /** The labels are all that it has then. */
  UpdatePrLabels: act(
    'vantrel/UpdatePrLabels',
    'POST /api/projects/{projectId}/prs/{prId}/labels',
    { ...ofPullRequest, ...texts('labels') },
    'Failed to update labels',
    'Labels updated.',
  ),
  /** Without a provider or model the cloud chooses. */
  GeneratePrReviewGuide: cloudCommand(
    'vantrel/GeneratePrReviewGuide',
    'POST /api/projects/{projectId}/prs/{prId}/review-guide',
    { ...ofPullRequest, ...maybe(text('providerAccountId provider model instructions')) },
    {
      mode: 'concurrent',
      leavesOutEmpty: true,
      failure: ['status', 'Failed to generate review guide'],
      answer: ReviewGuideResult,
      // The guide inside may be null, and that still counts as generated.
      done: (result) => Result.Generated({ result }),
      // Keeps the shape of a real answer but holds no guide, and so isn't stale either.
      noop: () => Result.Generated({ result: { guide: null, stale: false, currentHeadSha: null } }),
    },
  ),
  WorkOnPr: cloudCommand(
    'vantrel/WorkOnPr',
    'POST /api/projects/{projectId}/prs/{prId}/work',
    { ...ofPullRequest, ...maybe(text('instruction')) },
    {
      ...started,
      leavesOutEmpty: true,
      failure: ['status', 'Failed to start work on PR'],
      // For a prId of 12 the thread is titled "PR 12" and its branch is "vx/pr-12".
      noop: ({ projectId, prId }) => placeholder(projectId, `PR ${prId}`, `vx/pr-${prId}`),
    },
  ),

  CreateIssue: act(
    'vantrel/CreateIssue',
    'POST /api/projects/{projectId}/issues',
    { ...text('projectId'), tracker: ofIssue.tracker, ...text('scope title body'), ...texts('labels') },
    'Failed to create issue',
    'Issue created.',
  ),
  CommentIssue: act(
    'vantrel/CommentIssue',
    'POST /api/projects/{projectId}/issues/{tracker}/{key}/comments',
    { ...ofIssue, ...text('body'), audience: oneOf('public internal') },
    'Failed to post issue comment',
    'Comment posted.',
  ),
  TransitionIssue: act(
    'vantrel/TransitionIssue',
    'POST /api/projects/{projectId}/issues/{tracker}/{key}/transition',
    { ...ofIssue, ...text('state') },
    'Failed to transition issue',
    ({ state }) => `Issue moved to ${state}.`,
    'Issue transitioned.',
  ),
  WorkOnIssue: cloudCommand(
    'vantrel/WorkOnIssue',
    'POST /api/projects/{projectId}/issues/{tracker}/{key}/work',
    { ...ofIssue, ...text('displayKey title url body') },
    {
      ...started,
      failure: ['status', 'Failed to start work on issue'],
      // The branch comes from the key people see, not from the title. It is lowercased and each
      // run of characters outside a-z, 0-9 and the hyphen becomes one hyphen: "Team/API #17" gives
      // "vx/team-api-17". Lowercasing has to come first, or capitals would be replaced as well.
      noop: ({ projectId, displayKey, title }) =>
        placeholder(
          projectId,
          `${displayKey}: ${title}`,
          `vx/${displayKey.toLowerCase().replace(/[^a-z0-9-]+/g, '-')}`,
        ),
    },
  ),
  LinkIssueThread: act(
    'vantrel/LinkIssueThread',
    'POST /api/projects/{projectId}/issues/{tracker}/{key}/link-thread',
    { ...ofIssue, ...text('displayKey issueTitle issueUrl conversationId'), ...flag('unlink') },
    'Failed to link thread',
    ({ unlink }) => (unlink ? 'Thread unlinked.' : 'Thread linked.'),
    'Thread link updated.',
  ),
}

/**
 * Overrides some defaults of madeUpThread. The branch name is used as given, without the cut to 32
 * characters that a name made from a title gets. The summary repeats the title in place of
 * "Running", and the prefix of the conversation id tells such a thread from one with a random id.
 */
const placeholder = (projectId: string, title: string, branchName: string) =>
  Result.Spawned({
    thread: madeUpThread(projectId, title, {
      conversationId: `conv-noop-${Date.now()}`,
      branchName,
      triageSummary: title,
      model: 'claude-sonnet-4-5',
    }),
  })
