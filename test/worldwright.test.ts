/*
 * Plays the game in the running program: once through its windows, joining a server, and once
 * across a killed process, to see that the world was kept. The first test uses a driver that
 * clicks and types. The second starts the program twice on one home folder and reaches the page by
 * scripts alone.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { driver } from '#platform/shell/testing.ts'
import type { ShellWindow } from '#platform/shell/types.ts'
import { startGameServer } from '#test/peers/game-server.ts'
import { launchProgram, startProgram } from './program.ts'

test('the account menu opens the game, which joins a server by its address', async () => {
  const server = await startGameServer()
  const app = await launchProgram()
  // Registered before the first step that can fail, so both are closed whatever happens, the app
  // before the server that it talks to.
  onTestFinished(async () => {
    await app.close()
    await server.close()
  })
  const person = driver((await app.firstWindow()).page)
  // Listens before the click, or the window could be created before anyone waits for it.
  const opened = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  await person.click('[data-testid="app-account-menu-trigger"]')
  await person.click('[data-testid="account-menu-item-worldwright"]')
  const { page } = await opened
  const player = driver(page)
  await player.waitFor('.ww-name', 'Offline')
  await player.press('4')
  await player.press('e')
  await player.waitFor('.ww-toast', 'Explorer placed beacon')

  // Reads the first stored world through the host object of the page. The result is JSON text, of
  // which only `snapshot` is posted to the server.
  const worldText = `(async ({ storage }) => storage.readWorld((await storage.listWorldIds())[0]))(__VANTREL_WORLDWRIGHT_HOST__)`
  const { snapshot } = JSON.parse(await page.run<string>(worldText))
  const shared = await fetch(`${server.url}/api/worlds`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ snapshot }),
  })
  expect(shared.ok).toBe(true)
  await player.click('[aria-label="Worlds"]')
  await player.click('[aria-label="Invite or LAN IP"]')
  // `host` is the name and port without scheme or path, as a person would enter it.
  await player.type(new URL(server.url).host)
  await player.press('Enter')
  await player.waitFor('.ww-name', '1 online')
})

test('what was built is still there after a crash', async () => {
  const home = await mkdtemp(path.join(tmpdir(), 'vantrel-worlds-'))
  // Removing the folder is tried again up to five times, as files may still be busy just after the
  // program ends.
  onTestFinished(() => rm(home, { recursive: true, maxRetries: 5 }))
  const start = async () => {
    const running = await startProgram(home)
    // Only the first window can be asked from here.
    await running.run(`void (location.href = '/worldwright/index.html')`)
    await vi.waitFor(async () => expect(await running.run(`document.querySelector('.ww-hud') !== null`)).toBe(true))
    return running
  }
  // Yields script text, not an action. The closing semicolon lets several presses stand one after
  // another in the loop below.
  const press = (key: string) => `dispatchEvent(new KeyboardEvent('keydown', { key: '${key}' }));`

  const first = await start()
  // Ten rounds, so ten pieces are placed, and the history is held to that number after the
  // restart.
  await first.run(`void (() => { for (let piece = 0; piece < 10; piece++) { ${press('e')} ${press('x')} } })()`)
  // Leaves a second for the pieces to be stored before the process is killed.
  await new Promise((resolve) => setTimeout(resolve, 1000))
  await first.kill()

  const second = await start()
  await second.run(`void document.querySelector('[aria-label="History"]').click()`)
  // Each attempt clicks again and reads the drawer afresh. With no match yet, `match` gives null
  // and the expectation throws, which leads to another try. Exactly ten means that nothing was
  // lost or stored twice.
  await vi.waitFor(async () => {
    await second.run(`void document.querySelector('.ww-drawer .ww-btn').click()`) // the whole world's
    const history = await second.run<string>(`document.querySelector('.ww-drawer').innerText`)
    expect(history.match(/placed hab wall/g)).toHaveLength(10)
  })
  expect(await second.quit()).toBe(0)
})
