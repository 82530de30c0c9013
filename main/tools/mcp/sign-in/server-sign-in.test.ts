/*
 * Runs whole sign-ins against a local MCP peer and real services, with plain fetches standing in
 * for the browser. The tests follow one pending sign-in through stray callbacks, wrong owners,
 * refusals and success, and check that a state works only once. The last test needs no server and
 * checks the address and the callback rules with fixed times.
 */
import { expect, test } from 'vitest'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { startTestServices } from '../mcp-services.fixture.ts'
import { buildMcpAuthorizeUrl } from './authorize-url.ts'
import { createMcpOAuthBinding, verifyMcpOAuthCallback } from './pending-sign-in.ts'

/**
 * Gives a sign-in that has begun but isn't completed, along with the peer and services behind it.
 * Each test closes the peer itself.
 */
async function startSignIn(options: { readonly openBrowser?: boolean } = {}) {
  const peer = await startMcpPeer({ signIn: true })
  const test = await startTestServices()
  test.browser.leaves = true
  const { signIn, store } = test.services
  const server = store.upsertServer({ name: 'peer', transport: 'http', url: peer.url }).server
  const started = await signIn.start({ serverId: server.id, ...options })
  return { ...test, ...started, peer, server, signIn, store }
}

test('a sign-in belongs to the person who began it, and to this computer', async () => {
  const { authorizeUrl, peer, person, redirectUri, signIn, state } = await startSignIn()
  const back = async (query: object) => {
    const answer = await fetch(`${redirectUri}?${new URLSearchParams({ ...query })}`)
    return [answer.status, await answer.text()]
  }
  // A state that isn't ours must not put its text on the page, and it must leave the listener
  // running for the calls that follow.
  expect(await back({ state: 'guessed', error: 'x', error_description: 'Send money' })).toEqual([
    400,
    expect.not.stringContaining('Send money'),
  ])
  // A known state without a code or error doesn't use up the sign-in either.
  expect(await back({ state })).toEqual([400, expect.stringContaining('Missing OAuth callback parameters')])

  // Plays the browser: the redirect isn't followed, so that the code can be read from it and
  // handed in by hand.
  const { headers } = await fetch(authorizeUrl, { redirect: 'manual' })
  const code = URL.parse(headers.get('location')!)!.searchParams.get('code')!
  // The sign-in is bound to the user at its start, so a change of user in between has to fail, and
  // changing back has to make it work again.
  person.userId = 'user-2'
  await expect(signIn.completeMcpOAuth({ state, code })).rejects.toThrow('MCP OAuth user identity mismatch')
  person.userId = 'user-1'
  // A failed exchange keeps the state, which is why the right code still succeeds below.
  await expect(signIn.completeMcpOAuth({ state, code: 'wrong' })).rejects.toThrow(
    'MCP OAuth token exchange failed (http_400).',
  )
  expect(await back({ state, code })).toEqual([200, expect.stringContaining('peer connected')])
  await expect(signIn.completeMcpOAuth({ state, code })).rejects.toThrow('Unknown or expired MCP OAuth state.')
  // After success nobody listens at the address any more, so the connection itself fails.
  await expect(fetch(redirectUri)).rejects.toThrow()
  await peer.close()
})

test('a person can say no, or paste a token', async () => {
  const { peer, redirectUri, server, signIn, state, store } = await startSignIn()
  const refusal = await fetch(`${redirectUri}?state=${state}&error=access_denied&error_description=%3Cb%3ENo`)
  // The server's text is shown, because the state is ours, but only escaped.
  expect(await refusal.text()).toContain('&lt;b&gt;No')
  // The refusal has removed the state, so it can't be completed later.
  await expect(signIn.completeMcpOAuth({ state })).rejects.toThrow('Unknown or expired')

  const again = await signIn.start({ serverId: server.id, openBrowser: false })
  await signIn.completeMcpOAuth({ state: again.state, accessToken: ' pasted ' })
  expect(store.getAccessTokenForServer(server.id)).toBe('pasted')
  // A pasted token comes without a refresh token, so there is nothing to renew it with.
  expect(await signIn.refresh(server.id, 'pasted')).toBeNull()
  await peer.close()
})

test('a server that nobody can sign in to says what to do', async () => {
  const peer = await startMcpPeer({ token: 'a' })
  const { services } = await startTestServices()
  const { signIn, store } = services
  const start = (url: string) => {
    const { id } = store.upsertServer({ name: 'any', transport: 'http', url }).server
    return signIn.start({ serverId: id, openBrowser: false })
  }
  await expect(start(peer.url)).rejects.toThrow('Could not discover HTTPS OAuth endpoints for 127.0.0.1.')
  // Plain HTTP is refused for another computer before anything is fetched.
  await expect(start('http://tools.example/mcp')).rejects.toThrow('MCP server URL must use HTTPS')
  await expect(signIn.start({ serverId: 'none' })).rejects.toThrow('MCP server not found.')
  await peer.close()
})

test('an address for signing in keeps what stands in it, but for what we say', () => {
  // Beginning at 0 makes the expiry 600000, so the times below can be exact.
  const pending = createMcpOAuthBinding({ serverId: 'a', redirectUri: 'http://127.0.0.1:1/oauth/callback', now: 0 })
  const authorizationEndpoint = 'https://in.example/go?tenant=7&state=old'
  const url = new URL(buildMcpAuthorizeUrl({ authorizationEndpoint, scopes: ['a', ' b'] }, pending))
  expect(Object.fromEntries(url.searchParams)).toMatchObject({ tenant: '7', state: pending.state, scope: 'a b' })
  const build = (authorizationEndpoint: string) => buildMcpAuthorizeUrl({ authorizationEndpoint }, pending)
  expect(() => build('http://in.example/go')).toThrow('must use HTTPS')
  // Names under '.localhost' count as this computer, so HTTP is allowed. With no client id in the
  // settings, the default one is sent.
  expect(build('http://app.localhost:8/go')).toContain('client_id=vantrel-desktop')

  // One millisecond past the limit; 600000 itself would still pass.
  expect(() => verifyMcpOAuthCallback(pending, pending.state, { now: 600_001 })).toThrow('session expired')
  expect(() => verifyMcpOAuthCallback(pending, 'other', { now: 1 })).toThrow('state mismatch')
  const expected = { now: 1, organizationId: 'org' }
  // An owner without an organization appears as 'personal' in the message.
  expect(() => verifyMcpOAuthCallback(pending, pending.state, expected)).toThrow('belonged to personal, expected org.')
})
