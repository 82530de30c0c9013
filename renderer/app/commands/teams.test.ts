/*
 * Runs team commands against a cloud fixture and checks the messages that they settle with. Each
 * case sets cloud.answers, a map from path to reply, before it runs a command through the real
 * teamCommands layer. A path without an answer fails with HTTP 503, which the tests use for
 * outages.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import { FetchAppTeamsProjects, RunAppTeamMutation, SpawnAppProjectThread } from '../model/commands/teams.ts'
import { openCloud } from './cloud.fixture.ts'
import { teamCommands } from './teams.ts'

/**
 * Shared by the tests, so each one replaces the answers instead of adding to them.
 */
const cloud = openCloud()

/**
 * The cast tells the type checker that teamCommands supplies all that the command needs.
 */
const run = <Answer>({ work }: Run<Answer>) =>
  Effect.runPromise(Effect.provide(work as Effect.Effect<Answer>, teamCommands))
const nobody = { activeTeamId: null, rememberedTeamId: null, loaded: false }

test('the projects are those of the team that the page begins with', async () => {
  // The remembered team is archived, so the choice must fall on the other one. The space in its id
  // shows that the id is encoded in the query.
  const teams = [
    { id: 'old', name: 'Old', status: 'archived', projectCount: 3 },
    { id: 'a b', name: 'AB', projectCount: 1 },
  ]
  const projects = '/api/projects?teamId=a%20b&includeArchived=true'
  cloud.answers = { '/api/teams': { teams }, [projects]: { projects: [{ id: 'p', name: 'P' }, {}] } }
  expect(await run(FetchAppTeamsProjects({ ...nobody, rememberedTeamId: 'old' }))).toMatchObject({
    activeTeamId: 'a b',
    projects: [{ id: 'p' }],
    cachedRepos: null,
    error: null,
  })
  // Teams have no answer now, so the given team stays active while the repositories still arrive.
  cloud.answers = { '/api/environments': { cachedRepos: ['o/r', ' '] } }
  expect(await run(FetchAppTeamsProjects({ ...nobody, activeTeamId: 'x' }))).toMatchObject({
    teams: null,
    projects: null,
    cachedRepos: ['o/r'],
    activeTeamId: 'x',
    error: 'Request failed (HTTP 503).',
  })
})

test('whoever invites someone hears whether the mail went out', async () => {
  const invite = { method: 'POST', path: '/m', body: { email: ' A@b.c ' }, successNotice: 'Invited.' } as const
  const noticeOf = async (answer: object) => {
    cloud.answers = { '/m': answer }
    return (await run(RunAppTeamMutation(invite))).notice
  }
  // The same failed mail reads differently for somebody added and somebody invited.
  const failed = { emailDelivered: false, emailError: 'full' }
  expect([
    await noticeOf({ kind: 'added', emailDelivered: true }),
    await noticeOf({ kind: 'added', ...failed }),
    await noticeOf({ kind: 'invited', ...failed }),
    await noticeOf({ kind: 'invited' }),
    await noticeOf({}),
  ]).toEqual([
    'Added a@b.c to the team and sent a notification email.',
    'Added a@b.c directly to the team (email notification failed: full).',
    'Created pending invitation for a@b.c (valid 7 days), but email delivery failed (full).',
    'Sent invitation to a@b.c (valid 7 days).',
    'Invited.',
  ])
})

test('a thread without a title is named after its prompt', async () => {
  cloud.answers = { '/api/projects/p/threads': { thread: { conversationId: ' t ' } } }
  // Longer than the limit of 64, so the title is cut while the prompt goes out whole.
  const prompt = 'x'.repeat(100)
  expect(await run(SpawnAppProjectThread({ projectId: 'p', title: '', prompt }))).toMatchObject({ conversationId: 't' })
  expect(cloud.asked.at(-1)).toMatchObject({ httpMethod: 'POST', payload: { title: 'x'.repeat(64), prompt } })
})
