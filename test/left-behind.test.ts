/*
 * Has an agent start a command that outlives its own tool call, then closes the window and expects
 * to be asked first.
 */
import { onTestFinished, test } from 'vitest'
import { driver } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { startChatModelPeer } from '#test/peers/chat-model.ts'
import { launchProgram } from './program.ts'

test('closing the window asks before it ends what a command has left running', async () => {
  // The ampersand lets the shell return at once while the sleep goes on. The tool is not told of a
  // background job, unlike with its background option.
  const training = { call: 'shell', input: { command: 'sleep 600 &' } }
  const model = await startChatModelPeer({ answers: [[training], ['It learns.']] })
  const app = await launchProgram({ env: { VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') } })
  onTestFinished(async () => {
    await app.close()
    await model.close()
  })
  const window = await app.firstWindow()
  const person = driver(window.page)
  await person.click('[data-testid="app-input"]')
  await person.type('Train the model.')
  await person.press('Enter')
  await person.click('[data-testid="permission-once"]')
  await person.waitFor('[data-testid="app-thread"]', 'It learns.')

  // Listens before the close, which brings the question's window.
  const question = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  window.close()
  await driver((await question).page).waitFor('body', 'A command still runs in the background')
})
