import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { type BackendPeer, startBackendPeer } from '#test/peers/backend.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/host/entry/main.ts')
const byId = (testId: string) => `[data-testid="${testId}"]`
const thread = byId('app-thread')

let backend: BackendPeer
let cloud: CloudPeer
let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
let isLost = false
beforeAll(async () => {
  backend = await startBackendPeer({ isLost: () => isLost })
  cloud = await startCloudPeer({
    routes: { 'POST /api/auth/sync-token': backend.grant, 'GET /api/credits/status': { balanceUsdMicros: 7 }, 'GET /api/environments': {}, 'GET /api/desktop/hosts': {} },
  })
  model = await startChatModelPeer({ answers: [['Hello ', '**there**.'], ['Second.'], ['Third.']] })
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  app = await launchApp({ script, env: { ...env, VX_CLOUD_ORIGIN: cloud.origin } })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await Promise.all([backend.close(), cloud.close(), model.close()])
})

async function say(text: string) {
  await page.click(byId('app-input'))
  await page.type(text)
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(thread, text)
}

const writes = () => backend.calls.filter(({ path }) => path === 'sync:applySync').map(({ args }) => args.output ?? args.userText)

const timeout = 90_000

test('what is said gets into the cloud, once, and comes back from there', { timeout }, async () => {
  const { page: shown } = await app.firstWindow()
  await shown.run(`(async () => {
    const call = (method, params) => new Promise((resolve) => {
      VantrelDesktop.agent.onRpc(({ id, result }) => id === method && resolve(result))
      VantrelDesktop.agent.postMessage({ method, id: method, ...params })
    })
    await call('authMagicStart', { email: 'ada@example.org' })
    await call('authMagicVerify', { code: '123456' })
  })()`)
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await shown.run('VantrelDesktop.window.openNewWindow()')
  const second = (await opened).page
  const other = driver(second)
  await other.waitFor(byId('app-input'))
  await say('Hi')
  await page.waitFor(`${byId('app-reply')} strong`, 'there')
  await other.click(`${byId('app-sidebar')} [role=listitem] button`)
  await other.waitFor(`${byId('app-reply')} strong`, 'there')
  await expect.poll(writes, { timeout: 10_000 }).toEqual(['Hi', 'Hello **there**.'])
  const { conversation } = backend.calls.find(({ path }) => path === 'sync:applySync')!.args
  console.log('1')

  backend.mutate('sync:applySync', { operation: 'phone', conversation, turn: 'phone', userText: 'From the phone', events: [{ kind: 'user_message', text: 'From the phone', createdMs: Date.now() }] })
  for (const window of [page, other]) await window.waitFor(thread, 'From the phone')
  console.log('2', await page.text(thread), await other.text(thread))

  for (const window of [shown, second]) {
    const reloaded = new Promise<void>((resolve) => window.on('load-finished', resolve))
    window.reload()
    await reloaded
  }
  for (const window of [page, other]) await window.waitFor(thread, 'From the phone')
  console.log('3', await page.text(thread), await other.text(thread))

  isLost = true
  backend.hangUp()
  await say('And offline?')
  await page.waitFor(thread, 'Second.')
  await new Promise(r => setTimeout(r, 6000))
  console.log('4', writes())
  isLost = false
  await shown.run(`dispatchEvent(new Event('online'))`)
  await expect.poll(writes, { timeout: 30_000 }).toHaveLength(4)
  const t=Date.now(); await other.waitFor(thread, 'And offline?')
  console.log('5', Date.now()-t, writes(), await page.text(thread), await other.text(thread), backend.calls.map(({ path }) => path))
})
