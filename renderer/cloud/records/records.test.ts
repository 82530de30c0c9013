/*
 * Checks the readers of cloud records, mostly with input that is incomplete, oddly written or of
 * the wrong type. The normalizers are expected to fill gaps with defaults, drop entries they can't
 * use and give null when a record lacks what identifies it. The web responses are held to their
 * schemas instead, where one wrong field refuses the whole answer.
 */
import { Schema } from 'effect'
import { expect, test } from 'vitest'
import { mergeEnvironmentList, normalizeEnvironment } from './environments.ts'
import { parseGithubRepoSpec } from './github-repo.ts'
import { normalizeProjectRecord, normalizeProjectWorkspace, normalizeTeamRecord } from './teams.ts'
import { estimateTokenCost } from './token-cost.ts'
import { WebContentsResponse, WebSearchResponse } from './web-reader.ts'

test('a record is read from whatever is there of it', () => {
  // Texts are trimmed, but a number written as text isn't converted: the count '3' gives way to
  // the default of 1.
  expect(normalizeTeamRecord({ id: ' t ', name: 'Team', memberCount: '3' })).toEqual({
    id: 't',
    name: 'Team',
    slug: '',
    description: '',
    plan: 'free',
    status: 'active',
    role: 'member',
    memberCount: 1,
    projectCount: 0,
    updatedAtMs: 0,
  })
  expect([null, [], { id: 't', name: ' ' }].map(normalizeTeamRecord)).toEqual([null, null, null])

  const repos = [' o/a ', { slug: 'o/b' }, { repo: 'o/c' }, 7, '']
  const project = { projectId: 'p', name: 'P', teamId: ' ', updatedAtMs: 0, updatedMs: 5 }
  // `projectId` serves as the id, and a blank `teamId` counts as no team, which also makes the
  // project private. An `updatedAtMs` of 0 counts as not told, so the 5 of `updatedMs` is taken.
  expect(normalizeProjectRecord({ ...project, repos })).toMatchObject({
    id: 'p',
    teamId: null,
    visibility: 'private',
    updatedAtMs: 5,
    repos: ['o/a', 'o/b', 'o/c'],
  })
  // Without a `repos` list the single `githubRepo` becomes one.
  expect(normalizeProjectRecord({ ...project, githubRepo: 'o/d', teamId: 't' })).toMatchObject({
    repos: ['o/d'],
    visibility: 'team',
  })
})

test('threads are counted where the cloud has not done so', () => {
  const threads = [
    { id: 'a', status: 'running' },
    { externalId: 'b', triageState: 'waiting_on_user', blockedQuestion: 'Which?' },
    {},
  ]
  const workspace = { project: { id: 'p', name: 'P' }, threads, usage: { totalThreads: 9 } }
  // The total of 9 is the cloud's own, though only two threads are listed. The other counts are
  // made from the threads: `a` is working and `b` is waiting. The thread without an id is dropped,
  // as arrays have to match in length here.
  expect(normalizeProjectWorkspace({ workspace })).toMatchObject({
    threads: [{ conversationId: 'a' }, { conversationId: 'b', title: 'Project thread', pendingQuestion: 'Which?' }],
    totalThreads: 9,
    workingThreads: 1,
    waitingThreads: 1,
    reviewThreads: 0,
  })
  expect(normalizeProjectWorkspace({ threads })).toBe(null)
})

test('the empty environment is always there, and the default unless there is another', () => {
  // `name` comes first so that a case can replace it. The `!` holds because each case gives an id
  // and a name.
  const read = (environment: object) => normalizeEnvironment({ name: 'E', ...environment })!
  const defaults = (...environments: object[]) =>
    mergeEnvironmentList(environments.map(read)).map(({ id, isDefault }) => [id, isDefault])
  const ofTeam = { id: 'a', teamId: 't', isDefault: true }
  // The team's environment was passed twice and is listed once. Its being a default doesn't take
  // that role from the empty one.
  expect(defaults({ id: 'env_vantrel_default' }, ofTeam, ofTeam)).toEqual([
    ['a', true],
    ['env_empty', true],
  ])
  // Here `a` belongs to no team, and its default does replace the empty environment's.
  expect(defaults({ id: 'a', isDefault: true }, { id: 'env_empty', teamId: 't' })).toEqual([
    ['a', true],
    ['env_empty', false],
  ])
  expect(read({ id: 'a', repos: ['o/r@v2', { slug: 'o/s', ref: ' ' }, 5], image: '' })).toMatchObject({
    repos: [{ slug: 'o/r', ref: 'v2', dir: 'r' }, { slug: 'o/s' }],
    image: 'vx-sandbox:trixie-vesk',
  })
})

test('a repository may be written in many ways, but none leads elsewhere', () => {
  const main = { slug: 'o/r', ref: 'main', dir: 'r' }
  const written = ['o/r', ' o/r@ ', 'https://github.com/o/r.git/', 'HTTP://GitHub.com/o/r', 'git@github.com:o/r.git']
  expect(written.map(parseGithubRepoSpec)).toEqual(written.map(() => main))
  // Refused are paths with too few or too many parts, names that start with a dot, and other
  // hosts. Refs are checked as well: git could take one with a leading dash for an option, and
  // `a..b` means a range.
  const refused = ['', 'o', 'o/r/s', '../r', 'o/.r', 'o/r@-x', 'o/r@a..b', 'o/r@/a', 'https://evil.example/o/r']
  expect(refused.map(parseGithubRepoSpec)).toEqual(refused.map(() => null))
})

test('tokens that were read before cost less', () => {
  expect(estimateTokenCost(' Google/Gemini-4-Neon', 1_000_000, 100_000, 300_000)).toBe(2_937_500)
  // `constructor` is a name that every plain object inherits, so a price table must not find it as
  // a model. The NaN must not spread into the sum either.
  expect(estimateTokenCost('constructor', 1_000_000, Number.NaN, 2_000_000)).toBe(500_000)
})

test('what the cloud reads and finds on the web is known as foreign', () => {
  const about = { title: 'News', url: 'https://a.b', origin: 'https://a.b', untrustedSource: true, fetchedAtMs: 1 }
  const page = {
    ...about,
    finalUrl: 'https://a.b/1',
    contentType: 'text/html',
    sourceKind: 'html',
    text: 'A',
    excerpt: 'A',
  }
  // The numbers fit together: 2000 basis points are 20 percent, and 5000 plus 20 percent is 6000.
  const billing = {
    model: 'exa/search',
    provider: 'exa',
    upstreamUsdMicros: 5000,
    retailUsdMicros: 6000,
    markupBps: 2000,
  }
  const common = { billing, untrustedSource: true, fetchedAtMs: 1 }
  const contents = { ...common, documents: [{ ...page, charCount: 1, truncated: false }] }
  // Decoding drops keys that a schema doesn't know, so equality shows that every field of the
  // sample is declared.
  expect(Schema.decodeUnknownSync(WebContentsResponse)(contents)).toEqual(contents)
  const found = { ...common, query: 'news', results: [{ ...about, highlights: ['A'] }], searchTimeMs: 90 }
  expect(Schema.decodeUnknownSync(WebSearchResponse)(found)).toEqual(found)
  // Only the mark of the single result changes; the one on the whole answer stays true. That is
  // enough to refuse all of it.
  const trusted = { ...found, results: [{ ...about, untrustedSource: false }] }
  expect(Schema.decodeUnknownOption(WebSearchResponse)(trusted)).toMatchObject({ _tag: 'None' })
})
