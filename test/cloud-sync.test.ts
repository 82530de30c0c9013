import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import type { ShellPage, ShellWindow } from '#platform/shell/types.ts'
import { type BackendPeer, startBackendPeer } from '#test/peers/backend.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { type CloudPeer, startCloudPeer } from '#test/peers/cloud.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/program/entry/main.ts')
const byId = (testId: string) => `[data-testid="${testId}"]`
const thread = byId('app-thread')

let backend: BackendPeer
let cloud: CloudPeer
let model: ChatModelPeer
let app: LaunchedApp
let shown: ShellPage
let page: Driver
let other: Driver
const goOn = Promise.withResolvers<void>()
beforeAll(async () => {
  backend = await startBackendPeer()
  cloud = await startCloudPeer({
    routes: {
      'POST /api/auth/sync-token': backend.grant,
    },
  })
  model = await startChatModelPeer({
    answers: [['Hello.'], ['Half, ', { until: goOn.promise }, 'whole.'], ['Still here.'], ['Here.']],
  })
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

/** Asks the agent side of the host, as the page does. */
const call = (method: string, params = {}) =>
  shown.run(`new Promise((resolve) => {
    VantrelDesktop.agent.onRpc(({ id, result }) => id === 'test-${method}' && resolve(result))
    VantrelDesktop.agent.postMessage({ method: '${method}', id: 'test-${method}', ...${JSON.stringify(params)} })
  })`)

async function signIn() {
  await call('authMagicStart', { email: 'ada@example.org' })
  await call('authMagicVerify', { code: '123456' })
}

/** What the cloud was given to keep, in order. */
const kept = () =>
  backend.calls.filter(({ path }) => path === 'sync:applySync').map(({ args }) => args.userText ?? args.output)

test('what is said is in the cloud, and comes from there to every device', async () => {
  await signIn()
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await shown.run('VantrelDesktop.window.openNewWindow()')
  other = driver((await opened).page)
  await say('Hi')
  await expect.poll(kept, { timeout: 10_000 }).toEqual(['Hi', 'Hello.'])
  await other.click(`${byId('app-sidebar')} [role=listitem] button`)
  await other.waitFor(thread, 'Hello.')

  const { conversation } = backend.calls.find(({ args }) => args.userText === 'Hi')!.args
  const events = [{ kind: 'user_message', text: 'From the phone', createdMs: Date.now() }]
  backend.mutate('sync:applySync', { operation: 'phone', conversation, turn: 'phone', events })
  for (const window of [page, other]) await window.waitFor(thread, 'From the phone')
})

test('it is there again after a reload, and a turn that ran meanwhile is kept whole', async () => {
  await say('Go on')
  await page.waitFor(thread, 'Half,')
  const reloaded = new Promise<void>((resolve) => shown.on('load-finished', resolve))
  shown.reload()
  await reloaded
  await page.waitFor(thread, 'From the phone')
  await page.waitFor(thread, 'Half,')
  goOn.resolve()
  await page.waitFor(thread, 'Half, whole.')
  expect((await page.text(thread)).match(/Hi|Hello|phone|Half/g)).toEqual(['Hi', 'Hello', 'phone', 'Half'])
  await expect.poll(kept).toEqual(['Hi', 'Hello.', 'Go on', 'Half, whole.'])
})

test('what is said without a network gets there later', async () => {
  backend.setReachable(false)
  await say('And now?')
  await page.waitFor(thread, 'Still here.')
  backend.setReachable(true)
  await shown.run(`dispatchEvent(new Event('online'))`)
  await expect.poll(() => kept().slice(4), { timeout: 20_000 }).toEqual(['And now?', 'Still here.'])
})

test('who signs out leaves nothing to the next person', async () => {
  await page.click(byId('app-input'))
  await page.type('Half a thought. ')
  await call('authLogout')
  for (const window of [page, other]) {
    await window.waitFor(byId('app-sidebar'), 'Local')
    await window.waitFor(byId('app-sidebar-empty'))
    await window.waitFor('h1', 'New chat')
  }
  await say('Just for me')
  await page.waitFor(thread, 'Here.')
  expect(await page.text(thread)).not.toContain('Half')

  await signIn()
  await other.waitFor(thread, 'From the phone')
  expect(await other.text(thread)).not.toContain('Just for me')
  expect(kept()).not.toContain('Just for me')
})
