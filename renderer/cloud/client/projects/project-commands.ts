/*
 * Sends the changes people make to a project, its threads, connectors, pull requests, library and
 * routines to the cloud. An entry pairs a command name with a route and a table of fields, from
 * which its arguments get their types. Where the caller needs the answer, done turns the parsed
 * one into Saved, Handled or Spawned; plain writes only tell their outcome. Two thread changes go
 * through keptWrite and the outbox requests instead. The noop functions answer with made-up
 * records. Connector sign-in and file upload have their own hosts, since they do more than send
 * their arguments.
 */
import { Effect } from 'effect'
import { hostCommand, type Tagged, tagged } from '#platform/page/index.ts'
import { ImageAttachment } from '#shared/contracts/composer-payload.ts'
import { recordOf, textOf } from '#shared/json/fields.ts'
import { base64Encode } from '#shared/text/base64.ts'
import { messageOf } from '#shared/text/message-of.ts'
import { countOf } from '../../../base/format.ts'
import { flag, list, maybe, nullable, number, oneOf, text, texts } from '../../contract/fields.ts'
import {
  DefaultExecutionTarget,
  HarnessPreference,
  LibraryItemKind,
  ProjectVisibility,
  PullRequestStatus,
} from '../../contract/project-records.ts'
import { ExecutionTarget, HarnessKind, RepoRef, ThreadEffort, TriageState } from '../../contract/thread-settings.ts'
import { failureText } from '../../failure-text.ts'
import { cloudRequest, HttpJsonError } from '../../http-json.ts'
import { CoordinatorAction, PlannedTask } from '../../records/coordinator.ts'
import { ProjectAnswer, type ProjectRecord, ThreadAnswer, type ThreadRecord } from '../../records/projects.ts'
import { answerThread, changeThread } from '../../sync/outbox-requests.ts'
import { segment } from '../ask-for.ts'
import { type ArgsOf, bodyOf, cloudCommand, cloudWrite, keptWrite } from '../cloud-command.ts'
import { openSignInPage } from '../open-outside.ts'
import { WriteOutcome } from '../write.ts'
import { madeUpProject, madeUpThread } from './made-up-records.ts'

/** What people change in a project of the cloud. Whoever shows it reads it again afterwards. */

interface Results {
  /**
   * The records come back with the result, so a caller can use the new id or thread at once
   * without reading the project again.
   */
  Saved: { project: ProjectRecord }
  Handled: { response: CoordinatorAction }
  Spawned: { thread: ThreadRecord }
}
const Result = tagged<Results>()
export type ProjectSaved = Tagged<Results, 'Saved'>
export type CoordinatorHandled = Tagged<Results, 'Handled'>
export type ThreadSpawned = Tagged<Results, 'Spawned'>

/**
 * Shared by the commands that answer with a project, so they agree on what counts as saved.
 */
const savedProject = {
  answer: ProjectAnswer,
  // An answer can fit the schema and still hold no project. Then done gives back a sentence in
  // place of a result, so a Saved result has its project for certain.
  done: ({ project }: typeof ProjectAnswer.Type) =>
    project ? Result.Saved({ project }) : 'Missing project in response.',
}
const spawnedThread = {
  answer: ThreadAnswer,
  // Follows the same rule as for projects: either a thread is there or a sentence says that it is
  // missing.
  done: ({ thread }: typeof ThreadAnswer.Type) => (thread ? Result.Spawned({ thread }) : 'Missing thread in response.'),
}
const handled = {
  answer: CoordinatorAction,
  // The answer is itself the action of the coordinator, with no wrapper that could be empty, so
  // there is nothing to check.
  done: (response: CoordinatorAction) => Result.Handled({ response }),
}

/** Which agent works on it, and where. */
const agent = {
  ...text('model'),
  effort: ThreadEffort,
  ...text('providerAccountId'),
  harness: HarnessKind,
  executionTarget: ExecutionTarget,
}

/**
 * Both ids are required and all the rest is optional, so a patch names just what changes. Among
 * the nullable fields null is a value of its own: a snoozedUntilMs of null is not the same as
 * leaving it out.
 */
const threadChanges = {
  ...text('projectId threadId'),
  ...maybe({
    executionTarget: ExecutionTarget,
    ...nullable(text('desktopHostId')),
    triageState: TriageState,
    ...text('triageSummary threadModel'),
    threadEffort: ThreadEffort,
    ...nullable(text('providerAccountId')),
    harness: HarnessKind,
    ...flag('unread'),
    ...nullable(number('snoozedUntilMs settledAtMs')),
  }),
}
/**
 * Built from the same table as the arguments, so a field added there is known here too. The
 * template names the two ids, which changeThread gets apart from the body.
 */
const threadBody = bodyOf('{projectId}{threadId}', threadChanges)

export const projectCommands = {
  /** Without an id it makes a new one. A null removes the value. */
  SaveProject: cloudCommand(
    'vantrel/SaveProject',
    'POST /api/projects',
    {
      ...maybe({ ...text('id'), ...nullable(text('teamId')) }),
      ...text('name'),
      ...maybe({
        ...text('icon description goal githubRepo'),
        repos: list(RepoRef),
        ...text('instructions'),
        ...nullable(text('defaultEnvironmentId defaultModel coordinatorProviderAccountId coordinatorModel')),
        coordinatorEffort: ThreadEffort,
        coordinatorHarness: HarnessPreference,
        ...nullable(text('threadProviderAccountId threadModel')),
        threadEffort: ThreadEffort,
        threadHarness: HarnessPreference,
        defaultExecutionTarget: DefaultExecutionTarget,
        ...number('maxConcurrentThreads'),
        ...flag('planBeforeStart autoContinueOnLimitReset paused'),
        ...text('memoryDoc'),
        visibility: ProjectVisibility,
        ...flag('pinned archived'),
      }),
    },
    {
      ...savedProject,
      // An empty id is dropped, since a project without one is a new one: { id: '', name: 'A' } is
      // sent as { name: 'A' }. The other fields pass through untouched, nulls included, because a
      // null removes a value.
      body: ({ id, ...project }) => ({ ...(id && { id }), ...project }),
      // The arguments serve as the draft, so the made-up project shows what the person just
      // entered.
      noop: (project) => Result.Saved({ project: madeUpProject(project) }),
    },
  ),
  ArchiveProject: cloudCommand(
    'vantrel/ArchiveProject',
    'PATCH /api/projects/{id}',
    { ...text('id'), ...flag('archived') },
    { ...savedProject, noop: (changes) => Result.Saved({ project: madeUpProject({ name: 'Project', ...changes }) }) },
  ),
  DeleteProject: cloudWrite('vantrel/DeleteProject', 'DELETE /api/projects/{id}', text('id')),
  UpdateProjectMemory: cloudCommand(
    'vantrel/UpdateProjectMemory',
    'PUT /api/projects/{projectId}/memory',
    { ...text('projectId'), mode: oneOf('replace instruction'), ...text('text') },
    {
      ...savedProject,
      // The text becomes the whole memory of the made-up project, whichever mode was asked for.
      // The name has to be invented because the command doesn't carry it.
      noop: ({ projectId, text: memoryDoc }) =>
        Result.Saved({ project: madeUpProject({ id: projectId, name: 'Project', memoryDoc }) }),
    },
  ),

  SendCoordinatorMessage: cloudCommand(
    'vantrel/SendCoordinatorMessage',
    'POST /api/projects/{projectId}/coordinator/message',
    {
      ...text('projectId text'),
      ...maybe({
        attachments: list(ImageAttachment),
        ...agent,
        ...flag('gated'),
        mode: oneOf('auto ask plan'),
        ...text('desktopHostId'),
        ...flag('skipPlan'),
      }),
    },
    {
      ...handled,
      leavesOutEmpty: true,
      // Repeats the message in the summary but claims no threads: spawnedThreadIds stays empty.
      noop: (message) => Result.Handled({ response: madeUpAction(`Handled "${message.text}"`) }),
    },
  ),
  LaunchCoordinatorPlan: cloudCommand(
    'vantrel/LaunchCoordinatorPlan',
    'POST /api/projects/{projectId}/coordinator/launch-plan',
    { ...text('projectId'), tasks: list(PlannedTask) },
    {
      ...handled,
      // Acts as if each task of the plan had got its thread: three tasks give three random ids and
      // a summary that counts three.
      noop({ tasks }) {
        const summary = `Approved plan — spun up ${countOf(tasks.length, 'thread')}.`
        const spawnedThreadIds = tasks.map(() => crypto.randomUUID())
        // The ids have to come after the spread, or the empty list from madeUpAction would replace
        // them. A proposedPlan of null says that no plan is waiting any longer.
        return Result.Handled({ response: { ...madeUpAction(summary), spawnedThreadIds, proposedPlan: null } })
      },
    },
  ),

  SpawnProjectThread: cloudCommand(
    'vantrel/SpawnProjectThread',
    'POST /api/projects/{projectId}/threads',
    { ...text('projectId title prompt'), ...maybe({ ...text('branchName desktopHostId'), ...agent }) },
    {
      ...spawnedThread,
      // Only the project and the title reach the made-up thread. Its branch comes from the title,
      // and its effort and target are the defaults of madeUpThread.
      noop: ({ projectId, title }) => Result.Spawned({ thread: madeUpThread(projectId, title) }),
    },
  ),
  RunRoutineNow: cloudCommand(
    'vantrel/RunRoutineNow',
    'POST /api/projects/{projectId}/routines/{routineId}/run',
    text('projectId routineId'),
    {
      ...spawnedThread,
      // Both arguments already stand in the path, so there is nothing left to send as a body.
      body: () => undefined,
      // The arguments hold the id of the routine but not its name, hence the fixed title.
      noop: ({ projectId }) => Result.Spawned({ thread: madeUpThread(projectId, 'Routine Run') }),
    },
  ),
  AnswerProjectThread: keptWrite(
    'vantrel/AnswerProjectThread',
    ({ answer, projectId, threadId }: { projectId: string; threadId: string; answer: string }) =>
      answerThread(projectId, threadId, answer),
  ),
  PatchProjectThread: keptWrite('vantrel/PatchProjectThread', (changes: ArgsOf<typeof threadChanges>) =>
    changeThread(changes.projectId, changes.threadId, threadBody(changes) ?? {}),
  ),

  UpsertProjectMcpConnector: cloudWrite(
    'vantrel/UpsertProjectMcpConnector',
    'POST /api/projects/{projectId}/mcp/connectors',
    {
      ...text('projectId'),
      ...maybe(text('id')),
      ...text('name url'),
      ...flag('enabled'),
      authMode: oneOf('oauth bearer none'),
      ...maybe({ ...text('bearerToken'), ...texts('scopes') }),
    },
    {
      // The project stands in the path and is taken out here. Optional values go along only when
      // they say something: a bearer token of spaces is left out, one with spaces around it is
      // trimmed, and an empty list of scopes isn't sent. `enabled` stays in the rest, so a false
      // still reaches the cloud.
      body: ({ projectId: _, id, bearerToken, scopes, ...connector }) => ({
        ...(id !== undefined && { id }),
        ...connector,
        ...(bearerToken?.trim() && { bearerToken: bearerToken.trim() }),
        ...(scopes?.length && { scopes }),
      }),
    },
  ),
  DeleteProjectMcpConnector: cloudWrite(
    'vantrel/DeleteProjectMcpConnector',
    'DELETE /api/projects/{projectId}/mcp/connectors/{connectorId}',
    text('projectId connectorId'),
  ),
  /** Takes the person to the page on which the connector's server lets them in. */
  StartProjectMcpOAuth: hostCommand<
    { readonly projectId: string; readonly connectorId: string; readonly scopes?: readonly string[] },
    WriteOutcome
  >('vantrel/StartProjectMcpOAuth', { mode: 'queue' }).hosts({
    // Asks the cloud for the address of the sign-in page and then leaves for it. The command has
    // its own host because it needs a field of the answer, which a plain write doesn't hand over.
    layerBrowser({ connectorId, projectId, scopes }) {
      // Ids pass through segment before they become part of a path, here and in returnTo.
      const path = `/api/projects/${segment(projectId)}/mcp/connectors/${segment(connectorId)}/oauth/start`
      // A path within the app, with the tab of connectors chosen, for the way back after signing
      // in.
      const returnTo = `/projects/${segment(projectId)}?tab=connectors`
      return Effect.match(cloudRequest('POST', path, { ...(scopes?.length && { scopes }), returnTo }), {
        onSuccess(answer) {
          // The answer has no schema here, so the address is picked out by hand. Without one an
          // empty string is passed, which openSignInPage turns away, as it does addresses that are
          // neither https nor on this machine.
          openSignInPage(textOf(recordOf(answer)?.authorizeUrl) ?? '')
          // Tells that the cloud has answered, not that the person has signed in: that happens
          // later, on the other page.
          return WriteOutcome.Ok()
        },
        // The failure becomes a value, so whoever runs the command reads the outcome and needs no
        // error path.
        onFailure: (error) => WriteOutcome.Failed({ message: failureText(error, 'status', 'OAuth start failed') }),
      })
    },
    layerNoop: () => Effect.succeed(WriteOutcome.Ok()),
  }),

  UpsertPullRequest: cloudWrite('vantrel/UpsertPullRequest', 'POST /api/projects/{projectId}/prs', {
    ...text('projectId conversationId repoSlug'),
    ...maybe(number('prNumber')),
    ...text('title'),
    ...maybe({ ...text('branchName'), ...flag('createOnGitHub'), status: PullRequestStatus }),
  }),
  MergePullRequest: cloudWrite('vantrel/MergePullRequest', 'POST /api/projects/{projectId}/prs/{prId}/merge', {
    ...text('projectId prId'),
    ...maybe({ mergeMethod: oneOf('squash merge rebase') }),
  }),
  PatchPullRequest: cloudWrite('vantrel/PatchPullRequest', 'PATCH /api/projects/{projectId}/prs/{prId}', {
    ...text('projectId prId'),
    ...maybe({ status: PullRequestStatus, ...flag('autoFixCi autoMerge') }),
  }),
  SyncProjectPullRequests: cloudWrite(
    'vantrel/SyncProjectPullRequests',
    'POST /api/projects/{projectId}/prs/sync',
    text('projectId'),
  ),

  UpsertLibraryItem: cloudWrite('vantrel/UpsertLibraryItem', 'POST /api/projects/{projectId}/library', {
    ...text('projectId'),
    ...maybe(text('id')),
    kind: LibraryItemKind,
    ...maybe(text('folder')),
    ...text('title content'),
    ...maybe(flag('pinned')),
  }),
  UploadLibraryFile: hostCommand<LibraryUpload, WriteOutcome>('vantrel/UploadLibraryFile', { mode: 'queue' }).hosts({
    // Reading the file and sending it can both fail. The two share one error type, so a single
    // handler covers them.
    layerBrowser: (upload) =>
      Effect.match(uploadFile(upload), {
        // What the cloud answers to the upload is dropped; to see the new item the library has to
        // be read again.
        onSuccess: () => WriteOutcome.Ok(),
        onFailure: (error) => WriteOutcome.Failed({ message: failureText(error, 'status', 'Upload failed') }),
      }),
    layerNoop: () => Effect.succeed(WriteOutcome.Ok()),
  }),
  AddLibraryComment: cloudWrite(
    'vantrel/AddLibraryComment',
    'POST /api/projects/{projectId}/library/{itemId}/comments',
    text('projectId itemId text'),
  ),
  DeleteLibraryItem: cloudWrite(
    'vantrel/DeleteLibraryItem',
    'DELETE /api/projects/{projectId}/library/{itemId}',
    text('projectId itemId'),
  ),

  UpsertRoutine: cloudWrite('vantrel/UpsertRoutine', 'POST /api/projects/{projectId}/routines', {
    ...text('projectId'),
    ...maybe(text('id')),
    ...text('name'),
    ...maybe(text('scheduleLabel cronExpression')),
    ...text('prompt'),
    ...maybe(flag('enabled')),
  }),
  ToggleRoutine: cloudWrite('vantrel/ToggleRoutine', 'PATCH /api/projects/{projectId}/routines/{routineId}', {
    ...text('projectId routineId'),
    ...flag('enabled'),
  }),
  DeleteRoutine: cloudWrite(
    'vantrel/DeleteRoutine',
    'DELETE /api/projects/{projectId}/routines/{routineId}',
    text('projectId routineId'),
  ),

  ToggleConnector: cloudWrite('vantrel/ToggleConnector', 'PUT /api/projects/{projectId}/connectors/{connectorSlug}', {
    ...text('projectId connectorSlug'),
    ...flag('enabled'),
    ...maybe(text('name category description')),
  }),
}

/**
 * What the page knows of the file comes as separate fields, because a Blob as such has no name.
 */
interface LibraryUpload {
  readonly projectId: string
  readonly fileName: string
  readonly mimeType: string
  /** Whatever the page got where a file should be. */
  readonly file: unknown
  /**
   * Sent along with the name and type when given.
   */
  readonly folder?: string
}

/**
 * Status 0 marks a failure that came before any HTTP answer. Using the error type of cloudRequest
 * lets uploadFile fail in one way only.
 */
const unreadable = (message: string) => new HttpJsonError({ message, status: 0 })

/**
 * Checks the file, reads it, encodes it and posts it, in that order, and stops at the first step
 * that fails. The project goes into the path and the file is replaced by its text form, so what is
 * left in `described` is the name, the type and the folder.
 */
const uploadFile = Effect.fnUntraced(function* ({ projectId, file, ...described }: LibraryUpload) {
  // Needed before arrayBuffer is called, since `file` is unknown. A File from an input passes,
  // because it is a Blob; null or a plain path doesn't.
  if (!(file instanceof Blob)) return yield* unreadable('Selected file could not be read.')
  // Brings the whole file into memory. The promise can reject, for instance when the file has gone
  // since it was chosen, and the reason then goes into the message.
  const bytes = yield* Effect.tryPromise({
    try: () => file.arrayBuffer(),
    catch: (error) => unreadable(messageOf(error)),
  })
  // JSON can't carry raw bytes. Base64 makes four characters of three bytes, so a file of 3 MB
  // becomes about 4 MB of text.
  const dataBase64 = base64Encode(new Uint8Array(bytes))
  yield* cloudRequest('POST', `/api/projects/${segment(projectId)}/library/upload`, { ...described, dataBase64 })
})

/**
 * The common base of both coordinator answers, with a new conversation id at each call. Lists
 * start empty and single ids null; a caller that wants to claim more spreads this first and sets
 * its own fields after it.
 */
const madeUpAction = (summary: string): CoordinatorAction => ({
  action: 'spawned_threads',
  coordinatorConversationId: crypto.randomUUID(),
  summary,
  spawnedThreadIds: [],
  routedThreadId: null,
  routineId: null,
  mergedPrIds: [],
})
