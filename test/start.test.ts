/*
 * Checks how the program starts and what its first page may do. One launched program serves the
 * tests that need a window, so what they leave open in it is seen by the next. The other starts
 * run as separate processes through run, which reports the exit code and the error output.
 */
import { execFile } from 'node:child_process'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { driver, type LaunchedApp } from '#platform/shell/testing.ts'
import { builtProgram, launchProgram } from './program.ts'

const root = path.dirname(import.meta.dirname)

let app: LaunchedApp
beforeAll(async () => {
  app = await launchProgram()
})
afterAll(() => app.close())

test('the program opens its window with the first page', async () => {
  const { page } = await app.firstWindow()
  // Something inside #app means that the page's script has run and not just that the document has
  // loaded.
  await driver(page).waitFor('#app > *')
  expect(page.url).toBe('vantrel://app/index.html')
})

test('coming back to the window closes no menu', async () => {
  const { page } = await app.firstWindow()
  const person = driver(page)
  await person.click('[data-testid="vx-attach-image-btn"]')
  await person.waitFor('[data-testid="vx-attach-menu"]')
  // The event is sent by script, as if the window had lost the focus. void drops the boolean that
  // dispatchEvent returns.
  await page.run(`void dispatchEvent(new Event('blur'))`)
  await person.click('body')
  // The click on the page came while the window counted as left, so the menu must still be open.
  expect(await page.run(`document.querySelector('[data-testid="vx-attach-image-btn"]').ariaExpanded`)).toBe('true')
  await page.run(`void dispatchEvent(new Event('focus'))`)
  await person.press('Escape')
})

test('a page gets the files of the pages and no others', async () => {
  const { page } = await app.firstWindow()
  const status = (address: string) => page.run<number>(`fetch('${address}').then(({ status }) => status)`)
  expect(await status('/index.html')).toBe(200)
  // The slash is encoded because a plain '../' would be resolved by the page's own URL parser and
  // never reach the program.
  expect(await status('/..%2fbridge.js')).toBe(403)
})

test('a second start hands its arguments over and ends', async () => {
  // Listens before the second start, as the event comes while that process is still running.
  const heard = new Promise<string[]>((resolve) => app.app.on('second-instance', resolve))
  expect(await run([builtProgram, 'vantrel://chat/1'])).toEqual({ code: 0, errors: '' })
  expect(await heard).toContain('vantrel://chat/1')
})

test.runIf(process.platform === 'linux')('without a display the start says in one line what helps', async () => {
  const { code, errors } = await run([path.join(root, 'scripts/set-up.mjs'), 'start'], {
    DISPLAY: '',
    WAYLAND_DISPLAY: '',
  })
  expect(code).toBe(1)
  // The dot matches no line break, so the pattern allows a single line and nothing after it.
  expect(errors).toMatch(/^There is no display .*xvfb-run npm start\n$/)
})

function run(args: string[], env: NodeJS.ProcessEnv = {}) {
  return new Promise<{ code: number | null; errors: string }>((resolve) => {
    // A failing exit is an expected result here: the error argument is ignored and the promise
    // resolves with the code, which is null if a signal ended the process.
    const child = execFile(process.execPath, args, { env: { ...process.env, ...env } }, (_, _output, errors) =>
      resolve({ code: child.exitCode, errors }),
    )
  })
}
