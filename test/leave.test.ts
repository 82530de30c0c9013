import { expect, onTestFinished, test } from 'vitest'
import { driver } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

test('closing the window ends no agent before the person has agreed', async () => {
  const done = Promise.withResolvers<void>()
  const model = await startChatModelPeer({ answers: [['Half, ', { until: done.promise }, 'whole.']] })
  const app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  onTestFinished(async () => {
    await app.close()
    await model.close()
  })
  const nextWindow = () => new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))

  const window = await app.firstWindow()
  const person = driver(window.page)
  await person.click('[data-testid="app-input"]')
  await person.type('Write a poem.')
  await person.press('Enter')
  await person.waitFor('[data-testid="app-thread"]', 'Half,')

  const question = nextWindow()
  window.close()
  const asked = driver((await question).page)
  await asked.waitFor('body', 'An agent is still at work')
  const again = nextWindow()
  await asked.click('button') // "Go on"
  const back = driver((await again).page)
  await back.waitFor('[data-testid="app-thread"]', 'Half,')
  done.resolve()
  await back.waitFor('[data-testid="app-thread"]', 'whole.')
  expect(model.requests).toHaveLength(1)
})
