/*
 * Types into the composer of a launched program and checks, by the thread and by the requests the
 * model received, what is sent, queued or kept as a draft. Both tests share one program and one
 * list of model answers, and the second needs the chat that the first leaves behind. Held answers
 * keep a turn running for as long as a test needs to queue something behind it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
/**
 * The first gate holds the count, the second the story.
 */
const [goOn, tellOn] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
beforeAll(async () => {
  const story = ['A long ', { until: tellOn.promise }, 'story.']
  // The order is that of the prompts: the count, its edited follow-up, the story and the two
  // prompts queued behind it.
  const answers = [['One, ', { until: goOn.promise }, 'two.'], ['Later.'], story, ['The first.'], ['The second.']]
  model = await startChatModelPeer({ answers })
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
  // The refused prompt is still in the input and goes with one Backspace for each of its 13
  // characters. Anything left would be sent along with the next word.
  for (const _ of '/claude do it') await page.press('Backspace')
  await page.type('Count')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-thread'), 'One,')

  await page.type('Then this')
  await page.press('Control+Enter')
  await page.waitFor(byId('queued-run-item'), 'Then this')
  // Takes the queued prompt back into the input. Enter then puts the edited text back in the
  // queue, as the next wait checks.
  await page.press('Alt+ArrowUp')
  await page.waitFor(byId('composer-editing-queued-banner'))
  await page.type(' and that')
  await page.press('Enter')
  await page.waitFor(byId('queued-run-item'), 'Then this and that')
  // The turn may end only now. Sooner, the follow-up could have gone out unedited.
  goOn.resolve()
  await page.waitFor(byId('app-thread'), 'Later.')
  // Requests count from one here: the first was the count, the second is the follow-up.
  expect((await model.request(2)).body.messages.at(-1).content).toBe('Then this and that')
})

test('what is written stays in its chat when the window is closed, and what waits goes out from another', async () => {
  const first = await app.firstWindow()
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await first.page.run('VantrelDesktop.window.openNewWindow()')
  const second = (await opened).page
  const other = driver(second)
  await other.waitFor(byId('app-thread'), 'Later.')

  // Never sent. It belongs to the chat that began with Count, and the end of the test looks for it
  // there.
  await page.type('Half a thought')
  await page.click(byId('app-new-chat'))
  await page.waitFor('h1', 'New chat')
  await page.type('Tell me a story')
  await page.waitFor(`${byId('app-submit')}:enabled`)
  await page.press('Enter')
  await page.waitFor(byId('app-thread'), 'A long')
  for (const words of ['Another', 'And one more']) {
    await page.type(words)
    await page.press('Control+Enter')
    await page.waitFor(`${byId('app-composer-bar')}:has(${byId('queued-run-item')})`, words)
  }
  // What was written last is stored a moment later. Nobody closes a window as fast as a test.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  first.close()
  await expect.poll(() => app.windows.all().length).toBe(1)
  // Its locks go a moment later.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  // The remaining window shows neither of the two chats when the story ends, so the queue has to
  // move without its chat being open.
  await other.click(byId('app-new-chat'))
  await other.waitFor('h1', 'New chat')
  tellOn.resolve()
  // The count, its follow-up, the story and Another were the first four requests.
  expect((await model.request(5)).body.messages.at(-1).content).toBe('And one more')

  // The title is put between single quotes in the page's code, so it must hold none itself. If no
  // row has the title, the click throws.
  const open = (title: string) =>
    second.run(`[...document.querySelectorAll('[data-testid^=app-sidebar-conv-][data-testid$=-hit]')]
      .find((row) => row.innerText.includes('${title}')).click()`)
  await open('Tell me')
  await other.waitFor(byId('app-thread'), 'The second.')
  // The full stop after story matters: the prompt holds the word without one and would otherwise
  // be counted too. Five matches are the story's end, two prompts and two answers.
  expect((await other.text(byId('app-thread'))).match(/story\.|Another|The first|And one|The second/g)).toHaveLength(5)
  await open('Count')
  await other.waitFor(byId('app-input'), 'Half a thought')
})
