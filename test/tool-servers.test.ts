import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { startMcpPeer } from '#test/peers/mcp-server.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/program/entry/main.ts')
const byId = (testId: string) => `[data-testid="${testId}"]`
const server = byId('app-tool-server-peer')

let programs: string
let peer: Awaited<ReturnType<typeof startMcpPeer>>
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  // The person's browser: it goes wherever it is sent.
  programs = mkdtempSync(path.join(tmpdir(), 'vantrel-browser-'))
  const browser = path.join(programs, 'browser')
  writeFileSync(browser, `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n`)
  chmodSync(browser, 0o755)

  peer = await startMcpPeer({ signIn: true })
  const call = { call: 'peer_echo', input: { text: 'A heron' } }
  const routes = { 'POST /v1/prefix/prewarm': {} }
  model = await startChatModelPeer({ answers: [[call], ['It says heron.'], [call], ['It has gone.']], routes })
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), BROWSER: browser }
  app = await launchApp({ script, env })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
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
  await page.click(byId('app-settings-close'))
  await page.click(byId('app-input'))
  await page.type(text)
  await page.press('Enter')
}
const offeredTools = () =>
  model.requests.at(-1)!.body.tools.map((tool: { function: { name: string } }) => tool.function.name)

test('a person connects a server, signs in, and agents use it until it is switched off for the project', async () => {
  await openSettings()
  await page.waitFor(byId('app-settings'), 'Runs at') // until all is known, things still move
  await page.click(byId('app-tools-add'))
  await page.click(byId('app-tools-add-address'))
  await page.waitFor(`${byId('app-tools-name')}:focus`)
  await page.type('peer')
  await page.click(byId('app-tools-place'))
  await page.type(peer.url)
  await page.click(byId('app-tools-save'))
  await page.waitFor(server, 'Needs a sign-in')
  await page.click(`${server} ${byId('app-tool-sign-in')}:enabled`)
  await page.waitFor(server, 'Connected')

  await ask('Ask the peer')
  await page.waitFor(byId('app-pending-questions'), 'peer')
  await page.click(byId('permission-once'))
  await page.waitFor(byId('app-thread'), 'It says heron.')
  expect(model.requests[1]!.body.messages.at(-1).content).toContain('A heron')
  expect(offeredTools()).toContain('peer_echo')

  await openSettings()
  await page.click(`${server} ${byId('app-tool-more')}`)
  await page.click(byId('app-tool-here'))
  await page.waitFor(server, 'Off in this project')
  await ask('Once more')
  await page.waitFor(byId('app-thread'), 'It has gone.')
  expect(offeredTools()).not.toContain('peer_echo')
  expect(model.requests.at(-1)!.body.messages.at(-1).content).toContain('switched this server off for this project')

  await openSettings()
  await page.click(`${server} ${byId('app-tool-more')}`)
  await page.click(byId('app-tool-remove'))
  await expect.poll(() => page.text(byId('app-settings-tools'))).not.toContain('peer')
})
