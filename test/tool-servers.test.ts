/*
 * Connects tool servers to the launched program and follows them through settings, chats and an
 * outside agent. The peers stand in for the model, the servers, the agent and even the browser, so
 * sign-ins finish without a person. The tests depend on their order: the first leaves the settings
 * open, the second works in them, and the third closes them. The scripted answers of the model are
 * likewise shared by the first and the third.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { makeAcpPeer } from '#test/peers/acp-agent.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { startMcpPeer } from '#test/peers/mcp-server.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
/**
 * The program gives the row the server's name at its end, so this fits the server that is called
 * 'peer'.
 */
const server = byId('app-tool-server-peer')

let programs: string
let agent: ReturnType<typeof makeAcpPeer>
let peer: Awaited<ReturnType<typeof startMcpPeer>>
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
let invoke: (method: string, said: object) => Promise<{ server: { id: string } }>
beforeAll(async () => {
  // The person's browser: it goes wherever it is sent.
  programs = mkdtempSync(path.join(tmpdir(), 'vantrel-browser-'))
  const browser = path.join(programs, 'browser')
  // After -e, node has the first argument at process.argv[1], here the address to open. fetch
  // follows redirects, so a sign-in made of redirects runs through by itself.
  writeFileSync(browser, `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n`)
  chmodSync(browser, 0o755)

  agent = makeAcpPeer(programs)
  peer = await startMcpPeer({ signIn: true })
  const delegate = { call: 'external_agents_delegate_antigravity', input: { description: 'Greet', prompt: 'Hello.' } }
  const call = { call: 'peer_echo', input: { text: 'A heron' } }
  const routes = { 'POST /v1/prefix/prewarm': {} }
  // Each prompt uses up two answers, a tool call and the closing words. The first test sends two
  // prompts and the third one; the second sends none.
  const answers = [[call], ['It says heron.'], [call], ['It has gone.'], [delegate], ['It has greeted.']]
  model = await startChatModelPeer({ answers, routes })
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), BROWSER: browser }
  app = await launchProgram({ env })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
  // The arguments travel into the page as one JSON array that is spread again there, so method and
  // parameters keep their order.
  invoke = (...said) => window.page.run(`VantrelDesktop.ide.invoke(...${JSON.stringify(said)})`)
})
afterAll(async () => {
  await app.close()
  await model.close()
  await peer.close()
  rmSync(programs, { recursive: true })
})

const openSettings = async () => {
  await page.click(byId('app-account-menu-trigger'))
  await page.click(byId('account-menu-item-settings'))
}
const ask = async (text: string) => {
  await page.click(byId('app-input'))
  await page.type(text)
  await page.press('Enter')
}
/**
 * Reads the tools from the latest request. It must be called after the reply has been shown, or
 * that request may still be an earlier one.
 */
const offeredTools = () =>
  model.requests.at(-1)!.body.tools.map((tool: { function: { name: string } }) => tool.function.name)

test('a person connects a server, signs in, and agents use it until it is switched off for the project', async () => {
  await openSettings()
  await page.waitFor(byId('app-settings'), 'Runs at') // until all is known, things still move
  await page.click(`${byId('app-tools-add')}:enabled`)
  await page.click(byId('app-tools-add-address'))
  await page.waitFor(`${byId('app-tools-name')}:focus`)
  await page.type('peer')
  await page.click(byId('app-tools-place'))
  // Not an address, and the form has to say so before it accepts the real one.
  await page.type('peer')
  await page.press('Enter')
  await page.waitFor(byId('app-settings-tools'), 'An address begins with')
  // Selects the refused text, so that the typed address replaces it instead of being added to its
  // end.
  await page.press('Control+A')
  await page.type(peer.url)
  await page.click(`${byId('app-tools-save')}:enabled`)
  await page.waitFor(server, 'Needs a sign-in')
  await page.click(`${server} ${byId('app-tool-sign-in')}:enabled`)
  await page.waitFor(server, 'Connected')

  await page.click(byId('app-settings-close'))
  await ask('Ask the peer')
  await page.waitFor(byId('app-pending-questions'), 'peer')
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-thread'), 'It says heron.')
  // The second request carries the result of the call that was allowed, with the text echoed by
  // the server.
  expect(model.requests[1]!.body.messages.at(-1).content).toContain('A heron')
  expect(offeredTools()).toContain('peer_echo')

  await openSettings()
  await page.click(`${server} ${byId('app-tool-more')}`)
  await page.click(byId('app-tool-here'))
  await page.waitFor(server, 'Off in this project')
  await page.click(byId('app-settings-close'))
  await ask('Once more')
  await page.waitFor(byId('app-thread'), 'It has gone.')
  // The script calls the tool again although it is no longer offered, which shows that the call
  // itself is refused too and that the model learns why.
  expect(offeredTools()).not.toContain('peer_echo')
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toContain('switched this server off for this project')

  await openSettings()
  await page.click(`${server} ${byId('app-tool-more')}`)
  await page.click(byId('app-tool-remove'))
  // The list is redrawn a little after the removal, so it is asked until the name is gone.
  await expect.poll(() => page.text(byId('app-settings-tools'))).not.toContain('peer')
})

test('where nobody signs in, the form asks for the token of that server', async () => {
  const token = 'a-token-of-its-own'
  // A second server with a fixed token and no sign-in of its own. It is closed at the end of this
  // test, as afterAll doesn't know it.
  const bare = await startMcpPeer({ token })
  await invoke('mcpUpsertServer', { name: 'bare', displayName: 'Bare tools', url: bare.url })
  const row = byId('app-tool-server-bare')
  await page.waitFor(row, 'Needs a sign-in')
  await page.click(`${row} ${byId('app-tool-sign-in')}:enabled`)
  // The same button that sent the person to the browser before now opens a field for the token,
  // which has the focus already.
  await page.waitFor(`${byId('app-tools-secret')}:focus`)
  await page.type(token)
  await page.press('Enter')
  await page.waitFor(row, 'Connected')
  await page.waitFor(row, 'Bare tools')
  await bare.close()
})

test('an agent that works for another uses the server too, and gets neither its token nor the rights of the person', async () => {
  await invoke('delegateAntigravitySetConfig', { enabled: true, binaryPath: agent.program })
  // The first test removed this server, so it is added anew. The result hides the selector of the
  // same name within this test, and its id is needed for the sign-in below.
  const { server } = await invoke('mcpUpsertServer', { name: 'peer', url: peer.url })
  await page.click(byId('app-settings-close'))
  await page.click(byId('app-new-chat')) // the other one has heard a stranger
  await page.waitFor('h1', 'New chat')
  await ask('Let it greet')
  await page.waitFor(byId('app-pending-questions'), 'Antigravity')
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-thread'), 'It has greeted.')

  // What the outside agent was given when its session began: the servers it may use, with
  // addresses and headers.
  const [{ mcpServers }] = agent.received('session/new')
  // Collects whatever the agent gets to see, from the list of servers to the headers and bodies of
  // the answers, for the search for secrets at the end.
  const received = [JSON.stringify(mcpServers)]
  // Acts as the agent would, with exactly the headers it was given. A path replaces the one in the
  // server's address and stays on the same host.
  const send = async (name: string, method: string, params: object = {}, path?: string) => {
    const { headers, url } = mcpServers.find((each: { name: string }) => each.name === name)
    const answer = await fetch(path ? new URL(path, url) : url, {
      method: 'POST',
      headers: headers.map((header: { name: string; value: string }) => [header.name, header.value]),
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method, params }),
    })
    // The body is added last, so at(-1) gives it back, and the result reads like '200 {…}'.
    received.push(JSON.stringify([...answer.headers]), await answer.text())
    return `${answer.status} ${received.at(-1)}`
  }
  const begin = { name: 'CreateSession', arguments: { prompt: 'Do it for me' } }
  // With these headers the agent can't start a session in the person's name, at its own address or
  // at the general one; the status page doesn't accept them at all.
  expect(await send('vantrel', 'tools/call', begin)).toContain('Refused')
  expect(await send('vantrel', 'tools/call', begin, '/mcp/vantrel')).toContain('Refused')
  expect(await send('vantrel', '', {}, '/v1/status')).toMatch(/^401/)

  const greeting = { protocolVersion: '2025-11-25', capabilities: {}, clientInfo: { name: 'agent', version: '1' } }
  // The server is new again and nobody has signed in to it, so the agent gets an error that says
  // so.
  expect(await send('peer', 'initialize', greeting)).toContain('mcp_sign_in_required')
  // Forgets the grants of the first test, so that the count at the end covers just the sign-in
  // that follows.
  peer.grants.clear()
  await invoke('mcpStartOAuth', { serverId: server.id })
  // The sign-in goes on in the browser after the call has returned, so the agent's greeting is
  // repeated until it is let through.
  await expect.poll(() => send('peer', 'initialize', greeting)).toMatch(/^200/)
  // Neither a grant nor the server's real address may appear in anything the agent received, the
  // answers to the repeated greetings included.
  for (const secret of [...peer.grants, peer.url]) expect(received.join()).not.toContain(secret)
  // Shows that the loop above had a grant to look for, and that the repeated greetings led to no
  // further ones.
  expect(peer.grants.size).toBe(1)
})
