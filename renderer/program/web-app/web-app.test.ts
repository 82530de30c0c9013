/*
 * Checks which queries an address leads to, how desktop sign-in replies are decoded, and how a
 * session streams from a backend. The first tests call plain functions with small models and
 * replies, and need no page. The last one opens a page on the application's own layers against a
 * backend peer, and follows one turn from the question through a partial answer to its end.
 */
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { watch } from '#platform/page/index.ts'
import { openPage } from '#platform/page/page.ts'
import type { ChatSessionSnapshot } from '#shared/contracts/chat-session.ts'
import { startBackendPeer } from '#test/peers/backend.ts'
import { SessionStreamQuery } from '../../cloud/client/queries/session-stream.ts'
import { site } from './app-routes.ts'
import { decodeDesktopAuthResult } from './desktop-account.ts'
import type { Invalidations, WebAppModel } from './web-app-model.ts'
import { newestReply, webAppQueries } from './web-app-queries.ts'
import { webAppServices } from './web-app-services.ts'

/**
 * `hydrated` is true, so that the chat queries are not held back in these tests.
 */
const invalidations: Invalidations = {
  hydrated: true,
  environments: 0,
  teams: 0,
  projects: 0,
  auth: 0,
  balance: 0,
  introspect: 0,
  sidebar: 0,
  desktop: 0,
}

/**
 * Gives the queries at an address as a map from short name to arguments; the name loses everything
 * up to its last slash. The cast lets a partial model through, so a field that `webAppQueries`
 * starts to read must be added here or by the test.
 */
const queriesAt = (address: string, model: Partial<WebAppModel> = {}) => {
  const shown = { route: site.match(address), sessionId: 's', activeTeamId: 'active', invalidations, ...model }
  const uses = Object.values(webAppQueries(shown as WebAppModel))
  return new Map(
    uses.map(({ watched: { args, name } }) => [name.replace(/.*\//, ''), (args as { args: unknown }).args]),
  )
}

test('each page asks only for what it shows', () => {
  const always = ['DesktopHostStateQuery', 'PlatformCapabilitiesQuery']
  expect(['/', '/login?next=/chat', '/nowhere'].map((address) => [...queriesAt(address).keys()])).toEqual([
    ...[always, always, always],
  ])
  expect([...queriesAt('/library/buttons').keys()]).toEqual([...always, 'AuthStatusQuery'])
  // The first address names a team, which goes before the active one; the second names none and
  // falls back to `active`.
  expect(queriesAt('/teams/named/docs/d').get('AccountBalancesQuery')).toEqual({ refresh: 0, teamId: 'named' })
  expect(queriesAt('/settings/usage').get('AccountBalancesQuery')).toEqual({ refresh: 0, teamId: 'active' })
})

test('files are offered only of a conversation that the server has', () => {
  const offered = (model: Partial<WebAppModel>) => queriesAt('/chat/s', model).has('WorkspaceTreeQuery')
  // The first case meets every condition. The others fail in turn: no confirmed session, an id
  // that is still a draft, and the demonstration, which is refused even when confirmed.
  expect([
    offered({ verifiedExistingSessionId: 's' }),
    offered({ verifiedExistingSessionId: null }),
    offered({ verifiedExistingSessionId: 's', unsavedDraftSessionId: 's' }),
    offered({ sessionId: 'demo', verifiedExistingSessionId: 'demo' }),
  ]).toEqual([true, false, false, false])
})

test('nobody is signed in unless the host says so', () => {
  const answers = [{ ok: true }, {}, { ok: false }, 'none', { state: 'error', message: ' No. ' }]
  expect(answers.map(decodeDesktopAuthResult)).toMatchObject([
    ...[{ _tag: 'SignedIn' }, { _tag: 'SignedIn' }],
    ...[{ message: 'Log-in did not finish.' }, { message: 'Log-in did not finish.' }, { message: 'No.' }],
  ])
  // The entry without an id and the bare number are dropped, and the entry without a name takes
  // its id as the name.
  expect(decodeDesktopAuthResult({ state: 'need-org', organizations: [{ id: 'a' }, { name: 'B' }, 3] })).toEqual({
    _tag: 'NeedOrg',
    pending: '',
    organizations: [{ id: 'a', name: 'a' }],
  })
})

test('a session in the cloud is followed as its turn goes on, and a voice hears of the reply', async () => {
  const backend = await startBackendPeer()
  onTestFinished(() => backend.close())
  // Kept before the spy is set: calling the global `fetch` from within the mock would call the
  // mock again without end.
  const { fetch: reallyFetch } = globalThis
  // Only the request for a sync token is answered here, with a grant of the peer; the rest goes
  // over the network.
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (path, init) =>
    String(path).endsWith('/sync-token') ? Response.json(backend.grant()) : reallyFetch(path, init),
  )
  const { close, page } = openPage(webAppServices())
  onTestFinished(close)
  let session: ChatSessionSnapshot | undefined
  const started = watch(SessionStreamQuery({ sessionId: 'c' })).start((state) => {
    session = (state as { value?: ChatSessionSnapshot }).value
  })
  // An effect does nothing until it is run, so a watcher that comes as one is handed to the page.
  if (Effect.isEffect(started)) page.run('The watcher', started)

  const at = Date.now()
  const say = (operation: string, write: object) =>
    backend.mutate('sync:applySync', { operation, conversation: 'c', turn: 't', title: 'Cellar', ...write })
  say('u', { userText: 'Why?', events: [{ kind: 'user_message', text: 'Why?', createdMs: at }] })
  // No completed event has come for the turn yet, so the reply shows the delta and counts as
  // streaming.
  backend.mutate('events:appendStreamDelta', { conversationId: 'c', turnId: 't', kind: 'text_delta', text: 'Because' })
  await vi.waitFor(() => expect(session?.messages.at(-1)).toMatchObject({ text: 'Because', streaming: true }), 5000)
  expect(session).toMatchObject({ title: 'Cellar', status: 'running', messages: [{ text: 'Why?' }, {}] })
  expect(newestReply(session!)).toMatchObject({ text: 'Because', complete: false, hasExistingThread: true })

  // The text now links to a document. The full stop after the link must not become part of the id,
  // and the team `t` comes from the link, as the session has none here.
  say('a', { events: [{ kind: 'completed', text: 'Because of /teams/t/docs/doc_0123abcd.', createdMs: at + 9 }] })
  await vi.waitFor(() => expect(session?.status).toBe('ready'), 5000)
  expect(newestReply(session!)).toMatchObject({ complete: true, detectedDocId: 'doc_0123abcd', detectedDocTeamId: 't' })
})
