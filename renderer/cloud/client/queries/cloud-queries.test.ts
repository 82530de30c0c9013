/*
 * Runs the cloud queries through a really opened page, with `fetch` replaced and, where a
 * connection is wanted, a backend peer behind it. The variables below steer each test and are
 * reset before it: `grant` decides whether a sync token is given, `pages` holds the HTTP answers,
 * and `asked` records the paths requested. With a grant the queries can follow the backend;
 * without one they have only HTTP and the kept copies. `follow` returns a getter for the newest
 * state, and `read` waits until that state has finished loading.
 */
import { Effect, Layer } from 'effect'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type QueryState, watch } from '#platform/page/index.ts'
import { openPage } from '#platform/page/page.ts'
import type { QueryUse } from '#platform/page/query.ts'
import { startBackendPeer } from '#test/peers/backend.ts'
import { ConvexBrowserClient } from '../../convex-browser-client.ts'
import { CloudCopies, LocalCache } from '../../sync/local-cache.ts'
import { cloudQueriesLive } from '../cloud-layers.ts'
import { projectQueries } from '../projects/project-queries.ts'
import { sourceControlQueries } from '../projects/source-control-queries.ts'
import { accountQueries } from './account-queries.ts'
import { connectionQueries } from './connection-queries.ts'
import { conversationQueries } from './conversation-queries.ts'
import { DesktopHostsQuery } from './desktop-hosts-query.ts'
import { SessionFolding, SessionStreamQuery } from './session-stream.ts'

/** What the cloud answers, by path; a number is a status. */
let pages: Readonly<Record<string, unknown>> = {}
/**
 * Makes the answer to a sync token request. While it is undefined, that request gets a 401 and no
 * connection comes about.
 */
let grant: (() => object) | undefined
/**
 * Paths asked over HTTP, without token requests and those passed on to the real `fetch`.
 */
const asked: string[] = []
/** What the browser keeps. */
let copies: LocalCache
// Resets everything the tests share, so that no answer, token or kept copy carries over from one
// test to the next.
beforeEach(() => {
  pages = {}
  grant = undefined
  asked.length = 0
  copies = new LocalCache()
  // Taken before the spy is set: looked up inside the mock, `fetch` would be the mock itself and
  // call itself without end.
  const { fetch: reallyFetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    // Cloud paths lose their host and start with '/'. An address that still starts with http, such
    // as another host's, goes to the real network.
    const path = String(input).replace('http://localhost', '')
    if (path.startsWith('http')) return reallyFetch(input, init)
    // Answered before the path is recorded, so a test can expect `asked` to be empty although a
    // token was fetched.
    if (path.endsWith('/sync-token')) return grant ? Response.json(grant()) : new Response('', { status: 401 })
    asked.push(path)
    // A path that a test doesn't list answers 404, and some tests count on that.
    const page = pages[path] ?? 404
    return typeof page === 'number' ? new Response('', { status: page }) : Response.json(page)
  })
})

/** The newest state of a query, as a component would see it. */
function follow<Value, Failure>(use: QueryUse<Value, Failure>) {
  const services = Layer.mergeAll(
    ConvexBrowserClient.layer,
    Layer.succeed(CloudCopies)(copies),
    Layer.succeed(SessionFolding)((sessionId, { events }) => ({
      sessionId,
      seq: events.length,
      status: 'ready',
      activeTurn: 0,
      title: '',
      cwd: '',
      model: '',
      messages: [],
      pendingPermit: null,
      todos: [],
      stats: null,
      lastError: null,
      workerPid: null,
    })),
  )
  const queries = Layer.merge(cloudQueriesLive, SessionStreamQuery.layerConvex)
  const { close, page } = openPage(Layer.provide(queries, services))
  onTestFinished(close)
  const seen: QueryState<Value, Failure>[] = []
  const started = watch(use).start((state) => seen.push(state as QueryState<Value, Failure>))
  // Starting a watch may give an effect that still has to be run, and the page runs it only in
  // that case.
  if (Effect.isEffect(started)) page.run('The watcher', started)
  // A getter, because states keep arriving after `follow` returns. It gives undefined until the
  // first one.
  return () => seen.at(-1)
}
/**
 * Before the first state `loading` is undefined, which is not false, so the wait goes on until a
 * state has really settled.
 */
async function read<Value, Failure>(use: QueryUse<Value, Failure>) {
  const state = follow(use)
  await vi.waitFor(() => expect(state()?.loading).toBe(false), 5000)
  return state()
}

const refresh = 0
const times = { createdMs: 1, updatedMs: 2 }
const doc = { _id: 'i', _creationTime: 1, accountId: 'acct_1', ...times }
/**
 * The blank title makes the name fall back to the branch, 'vx/cellar' becoming 'cellar'. A
 * `lastEventSeq` above 0 makes the thread one in which something was said.
 */
const thread = {
  ...doc,
  externalId: 'thread-0123456789',
  title: ' ',
  branchName: 'vx/cellar',
  pinned: false,
  archived: false,
  revision: 1,
  sourceDevice: '',
  workspace: '',
  lastEventSeq: 3,
}

test('a project is followed over the connection, with what its threads need of it', async () => {
  // Changed later in the test; the peer's function reads it on each call.
  let title = ' '
  const project = {
    ...doc,
    projectId: 'p',
    name: 'My  Project!',
    githubRepo: 'a/b',
    instructions: '',
    threadModel: 'm',
  }
  // Of these three threads only the first should be shown: 'c' is the coordinator's own
  // conversation and 'e' has no events. That is why one thread is expected in the totals.
  const backend = await startBackendPeer({
    functions: {
      'projectWorkspace:getWorkspace': () => ({
        project,
        coordinatorConversationId: 'c',
        threads: [
          { ...thread, title },
          { ...thread, externalId: 'c' },
          { ...thread, externalId: 'e', lastEventSeq: 0 },
        ],
        pullRequests: [],
        libraryItems: [],
        routines: [],
        connectors: [],
        activity: [],
        totalTurns: 4,
      }),
    },
  })
  grant = backend.grant
  onTestFinished(() => backend.close())
  const state = follow(projectQueries.ProjectWorkspaceQuery({ projectId: 'p', refresh }))
  await vi.waitFor(() => expect(state()?.value).toBeDefined(), 5000)
  // The slug comes from 'My  Project!', and the model 'm' from the project, as the thread names
  // none.
  expect(state()?.value).toMatchObject({
    confirmed: true,
    workspace: {
      project: { slug: 'my-project', repos: [{ slug: 'a/b' }], visibility: 'private' },
      threads: [{ conversationId: thread.externalId, title: 'cellar', model: 'm', effort: 'medium' }],
      usage: { totalThreads: 1, totalTurns: 4 },
    },
  })
  // Set before the mutation, so that a result computed because of it already has the new title.
  title = 'Attic'
  backend.mutate('conversations:list', {})
  await vi.waitFor(() => expect(state()?.value?.workspace?.threads[0]?.title).toBe('Attic'), 5000)
  // No HTTP path was asked, so both titles must have come over the connection.
  expect(asked).toEqual([])
})

test('titles that only the cloud can read come from the cloud', async () => {
  // The peer serves a title that the page can't show as it stands; the HTTP answer below has a
  // readable one for the same id.
  const backend = await startBackendPeer({
    functions: { 'conversations:list': () => [{ ...thread, title: 'vx_v2:sealed' }] },
  })
  grant = backend.grant
  onTestFinished(() => backend.close())
  pages = { '/api/v1/conversations?limit=100': { conversations: [{ id: thread.externalId, title: 'Cellar' }] } }
  // A blank team id counts as none, so this is the unfiltered list.
  const state = follow(conversationQueries.ConversationsStreamQuery({ teamId: ' ' }))
  await vi.waitFor(() => expect(state()?.value?.conversations[0]?.title).toBe('Cellar'), 5000)
  // The list itself came from the backend, so it stays confirmed although its title was fetched
  // elsewhere.
  expect(state()?.value?.confirmed).toBe(true)
})

test('without a network, the list is what it was last', async () => {
  // A map in place of the browser's storage, so that what the first page keeps is there for the
  // second.
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
  const backend = await startBackendPeer({
    functions: { 'conversations:list': () => [{ ...thread, title: 'Cellar' }] },
  })
  onTestFinished(async () => {
    vi.unstubAllGlobals()
    await backend.close()
  })
  grant = backend.grant
  const state = follow(conversationQueries.ConversationsStreamQuery({}))
  await vi.waitFor(() => expect(state()?.value?.confirmed).toBe(true), 5000)

  // From here the token request gets a 401 and the unlisted conversations path a 404. The second
  // page is left with the kept copy, unconfirmed, and the failure is told beside it.
  grant = undefined
  expect(await read(conversationQueries.ConversationsStreamQuery({}))).toMatchObject({
    value: { conversations: [{ title: 'Cellar' }], confirmed: false },
    failure: { status: 404 },
  })
})

test('a session is made of what the backend tells, or else the cloud tells it whole', async () => {
  const backend = await startBackendPeer()
  grant = backend.grant
  onTestFinished(() => backend.close())
  const state = follow(SessionStreamQuery({ sessionId: 'c' }))
  // Nothing has been written yet, so the folded session has 0 events.
  await vi.waitFor(() => expect(state()?.value?.seq).toBe(0), 5000)
  // Built from the session already seen, so that it is complete and differs only in its title. It
  // has to be in place before the mutation that leads to its being asked for.
  pages = { '/api/sessions/c/snapshot': { ...state()?.value, title: 'Whole' } }
  const write = { operation: 'o', conversation: 'c', turn: 't', userText: 'Hi', events: [{ kind: 'user_message' }] }
  backend.mutate('sync:applySync', write)
  await vi.waitFor(() => expect(state()?.value?.title).toBe('Whole'), 5000)
})

test('computers have their last commands numbered', async () => {
  const host = {
    ...doc,
    hostId: 'h',
    label: 'L',
    hostname: 'n',
    platform: 'linux',
    arch: 'x64',
    generation: 1,
    epoch: 1,
  }
  // Served twice without a difference, so the ids 1 and 2 can't come from the rows and must be
  // given by counting.
  const row = { ...doc, hostId: 'h', grantId: 'g', execId: 'x', action: 'exec', command: 'ls', cwd: '/', outcome: 'ok' }
  const backend = await startBackendPeer({
    functions: {
      'desktop:listHosts': () => [
        { host: { ...host, workspaceRoots: [], capabilities: [], lastSeenMs: 3 }, online: true, activeGrants: [] },
      ],
      'desktop:listAudit': () => [1, 2].map(() => ({ ...row, refusalCode: '', exitCode: 0, durationMs: null })),
    },
  })
  grant = backend.grant
  onTestFinished(() => backend.close())
  const state = follow(DesktopHostsQuery({ refresh }))
  await vi.waitFor(() => expect(state()?.value?.audit.map(({ id }) => id)).toEqual([1, 2]), 5000)
  // The 2 is the host's `updatedMs`, not its `lastSeenMs` of 3.
  expect(state()?.value?.hosts).toMatchObject([{ id: 'h', online: true, updatedAtMs: 2 }])
})

test('without a connection the cloud is asked once, and its failures are told', async () => {
  pages = { '/api/teams/gone': 404, '/api/v1/usage/summary?teamId=t': 404, '/api/v1/usage/summary': 503 }
  // A 404 for a team is a null value and no failure. The null id in the next read gives null
  // without a request.
  expect(await read(accountQueries.TeamDetailsQuery({ teamId: 'gone', refresh }))).toMatchObject({ value: null })
  expect(await read(accountQueries.TeamDetailsQuery({ teamId: null, refresh }))).toMatchObject({ value: null })
  // The 404 for this team is tolerated and shows `noUsage`, whose source is 'cloud'. The 503 in
  // the next read is not tolerated and arrives as a failure.
  expect((await read(accountQueries.UsageSummaryQuery({ teamId: ' t ', refresh })))?.value?.source).toBe('cloud')
  expect((await read(accountQueries.UsageSummaryQuery({ refresh })))?.failure).toMatchObject({ status: 503 })
  pages = { '/api/mobile/push/devices': 503, '/api/projects/p/issues?tracker=all&state=open': 502 }
  const push = await read(connectionQueries.MobilePushSettingsQuery({ refresh }))
  // Only the notification settings end this message with a full stop; the issues below keep the
  // plain form.
  expect(push?.failure?.message).toBe('Failed to load notification settings (HTTP 503).')
  // The blank `query` must be left out of the path, or the request would miss the listed page and
  // fail with 404 instead of 502.
  const search = { projectId: 'p', tracker: 'all', state: 'open', query: ' ', refresh } as const
  const issues = await read(sourceControlQueries.ProjectIssuesQuery(search))
  expect(issues?.failure?.message).toBe('Failed to load project issues (HTTP 502)')
})

test('there is always a provider account, and odd ones are left out', async () => {
  const good = { providerAccountId: 'a', provider: 'openai', status: 'connected', executionScope: 'cloud_only' }
  // One account to keep and two to drop, one for its unknown `authKind` and one for being null.
  // The first is found on the computer itself, so it is expected as 'local_only' although it says
  // 'cloud_only'.
  const accounts = [{ ...good, authKind: 'local_cli_discovered' }, { ...good, authKind: 'magic' }, null]
  pages = { '/api/provider-accounts': { accounts, checkedAtMs: 5 } }
  // `toMatchObject` compares the length of arrays, so this also proves that nothing odd is left.
  // The managed account comes first although the cloud didn't send it, and the missing label
  // becomes the provider's name.
  expect((await read(connectionQueries.ProviderAccountsQuery({ refresh })))?.value).toMatchObject({
    accounts: [
      { providerAccountId: 'managed_vantrel_default', accountId: 'local' },
      { providerAccountId: 'a', label: 'openai', executionScope: 'local_only' },
    ],
    checkedAtMs: 5,
  })
})

test('connectors and workflows tell what is wrong beside what there is', async () => {
  const connector = { id: 'c', name: 'C', url: 'u', enabled: true, authMode: 'none' }
  // The empty connector should be dropped, and the failing tools should leave an empty list
  // without an error. A 403 for the connectors themselves turns into a request to log in.
  pages = {
    '/api/projects/p/mcp/connectors': { connectors: [connector, {}] },
    '/api/projects/p/mcp/tools?refresh=1': 500,
    '/api/projects/out/mcp/connectors': 403,
    '/api/projects/p/workflows': 500,
  }
  const mcp = async (projectId: string) =>
    (await read(projectQueries.ProjectMcpStateQuery({ projectId, refreshTools: true })))?.value
  expect(await mcp('p')).toMatchObject({ connectors: [{ id: 'c', hasToken: false }], tools: [], error: null })
  expect(await mcp('out')).toMatchObject({ error: 'Log in to load project connectors.' })
  const workflows = await read(projectQueries.ProjectWorkflowsQuery({ projectId: 'p' }))
  // The failure is told inside the value, so the page still has something to show beside it.
  expect(workflows?.value).toMatchObject({ projectId: 'p', error: 'Could not load workflows (HTTP 500).' })
})
