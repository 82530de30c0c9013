/*
 * Reads the list of projects, one project's workspace, its connectors with their tools, and its
 * workflows. The first two can be asked over HTTP or followed live, and both ways end in the same
 * shape; their failures stay errors. The other two are asked only over HTTP and turn a failure
 * into a sentence inside an otherwise empty result. Queries for one project take a blank id as no
 * project and send nothing.
 */
import { Effect, Schema } from 'effect'
import { query } from '#platform/page/index.ts'
import { projectWorkspace } from '../../contract/project-workspace.ts'
import { projects } from '../../contract/projects.ts'
import { cloudRequest, type HttpJsonError } from '../../http-json.ts'
import { type ProjectMcpState, toProjectMcpState } from '../../records/mcp-connectors.ts'
import {
  type ProjectListRecord,
  ProjectsAnswer,
  WorkspaceAnswer,
  type WorkspaceRecord,
} from '../../records/projects.ts'
import { emptyWorkflowsView, ProjectWorkflowsAnswer, type ProjectWorkflowsView } from '../../records/workflows.ts'
import { askFor, segment, withSearch } from '../ask-for.ts'
import { failedAs, WorkspaceQueryError } from '../queries/cloud-query.ts'
import { liveQuery } from '../queries/live-query.ts'
import { toProjectRecord, toProjectWorkspace } from './to-project-workspace.ts'

/** Projects and what lies in them. */

interface ProjectsArgs {
  /**
   * Neither ask nor live reads it. A new number only makes the arguments differ from the earlier
   * ones.
   */
  readonly refresh: number
  readonly teamId?: string | null
  readonly includeArchived?: boolean
}
interface OfProject {
  readonly projectId: string
  readonly refresh?: number
}

export interface WorkspaceResult {
  readonly workspace: WorkspaceRecord | null
  /** True when the cloud has said so, also that there is none. */
  readonly confirmed?: boolean
}

/**
 * A 404 is an answer, not a failure: the cloud has said that there is no such workspace, so the
 * null is confirmed. Other errors go on as WorkspaceQueryError. For a blank id nobody was asked,
 * and `confirmed` stays out.
 */
const askForWorkspace = ({ projectId }: OfProject): Effect.Effect<WorkspaceResult, WorkspaceQueryError> =>
  projectId.trim()
    ? askFor(WorkspaceAnswer, 'GET', `/api/projects/${segment(projectId)}/workspace`).pipe(
        Effect.map(({ workspace = null }) => ({ workspace, confirmed: true })),
        Effect.catch((error) =>
          error.status === 404
            ? Effect.succeed({ workspace: null, confirmed: true })
            : Effect.fail(failedAs(WorkspaceQueryError)(error)),
        ),
      )
    : Effect.succeed({ workspace: null })

/**
 * Shared by the blank id, the noop host and, with its error replaced, a failed read.
 */
const noMcp: ProjectMcpState = { connectors: [], tools: [], authChallenges: [], error: null }

export const projectQueries = {
  ProjectsQuery: liveQuery('vantrel/ProjectsQuery', {
    // Here an includeArchived of false is treated like none. A missing list in the answer becomes
    // an empty one.
    ask: ({ includeArchived, teamId }: ProjectsArgs): Effect.Effect<ProjectListRecord, WorkspaceQueryError> =>
      askFor(
        ProjectsAnswer,
        'GET',
        withSearch('/api/projects', { teamId, includeArchived: includeArchived ? 'true' : null }),
      ).pipe(
        Effect.map((answer) => ({ projects: answer.projects ?? [] })),
        Effect.mapError(failedAs(WorkspaceQueryError)),
      ),
    // Differs from ask in one point: a false for includeArchived is passed on, and only undefined
    // is left out. A team of blanks counts as no team.
    live: ({ includeArchived, teamId }) => ({
      query: projects.functions.list,
      args: {
        ...(teamId?.trim() && { teamId: teamId.trim() }),
        ...(includeArchived !== undefined && { includeArchived }),
      },
      show: (rows: typeof projects.functions.list.result.Type) => ({ projects: rows.map(toProjectRecord) }),
    }),
    // Not confirmed, so an empty list here can be told from a cloud that has no projects.
    noop: () => ({ projects: [], confirmed: false }),
  }),
  ProjectWorkspaceQuery: liveQuery('vantrel/ProjectWorkspaceQuery', {
    ask: askForWorkspace,
    // Without a project there is nothing to follow, hence null in place of a query.
    live: ({ projectId }) =>
      projectId.trim()
        ? {
            query: projectWorkspace.functions.getWorkspace,
            args: { projectId: projectId.trim() },
            hasTitles: true,
            // An empty live value gives undefined rather than a confirmed null. That there is no
            // workspace is said only by askForWorkspace.
            show: (told: typeof projectWorkspace.functions.getWorkspace.result.Type) =>
              told ? { workspace: toProjectWorkspace(told), confirmed: true } : undefined,
          }
        : null,
    noop: () => ({ workspace: null, confirmed: false }),
  }),

  /** The servers that its agents use. `refreshTools` lets the cloud ask them anew. */
  ProjectMcpStateQuery: query<OfProject & { readonly refreshTools?: boolean }, ProjectMcpState>(
    'vantrel/ProjectMcpStateQuery',
    { staleMs: 15_000 },
  ).hosts({
    // The error goes into the state, so the page can show the reason where the connectors would
    // be.
    layerBrowser: ({ projectId, refreshTools }) =>
      projectId.trim()
        ? Effect.catch(readMcpState(`/api/projects/${segment(projectId)}/mcp`, refreshTools), (error) =>
            Effect.succeed({ ...noMcp, error: reasonOf(error, 'connectors') }),
          )
        : Effect.succeed(noMcp),
    layerNoop: () => Effect.succeed(noMcp),
  }),
  ProjectWorkflowsQuery: query<OfProject, ProjectWorkflowsView>('vantrel/ProjectWorkflowsQuery', {
    staleMs: 5000,
  }).hosts({
    layerBrowser: ({ projectId }) =>
      projectId.trim()
        ? Effect.match(
            askFor(Schema.NullOr(ProjectWorkflowsAnswer), 'GET', `/api/projects/${segment(projectId)}/workflows`),
            {
              // The answer may be null, and spreading null adds nothing, so the empty view
              // remains. Otherwise its fields replace the empty ones.
              onSuccess: (answer) => ({ ...emptyWorkflowsView(projectId), ...answer }),
              onFailure: (error) => ({ ...emptyWorkflowsView(projectId), error: reasonOf(error, 'workflows') }),
            },
          )
        : Effect.succeed(emptyWorkflowsView()),
    layerNoop: ({ projectId }) => Effect.succeed(emptyWorkflowsView(projectId)),
  }),
}

/**
 * Makes up to two requests, the second only if there are connectors. A failure of the first isn't
 * caught here and goes to the caller, which makes a reason of it.
 */
const readMcpState = Effect.fnUntraced(function* (path: string, refreshTools = false) {
  const connectors = yield* cloudRequest('GET', `${path}/connectors`)
  const state = toProjectMcpState(connectors, null)
  // No connectors means no tools to ask for, so refreshTools has no effect then.
  if (state.connectors.length === 0) return state
  // A server that doesn't answer takes its tools away, not the list of connectors.
  const tools = yield* Effect.option(cloudRequest('GET', `${path}/tools${refreshTools ? '?refresh=1' : ''}`))
  // Effect.option has made a failed request into None; then the state built from the connectors
  // alone is returned.
  return tools._tag === 'Some' ? toProjectMcpState(connectors, tools.value) : state
})

/**
 * Chooses the sentence by status: 403 asks the person to log in, 500 gives "Could not load
 * workflows (HTTP 500).", and anything below 300, such as the 0 of a request without an answer,
 * says that the cloud wasn't reached.
 */
function reasonOf({ status }: HttpJsonError, what: 'connectors' | 'workflows'): string {
  if (status === 401 || status === 403) {
    return `Log in to load ${what === 'connectors' ? 'project connectors' : 'durable workflows'}.`
  }
  return status >= 300 ? `Could not load ${what} (HTTP ${status}).` : `Unable to reach Vantrel Cloud to load ${what}.`
}
