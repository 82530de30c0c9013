import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Display, type LaunchedApp, launchApp, startDisplay } from '../testing.ts'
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
afterAll(async () => {
  await app.close()
  display.close()
})

function open(place: { x: number; y: number }): ShellWindow {
  const window = app.windows.create({ title: 'Test', width: 700, height: 500, minWidth: 400, ...place })
  window.page.load('vantrel://app/')
  return window
}

test('a window keeps its place through every state', async () => {
  const window = open({ x: 100, y: 80 })
  const place = { x: 100, y: 80, width: 640, height: 480 }
  const size = () => window.page.run('[innerWidth, innerHeight]')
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
  window.setContentSize(640, 480)
  await becomes({ place })
  window.maximize()
  await becomes({ place, max: true })
  window.setFullScreen(true)
  await becomes({ place, full: true })
  window.setFullScreen(false)
  await becomes({ place, max: true, full: false })
  window.minimize()
  await vi.waitFor(async () => expect(await window.page.capture()).toHaveLength(0))
  window.restore()
  await becomes({ place, max: true })
  window.setBounds({ x: 50, width: 300 })
  await becomes({ place: { x: 50, y: 80, width: 400, height: 480 }, max: false })
  window.close()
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
