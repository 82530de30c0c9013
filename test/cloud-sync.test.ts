import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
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
let shown: ShellPage
let page: Driver
beforeAll(async () => {
  backend = await startBackendPeer()
  cloud = await startCloudPeer({
    routes: {
      'POST /api/auth/sync-token': backend.grant,
      ...{ 'GET /api/credits/status': {}, 'GET /api/environments': {}, 'GET /api/desktop/hosts': {} },
    },
  })
  model = await startChatModelPeer({ answers: [['Hello.'], ['Still here.']] })
  const env = { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, ''), VANTREL_API_ORIGIN: cloud.origin }
  app = await launchApp({ script, env })
  shown = (await app.firstWindow()).page
  await shown.run('document.title') // however long the first page takes
  page = driver(shown)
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

/** What the cloud was given to keep, in order. */
const kept = () =>
  backend.calls.filter(({ path }) => path === 'sync:applySync').map(({ args }) => args.userText ?? args.output)

test('what is said is in the cloud, and comes from there to every device', async () => {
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
  const other = driver((await opened).page)
  await say('Hi')
  await expect.poll(kept, { timeout: 10_000 }).toEqual(['Hi', 'Hello.'])
  await other.click(`${byId('app-sidebar')} [role=listitem] button`)
  await other.waitFor(thread, 'Hello.')

  const { conversation } = backend.calls.find(({ args }) => args.userText === 'Hi')!.args
  const events = [{ kind: 'user_message', text: 'From the phone', createdMs: Date.now() }]
  backend.mutate('sync:applySync', { operation: 'phone', conversation, turn: 'phone', events })
  for (const window of [page, other]) await window.waitFor(thread, 'From the phone')
})

test('it is there again after a reload', async () => {
  const reloaded = new Promise<void>((resolve) => shown.on('load-finished', resolve))
  shown.reload()
  await reloaded
  await page.waitFor(thread, 'From the phone')
  expect((await page.text(thread)).match(/Hi|Hello|phone/g)).toEqual(['Hi', 'Hello', 'phone'])
})

test('what is said without a network gets there later', async () => {
  backend.setReachable(false)
  await say('And now?')
  await page.waitFor(thread, 'Still here.')
  backend.setReachable(true)
  await shown.run(`dispatchEvent(new Event('online'))`)
  await expect.poll(kept, { timeout: 20_000 }).toEqual(['Hi', 'Hello.', 'And now?', 'Still here.'])
})
