import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { postMessage, readAnswer, startTestServices } from '../mcp-services.fixture.ts'

async function serve(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
}

const greeting = {
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-11-25', capabilities: {}, clientInfo: { name: 'child', version: '1' } },
}

test('a server behind a sign-in says so, works once the person has signed in, and its token stays here', async () => {
  const peer = await startMcpPeer({ signIn: true })
  const { services, browser, events } = await startTestServices()
  const { host, signIn, store } = services
  const { id } = store.upsertServer({
    name: 'peer',
    displayName: 'My Peer',
    transport: 'http',
    url: peer.url,
    oauth: {},
  }).server
  const [token, other] = ['one', 'two'].map(
    (sessionId) => host.credentials.issueScopedMcpGatewayBinding({ sessionId, repoRoot: '/' }).bearerToken,
  )
  const received: string[] = []
  const ask = async (message: object, session?: string | null, bearer = token!) => {
    const headers = { 'mcp-protocol-version': '2025-11-25', ...(session && { 'mcp-session-id': session }) }
    const answer = await postMessage(`${host.baseUrl}/mcp/up/peer`, bearer, message, headers)
    const text = await answer.text()
    received.push(text, ...[...answer.headers].flat())
    return { status: answer.status, text, session: answer.headers.get('mcp-session-id') }
  }

  expect(await ask(greeting)).toMatchObject({
    status: 401,
    text: expect.stringContaining('Log in to My Peer in Vantrel, then retry.'),
  })
  expect(services.buildMcpState().signInRequiredServerIds).toEqual([id])

  await signIn.start({ serverId: id })
  await vi.waitFor(() => expect(browser.pages).toHaveLength(1))
  expect(browser.pages[0]).toContain('My Peer connected')
  expect(events.at(-1)).toMatchObject({ kind: 'mcp_state', mcpState: { signInRequiredServerIds: [] } })
  expect(store.getServer(id)?.oauth).toMatchObject({ scopes: ['tools'], expiresAtMs: expect.any(Number) })

  const { session } = await ask(greeting)
  const call = { id: 2, method: 'tools/call', params: { name: 'echo', arguments: { text: 'Hi' } } }
  expect((await ask(call, session)).text).toContain('"Hi"')
  expect(await ask(call, session, other)).toMatchObject({ status: 404, text: '{"error":"mcp_session_not_owned"}' })

  // The server no longer takes the token. Both requests get the one new token that there is.
  const former = store.getAccessTokenForServer(id)!
  peer.grants.clear()
  expect((await Promise.all([ask(call, session), ask(call, session)])).map(({ status }) => status)).toEqual([200, 200])
  const secrets = [former, store.getAccessTokenForServer(id)!, store.secrets.get(id, 'token', 'refresh_token')!]
  expect(new Set(secrets).size).toBe(3)
  for (const secret of secrets) expect(received.join('\n')).not.toContain(secret)

  host.relay.revokeServerRelays(id)
  expect((await ask(call, session)).status).toBe(404)
  await peer.close()
})

test('a request gets exactly the headers that the server should see', async () => {
  const seen: object[] = []
  const url = await serve(({ headers }, response) => {
    seen.push(headers)
    response.writeHead(200, { 'content-type': 'text/plain', 'mcp-note': 'a', 'set-cookie': 'b=c' }).end('fine')
  })
  const { services } = await startTestServices()
  vi.stubEnv('RELAY_TEAM', 'red')
  const { host, store } = services
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a reference to the environment
  const headers = { 'X-Team': '${RELAY_TEAM}', 'X-Key': 'key', 'X-None': '${RELAY_NOTHING}' }
  store.upsertServer({ name: 'far', transport: 'http', url, headers })
  const { bearerToken } = host.credentials.issueScopedMcpGatewayBinding({ repoRoot: '/' })
  const answer = await postMessage(`${host.baseUrl}/mcp/up/far`, bearerToken, greeting, { 'x-own': 'a', cookie: 'b' })
  expect(Object.fromEntries(answer.headers)).toMatchObject({
    'mcp-note': 'a',
    'cache-control': 'no-store, no-transform',
  })
  expect(answer.headers.has('set-cookie')).toBe(false)
  expect(seen[0]).toMatchObject({ 'x-team': 'red', 'x-key': 'key', accept: 'application/json, text/event-stream' })
  for (const name of ['authorization', 'x-own', 'cookie', 'x-none']) expect(seen[0]).not.toHaveProperty(name)
})

test('events come piece by piece, and end when the server is changed', async () => {
  const pieces: (() => void)[] = []
  const url = await serve((_, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    pieces.push(() => response.write('data: 1\n\n'))
    response.flushHeaders()
  })
  const { services } = await startTestServices()
  const { host, store } = services
  const { id } = store.upsertServer({ name: 'far', transport: 'http', url }).server
  const { bearerToken } = host.credentials.issueScopedMcpGatewayBinding({ repoRoot: '/' })
  const { body } = await fetch(`${host.baseUrl}/mcp/up/far`, { headers: { authorization: `Bearer ${bearerToken}` } })
  const reader = body!.getReader()
  pieces[0]!()
  expect(Buffer.from((await reader.read()).value!).toString()).toBe('data: 1\n\n')
  services.serverChanged(id)
  await expect(reader.read()).rejects.toThrow()
})

test('what must not pass is refused', async () => {
  const redirecting = await serve((_, response) => response.writeHead(302, { location: 'https://else.example' }).end())
  const { services, folder } = await startTestServices()
  const { host, store } = services
  const add = (name: string, url: string, enabled = true) =>
    store.upsertServer({ name, transport: 'http', url, enabled }).server
  add('open', 'http://127.evil.example/mcp')
  add('password', 'https://me:word@far.example/mcp')
  add('off', 'https://far.example/mcp', false)
  add('moved', redirecting)
  add('gone', 'http://127.0.0.1:9/mcp')
  const { id } = add('elsewhere', 'https://far.example/mcp')
  store.setServerEnabledForRepo({ repoRoot: folder, serverId: id, enabled: false })
  const { bearerToken } = host.credentials.issueScopedMcpGatewayBinding({ repoRoot: folder })
  const ask = async (key: string, token = bearerToken, headers = {}) => {
    const answer = await postMessage(`${host.baseUrl}/mcp/up/${key}`, token, greeting, headers)
    return [answer.status, (await readAnswer(answer)).error]
  }
  expect(await ask('moved', bearerToken, { origin: 'https://site.example' })).toEqual([403, 'mcp_origin_forbidden'])
  expect(await ask('moved', host.bearerSecret)).toEqual([401, 'mcp_invalid_session_credential'])
  expect(await ask('%E0%A4%A')).toEqual([400, 'mcp_invalid_route'])
  expect(await ask('a%2Fb')).toEqual([404, 'mcp_server_not_found'])
  expect(await ask('open')).toEqual([403, 'mcp_insecure_upstream'])
  expect(await ask('password')).toEqual([403, 'mcp_insecure_upstream'])
  expect(await ask('off')).toEqual([403, 'mcp_repo_excluded'])
  expect(await ask(id)).toEqual([403, 'mcp_repo_excluded'])
  expect(await ask('moved')).toEqual([502, 'mcp_upstream_redirect'])
  expect(await ask('gone')).toEqual([502, 'mcp_upstream_unreachable'])
})
