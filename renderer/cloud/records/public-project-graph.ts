/*
 * Turns public teams and projects into nodes with fixed positions and the edges between them.
 * Teams are handled one after the other: the team's node, its projects with their parts, the
 * milestones of one project, then the dependencies. All steps write to one `GraphInProgress`,
 * which also finds projects by slug. That order matters, because an edge can only lead to a node
 * that has been added before.
 */
import type { PublicMilestone } from '../contract/project-records.ts'
import type {
  ProjectGraph,
  ProjectGraphEdge,
  ProjectGraphNode,
  PublicProjectProfile,
  PublicTeamProfile,
} from './public-roadmap.ts'

/** The service's own team has short addresses. */
export const OWN_TEAM = 'vantrel'
/**
 * Only used for `featuredProjectPath`, which is built whether or not such a project was passed in.
 */
export const FEATURED_PROJECT = 'quorlix-ergo'

/**
 * Distances along x between neighbours: two teams stand at -9 and 9, three at -18, 0 and 18.
 */
const TEAM_DISTANCE = 18
const PART_DISTANCE = 5.5
/** Where the first projects stand, seen from their team: x and z. All others stand on an ellipse. */
const projectPlaces: readonly (readonly [number, number])[] = [
  [0, 1.5],
  [-7.5, -0.8],
  [7.5, -0.8],
  [-5.5, 5.2],
  [5.5, 5.2],
]
/**
 * The height is the node's y: active milestones stand highest, planned ones level with the
 * projects.
 */
const milestoneHeights = { active: 0.65, completed: 0.28, planned: 0 }
const milestonePulses = { active: 1, completed: 0.85, planned: 0.35 }

export interface PublicRoadmap {
  readonly teams: readonly PublicTeamProfile[]
  readonly projects: readonly PublicProjectProfile[]
  /** The project whose milestones are shown; without it a pinned one of each team. */
  readonly focusProjectSlug?: string
  readonly syncedAtMs: number
}

/** Lays out teams, their projects with their parts, and the milestones of one project of each. */
export function buildPublicProjectGraph({
  teams,
  projects,
  focusProjectSlug,
  syncedAtMs,
}: PublicRoadmap): ProjectGraph {
  const graph = new GraphInProgress()
  for (const [index, team] of teams.entries()) {
    // A project whose team isn't in `teams` gets no node, but is still in the returned `projects`.
    const own = projects.filter(({ teamSlug }) => teamSlug === team.slug)
    const teamNode = graph.add({
      ...nothingElse,
      id: `team:${team.slug}`,
      kind: 'team',
      label: team.name,
      subtitle: `Public Team · ${team.publicProjectCount} projects`,
      teamSlug: team.slug,
      status: 'live',
      href: pathOf(team.slug),
      position: [offsetOf(index, teams.length, TEAM_DISTANCE), 0, -4.5],
      pulseIntensity: 0.9,
    })
    addProjects(graph, teamNode, own)
    // The focused slug is looked up in each team, so teams without it fall back to a pinned
    // project, then to their first. A team without projects shows no milestones.
    const focus = own.find(({ slug }) => slug === focusProjectSlug) ?? own.find(({ pinned }) => pinned) ?? own[0]
    if (focus) addMilestones(graph, focus)
    // Only after all projects of the team are in, as a dependency may name one that comes later in
    // the list.
    for (const project of own) addDependencies(graph, project)
  }
  const { nodes, edges } = graph
  const featuredProjectPath = pathOf(OWN_TEAM, FEATURED_PROJECT)
  return { teams: [...teams], projects: [...projects], nodes, edges, featuredProjectPath, syncedAtMs }
}

/**
 * Nodes carry these keys even where they don't apply. Spread it first, so that what follows can
 * replace the nulls, as `nodeOf` does with `projectSlug`.
 */
const nothingElse = { projectSlug: null, milestoneKey: null, issueNumber: null, commitSha: null }

class GraphInProgress {
  readonly nodes: ProjectGraphNode[] = []
  readonly edges: ProjectGraphEdge[] = []
  /** By team and slug, and by the slug alone. */
  readonly #projects = new Map<string, ProjectGraphNode>()

  add(node: ProjectGraphNode): ProjectGraphNode {
    this.nodes.push(node)
    if (node.kind === 'project') {
      // One node under two keys, such as `ada/notes` and `notes`. If two teams share a slug, the
      // short key leads to the node added last.
      this.#projects.set(`${node.teamSlug}/${node.projectSlug}`, node).set(node.projectSlug ?? '', node)
    }
    return node
  }

  join(from: ProjectGraphNode, to: ProjectGraphNode, edge: Pick<ProjectGraphEdge, 'kind' | 'label' | 'active'>): void {
    const id = `edge:${edge.kind === 'dependency' ? 'dep:' : ''}${from.id}->${to.id}`
    // A repeated id is dropped, so the first edge keeps its label. The `dep:` in the id lets a
    // dependency stand beside a parent edge between the same two nodes.
    if (this.edges.every((known) => known.id !== id)) this.edges.push({ id, from: from.id, to: to.id, ...edge })
  }

  projectOf(teamSlug: string, slug: string): ProjectGraphNode | undefined {
    // The project's own team goes first; the slug alone then reaches projects of teams that were
    // added earlier.
    return this.#projects.get(`${teamSlug}/${slug}`) ?? this.#projects.get(slug)
  }
}

function addProjects(graph: GraphInProgress, teamNode: ProjectGraphNode, own: readonly PublicProjectProfile[]): void {
  const [teamX] = teamNode.position
  // A project whose parent isn't among the team's own projects counts as a root, so it is still
  // shown.
  const roots = own.filter((project) => own.every(({ slug }) => slug !== project.parentProjectSlug))
  for (const [index, root] of roots.entries()) {
    const angle = (2 * Math.PI * index) / roots.length
    // The ellipse serves from the sixth root on. Of six roots the last has index 5 and an angle of
    // 300°, which gives about 4.25 for x and -4.76 for z.
    const [dx, dz] = projectPlaces[index] ?? [Math.cos(angle) * 8.5, Math.sin(angle) * 5.5]
    // Teams are set apart along x alone, so only x is shifted.
    const [x, z] = [teamX + dx, dz]
    const rootNode = graph.add({
      ...nodeOf(root),
      subtitle: root.statusLabel,
      position: [x, 0, z],
      pulseIntensity: root.pinned ? 1 : 0.72,
    })
    graph.join(teamNode, rootNode, { kind: 'owns', label: 'team project', active: true })

    const parts = own.filter(({ parentProjectSlug }) => parentProjectSlug === root.slug)
    // Two parts stand 2.75 to either side of their project's x, both 5.2 further along z.
    for (const [place, part] of parts.entries()) {
      const partNode = graph.add({
        ...nodeOf(part),
        subtitle: `${part.milestonesCompleted}/${part.milestonesTotal} milestones · ${part.statusLabel}`,
        commitSha: part.milestones.find(({ commitSha }) => commitSha)?.commitSha ?? null,
        position: [x + offsetOf(place, parts.length, PART_DISTANCE), 0, z + 5.2],
        pulseIntensity: 1,
      })
      graph.join(rootNode, partNode, { kind: 'parent', label: 'sub-project', active: true })
    }
  }
}

/**
 * What roots and parts have in common; `addProjects` adds subtitle, position and pulse. The id
 * made here is also how the later steps find a project's node again, so both uses have to agree.
 */
const nodeOf = (project: PublicProjectProfile) => ({
  ...nothingElse,
  id: `project:${project.teamSlug}/${project.slug}`,
  kind: 'project' as const,
  label: project.name,
  teamSlug: project.teamSlug,
  projectSlug: project.slug,
  issueNumber: project.issueQuery?.trackingIssueNumber ?? null,
  status: project.milestones.some(({ status }) => status === 'active') ? ('active' as const) : ('live' as const),
  href: pathOf(project.teamSlug, project.slug),
})

/** On an arc in front of their project. */
function addMilestones(graph: GraphInProgress, project: PublicProjectProfile): void {
  const projectNode = graph.nodes.find(({ id }) => id === nodeOf(project).id)
  // `addProjects` goes one level deep, so a part of a part has no node to which milestones could
  // be joined.
  if (!projectNode) return
  const [x, , z] = projectNode.position
  const last = project.milestones.length - 1
  for (const [index, milestone] of project.milestones.entries()) {
    const { key, title, status, issueNumber = null, commitSha = null, needsProject } = milestone
    // The arc spans about 194°, so three milestones get about -97°, 0° and 97°. A single one would
    // divide zero by zero and goes to the middle instead, about 6.78 in front of the project.
    const angle = last > 0 ? (index / last - 0.5) * Math.PI * 1.08 : 0
    // A title such as `Tokens · first` is cut to `Tokens`; if nothing stands before the dot, the
    // key is the label.
    const node = graph.add({
      id: `milestone:${project.teamSlug}/${project.slug}/${key}`,
      kind: 'milestone',
      label: title.split('·')[0]?.trim() || key,
      subtitle: `${issueNumber === null ? '' : `#${issueNumber} · `}${status.toUpperCase()}`,
      teamSlug: project.teamSlug,
      projectSlug: project.slug,
      milestoneKey: key,
      issueNumber,
      commitSha,
      status,
      href: addressOf(project, milestone),
      position: [x + Math.sin(angle) * 6.9, milestoneHeights[status], z + Math.cos(angle) * 6.9 * 0.78 + 1.4],
      pulseIntensity: milestonePulses[status],
    })
    graph.join(projectNode, node, { kind: 'milestone', label: status, active: status !== 'planned' })
    // Without `needsProject`, or when no node is found for it, the milestone gets no such edge.
    const needed = needsProject && graph.projectOf(project.teamSlug, needsProject)
    if (needed) graph.join(node, needed, { kind: 'dependency', label: `needs ${needsProject}`, active: true })
  }
}

function addDependencies(graph: GraphInProgress, project: PublicProjectProfile): void {
  const node = graph.nodes.find(({ id }) => id === nodeOf(project).id)
  for (const { targetProjectSlug, targetLabel } of node ? project.dependencies : []) {
    const target = graph.projectOf(project.teamSlug, targetProjectSlug)
    // The loop has entries only when there is a node, but the type checker can't tell, so `node`
    // is tested again. Unknown slugs and the project itself get no edge.
    if (!node || !target || target === node) continue
    graph.join(node, target, { kind: 'dependency', label: targetLabel, active: true })
  }
}

/**
 * Reads the milestone as it was passed in, where a missing issue number is undefined; the null set
 * in `addMilestones` is only for the node.
 */
const addressOf = ({ githubRepo, teamSlug, slug }: PublicProjectProfile, { issueNumber, key }: PublicMilestone) =>
  issueNumber === undefined
    ? `${pathOf(teamSlug, slug)}#${encodeURIComponent(key)}`
    : `https://github.com/${githubRepo}/issues/${issueNumber}`

/** Of several things side by side, around the middle. */
const offsetOf = (index: number, count: number, distance: number) => (index - (count - 1) / 2) * distance

/**
 * Slugs are encoded one by one, so a slash inside one can't add a step to the path. Without a
 * project slug the result is the team's own path, such as `/p/ada`.
 */
const pathOf = (teamSlug: string, ...projectSlug: string[]) =>
  [
    teamSlug === OWN_TEAM ? `/${OWN_TEAM}` : `/p/${encodeURIComponent(teamSlug)}`,
    ...projectSlug.map(encodeURIComponent),
  ].join('/')
