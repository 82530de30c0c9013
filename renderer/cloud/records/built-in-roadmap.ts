/*
 * Holds a team and its projects as constants and makes whole pages of them without a request. Each
 * project is written in a short form, and `toProfile` fills in what they share when the module
 * loads, so the team, the milestones and the helpers must be defined before the list. The page
 * functions tidy the slugs they are given, look them up in these constants and add a graph from
 * `buildPublicProjectGraph`. What only a live source could tell stays empty.
 */
import { CLOUD_ORIGIN } from '#shared/net/cloud-origins.ts'
import type { PublicMilestone } from '../contract/project-records.ts'
import { buildPublicProjectGraph, FEATURED_PROJECT, OWN_TEAM } from './public-project-graph.ts'
import type {
  ProjectGraph,
  PublicProjectPage,
  PublicProjectProfile,
  PublicTeamPage,
  PublicTeamProfile,
} from './public-roadmap.ts'

/** The roadmap of the service's own team, for pages that can't ask the cloud for it. */

const CREATED_AT_MS = Date.UTC(2026, 0, 12)
/**
 * `Date.UTC` counts months from zero, so 10 is November. This fixed time also stands as the time
 * of the last sync, so that a built-in page never looks newer than its content.
 */
const UPDATED_AT_MS = Date.UTC(2026, 10, 30)
const REPO = 'vantrelinc/vantrel'
/**
 * Both Quorlix projects name this issue as the one that tracks them. Only the first also has it in
 * its `issueNumbers`.
 */
const TRACKING_ISSUE = 120

/**
 * `publicProjectCount` is written by hand and must equal the length of `builtInPublicProjects`. It
 * can't be read from there, since that list is made later and takes the team's id and names from
 * here.
 */
export const builtInPublicTeam: PublicTeamProfile = {
  id: '5b0f7c52-6d1e-4f6a-9a57-3c8e21d4b7a0',
  slug: OWN_TEAM,
  name: 'Vantrel',
  description: 'The team behind Vantrel Desktop.',
  publicDescription:
    'We build a workbench for coding agents, and what their models run on. This is what we work on, in the open.',
  ownerDisplayName: 'Vantrel',
  publicLinks: [
    { label: 'GitHub', url: `https://github.com/${REPO}` },
    { label: 'Docs', url: `${CLOUD_ORIGIN}/docs` },
    { label: 'Spec', url: `https://github.com/${REPO}/tree/main/docs` },
  ],
  publicProjectCount: 4,
  visibility: 'public',
  createdAtMs: CREATED_AT_MS,
  updatedAtMs: UPDATED_AT_MS,
}

/**
 * `blockedBy` holds keys from this same list: b waits for a, c for b and d for c, while
 * `follow-up` needs only a. `needsProject` is the slug of a project below. A changed key must also
 * be changed in `blockedBy` and in the `milestoneKey` of the featured project's dependencies.
 */
export const builtInFeaturedMilestones: readonly PublicMilestone[] = [
  {
    key: 'milestone-a',
    title: 'First tokens · a model answers on rented GPUs',
    status: 'completed',
    issueNumber: 121,
    summary: 'A model starts on a machine elsewhere and answers over one connection.',
    commitSha: '41c7e2d',
    deliverables: ['Start and stop of a remote model server', 'Answers as they are made'],
  },
  {
    key: 'milestone-b',
    title: 'Private road · nobody between reads along',
    status: 'completed',
    issueNumber: 122,
    summary: 'Prompts and answers are encrypted from the desktop to the machine that runs the model.',
    commitSha: 'dac3fee',
    deliverables: ['An encrypted connection through the relay', 'Proof of the machine before the first prompt'],
    blockedBy: ['milestone-a'],
  },
  {
    key: 'milestone-c',
    title: 'Long work · conversations that last for hours',
    status: 'completed',
    issueNumber: 123,
    summary: 'What the model has read stays with it between the turns of a conversation.',
    commitSha: 'e66c943',
    deliverables: ['Kept prefixes', 'A turn goes on after a lost connection'],
    blockedBy: ['milestone-b'],
  },
  {
    key: 'milestone-d',
    title: 'Any desktop · chosen like a local model',
    status: 'completed',
    issueNumber: 124,
    summary: 'The desktop lists the remote model beside those on its own disk.',
    commitSha: '21ae454',
    deliverables: ['An entry in the model list', 'Costs before and after each turn'],
    blockedBy: ['milestone-c'],
    needsProject: 'desktop',
  },
  {
    key: 'follow-up',
    title: 'More at once · several agents share a machine',
    status: 'active',
    issueNumber: 125,
    summary: 'Turns of several agents run side by side without waiting for each other.',
    deliverables: ['Fair shares', 'Measurements with eight agents'],
    blockedBy: ['milestone-a'],
  },
]

/**
 * A short milestone for the projects that aren't featured: no issue, commit or deliverables. The
 * type of `status` keeps its literals from widening to string, which `satisfies Project` would
 * refuse.
 */
const milestone = (key: string, title: string, status: PublicMilestone['status'], summary: string) => ({
  key,
  title,
  status,
  summary,
})

/**
 * What each project must say for itself. Of the optional fields, `toProfile` gives the parent and
 * the pin a default, while a missing `issueQuery` stays missing.
 */
interface Project
  extends Pick<
      PublicProjectProfile,
      'slug' | 'name' | 'icon' | 'statusLabel' | 'description' | 'publicSummary' | 'goal'
    >,
    Pick<PublicProjectProfile, 'trackedPaths' | 'dependencies' | 'milestones'>,
    Partial<Pick<PublicProjectProfile, 'issueQuery' | 'parentProjectSlug' | 'pinned'>> {}

/**
 * Gives the same id for the same slug, such as `pub-vantrel-desktop` for `desktop`. Projects and
 * references to their parents both use it, so the two match without a lookup, and a renamed slug
 * changes the id as well.
 */
const idOf = (slug: string) => `pub-${OWN_TEAM}-${slug}`

/**
 * The parent and the pin are taken out of the spread so that their defaults hold. A null parent
 * stays null through `&&`, while `quorlix` becomes `pub-vantrel-quorlix`. The milestone numbers
 * are counted here, not written: with four completed and one active they are 4 and 5, and a
 * planned one adds only to the total.
 */
const toProfile = ({ parentProjectSlug = null, pinned = false, ...project }: Project): PublicProjectProfile => ({
  id: idOf(project.slug),
  teamId: builtInPublicTeam.id,
  teamSlug: OWN_TEAM,
  teamName: builtInPublicTeam.name,
  parentProjectId: parentProjectSlug && idOf(parentProjectSlug),
  parentProjectSlug,
  ...project,
  license: 'Apache-2.0',
  ownerDisplayName: builtInPublicTeam.ownerDisplayName,
  githubRepo: REPO,
  milestonesCompleted: project.milestones.filter(({ status }) => status === 'completed').length,
  milestonesTotal: project.milestones.length,
  pinned,
  createdAtMs: CREATED_AT_MS,
  updatedAtMs: UPDATED_AT_MS,
})

/**
 * Each `targetProjectSlug` and `parentProjectSlug` must be the slug of an entry in this list, as
 * the types don't check that. The dependencies form a circle, since `quorlix` points to `desktop`
 * and `desktop` back to `quorlix`, so code that follows them needs a way to stop. `satisfies`
 * checks each entry in its short form before `toProfile` completes it.
 */
export const builtInPublicProjects: readonly PublicProjectProfile[] = [
  {
    slug: FEATURED_PROJECT,
    name: 'Quorlix Ergo',
    icon: 'cpu',
    statusLabel: 'MORE AT ONCE',
    pinned: true,
    parentProjectSlug: 'quorlix',
    description: 'Models that are too large for a desktop, on machines that are rented by the minute.',
    publicSummary: 'Quorlix Ergo runs large models elsewhere, as privately as on your own machine.',
    goal: 'Nobody needs a machine of their own for the best models.',
    trackedPaths: ['main/inference', 'main/local-servers'],
    issueQuery: {
      repo: REPO,
      trackingIssueNumber: TRACKING_ISSUE,
      issueNumbers: [TRACKING_ISSUE, 121, 122, 123, 124, 125],
    },
    dependencies: [
      {
        targetProjectSlug: 'desktop',
        targetLabel: 'is chosen in',
        milestoneKey: 'milestone-d',
        reason: 'People choose the model where they work.',
      },
      {
        targetProjectSlug: 'cloud',
        targetLabel: 'rents through',
        milestoneKey: 'milestone-a',
        reason: 'The cloud finds a machine and pays for it.',
      },
    ],
    milestones: builtInFeaturedMilestones,
  } satisfies Project,
  {
    slug: 'quorlix',
    name: 'Quorlix',
    icon: 'zap',
    statusLabel: 'FASTER STARTS',
    description: 'The model server of Vantrel Desktop.',
    publicSummary: 'Quorlix runs open models on the machine in front of you.',
    goal: 'A good answer within a second, without a network.',
    trackedPaths: ['platform/quorlix'],
    issueQuery: { repo: REPO, trackingIssueNumber: TRACKING_ISSUE, issueNumbers: [131, 132, 133] },
    dependencies: [
      {
        targetProjectSlug: 'desktop',
        targetLabel: 'is started by',
        reason: 'The desktop fetches models and watches over the server.',
      },
    ],
    milestones: [
      milestone('one-file', 'One file · models as they are shared', 'completed', 'Model files run without conversion.'),
      milestone(
        'warm-start',
        'Warm start · no waiting after a restart',
        'active',
        'The server keeps what it has read.',
      ),
    ],
  } satisfies Project,
  {
    slug: 'desktop',
    name: 'Vantrel Desktop',
    icon: 'code',
    statusLabel: 'AGENTS SIDE BY SIDE',
    description: 'A workbench for coding agents.',
    publicSummary: 'Vantrel Desktop runs coding agents on your own projects, and shows what they do.',
    goal: 'One place for all agents, whoever makes them.',
    trackedPaths: ['main', 'renderer'],
    dependencies: [
      { targetProjectSlug: 'quorlix', targetLabel: 'runs models with', reason: 'Agents also work without an account.' },
    ],
    milestones: [
      milestone('first-agent', 'First agent · a prompt becomes a change', 'completed', 'An agent works in a folder.'),
      milestone('many-agents', 'Many agents · each in its own copy', 'active', "Agents don't get in each other's way."),
    ],
  } satisfies Project,
  {
    slug: 'cloud',
    name: 'Vantrel Cloud',
    icon: 'server',
    statusLabel: 'SHARED PROJECTS',
    description: 'Conversations and projects on all devices of a person.',
    publicSummary: 'Vantrel Cloud keeps conversations in step and runs agents while your machine sleeps.',
    goal: 'Work goes on wherever you are.',
    trackedPaths: ['shared', 'renderer/cloud'],
    dependencies: [
      {
        targetProjectSlug: 'desktop',
        targetLabel: 'is used from',
        reason: 'The desktop is where most people see their conversations.',
      },
    ],
    milestones: [
      milestone('sync', 'In step · every device shows the same', 'completed', 'Conversations follow the person.'),
      milestone(
        'sealed',
        'Sealed · only your devices read along',
        'planned',
        'Conversations are encrypted end to end.',
      ),
    ],
  } satisfies Project,
].map(toProfile)

/**
 * The team's page passes no slug and so has no focus; a project's page passes its own.
 */
export const builtInGraph = (focusProjectSlug?: string): ProjectGraph =>
  buildPublicProjectGraph({
    teams: [builtInPublicTeam],
    projects: builtInPublicProjects,
    focusProjectSlug,
    syncedAtMs: UPDATED_AT_MS,
  })

/**
 * The slugs in the constants must be in lower case, because only the typed one is changed: `
 * Quorlix ` becomes `quorlix`.
 */
const slugOf = (typed: string) => typed.trim().toLowerCase()

/** Null for any other team. */
export const builtInTeamPage = (teamSlug: string): PublicTeamPage | null =>
  slugOf(teamSlug) === OWN_TEAM
    ? { team: builtInPublicTeam, projects: builtInPublicProjects, graph: builtInGraph(), syncedAtMs: UPDATED_AT_MS }
    : null

/** Null when there is no such project. */
export function builtInProjectPage(teamSlug: string, projectSlug: string): PublicProjectPage | null {
  const project = builtInPublicProjects.find(({ slug }) => slug === slugOf(projectSlug))
  // Both must fit. `ada` with `quorlix` finds a project above and still gives null, because the
  // team is another one.
  if (!project || slugOf(teamSlug) !== OWN_TEAM) return null
  // A project without a parent has a null slug, which no project matches, so `find` gives
  // undefined and `??` turns it into null. Children are those directly below: `quorlix` gets
  // `quorlix-ergo`, which itself gets an empty list. The public summary stands in for a plan.
  return {
    team: builtInPublicTeam,
    project,
    parentProject: builtInPublicProjects.find(({ slug }) => slug === project.parentProjectSlug) ?? null,
    childProjects: builtInPublicProjects.filter(({ parentProjectSlug }) => parentProjectSlug === project.slug),
    milestones: project.milestones,
    issues: [],
    commits: [],
    buildRuns: [],
    telemetry: [],
    planMarkdown: project.publicSummary,
    graph: builtInGraph(project.slug),
    githubLiveSynced: false,
    syncedAtMs: project.updatedAtMs,
  }
}
