/*
 * Runs the cloud's commands the way a page does and checks both the requests they send and the
 * outcomes they return. `fetch` is replaced by a mock that writes each request into the shared
 * `asked` list and replies with whatever `answer` gives at that moment. The tests set `answer`,
 * run a command through `run`, then compare the outcome, `asked` or both. Two pages stay open for
 * the whole file, one with the browser layers and one with the noop layers. Because `asked` is
 * shared, a test that checks it twice empties it in between.
 */
import { Effect, Fiber, Layer, Redacted } from 'effect'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import type { Run } from '#platform/page/index.ts'
import { openPage } from '#platform/page/page.ts'
import { extractErrorText } from '../../base/error-text.ts'
import { LocalCache } from '../sync/local-cache.ts'
import { OfflineOutbox, Outbox } from '../sync/offline-outbox.ts'
import { accountCommands as account } from './account-commands.ts'
import { cloudCommands, cloudCommandsNoop } from './cloud-layers.ts'
import { connectionCommands as connections } from './connection-commands.ts'
import { mcpCommands as mcp } from './mcp-commands.ts'
import { safeSignInAddress } from './open-outside.ts'
import { ResetCloudSync } from './page-commands.ts'
import { projectCommands as projects } from './projects/project-commands.ts'
import { sourceControlCommands as sourceControl } from './projects/source-control-commands.ts'
import { workCommands as work } from './projects/work-commands.ts'
import { workflowCommands as workflows } from './projects/workflow-commands.ts'
import { providerCommands as providers } from './provider-commands.ts'
import { sessionCommands as sessions } from './session-commands.ts'

/** The cloud as a page of the web reaches it. */
const asked: string[] = []
/**
 * Read at the time of each request, so a test can swap it between two commands. Without a swap
 * each request gets status 200 and `{}`.
 */
let answer: (path: string) => Response
beforeEach(() => {
  asked.length = 0
  answer = () => Response.json({})
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) => {
    // Method, path and body make one line. A missing body is dropped before the join, so a DELETE
    // reads `DELETE /path` with no trailing space. Headers are not recorded, so no test here
    // covers them.
    asked.push([init?.method, path, init?.body].filter(Boolean).join(' '))
    return answer(String(path))
  })
})

/**
 * The browser layers need an `Outbox`, so they get a real one over a local cache. The noop layers
 * need none.
 */
const outbox = new OfflineOutbox(new LocalCache())
const withCloud = openPage(Layer.provide(cloudCommands, Layer.succeed(Outbox)(outbox)))
const withoutCloud = openPage(cloudCommandsNoop)
afterAll(() => Promise.all([withCloud.close(), withoutCloud.close()]))

/**
 * `page.run` gives a fiber, and joining it waits for the command's outcome. A failed command still
 * resolves here, because its failure is a value tagged `Failed` and not a rejection.
 */
const run = <Result>({ run: name, work }: Run<Result>, { page } = withCloud) =>
  Effect.runPromise(Fiber.join(page.run(name, work)))

/**
 * The slash shows where ids are escaped: the path has `s%2F1`, while a JSON body keeps `s/1`.
 */
const s = { sessionId: 's/1' }
/**
 * The blanks around the JSON are there to be trimmed: the expected body has the text without them,
 * and unwrapped from `Redacted`.
 */
const secret = Redacted.make(' {"type":"service_account"} ')
const pr = { projectId: 'p', prId: '7' }

/**
 * Each pair is a call and the exact line it must leave in `asked`, so the order of the JSON keys
 * counts too. The pairs pin down which empty values are sent: StartTurn keeps an empty `effort`
 * but drops an empty `mode` and empty `attachments`, while EditQueuedTurn sends
 * `"attachments":[]`. A `null` is kept, as in `"snoozedUntilMs":null`. An empty id makes a POST to
 * the collection, and the bridge drops the unlisted `admin` field.
 */
const requests: [Run<unknown>, string][] = [
  [
    sessions.StartTurn({
      ...s,
      task: 'Go',
      model: 'm',
      effort: '',
      gated: false,
      mode: '',
      attachments: [],
      repos: [],
    }),
    'POST /api/sessions/s%2F1/turn {"task":"Go","model":"m","effort":"","gated":false,"repos":[]}',
  ],
  [
    sessions.EnqueueTurn({ ...s, task: 'Go', attachments: [], model: ' ' }),
    'POST /api/sessions/s%2F1/queue {"task":"Go"}',
  ],
  [
    sessions.EditQueuedTurn({ ...s, queuedId: 'q', task: 'Go', attachments: [] }),
    'PATCH /api/sessions/s%2F1/queue/q {"task":"Go","attachments":[]}',
  ],
  [sessions.RemoveQueuedTurn({ ...s, queuedId: 'q' }), 'DELETE /api/sessions/s%2F1/queue/q'],
  [account.UpdateTeam({ teamId: 't', defaultModel: 'm' }), 'PATCH /api/teams/t {"settings":{"defaultModel":"m"}}'],
  [account.CreateConversation({ title: '', teamId: '' }), 'POST /api/v1/conversations {"title":""}'],
  [account.SaveEnvironment({ id: '', name: 'E', repos: [] }), 'POST /api/environments {"name":"E","repos":[]}'],
  [
    account.UpdateConversationMeta({ id: 'c', snoozedUntilMs: null }),
    'PATCH /api/v1/conversations/c/meta {"snoozedUntilMs":null}',
  ],
  [
    providers.SaveProviderCredential({
      provider: 'google',
      authKind: 'api_key',
      backend: 'vertex',
      label: ' ',
      secret,
    }),
    `POST /api/provider-accounts/api-key ${JSON.stringify({
      provider: 'google',
      authKind: 'api_key',
      backend: 'vertex',
      gcpProject: '',
      gcpLocation: 'us-central1',
      serviceAccountJson: '{"type":"service_account"}',
    })}`,
  ],
  [
    providers.RefreshProviderAccount({ providerAccountId: 'a' }),
    'POST /api/provider-accounts/a/refresh {"force":true}',
  ],
  [connections.UnregisterPushDevice({ deviceId: ' d ' }), 'DELETE /api/mobile/push/devices/d'],
  [projects.SaveProject({ id: '', teamId: null, name: 'P' }), 'POST /api/projects {"teamId":null,"name":"P"}'],
  [
    projects.SendCoordinatorMessage({ projectId: 'p', text: 'Hi', model: '  ', attachments: [], gated: false }),
    'POST /api/projects/p/coordinator/message {"text":"Hi","gated":false}',
  ],
  [projects.MergePullRequest(pr), 'POST /api/projects/p/prs/7/merge {}'],
  [projects.RunRoutineNow({ projectId: 'p', routineId: 'r' }), 'POST /api/projects/p/routines/r/run'],
  [
    projects.PatchProjectThread({ projectId: 'p', threadId: 't', desktopHostId: null, unread: true }),
    'PATCH /api/projects/p/threads/t {"desktopHostId":null,"unread":true}',
  ],
  [
    projects.UploadLibraryFile({ projectId: 'p', fileName: 'a', mimeType: 'text/plain', file: new Blob(['Hi']) }),
    'POST /api/projects/p/library/upload {"fileName":"a","mimeType":"text/plain","dataBase64":"SGk="}',
  ],
  [sourceControl.WorkOnPr({ ...pr, instruction: '' }), 'POST /api/projects/p/prs/7/work {}'],
  [
    work.UpsertProjectWorkItem({ projectId: 'p', workItemId: '', expectedRevision: 0, title: 'T' }),
    'POST /api/projects/p/work {"expectedRevision":0,"title":"T"}',
  ],
  [
    work.ExecuteProjectSurfaceBridge({
      projectId: 'p',
      itemId: 'i',
      payloadJson: '{"action":"submit_turn","turnText":"Go","admin":true}',
    }),
    'POST /api/projects/p/library/i/bridge {"action":"submit_turn","turnText":"Go"}',
  ],
  [workflows.StartWorkflowRun({ projectId: 'p', workflowId: 'w' }), 'POST /api/projects/p/workflows/w/runs {}'],
]
// The pair is turned round so that `%s` puts the request into the test's title. Comparing with a
// list of one also proves that the command asks just once.
test.each(requests.map(([call, request]) => [request, call] as const))('asks for %s', async (request, call) => {
  await run(call)
  expect(asked).toEqual([request])
})

test('a refusal is told in the words of the cloud, else in those of the command, and with what it concerns', async () => {
  answer = () => Response.json({ error: ' Not yours. ' }, { status: 403 })
  const stopped = await run(sessions.Stop(s))
  expect(stopped._tag === 'Failed' && extractErrorText(stopped.message)).toBe('Not yours.')
  // A body that isn't JSON has no words of the cloud to show, so the command's own words and the
  // status take their place.
  answer = () => new Response('<html>', { status: 502 })
  // `named` holds the fields a command adds to its failure. `toEqual` would reject an extra one,
  // so AddPrComment is shown to add none and DisconnectRuntime to add `runtimeId`.
  const failed = (message: string, named = {}) => ({ _tag: 'Failed', message, ...named })
  expect(await run(sourceControl.AddPrComment({ ...pr, body: 'B' }))).toEqual(
    failed('Failed to post comment (HTTP 502)'),
  )
  expect(await run(connections.DisconnectRuntime({ runtimeId: 'r' }))).toEqual(
    failed('Could not disconnect runtime (HTTP 502)', { runtimeId: 'r' }),
  )
  // This command has no words of its own, which leaves the bare status.
  expect(await run(account.DeleteEnvironment({ id: 'e' }))).toEqual(failed('HTTP 502'))
  // A status of 200 is not enough: a team with nothing but an id is refused, and an answer with no
  // team at all has its own message.
  answer = () => Response.json({ team: { id: 't' } })
  expect(await run(account.CreateTeam({ name: 'T' }))).toMatchObject({ _tag: 'Failed' })
  answer = () => Response.json({})
  expect(await run(account.CreateTeam({ name: 'T' }))).toEqual(failed('Missing team in response.'))
  // The commands below must fail before they reach the network, so the list has to be empty from
  // here on.
  asked.length = 0
  expect(await run(projects.UploadLibraryFile({ projectId: 'p', fileName: 'a', mimeType: '', file: 'text' }))).toEqual(
    failed('Selected file could not be read.'),
  )
  expect(
    await run(work.ExecuteProjectSurfaceBridge({ projectId: 'p', itemId: 'i', payloadJson: '{"action":"erase"}' })),
  ).toMatchObject({ _tag: 'Failed' })
  expect(asked).toEqual([])
})

// `//host` and `/\host` both start with a slash, yet a browser reads them as another host. Such an
// address, or none, gives way to the `next` that the command itself was called with.
test.each([
  ['/projects', '/projects'],
  ['//evil.example', '/asked'],
  ['/\\evil.example', '/asked'],
  [undefined, '/asked'],
])('after a sign-in the cloud sends people to %s: they see %s', async (next, shown) => {
  answer = () => Response.json({ next })
  const outcome = await run(account.VerifyMagicAuth({ email: 'a@b.example', code: '1', next: '/asked' }))
  expect(outcome).toEqual({ _tag: 'Verified', next: shown })
})

test('an answer to an MCP server also reaches the agent, whose silence is no failure', async () => {
  const reply = { ...s, requestKey: 'k', mode: 'form', action: 'decline', contentJson: '{"a":1}' } as const
  const connector = { projectId: 'p', connectorId: 'c', toolName: 't', requestState: 'state' }
  // Only the word to the agent is refused, with 409. The outcome is still `Ok`, since the server's
  // answer went through.
  answer = (path) => new Response('', { status: path.endsWith('/steer') ? 409 : 200 })
  expect(await run(mcp.RespondMcpElicitation({ ...reply, ...connector, running: true }))).toEqual({ _tag: 'Ok' })
  const call = { connectorId: 'c', toolName: 't', arguments: {}, requestState: 'state' }
  // The order matters: the server is answered first, then the agent. The declined form's `{"a":1}`
  // is sent to neither, and the turn is 1 because no `activeTurn` was given.
  expect(asked).toEqual([
    `POST /api/projects/p/mcp/call ${JSON.stringify({
      ...call,
      inputResponses: { k: { action: 'decline' } },
      conversationId: 's/1',
    })}`,
    'POST /api/sessions/s%2F1/steer {"steer":"[MCP elicitation decline: k]","turn":1}',
  ])
  asked.length = 0
  answer = () => Response.json({ error: 'Expired.' }, { status: 400 })
  // Accepting a sign-in first sends the trimmed callback address. When that fails the agent isn't
  // told to continue, hence the single request.
  const signedIn = { ...reply, mode: 'oauth', action: 'accept', contentJson: '{"callbackUrl":" u "}' } as const
  expect(await run(mcp.RespondMcpElicitation(signedIn))).toEqual({ _tag: 'Failed', message: 'Expired.' })
  expect(asked).toEqual(['POST /api/mcp/oauth/complete-url {"callbackUrl":"u"}'])
  // Without a project and a connector the call goes to the agent alone. That is then the whole of
  // the work, so a refusal is a failure here.
  const tool = { ...s, toolName: 't', argumentsJson: '{}', running: true }
  expect(await run(mcp.CallMcpAppTool(tool))).toEqual({ _tag: 'Failed', message: 'Expired.' })
})

// Blanks at the ends are trimmed, but a line break is refused. Plain `http` passes for localhost
// only, and a name before `@` is refused because the real host comes after it.
test.each([
  [' https://id.example/authorize?a=1 ', 'https://id.example/authorize?a=1'],
  ['http://localhost:8080/', 'http://localhost:8080/'],
  ['http://id.example/', null],
  ['https://id.example@evil.example/', null],
  ['javascript:alert(1)', null],
  ['https://id.example/\n', null],
])('a server sends people to %j to sign in: they go to %s', (url, opened) => {
  expect(safeSignInAddress(url)).toBe(opened)
})

test('a page without the cloud asks nobody', async () => {
  const tasks = ['a', 'b'].map((id) => ({
    id,
    title: id,
    prompt: '',
    branchName: '',
    executionTarget: 'cloud' as const,
  }))
  const launched = await run(projects.LaunchCoordinatorPlan({ projectId: 'p', tasks }), withoutCloud)
  expect(launched).toMatchObject({ response: { summary: 'Approved plan — spun up 2 threads.' } })
  const issue = { projectId: 'p', tracker: 'github', scope: '', key: '7', title: 'T', url: '', body: '' } as const
  // The branch name comes from `displayKey`: `Own/repo#7` turns into `own-repo-7` behind `vx/`.
  expect(await run(sourceControl.WorkOnIssue({ ...issue, displayKey: 'Own/repo#7' }), withoutCloud)).toMatchObject({
    thread: { title: 'Own/repo#7: T', branchName: 'vx/own-repo-7' },
  })
  // The failure names its runtime even without the cloud, so a page can show it beside the right
  // one.
  expect(await run(connections.TestRuntime({ runtimeId: 'r' }), withoutCloud)).toMatchObject({
    _tag: 'Failed',
    runtimeId: 'r',
  })
  for (const page of [withCloud, withoutCloud]) expect(await run(ResetCloudSync(), page)).toEqual({ _tag: 'Ok' })
  expect(asked).toEqual([])
})
