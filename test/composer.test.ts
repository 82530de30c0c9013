import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
const goOn = Promise.withResolvers<void>()
beforeAll(async () => {
  model = await startChatModelPeer({ answers: [['One, ', { until: goOn.promise }, 'two.'], ['Later.']] })
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  page = driver((await app.firstWindow()).page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('a refused prompt stays, and a follow-up can be edited until its turn has come', async () => {
  await page.click(byId('app-input'))
  await page.type('/claude do it')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-attachment-error'), 'Only Agent Tavik is enabled.')
  for (const _ of '/claude do it') await page.press('Backspace')
  await page.type('Count')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-thread'), 'One,')

  await page.type('Then this')
  await page.press('Control+Enter')
  await page.waitFor(byId('queued-run-item'), 'Then this')
  await page.press('Alt+ArrowUp')
  await page.waitFor(byId('composer-editing-queued-banner'))
  await page.type(' and that')
  await page.press('Enter')
  await page.waitFor(byId('queued-run-item'), 'Then this and that')
  goOn.resolve()
  await page.waitFor(byId('app-thread'), 'Later.')
  expect((await model.request(2)).body.messages.at(-1).content).toBe('Then this and that')
})
