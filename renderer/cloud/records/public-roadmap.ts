/*
 * Describes, as effect schemas, what the public pages of teams and projects are made of, and takes
 * the TypeScript types from those schemas. Field helpers such as `text` get several names in one
 * string, parted by spaces, and their results are spread into `record`. The small records come
 * first because the later ones are built from them: profiles, nodes and edges make up
 * `ProjectGraph`, and both page records carry a graph beside their own lists.
 */
import { Schema } from 'effect'
import { flag, list, maybe, nullable, number, oneOf, record, text, texts } from '../contract/fields.ts'
import { ProjectDependency, ProjectIssueQuery, PublicMilestone } from '../contract/project-records.ts'
import { PublicLink } from '../contract/team-records.ts'

/** What teams show the public of their projects. */

export const PublicTeamProfile = record({
  ...text('id slug name description publicDescription ownerDisplayName'),
  publicLinks: list(PublicLink),
  ...number('publicProjectCount'),
  visibility: oneOf('public'),
  ...number('createdAtMs updatedAtMs'),
})
/**
 * Schema and type share one name, so an import gives both, and a field added to the schema reaches
 * the type by itself.
 */
export interface PublicTeamProfile extends Schema.Schema.Type<typeof PublicTeamProfile> {}

/**
 * The id, slug and name of the team are repeated here, so a project in a list can be labelled
 * without a look at the team.
 */
export const PublicProjectProfile = record({
  ...text('id teamId teamSlug teamName'),
  /** Of a part of another project. */
  ...nullable(text('parentProjectId parentProjectSlug')),
  ...text('slug name'),
  ...maybe(text('icon')),
  ...text('statusLabel description publicSummary goal license ownerDisplayName githubRepo'),
  ...texts('trackedPaths'),
  ...maybe({ issueQuery: ProjectIssueQuery }),
  dependencies: list(ProjectDependency),
  milestones: list(PublicMilestone),
  ...number('milestonesCompleted milestonesTotal'),
  ...flag('pinned'),
  ...number('createdAtMs updatedAtMs'),
})
export interface PublicProjectProfile extends Schema.Schema.Type<typeof PublicProjectProfile> {}

/**
 * `number('number')` is the helper called for a field that is itself named `number`. `updatedAt`
 * is a text, unlike the `updatedAtMs` of the profiles, so the two can't be compared without a
 * conversion.
 */
export const PublicIssue = record({
  ...number('number'),
  ...text('title'),
  state: oneOf('open closed'),
  ...text('url'),
  ...texts('labels'),
  ...text('updatedAt'),
  ...nullable(text('milestoneKey')),
  /** It gathers others. */
  ...maybe(flag('isUmbrella')),
})
export interface PublicIssue extends Schema.Schema.Type<typeof PublicIssue> {}

export const PublicCommit = record({
  ...text('sha shortSha headline author date url'),
  ...texts('paths'),
  ...nullable(number('issueNumber')),
})
export interface PublicCommit extends Schema.Schema.Type<typeof PublicCommit> {}

/** A piece of work by agents. */
export const PublicBuildRun = record({
  ...text('id title summary'),
  ...nullable(text('milestoneKey')),
  status: oneOf('verified active planned'),
  ...nullable({ ...text('commitSha'), ...number('issueNumber') }),
  ...text('durationLabel'),
  ...texts('filesTouched'),
  ...text('verificationSummary publishedAt'),
})
export interface PublicBuildRun extends Schema.Schema.Type<typeof PublicBuildRun> {}

/**
 * `value` is a text, so a figure has to be formatted, with its unit, before it is put here.
 */
export const PublicTelemetryItem = record({
  ...text('label value detail'),
  tone: oneOf('accent success warning neutral'),
})
export interface PublicTelemetryItem extends Schema.Schema.Type<typeof PublicTelemetryItem> {}

/**
 * One shape serves all three kinds, so the keys that don't fit a kind can be null: a team's node
 * needs no `commitSha`. `position` takes exactly three numbers; a list of two is refused.
 */
export const ProjectGraphNode = record({
  ...text('id'),
  kind: oneOf('team project milestone'),
  ...text('label subtitle teamSlug'),
  ...nullable({ ...text('projectSlug milestoneKey'), ...number('issueNumber'), ...text('commitSha') }),
  status: oneOf('live completed active planned'),
  ...text('href'),
  position: Schema.Tuple([Schema.Number, Schema.Number, Schema.Number]),
  /** From 0 to 1. */
  ...number('pulseIntensity'),
})
export interface ProjectGraphNode extends Schema.Schema.Type<typeof ProjectGraphNode> {}

/** `from` and `to` are ids of nodes. */
export const ProjectGraphEdge = record({
  ...text('id from to'),
  kind: oneOf('owns parent milestone dependency'),
  ...text('label'),
  ...flag('active'),
})
export interface ProjectGraphEdge extends Schema.Schema.Type<typeof ProjectGraphEdge> {}

/**
 * The schema doesn't tie edges to nodes: an edge whose `to` is missing from `nodes` still has a
 * valid shape.
 */
export const ProjectGraph = record({
  teams: list(PublicTeamProfile),
  projects: list(PublicProjectProfile),
  nodes: list(ProjectGraphNode),
  edges: list(ProjectGraphEdge),
  ...text('featuredProjectPath'),
  ...number('syncedAtMs'),
})
export interface ProjectGraph extends Schema.Schema.Type<typeof ProjectGraph> {}

export const PublicTeamPage = record({
  team: PublicTeamProfile,
  projects: list(PublicProjectProfile),
  graph: ProjectGraph,
  ...number('syncedAtMs'),
})
export interface PublicTeamPage extends Schema.Schema.Type<typeof PublicTeamPage> {}

/**
 * `parentProject` is one level only: it is a profile, which names its own parent by id and slug.
 * The page and its graph each have a `syncedAtMs`, and nothing here makes them equal.
 */
export const PublicProjectPage = record({
  team: PublicTeamProfile,
  project: PublicProjectProfile,
  ...nullable({ parentProject: PublicProjectProfile }),
  childProjects: list(PublicProjectProfile),
  milestones: list(PublicMilestone),
  issues: list(PublicIssue),
  commits: list(PublicCommit),
  buildRuns: list(PublicBuildRun),
  telemetry: list(PublicTelemetryItem),
  ...text('planMarkdown'),
  graph: ProjectGraph,
  /** Issues and commits are as new as GitHub's own. */
  ...flag('githubLiveSynced'),
  ...number('syncedAtMs'),
})
export interface PublicProjectPage extends Schema.Schema.Type<typeof PublicProjectPage> {}
