/*
 * Checks how prompts and answers move through conversations: one turn, a prompt into a running
 * turn, two chats at once, and a turn that goes on through a reload and in a second window. The
 * model peer stops in the middle of some answers until a test lets it go on, which makes "while it
 * runs" a fixed state and not a race. The tests share one program and its chats, and their prompts
 * use up the answers in order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`
const thread = byId('app-thread')

let model: ChatModelPeer
let app: LaunchedApp
let page: Driver
/**
 * One gate per held answer, numbered as in the list below: "One,", "A long", "Else" and "Half,".
 */
const goOn = Array.from({ length: 4 }, () => Promise.withResolvers<void>())
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [
      ['Hello ', '**there**.'],
      ['One, ', { until: goOn[0]!.promise }, 'two.'],
      ['Three.'],
      ['A long ', { until: goOn[1]!.promise }, 'story.'],
      ['Else', { until: goOn[2]!.promise }, 'where.'],
      ['Half, ', { until: goOn[3]!.promise }, 'whole.'],
      ['That is all.'],
    ],
  })
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  const window = await app.firstWindow()
  // However long the first page takes.
  await window.page.run('document.title')
  page = driver(window.page)
})
afterAll(async () => {
  await app.close()
  await model.close()
})

/**
 * Works with and without a running turn, since either of the two send buttons may be the one on
 * the page. Returns once the prompt is in the thread.
 */
async function say(text: string) {
  await page.click(byId('app-input'))
  await page.type(text)
  await page.waitFor(`:is(${byId('app-submit')}, ${byId('composer-send-running')}):enabled`)
  await page.press('Enter')
  await page.waitFor(thread, text)
}

test('a prompt is answered', async () => {
  await say('Begin')
  await page.waitFor(`${byId('app-reply')} strong`, 'there')
})

test('a prompt goes into the running turn', async () => {
  await say('Count')
  // The turn has surely begun by now, so the next prompt must join it instead of starting its own.
  await page.waitFor(thread, 'One,')
  await say('Go on')
  goOn[0]!.resolve()
  await page.waitFor(thread, 'Three.')
  // The third request is the first one after "Go on", and must end with it.
  expect((await model.request(3)).body.messages.at(-1).content).toBe('Go on')
})

test('two conversations go on side by side, whichever is shown', async () => {
  // The row of the chat that isn't shown, unique while there are two. Its values have no quotes,
  // so that it fits into the quoted script below.
  const other = '[data-testid^=app-sidebar-conv-][data-testid$=-hit]:not([aria-current])'
  await say('Tell me something')
  await page.waitFor(thread, 'A long')
  await page.click(byId('app-new-chat'))
  // Until the new chat is there, the prompt could still land in the old one.
  await page.waitFor('h1', 'New chat')
  await say('And here?')
  await page.waitFor(thread, 'Else')
  await page.click(other)
  await page.waitFor(thread, 'A long')
  // The hidden chat is let go first, so its answer ends while the other is on the page.
  goOn[2]!.resolve()
  goOn[1]!.resolve()
  await page.waitFor(thread, 'A long story.')
  const text = await page.text(thread)
  // Seven phrases, each once: a switch of chats neither loses nor repeats a turn.
  expect(text.match(/Begin|Hello there|Count|Go on|Three|Tell me something|A long story/g)).toHaveLength(7)
  expect(text).not.toContain('Else')

  // Not by the pointer: the chats change places when an answer ends.
  const { page: shown } = await app.firstWindow()
  await shown.run(`document.querySelector('${other}').focus()`)
  await page.press('Enter')
  await page.waitFor(thread, 'Elsewhere.')
  expect((await page.text(thread)).match(/And here|Elsewhere|story/g)).toEqual(['And here', 'Elsewhere'])
  await page.click(other)
  await page.waitFor(thread, 'A long story.')
})

test('a turn outlives a reload with all that was typed, and shows in every window', async () => {
  await say('Finish it')
  await page.waitFor(thread, 'Half,')
  await page.type('And then?')
  await page.press('Control+Enter')
  await page.waitFor(byId('queued-run-item'), 'And then?')
  await page.type('Half a thought')
  const { page: shown } = await app.firstWindow()
  // Listens before the reload begins, or the event could pass unheard.
  const reloaded = new Promise<void>((resolve) => shown.on('load-finished', resolve))
  shown.reload()
  await reloaded
  await page.waitFor(thread, 'Half,')
  await page.waitFor(byId('app-input'), 'Half a thought')

  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await shown.run('VantrelDesktop.window.openNewWindow()')
  const other = driver((await opened).page)
  await other.waitFor(thread, 'Half,')
  // Let go only when both windows show the first half, so both must receive the rest live.
  goOn[3]!.resolve()
  for (const window of [page, other]) {
    await window.waitFor(thread, 'Half, whole.')
    expect((await window.text(thread)).match(/Finish it|Half/g)).toEqual(['Finish it', 'Half'])
  }
  // The answer to the queued "And then?", which was sent by itself when the turn had ended.
  await page.waitFor(thread, 'That is all.')
})
