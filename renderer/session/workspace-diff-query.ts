/*
 * Reads the changes of a workspace from wherever the page runs: over HTTP in a browser, from the
 * host on the desktop, or as a fixed empty diff. Each way ends in a `WorkspaceDiff`, and the two
 * that can fail do so with a `WorkspaceQueryError`, so whoever uses the query need not know which
 * one answered.
 */
import { Data, Effect, Schema } from 'effect'
import { query } from '#platform/page/index.ts'
import { cloudRequest } from '../cloud/http-json.ts'
import { fetchIdeGitChanges } from './git-changes.ts'
import { type DiffSource, WorkspaceDiff } from './workspace.ts'

/**
 * `status` and `code` are there only when the cloud's HTTP call failed; an answer of the wrong
 * shape and a failure of the host carry just a message.
 */
export class WorkspaceQueryError extends Data.TaggedError('WorkspaceQueryError')<{
  message: string
  status?: number
  code?: string
}> {}

export interface WorkspaceDiffArgs {
  readonly sessionId: string
  /** Another number asks for another read. */
  readonly refresh: number
  readonly source?: DiffSource
  readonly baseRef?: string
  readonly commitSha?: string
  readonly fromRef?: string
  readonly toRef?: string
  readonly turnId?: string
  readonly ignoreWhitespace?: boolean
  readonly repoDir?: string
}

/** The changes of a session's workspace. The desktop knows only those of its working folder since the last commit. */
export const WorkspaceDiffQuery = query<WorkspaceDiffArgs, WorkspaceDiff, WorkspaceQueryError>(
  'vantrel/WorkspaceDiffQuery',
  { staleMs: 5000 },
).hosts({
  layerBrowser: (args) =>
    cloudRequest('GET', workspaceDiffPath(args)).pipe(
      Effect.flatMap(Schema.decodeUnknownEffect(WorkspaceDiff)),
      Effect.mapError((error) =>
        error._tag === 'HttpJsonError'
          ? new WorkspaceQueryError({ message: error.message, status: error.status, code: error.code })
          : new WorkspaceQueryError({ message: error.message }),
      ),
    ),
  // The arguments are not looked at: whatever `source` or `baseRef` says, the answer is the
  // uncommitted changes.
  layerDesktop: () => Effect.mapError(fetchIdeGitChanges, ({ message }) => new WorkspaceQueryError({ message })),
  /** For a page that is drawn before there is a workspace. */
  layerNoop: () => Effect.succeed({ cwd: '', isGitRepo: false, branch: '', clean: true, files: [], rawDiff: '' }),
})

/**
 * `refresh` is left out on purpose of the address: it tells one read from another in the page and
 * means nothing to the server.
 */
export function workspaceDiffPath(args: WorkspaceDiffArgs): string {
  const { sessionId, source, baseRef, commitSha, fromRef, toRef, turnId, ignoreWhitespace, repoDir } = args
  const parameters = {
    sessionId,
    ...(source !== 'uncommitted' && { source }),
    baseRef,
    commitSha,
    fromRef,
    toRef,
    turnId,
    ...(ignoreWhitespace && { ignoreWhitespace: '1' }),
    repoDir,
  }
  // An argument that is undefined becomes an empty text here, and the next line drops what is
  // empty after trimming. A `sessionId` of one space thus leaves no parameter, and without any
  // parameter the path has no question mark. `uncommitted` was already left out above, so it is
  // what an address without `source` stands for.
  const given = Object.entries(parameters).map(([name, value = '']) => [name, value.trim()])
  const search = new URLSearchParams(given.filter(([, value]) => value))
  return search.size > 0 ? `/api/workspace/diff?${search}` : '/api/workspace/diff'
}
