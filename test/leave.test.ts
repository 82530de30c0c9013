/*
 * Closes the last window twice, once during an answer and once while a background command runs,
 * and expects a question each time. The first time the person stays, and the same turn has to go
 * on in a new window. The model's first answer is held until then, so the turn cannot end too
 * early.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type Driver, driver } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

test('closing the window ends no agent and no command before the person has agreed', async () => {
  const done = Promise.withResolvers<void>()
  const server = { call: 'shell', input: { command: 'sleep 600', background: true } }
  const model = await startChatModelPeer({
    answers: [['Half, ', { until: done.promise }, 'whole.'], [server], ['It runs.']],
  })
  const app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  // Runs when the test fails as well, so no program is left behind.
  onTestFinished(async () => {
    await app.close()
    await model.close()
  })
  // To be called before the step that brings the window, or its creation is missed.
  const nextWindow = () => new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))

  const window = await app.firstWindow()
  const say = async (person: Driver, words: string) => {
    await person.click('[data-testid="app-input"]')
    await person.type(words)
    await person.press('Enter')
  }
  const person = driver(window.page)
  await say(person, 'Write a poem.')
  await person.waitFor('[data-testid="app-thread"]', 'Half,')

  const question = nextWindow()
  window.close()
  const asked = driver((await question).page)
  await asked.waitFor('body', "An agent hasn't finished")
  const again = nextWindow()
  await asked.click('button') // "Stay open"
  const next = await again
  const back = driver(next.page)
  await back.waitFor('[data-testid="app-thread"]', 'Half,')
  done.resolve()
  await back.waitFor('[data-testid="app-thread"]', 'whole.')
  // Still one request: the answer went on and was not asked for again.
  expect(model.requests).toHaveLength(1)

  await say(back, 'Serve it.')
  await back.waitFor('[data-testid="app-thread"]', 'It runs.')
  // The turn is over by now, so only the command can be the reason to ask.
  const lastQuestion = nextWindow()
  next.close()
  await driver((await lastQuestion).page).waitFor('body', 'A command still runs in the background')
})
