/*
 * Drives the desktop's real dialogs through `findDialogTool`, with `xdotool` pressing the keys
 * that a user would. The setup starts a display and builds the `env` that the dialogs and
 * `xdotool` share, so that both meet on the same screen. On other systems than Linux no display
 * starts and the test is skipped.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runTool } from '../desktop/tool.ts'
import { type Display, startDisplay } from '../testing.ts'
import { findDialogTool } from './tools.ts'

const isLinux = process.platform === 'linux'
const folder = mkdtempSync(join(tmpdir(), 'vantrel-dialogs-'))
let display: Display
let env: NodeJS.ProcessEnv

beforeAll(async () => {
  if (!isLinux) return
  display = await startDisplay()
  const session = { DISPLAY: display.name, WAYLAND_DISPLAY: '', DBUS_SESSION_BUS_ADDRESS: 'disabled:' }
  // The session's values come after `process.env` and so replace the inherited ones; otherwise the
  // dialogs could open on the desktop of whoever runs the tests.
  env = { ...process.env, ...session, HOME: folder }
})
afterAll(() => {
  display?.close()
  rmSync(folder, { recursive: true })
})

/** Presses keys in the dialog with this title until it has ended; a slow one misses the first. */
async function answer<T>(dialog: Promise<T>, title: string, ...keys: string[]): Promise<T> {
  let isOpen = true
  void dialog.then(() => {
    isOpen = false
  })
  while (isOpen) {
    await runTool('xdotool', ['search', '--name', title, 'windowfocus', 'key', ...keys], env)
    await sleep(300)
  }
  return dialog
}

test.runIf(isLinux)('the desktop asks cautiously and gives paths as they are', async () => {
  const ending = new AbortController()
  const tool = findDialogTool(env, ending.signal)!
  const question = {
    kind: 'warning' as const,
    title: 'Switch Folder',
    message: 'Switch to <b>this</b> folder?',
    buttons: ['Cancel', 'Switch'],
    defaultId: 0,
    cancelId: 0,
  }
  expect(await answer(tool.ask(question)!, 'Switch Folder', 'Return')).toBe(0)
  expect(await answer(tool.ask(question)!, 'Switch Folder', 'Tab', 'Return')).toBe(1)

  const hidden = tool.ask(question)!
  tool.bringForward() // it closes and opens anew, which is no answer
  expect(await answer(hidden, 'Switch Folder', 'Tab', 'Return')).toBe(1)

  // Two spaces, a `|` and `$HOME` would come back changed if a shell read the path or the output
  // were split at `|`.
  const file = join(folder, 'two  words | $HOME.json')
  writeFileSync(file, '')
  const chosen = tool.chooseFiles({ title: 'Open', defaultPath: file })
  expect(await answer(chosen, 'Open', 'Return')).toEqual([file])

  // Nobody presses a key here, so only the abort can end the dialog.
  const unanswered = tool.chooseFiles({ title: 'Late' })
  ending.abort()
  expect(await unanswered).toEqual([])
})
