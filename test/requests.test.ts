/*
 * Plays a person in the launched program's page while a scripted chat model supplies the answers.
 * The answers are used up in order, so the test's steps have to follow the script. Each decision
 * is checked twice over: by what the page shows, and by the last message of the request that the
 * model gets next.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [
      [{ call: 'read', input: { path: '/etc/passwd' } }],
      [{ call: 'question', input: { questions: [{ question: 'Which bird?', options: ['Heron', 'Crane'] }] } }],
      ['So be it.'],
    ],
  })
  // Cuts a trailing /v1 off the peer's address; an address without that ending would pass
  // unchanged.
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('an agent asks before it leaves its folder, and when it has to know something', async () => {
  await page.click(byId('app-input'))
  await page.type('Look there')
  await page.press('Enter')

  await page.waitFor(byId('app-pending-questions'), '/etc/passwd')
  await page.click(byId('permission-once'))
  // The first request was answered with the read, so its result arrives as the last message of the
  // second.
  expect((await model.request(2)).body.messages.at(-1).content).toContain('root')

  await page.waitFor(byId('app-pending-questions'), 'Which bird?')
  await page.click(byId('question-field-option-q1-Heron'))
  // The click takes Heron, then the key 2 goes to the second option, and Crane is what the model
  // must hear of.
  await page.press('2')
  await page.press('Enter')
  expect((await model.request(3)).body.messages.at(-1).content).toContain('Crane')
  await page.waitFor(byId('app-thread'), 'So be it.')
})
