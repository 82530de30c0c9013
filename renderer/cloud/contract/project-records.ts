import { Schema } from 'effect'
import { either, list, maybe, number, oneOf, record, text, texts } from './fields.ts'
import { HarnessKind } from './thread-settings.ts'

/** What records of projects have in common, wherever they are kept. */

/** Which program runs turns; `auto` leaves it to the cloud. */
export const HarnessPreference = either(oneOf('auto'), HarnessKind)
export const DefaultExecutionTarget = oneOf('auto cloud desktop')
export const ProjectVisibility = oneOf('private team public')

/** The issues of a repository that belong to a project. */
export const ProjectIssueQuery = record({
  ...text('repo'),
  ...maybe({ ...number('trackingIssueNumber'), ...texts('labels'), issueNumbers: list(Schema.Number) }),
})
/** Another project that this one builds on. */
export const ProjectDependency = record({
  ...text('targetProjectSlug targetLabel'),
  ...maybe(text('milestoneKey')),
  ...text('reason'),
})
const MilestoneStatus = oneOf('completed active planned')

export const PublicMilestone = record({
  ...text('key title'),
  status: MilestoneStatus,
  ...maybe(number('issueNumber')),
  ...text('summary'),
  ...maybe({ ...text('commitSha'), ...texts('deliverables blockedBy'), ...text('needsProject') }),
})
export interface PublicMilestone extends Schema.Schema.Type<typeof PublicMilestone> {}

export const ProjectActivityAction = either(
  oneOf('created updated archived unarchived member_added member_removed role_changed'),
  oneOf('thread_spawned pr_opened pr_merged artifact_created'),
  oneOf('routine_created routine_triggered routine_skipped routine_recovered routine_dead_letter'),
  oneOf('memory_updated connector_updated'),
)

export const LibraryItemKind = oneOf('upload artifact')
export const LibraryComment = record({ ...text('id authorLabel text'), ...number('createdAtMs') })
export const PullRequestStatus = oneOf('draft open approved merged closed')
/** What a routine does when its last run isn't over yet. */
export const RoutineOverlapPolicy = oneOf('skip_if_running queue cancel_previous')
