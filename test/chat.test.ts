import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'

const script = path.join(path.dirname(import.meta.dirname), 'main/host/entry/main.ts')
const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
const goOn = Promise.withResolvers<void>()
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [['Hello ', '**there**.'], ['One ', { until: goOn.promise }, 'two.'], ['Three.']],
  })
  app = await launchApp({ script, env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  page = driver((await app.firstWindow()).page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('a prompt is answered', async () => {
  await page.click(byId('app-input'))
  await page.type('Hi')
  await page.press('Enter')
  await page.waitFor(`${byId('app-reply')} strong`, 'there')
  expect(await page.text(byId('app-thread'))).toContain('Hi')
})
