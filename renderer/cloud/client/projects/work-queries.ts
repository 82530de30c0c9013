/*
 * Defines the reads that go with the commands in `work-commands.ts`, and carries the tags exported
 * there so that those commands can invalidate them. Most are given to `cloudQuery` as a path and a
 * schema. The revisions of a surface use `query` directly, because they may be answered without a
 * request. Failures come in two classes, one for work and surfaces and one for interactions, the
 * inbox and the rules.
 */
import { Data, Effect } from 'effect'
import { query } from '#platform/page/index.ts'
import { AttentionRoutingRule, DecisionInteraction } from '#shared/contracts/interactions.ts'
import { list, number, record, text } from '../../contract/fields.ts'
import { askFor, segment } from '../ask-for.ts'
import { cloudQuery, failedAs, type QueryFailure } from '../queries/cloud-query.ts'
import { SurfaceRevisionList } from './surfaces.ts'
import { AttentionInboxTag, AttentionRulesTag, ProjectInteractionsTag, ProjectWorkGraphTag } from './work-commands.ts'
import { computeWorkCapacity, WorkGraph } from './work-graph.ts'

/** What is to be done in a project, and what its agents ask of people. */

export class ProPrimitivesQueryError extends Data.TaggedError('ProPrimitivesQueryError')<QueryFailure> {}
export class InteractionQueryError extends Data.TaggedError('InteractionQueryError')<QueryFailure> {}

interface Refresh {
  /**
   * Part of the arguments but of no path below, so raising it asks the same address again under
   * new arguments.
   */
  readonly refresh: number
}
interface OfProject extends Refresh {
  readonly projectId: string
}

/** `replyReadyCount`: how many have an answer from outside that isn't applied yet. */
const asked = { interactions: list(DecisionInteraction), ...number('openCount replyReadyCount') }
/**
 * Has the same three fields as `asked`, and a field added there is needed here too.
 */
const nothingAsked = { interactions: [], openCount: 0, replyReadyCount: 0 }

export const workQueries = {
  ProjectWorkGraphQuery: cloudQuery('vantrel/ProjectWorkGraphQuery', {
    tags: [ProjectWorkGraphTag],
    path: ({ projectId }: OfProject) => `/api/projects/${segment(projectId)}/work`,
    answer: WorkGraph,
    failure: ProPrimitivesQueryError,
    fallback: 'Failed to load project work graph',
    // Uses the real calculation on an empty list, so the figures agree with the defaults: 60 days,
    // 15 % buffer, 51 days remaining.
    noop: ({ projectId }) => ({ projectId, items: [], capacity: computeWorkCapacity([]) }),
  }),
  ProjectSurfaceRevisionsQuery: query<
    OfProject & { readonly itemId: string },
    SurfaceRevisionList,
    ProPrimitivesQueryError
  >('vantrel/ProjectSurfaceRevisionsQuery', { tags: [ProjectWorkGraphTag] }).hosts({
    // A blank `itemId` gives an empty list at once, as there is no item to put into the path. The
    // trimming is just for this test: an id with blanks around it goes to `segment` untrimmed.
    // `failedAs` brings errors of the request into the class that the query declares.
    layerBrowser: ({ itemId, projectId }) =>
      itemId.trim()
        ? Effect.mapError(
            askFor(
              SurfaceRevisionList,
              'GET',
              `/api/projects/${segment(projectId)}/library/${segment(itemId)}/revisions`,
            ),
            failedAs(ProPrimitivesQueryError, 'Failed to load surface revisions'),
          )
        : Effect.succeed({ itemId: '', revisions: [] }),
    // Echoes the id as given, where the branch for blank ids above answers with an empty one.
    layerNoop: ({ itemId }) => Effect.succeed({ itemId, revisions: [] }),
  }),

  ProjectInteractionsQuery: cloudQuery('vantrel/ProjectInteractionsQuery', {
    tags: [ProjectInteractionsTag],
    path: ({ projectId }: OfProject) => `/api/projects/${segment(projectId)}/interactions`,
    answer: record({ ...text('projectId'), ...asked }),
    failure: InteractionQueryError,
    fallback: 'Failed to load project interactions',
    // The project's id is added to the shared empty answer, because this schema requires it and
    // that of the inbox doesn't.
    noop: ({ projectId }) => ({ projectId, ...nothingAsked }),
  }),
  AttentionInboxQuery: cloudQuery('vantrel/AttentionInboxQuery', {
    tags: [AttentionInboxTag],
    // Spans projects, so the argument exists just to carry `refresh` and the path is fixed.
    path: (_: Refresh) => '/api/projections/attention',
    answer: record(asked),
    failure: InteractionQueryError,
    fallback: 'Failed to load attention inbox',
    noop: () => nothingAsked,
  }),
  AttentionRoutingRulesQuery: cloudQuery('vantrel/AttentionRoutingRulesQuery', {
    tags: [AttentionRulesTag],
    path: (_: Refresh) => '/api/projections/attention/rules',
    answer: record({ rules: list(AttentionRoutingRule) }),
    failure: InteractionQueryError,
    fallback: 'Failed to load routing rules',
    noop: () => ({ rules: [] }),
  }),
}
