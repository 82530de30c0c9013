/*
 * Builds one graph of two teams and four projects, and checks its nodes, their addresses, its
 * edges and a few derived values. The helpers make complete profiles from a slug, so the test
 * itself states only what matters to it. Lists are compared in order, which also fixes the order
 * in which things are added.
 */
import { expect, test } from 'vitest'
import { buildPublicProjectGraph } from './public-project-graph.ts'
import type { PublicProjectProfile, PublicTeamProfile } from './public-roadmap.ts'

const team = (slug: string): PublicTeamProfile => ({
  id: slug,
  slug,
  name: slug,
  description: '',
  publicDescription: '',
  ownerDisplayName: '',
  publicLinks: [],
  publicProjectCount: 2,
  visibility: 'public',
  createdAtMs: 1,
  updatedAtMs: 1,
})

/**
 * `more` comes last so that it overrides the defaults. The milestone counts are set here and don't
 * follow from `milestones`.
 */
const project = (teamSlug: string, slug: string, more: Partial<PublicProjectProfile> = {}): PublicProjectProfile => ({
  id: slug,
  teamId: teamSlug,
  teamSlug,
  teamName: teamSlug,
  parentProjectId: null,
  parentProjectSlug: null,
  slug,
  name: slug,
  statusLabel: 'LIVE',
  description: '',
  publicSummary: '',
  goal: '',
  license: '',
  ownerDisplayName: '',
  githubRepo: 'ada/engine',
  trackedPaths: [],
  dependencies: [],
  milestones: [],
  milestonesCompleted: 1,
  milestonesTotal: 2,
  pinned: false,
  createdAtMs: 1,
  updatedAtMs: 1,
  ...more,
})

const dependOn = (targetProjectSlug: string) => ({ targetProjectSlug, targetLabel: 'uses', reason: '' })

test('a graph shows teams, projects with their parts, and the milestones of one project', () => {
  const milestones = [
    { key: 'a', title: 'Tokens · first', status: 'completed', issueNumber: 7, summary: '', commitSha: 'abc' },
    { key: 'b', title: 'Speed', status: 'active', summary: '', needsProject: 'web' },
  ] as const
  // Of the four dependencies of `engine` one edge is left: the second `web` repeats the first,
  // `engine` is the project itself, and `nowhere` has no node.
  const projects = [
    project('vantrel', 'engine', { dependencies: ['web', 'web', 'engine', 'nowhere'].map(dependOn) }),
    project('vantrel', 'web'),
    project('vantrel', 'kernels', { parentProjectSlug: 'engine', milestones }),
    project('ada', 'notes'),
  ]
  const graph = buildPublicProjectGraph({
    teams: [team('vantrel'), team('ada')],
    projects,
    focusProjectSlug: 'kernels',
    syncedAtMs: 5,
  })

  expect(graph.nodes.map(({ id, href }) => [id, href])).toEqual([
    ['team:vantrel', '/vantrel'],
    ['project:vantrel/engine', '/vantrel/engine'],
    ['project:vantrel/kernels', '/vantrel/kernels'],
    ['project:vantrel/web', '/vantrel/web'],
    ['milestone:vantrel/kernels/a', 'https://github.com/ada/engine/issues/7'],
    ['milestone:vantrel/kernels/b', '/vantrel/kernels#b'],
    ['team:ada', '/p/ada'],
    ['project:ada/notes', '/p/ada/notes'],
  ])
  expect(graph.edges.map(({ kind, label }) => `${kind}: ${label}`)).toEqual([
    ...['owns: team project', 'parent: sub-project', 'owns: team project'],
    ...['milestone: completed', 'milestone: active', 'dependency: needs web', 'dependency: uses'],
    'owns: team project',
  ])
  // The first of two teams stands at x -9, and `engine` at z 1.5 with the same x. Its only part
  // isn't shifted sideways and stands 5.2 further on, at z 6.7.
  expect(graph.nodes[2]).toMatchObject({ subtitle: '1/2 milestones · LIVE', commitSha: 'abc', position: [-9, 0, 6.7] })
  expect(graph.nodes[4]).toMatchObject({ label: 'Tokens', subtitle: '#7 · COMPLETED', pulseIntensity: 0.85 })
})
