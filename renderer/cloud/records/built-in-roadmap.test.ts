/*
 * Holds the built-in pages to the schemas of the public roadmap, and to the numbers and links that
 * are written by hand.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { builtInProjectPage, builtInTeamPage } from './built-in-roadmap.ts'
import { PublicProjectPage, PublicTeamPage } from './public-roadmap.ts'

test('the own team and its projects are there without the cloud, and nobody else', () => {
  // Capitals and the space at the end must not matter.
  const team = builtInTeamPage('VANTREL ')
  expect(Schema.is(PublicTeamPage)(team)).toBe(true)
  // Fails when a project is added without raising the team's written count.
  expect(team?.projects).toHaveLength(team?.team.publicProjectCount ?? 0)
  expect([builtInTeamPage('ada'), builtInProjectPage('ada', 'quorlix'), builtInProjectPage('vantrel', 'x')]).toEqual([
    ...[null, null, null],
  ])

  const [part, whole] = ['quorlix-ergo', 'Quorlix'].map((slug) => builtInProjectPage('vantrel', slug))
  expect(Schema.is(PublicProjectPage)(part)).toBe(true)
  expect(part).toMatchObject({
    parentProject: { slug: 'quorlix' },
    childProjects: [],
    issues: [],
    githubLiveSynced: false,
  })
  // Both numbers are counted from the milestones: four are completed, and the fifth is active.
  expect(part?.project).toMatchObject({ milestonesCompleted: 4, milestonesTotal: 5 })
  expect(whole).toMatchObject({ parentProject: null, childProjects: [{ slug: 'quorlix-ergo' }] })
  // Every project that another one needs is there, too.
  expect(part?.graph.edges.filter(({ kind }) => kind === 'dependency')).toHaveLength(6)
})
