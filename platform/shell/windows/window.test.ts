/*
 * Drives real windows of one launched app on a display of its own, and compares what the shell
 * says of them with what the desktop tools and the pages say. The app and the display are shared
 * by the tests, so each test has to leave no window behind. Wishes count at once in the shell
 * while the desktop follows later, which is why nearly every check here polls.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type Display, driver, type LaunchedApp, launchApp, startDisplay } from '../testing.ts'
import type { ShellWindow } from '../types.ts'

let display: Display
let app: LaunchedApp
beforeAll(async () => {
  display = await startDisplay()
  const script = join(import.meta.dirname, '../testing/empty-program.ts')
  app = await launchApp({ script, headless: false, env: { DISPLAY: display.name } })
  app.schemes.handle(
    'vantrel',
    () => new Response('<!doctype html><title>Page</title>', { headers: { 'content-type': 'text/html' } }),
  )
})
afterEach(async () => {
  for (const window of app.windows.all()) window.close()
  // `close` only asks the browser; a window leaves the list when its page has gone. Without the
  // wait the next test would find it in lists such as that of the focused windows.
  await vi.waitUntil(() => app.windows.all().length === 0)
})
afterAll(async () => {
  await app.close()
  display.close()
})

function open(place: { x?: number; y?: number; width?: number; height?: number }): ShellWindow {
  // The minimum width matters only where a test asks for less, as with 300 further down.
  const window = app.windows.create({ title: 'Test', width: 700, height: 500, minWidth: 400, ...place })
  window.page.load('vantrel://app/')
  return window
}

test('a further window stands in its place from the first moment', async () => {
  // An answer from the script shows that the first page is there, so that it can open the next
  // window.
  await open({ x: 50, y: 50 }).page.run('1')
  const ask = (tool: string, ...args: string[]) =>
    execFileSync(tool, ['-display', display.name, ...args], { encoding: 'utf8' })
  const windows = () => ask('xprop', '-root', '_NET_CLIENT_LIST').match(/0x\w+/g) ?? []
  const [first] = await vi.waitUntil(() => windows().length > 0 && windows())
  const window = open({ x: 300, y: 200 })
  // Asked every millisecond, to catch the window as it appears: a size that is put right only
  // later would slip past a slower look.
  const found = await vi.waitUntil(() => windows().find((id) => id !== first), { interval: 1 })
  expect(ask('xwininfo', '-id', found)).toMatch(/Width: 700\n.*Height: 500\n/)
  expect(await window.page.run('document.title')).toBe('Page')
  // The empty page that the window opened with must leave nothing to go back to.
  expect(window.page.canGoBack()).toBe(false)
})

test('what is larger than the display is fitted to it', async () => {
  const window = open({ width: 3000, height: 2000 })
  await window.page.run('1')
  const { width, height } = app.screens.all()[0]!.workArea
  // Both sizes are cut to the work area, so the margin for centring is 0 and the window starts at
  // its corner.
  expect(window.bounds()).toEqual({ x: 0, y: 0, width, height })
})

test.each(['quick', 'busy'])('a window keeps its place through every state on a %s desktop', async (desktop) => {
  const window = open({ x: 100, y: 80 })
  const place = { x: 100, y: 80, width: 640, height: 480 }
  const size = () => window.page.run('[innerWidth, innerHeight]')
  // Waits until the shell has the expected state and the page's inner size equals the window's
  // bounds. Only the fields named in `expected` are compared. A minimised window is measured by
  // its own bounds instead of its page.
  const becomes = (expected: object) =>
    vi.waitFor(
      async () => {
        const { x, y, width, height } = window.bounds()
        const shown = window.isMinimized() ? [width, height] : await size()
        expect({ place: window.normalBounds(), max: window.isMaximized(), full: window.isFullScreen() }).toMatchObject(
          expected,
        )
        expect({ x, y, shown }).toMatchObject({ shown: [width, height] })
      },
      { interval: 50 },
    )

  await becomes({ place: { ...place, width: 700, height: 500 } })
  // Slowed only now, so that the opening isn't affected.
  if (desktop === 'busy') onTestFinished(display.slowDown())
  window.setContentSize(640, 480)
  await becomes({ place })
  window.maximize()
  await becomes({ place, max: true })
  // From maximised the way leads through the normal state, yet the normal bounds must stay those
  // from before.
  window.setFullScreen(true)
  await becomes({ place, full: true })
  window.setFullScreen(false)
  await becomes({ place, max: true, full: false })
  window.minimize()
  // `isMinimized` is true as soon as it is wished for; the empty picture shows that the desktop
  // has really done it.
  await vi.waitFor(async () => expect(await window.page.capture()).toHaveLength(0))
  window.restore()
  await becomes({ place, max: true })
  window.setBounds({ x: 50, width: 300 })
  // What isn't given comes from the normal bounds: y 80 and height 480. The width is max(300, 400)
  // = 400, and new bounds also end the maximised state.
  await becomes({ place: { x: 50, y: 80, width: 400, height: 480 }, max: false })
})

test('what opens when the last window has closed comes, though the browser ends then', async () => {
  const last = open({})
  await last.page.run('1')
  const next = new Promise<ShellWindow>((resolve) => {
    const stop = app.app.on('all-windows-closed', () => {
      // Taken off first, or closing the window of this very test would open yet another.
      stop()
      resolve(open({ x: 50, y: 50 }))
    })
  })
  last.close()
  expect(await (await next).page.run('document.title')).toBe('Page')
})

test('one window has the focus, and the last one to open gets it', async () => {
  const one = open({ x: 50, y: 50 })
  // Each window hears of its own part: for a moment both or none may have the focus.
  const has = (...focused: boolean[]) =>
    vi.waitFor(() => expect(app.windows.all().map((window) => window.isFocused())).toEqual(focused))
  await has(true)
  open({ x: 300, y: 200 })
  await has(false, true)
  one.focus()
  await has(true, false)
  expect(app.windows.focused()).toBe(one)
})

test('a dialog of our own comes to the front again, and who asked last gets the focus after it', async () => {
  const [one, two] = [open({ x: 50, y: 50 }), open({ x: 300, y: 200 })]
  await Promise.all([one.page.run('1'), two.page.run('1')])
  // `created` is emitted while the window is being made, so the listener has to be there before
  // the dialog is asked for.
  const createsDialog = new Promise<ShellWindow>((resolve) => app.windows.on('created', resolve))
  vi.stubEnv('PATH', '') // so the desktop has no tool
  const answer = app.dialogs.open(one, { title: 'Choose', folder: true })
  vi.unstubAllEnvs()
  const dialog = await createsDialog
  const hasFocus = (window: ShellWindow) => vi.waitFor(() => expect(app.windows.focused()).toBe(window))
  await hasFocus(dialog)
  two.focus()
  await hasFocus(two)
  app.dialogs.bringForward(one, answer)
  await hasFocus(dialog)
  // By now `two` has reported its loss of focus, so the spy hears only of a focus that comes back
  // to it, however briefly, when the dialog closes.
  const passesBy = vi.fn()
  two.on('focus', passesBy)
  await driver(dialog.page)
    .press('Escape')
    .catch(() => {}) // its window closes at once
  expect(await answer).toEqual([])
  await vi.waitFor(() => expect(dialog.isDestroyed()).toBe(true))
  await hasFocus(one)
  expect(passesBy).not.toHaveBeenCalled()
})
