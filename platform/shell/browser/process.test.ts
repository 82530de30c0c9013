/*
 * Runs Browser against small scripts that play the installed browser, each named by
 * VX_BROWSER_PATH. Some answer commands over the same two pipes that a real one gets, others write
 * down what they were given or complain, and then end. Each test starts such a program and looks
 * at the error, the version, the profile or the environment that results. One temporary folder
 * holds the scripts and also serves as user data, so the tests share files and give their programs
 * different names.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Switches } from './flags.ts'
import { Browser } from './process.ts'

const folder = mkdtempSync(join(tmpdir(), 'vantrel-browser-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** A browser that gives the same answer to every command, as soon as the file is there. */
function writeBrowser(name: string, answer: object, awaited = folder): string {
  const program = join(folder, name)
  // Descriptors 3 and 4 are the pipes that Browser opens for commands and answers. Each message
  // ends with a NUL, so splitting "a\0b\0" leaves an empty last piece, which slice drops. Unless
  // another file is awaited, the folder itself is, and that exists already.
  const source = `#!${process.execPath}
  const { createReadStream, existsSync, writeSync } = require('node:fs')
  createReadStream('', { fd: 3 }).on('data', async (commands) => {
    while (!existsSync(${JSON.stringify(awaited)})) await new Promise((done) => setTimeout(done, 10))
    for (const command of String(commands).split('\\0').slice(0, -1)) {
      const { id, method } = JSON.parse(command)
      if (method === 'Browser.close') process.exit()
      writeSync(4, JSON.stringify({ id, ...${JSON.stringify(answer)} }) + '\\0')
    }
  })`
  writeFileSync(program, source, { mode: 0o755 })
  return program
}

/**
 * An error as answer makes the version request fail while the process still runs, which Browser
 * takes for a program that is too old.
 */
const old = writeBrowser('old-browser', { error: { code: -32601, message: "This wasn't found" } })

/**
 * The environment is copied here, so a later change to the one passed in doesn't reach this
 * browser. As prepare resolves at once, only the answer about the version decides when it is
 * ready.
 */
function browserAt(program: string, env: NodeJS.ProcessEnv = process.env, switches: Switches = new Map()) {
  const prepare = () => Promise.resolve()
  return new Browser({ env: { ...env, VX_BROWSER_PATH: program }, userData: () => folder, switches, prepare })
}

test.for([
  ['none', 'No browser was found.'],
  ['/bin/false', '/bin/false ends as soon as it is started.'],
  [old, `${old} seems to be too old: update it (Browser.getVersion: This wasn't found).`],
] as const)('the browser %s is refused with what helps', async ([program, problem]) => {
  await expect(browserAt(program).start()).rejects.toThrow(`${problem} Windows are shown with Chromium`)
})

test('a browser that tells why it ends is no missing one', async () => {
  const program = join(folder, 'blind-browser')
  // The line about dbus must be passed over, though it comes first: lacking a message bus keeps no
  // browser from starting. The text after the bracket in the second line becomes the reason.
  const script = `#!/bin/sh
  echo '[1:9:1231/132252.5:ERROR:dbus/bus.cc:405] Failed to connect to the bus' >&2
  echo '[1:1:1231/132252.6:ERROR:ui/ozone_platform_x11.cc:257] Missing X server or $DISPLAY' >&2
  exit 1`
  writeFileSync(program, script, { mode: 0o755 })
  // The $ at the end of the pattern proves that no advice to install a browser follows.
  await expect(browserAt(program).start()).rejects.toThrow(/ends as .* It says: Missing X server or \$DISPLAY$/)
})

test('the browser offers to keep no passwords, and its other settings stay', async () => {
  const browser = browserAt(writeBrowser('discreet-browser', { result: { product: 'Discreet/1.0' } }))
  const file = join(folder, 'browser/Default/Preferences')
  const settings = () => JSON.parse(readFileSync(file, 'utf8'))
  // Without the close, a second start would return the first promise and leave the preferences
  // unread.
  const start = async () => {
    await browser.start()
    await browser.close()
  }
  await start()
  expect(settings()).toMatchObject({ credentials_enable_service: false })
  writeFileSync(file, JSON.stringify({ credentials_enable_service: true, profile: { name: 'Ada' } }))
  await start()
  expect(settings()).toEqual({ credentials_enable_service: false, profile: { name: 'Ada' } })
})

test('who calls the windows while they look for a screen that is gone gets them', async () => {
  const goneScreen = join(folder, 'gone')
  // Ends with 1 when DISPLAY equals the content of the file. Otherwise exec puts the browser in
  // the shell's place, so that signals and the exit belong to the process that answers.
  const script = `[ "$DISPLAY" != "$(cat '${goneScreen}')" ] || exit 1
  exec '${writeBrowser('any-browser', { result: { product: 'Any/1.0' } })}'`
  const program = join(folder, 'x11-browser')
  writeFileSync(program, `#!/bin/sh\n${script}`, { mode: 0o755 })
  writeFileSync(goneScreen, '')
  const env = { ...process.env, VX_BROWSER_PATH: program, DISPLAY: ':1' }
  // Takes the env object itself, unlike browserAt, because the test changes DISPLAY during a
  // start.
  const browser = new Browser({ env, userData: () => folder, switches: new Map(), prepare: () => Promise.resolve() })
  await browser.start()
  await browser.close()
  writeFileSync(goneScreen, ':1')
  const started = browser.start()
  // start() has already launched the program with ':1' when it returns, so this change comes
  // during the failing attempt. Browser then finds another address than it began with and tries
  // again on ':3', instead of going back to the remembered ':1'.
  env.DISPLAY = ':3'
  await started
  expect(env.DISPLAY).toBe(':3')
  await browser.close()
})

const [x, wayland] = [{ DISPLAY: ':0' }, { WAYLAND_DISPLAY: 'wayland-0' }]
test.for<[NodeJS.ProcessEnv, Record<string, string>, string[]]>([
  [wayland, {}, ['--ozone-platform=wayland']],
  [{ ...x, ...wayland, XDG_SESSION_TYPE: 'wayland' }, {}, ['--ozone-platform=wayland']],
  [{ ...x, ...wayland }, {}, []],
  [{ ...x, XDG_SESSION_TYPE: 'wayland' }, {}, []],
  [wayland, { 'ozone-platform': 'x11' }, ['--ozone-platform=x11']],
  [wayland, { headless: 'new' }, []],
])('on the screen %j, with the switches %j, the browser is told %j', async ([env, switches, told]) => {
  const program = join(folder, 'curious-browser')
  // Writes one argument per line and fails, so the rejected start is expected and the file is what
  // counts.
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" > '${program}.arguments'; exit 1`, { mode: 0o755 })
  await expect(browserAt(program, env, new Map(Object.entries(switches))).start()).rejects.toThrow('ends as soon as')
  const given = readFileSync(`${program}.arguments`, 'utf8').split('\n')
  expect(given.filter((argument) => argument.startsWith('--ozone'))).toEqual(told)
})

test('on a busy machine a browser has a minute to answer', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const awaited = join(folder, 'ready')
  const browser = browserAt(writeBrowser('slow-browser', { result: { product: 'Slow/1.0' } }, awaited))
  const started = browser.start()
  // Only this process has fake timers. The script polls for its file in real time, and one second
  // of the limit remains when the file appears.
  vi.advanceTimersByTime(59_000)
  writeFileSync(awaited, '')
  await started
  expect(browser.version).toBe('1.0')
  const closed = browser.close()
  // This passes the three seconds that close() grants, so the browser may be killed before it
  // leaves by itself. Either way its exit resolves the promise.
  vi.advanceTimersByTime(59_000)
  await closed

  rmSync(awaited)
  // The expectation is attached before the clock moves, so that the rejection finds a handler. The
  // limit is already set by then, and 60,000 ms reach it exactly.
  const silent = expect(browserAt(join(folder, 'slow-browser')).start()).rejects.toThrow('runs but does not answer')
  vi.advanceTimersByTime(60_000)
  await silent
})

test('a browser that has been uninstalled meanwhile opens no window, and that is all', async () => {
  const program = writeBrowser('lost-browser', { result: { product: 'Lost/1.0' } })
  const browser = browserAt(program)
  await browser.start()
  rmSync(program)
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => complaint.mockRestore())
  browser.openWindow('about:blank')
  // A failed spawn is reported by a later event, not by openWindow itself, hence the waiting.
  await vi.waitFor(() => expect(complaint).toHaveBeenCalled())
})
