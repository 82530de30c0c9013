/*
 * Checks the panes that show a model at work and the state of an adapter, using the keyboard and
 * mouse as a person would. A scripted model peer stands behind the chat, and two promises hold its
 * answer back, so that each phase lasts until the test has seen it. Both tests share one window
 * and one home folder, and the second adds its files to the model folder that the setup makes.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Driver, driver, type LaunchedApp } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { writeModelFile } from '#test/peers/model-file.ts'
import { launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

/**
 * Gates in the peer's answer: nothing is said before begins resolves, and the rest is held after
 * the first word until ends resolves.
 */
const begins = Promise.withResolvers<void>()
const ends = Promise.withResolvers<void>()

let model: ChatModelPeer
let app: LaunchedApp
let chat: ShellWindow
let person: Driver
beforeAll(async () => {
  model = await startChatModelPeer({
    answers: [[{ until: begins.promise }, 'Slowly', { until: ends.promise }, ' but surely.']],
  })
  // The program wants the root of the server, so the /v1 at the end of the peer's address is cut
  // off.
  app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  chat = await app.firstWindow()
  await chat.page.run('document.title') // however long the first page takes
  person = driver(chat.page)
  await writeModelFile(path.join(app.home, '.vantrel/models/qwen4-35b-a3b'))
  await person.waitFor(byId('app-input'))
})
afterAll(async () => {
  await app.close()
  await model.close()
})

test('a person watches the model at work, beside the chat and in a window of its own', async () => {
  await person.click(byId('app-input'))
  await person.type('Go on')
  // Enter is pressed once the submit button is enabled, so the prompt is not sent before the page
  // can take it.
  await person.waitFor(`${byId('app-submit')}:enabled`)
  await person.press('Enter')
  await person.press('Control+Shift+I')
  // The first gate is still shut, so the model can't have left this phase before it is looked for.
  await person.waitFor(byId('app-qwen4-viz-status'), 'Reading')
  begins.resolve()
  await person.waitFor(byId('app-qwen4-viz-status'), 'Writing')
  // A view that only the menu has, and back.
  await person.click(byId('app-qwen4-viz-more'))
  // Home goes to the first entry of the open menu and Enter chooses it.
  await person.press('Home')
  await person.press('Enter')
  await person.waitFor(byId('app-qwen4-viz-inspector'), 'Memory')
  await person.click(byId('tab-overview'))
  await person.waitFor(`${byId('app-qwen4-viz-pane')}[data-focus="overview"]`)
  await person.click(byId('tab-moe_256'))
  await person.waitFor(byId('app-qwen4-viz-inspector'), '2 tokens out')

  // Listens before the menu is used, as the new window could otherwise be created before anybody
  // waits for it.
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await person.click(byId('app-qwen4-viz-more'))
  // End and then ArrowUp lands on the last entry but one, which opens the window.
  await person.press('End')
  await person.press('ArrowUp')
  await person.press('Enter')
  const popout = driver((await opened).page)
  // The second gate is still shut, so a window opened in mid-answer must pick up the running
  // phase.
  await popout.waitFor(byId('app-qwen4-viz-popout-shell'), 'Writing')
  await popout.waitFor(byId('app-qwen4-viz-inspector'), 'Each token uses 8 of 256 experts')
  // The view has moved: the chat no longer has its pane once the window shows it.
  expect(await chat.page.run(`document.querySelector('${byId('app-right-pane')}')`)).toBeNull()
  // Lets the answer finish, after which the new window has to follow the model to its idle state.
  ends.resolve()
  await popout.waitFor(byId('app-qwen4-viz-status'), 'Idle')
})

test('an adapter that nobody has is an example, and one that nobody has measured is refused', async () => {
  const status = byId('app-surgery-status')
  await person.click(byId('app-input'))
  await person.type('/surgery')
  await person.press('Enter')
  await person.waitFor(status, 'Example')

  const folder = path.join(app.home, '.vantrel/models/qwen4-35b-a3b/quorlix-surgical-lora')
  // Not recursive, so it relies on the model folder that beforeAll has made.
  await mkdir(folder)
  // The content is no adapter at all. It is enough for the pane to find a file, and for the digest
  // check to refuse it.
  await writeFile(path.join(folder, 'adapter_model.safetensors'), 'anything')
  // Both in one frame would leave the pane as it is.
  await person.press('Control+Shift+U')
  // Waits until the pane is really gone, so that the second press opens it anew and it looks at
  // the folder again.
  await expect.poll(() => chat.page.run(`document.querySelector('${status}')`)).toBeNull()
  await person.press('Control+Shift+U')
  await person.waitFor(status, 'Unverified')
  await person.click(byId('app-surgery-hotswap-btn'))
  await person.waitFor(byId('app-surgery-status-note'), 'Refused surgical LoRA (adapter_digest_pin_mismatch)')
})
