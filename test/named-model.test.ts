/*
 * Checks that a server of the person's own is shown by the name it reports, before, during and
 * after its answers. The peer lists one model under that name and has two answers, the second of
 * which does not end, so that it has to be stopped by hand. The test is one sequence: choose the
 * model, ask twice, stop, then close the server and see that the row goes offline and keeps the
 * name.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
const name = 'qwen3-coder-30b'
/**
 * The row has the id of the built-in model, although it must show the name that the server gives.
 */
const row = '[data-testid="model-picker-row-quorlix/qwen4-35b-a3b"]'

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
/**
 * Keeps the second answer open for good, so that stopping it is the one way for the turn to end.
 */
const never = new Promise(() => {})
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [['A heron stands still.'], ['Then it ', { until: never }]],
    routes: { 'GET /v1/models': { data: [{ id: name }] } },
  })
  // Passes the root of the server, without the /v1 at the end.
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const window = await app.firstWindow()
  await window.page.run('document.title') // however long the first page takes
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('the model of an own server is named wherever it answers, also after "Stop", and once it is away', async () => {
  await page.click(byId('app-model-trigger'))
  await page.waitFor(row, name)
  // What describes the built-in model must be gone from the row, as it says nothing about the
  // person's server.
  expect(await page.text(row)).not.toMatch(/35B|GPU/)
  await page.click(row)
  await page.waitFor(byId('app-model-trigger'), name)

  for (const [prompt, answer] of [
    ['What does it do?', 'A heron stands still.'],
    ['And then?', 'Then it'],
  ] as const) {
    await page.click(byId('app-input'))
    await page.type(prompt)
    // The text has to reach the page before Enter can send it.
    await page.waitFor(`${byId('app-submit')}:enabled`)
    await page.press('Enter')
    // 'Then it' is the part before the wait, so the second turn is still running when the loop
    // ends.
    await page.waitFor(byId('app-thread'), answer)
  }
  // Who has clicked into the conversation stops it from there.
  await page.click(byId('app-user-msg'))
  await page.press('Escape')
  await page.waitFor(byId('app-turn-stopped'))
  const { page: shown } = await app.firstWindow()
  // Read as a list of all messages, which the driver's text of one element would not give.
  const metrics = () =>
    shown.run<string[]>(
      `[...document.querySelectorAll('${byId('app-msg-metrics')}')].map(({ textContent }) => textContent)`,
    )
  // Two entries, both with the name: the finished answer and the stopped one.
  await expect.poll(metrics).toEqual([expect.stringContaining(name), expect.stringContaining(name)])

  // From here nobody answers at the address, and the next prompt has to fail before the picker is
  // looked at.
  await model.close()
  await page.click(byId('app-input'))
  await page.type('Still there?')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-error'))
  await page.click(byId('app-model-trigger'))
  await page.waitFor(row, 'Offline')
  // The name has to outlast the server that told it.
  await page.waitFor(row, name)
})
