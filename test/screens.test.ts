/*
 * Moves one running program between three displays by starting it again with another DISPLAY. The
 * later starts use the home of the first and end by themselves, while the window that follows is
 * looked up in the program that was launched at the beginning. An unanswered permission and a
 * half-written prompt are carried along, and the permission is given on the last display.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, expect, test, vi } from 'vitest'
import { driver, type LaunchedApp, startDisplay } from '#platform/shell/testing.ts'
import { type ChatModelPeer, startChatModelPeer } from '#test/peers/chat-model.ts'
import { builtProgram, launchProgram } from './program.ts'

const byId = (testId: string) => `[data-testid="${testId}"]`

let model: ChatModelPeer
let app: LaunchedApp
afterAll(async () => {
  await app.close()
  await model.close()
})

test('who starts the program at another screen finds its windows there, with what an agent asks', async () => {
  model = await startChatModelPeer({ answers: [[{ call: 'read', input: { path: '/etc/passwd' } }], ['So be it.']] })
  const [office, home, train] = await Promise.all([startDisplay(), startDisplay(), startDisplay()])
  app = await launchProgram({
    headless: false,
    env: { DISPLAY: office.name, VX_QUORLIX_QWEN4_URL: model.url.replace(/\/v1$/, '') },
  })
  /** Gives the first window that is there afterwards. */
  const startFrom = async (DISPLAY: string | undefined) => {
    // An undefined DISPLAY is left out of the child's environment altogether, even if the test
    // process has one.
    const env = { ...process.env, HOME: app.home, DISPLAY }
    // Waits until the second process has ended. After that there may be no window for a moment;
    // reading its page then throws, and vi.waitFor tries again.
    await once(spawn(process.execPath, [builtProgram], { env, stdio: 'inherit' }), 'exit')
    return vi.waitFor(() => driver(app.windows.all()[0]!.page))
  }
  const atOffice = driver((await app.firstWindow()).page)
  await atOffice.click(byId('app-input'))
  await atOffice.type('Look there')
  await atOffice.press('Enter')
  await atOffice.waitFor(byId('app-pending-questions'), '/etc/passwd')
  await atOffice.click(byId('app-input'))
  await atOffice.type('And then')

  const atHome = await startFrom(home.name)
  office.close()
  await atHome.waitFor(byId('app-input'), 'And then')
  await startFrom(undefined) // a timer has no screen
  await atHome.waitFor(byId('app-pending-questions'), '/etc/passwd')
  await startFrom(':9999') // an old terminal knows a screen that is gone
  await atHome.waitFor(byId('app-pending-questions'), '/etc/passwd')

  const [window] = app.windows.all()
  // Listens before the display is closed, as the event could otherwise pass unheard and the test
  // would wait for ever.
  const closed = new Promise<void>((resolve) => window!.on('closed', resolve))
  home.close()
  await closed
  const onTrain = await startFrom(train.name)
  await onTrain.click(byId('permission-once'))
  await onTrain.waitFor(byId('app-thread'), 'So be it.')
  // The tool's result reaches the model in its second request, so the turn begun at the office has
  // gone on.
  expect((await model.request(2)).body.messages.at(-1).content).toContain('root')
  train.close()
})
