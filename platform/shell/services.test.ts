/*
 * Drives the shell's services in one launched app through a driver's clicks and key presses, and
 * checks what comes back in the page, in the dialogs and on disk. The tests share one window and
 * its page: the hook after a test resets the field and the list of keys, while menus and listeners
 * stay in place. A dialog is found as a window other than the shared one, so a test has to end its
 * dialogs before the next test looks for its own. Effects reach the browser with a delay, so they
 * are mostly polled for.
 */
import { mkdirSync, promises, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { type Driver, driver, type LaunchedApp, launchApp } from './testing.ts'
import type { ShellWindow } from './types.ts'

let app: LaunchedApp
let window: ShellWindow
let user: Driver

/**
 * The page claims the key b through preventDefault, so a menu item on Ctrl+B must stay quiet. The
 * listener looks up keys by name at each press, which lets a test or hook replace the array.
 */
const page = `<textarea id="field">one two</textarea>
  <script>
    window.keys = []
    addEventListener('keydown', (event) => {
      if (event.key) keys.push(event.key) // editing commands arrive as keys without a name
      if (event.key === 'b') event.preventDefault()
    })
  </script>`

beforeAll(async () => {
  app = await launchApp({ script: join(import.meta.dirname, 'testing/empty-program.ts') })
  app.schemes.handle('vantrel', () => new Response(page, { headers: { 'content-type': 'text/html' } }))
  window = app.windows.create({ title: 'Test', width: 800, height: 600 })
  window.page.load('vantrel://app/')
  user = driver(window.page)
  // Puts the focus into the field, where the key presses of the first tests go.
  await user.click('#field')
})
afterEach(async () => {
  await window.page.run(`field.value = 'one two'; keys = []`)
})
afterAll(() => app.close())

/** Waits for a dialog that shows the text. */
async function findDialog(text: string): Promise<ShellWindow> {
  // The search gives undefined until another window exists, and that keeps the wait going.
  const dialog = await vi.waitUntil(() => app.windows.all().findLast((other) => other !== window))
  await driver(dialog.page).waitFor('body', text)
  return dialog
}

/** Presses the button that ends the dialog; its window may be gone before the click is over. */
async function answerDialog(text: string, button: string): Promise<void> {
  const dialog = await findDialog(text)
  const click = driver(dialog.page).click(button)
  // Dropping the error hides no missed click: the dialog would stay open and the wait below would
  // time out.
  await click.catch(() => {})
  await vi.waitUntil(() => dialog.isDestroyed())
}

test('keys of the menu and registered ones work unless the page uses them itself', async () => {
  const pressed: string[] = []
  const item = (label: string, accelerator: string) => ({ label, accelerator, click: () => pressed.push(label) })
  app.menus.setApplicationMenu([{ label: 'File', submenu: [item('New', 'CmdOrCtrl+N'), item('Bar', 'CmdOrCtrl+B')] }])
  expect(app.shortcuts.register('CommandOrControl+Shift+Space', () => pressed.push('palette'))).toBe(true)
  // A modifier that is not known is refused by the return value, not by an exception.
  expect(app.shortcuts.register('Hyper+X', () => {})).toBe(false)
  // The shortcut may not work in the page right after registering, so the keys are pressed again
  // at each poll. The callback can therefore run more than once, and only its presence is checked.
  await vi.waitUntil(async () => {
    await user.press('Control+Shift+ ')
    return pressed.includes('palette')
  })
  // Pressed before Ctrl+N, so that by the time New arrives Bar has had its chance, and its absence
  // means something.
  await user.press('Control+b')
  await user.press('Control+n')
  await vi.waitUntil(() => pressed.includes('New'))
  expect(pressed).not.toContain('Bar')
})

test('Ctrl+Shift+C copies, as in terminals', async () => {
  await window.page.run(`addEventListener('copy', () => { window.copied = String(getSelection()) }); field.select()`)
  await user.press('Control+Shift+C')
  await vi.waitUntil(() => window.page.run(`window.copied === 'one two'`))
})

test('a menu is used by keyboard, unseen by the page, and acts on the field that had the focus', async () => {
  const chosen = vi.fn()
  window.page.on('context-menu', (place) => {
    const own = { label: 'Own', click: chosen }
    app.menus.popup(window, [{ role: 'selectAll' }, { type: 'separator' }, { role: 'cut' }, own], place)
  })
  // Opens the menu and picks an item by a letter: s for select all, c for cut, o for the own item.
  const choose = async (letter: string) => {
    await user.click('#field', { button: 'right' })
    // The menu is out of reach for scripts, but it takes the focus.
    await vi.waitUntil(() => window.page.run(`document.activeElement.id !== 'field'`))
    // If the menu listened to events made by scripts, End and Enter would choose the last item,
    // Own. The page's listener does record them.
    await window.page.run(`for (const key of ['End', 'Enter']) dispatchEvent(new KeyboardEvent('keydown', { key }))`)
    await user.press(letter)
    await user.press('Enter')
  }
  await choose('s')
  await vi.waitUntil(() => window.page.run('field.selectionEnd - field.selectionStart === 7'))
  expect(chosen).not.toHaveBeenCalled()
  // Cut empties the field only because the text selected by the first choice is still selected, so
  // the order of the choices matters.
  await choose('c')
  await vi.waitUntil(() => window.page.run(`field.value === ''`))
  await choose('o')
  await vi.waitUntil(() => chosen.mock.calls.length === 1)
  // Three menus with two scripted keys each make six entries; the letters and the real Enter must
  // be missing.
  expect(await window.page.run('keys')).toEqual(Array(3).fill(['End', 'Enter']).flat()) // its own ones alone
})

test('a question is answered by a button, and by closing its window', async () => {
  const question = {
    kind: 'warning' as const,
    title: 'Switch Folder',
    message: 'Switch to this folder?',
    buttons: ['Cancel', 'Switch'],
    defaultId: 0,
    cancelId: 0,
  }
  const answered = app.dialogs.message(window, question)
  await answerDialog('Switch to this folder?', 'button:last-child')
  // The last button is Switch, at index 1 of the list.
  expect(await answered).toBe(1)

  const closed = app.dialogs.message(window, question)
  const dialog = await findDialog('Switch to this folder?')
  // Takes the first font of the page's set, so a dialog without any font fails here, as does one
  // whose font could not be loaded.
  expect(await dialog.page.run('document.fonts.ready.then(([font]) => font.status)')).toBe('loaded')
  dialog.close()
  // Closing the window counts as the button at cancelId.
  expect(await closed).toBe(0)
})

test('files are chosen by walking through folders, and are replaced only on demand', async () => {
  const folder = join(app.home, 'projects')
  mkdirSync(join(folder, 'site'), { recursive: true })
  for (const name of ['site/index.html', 'site/notes.json']) writeFileSync(join(folder, name), '')
  const filters = [{ name: 'JSON', extensions: ['json'] }]

  const opened = app.dialogs.open(window, { title: 'Open', defaultPath: folder, filters })
  const chooser = driver((await findDialog('site/')).page)
  await chooser.press('s')
  await chooser.press('Enter')
  await chooser.waitFor('#entries', 'notes.json')
  expect(await chooser.text('#entries')).not.toContain('index.html')
  await chooser.press('ArrowDown')
  await answerDialog('notes.json', '#confirm')
  const notes = join(folder, 'site/notes.json')
  expect(await opened).toEqual([notes])

  // The folder site holds two files and no folders, so a chooser for folders has nothing to list.
  const empty = app.dialogs.open(window, { title: 'Choose', defaultPath: join(folder, 'site'), folder: true })
  const inside = driver((await findDialog('No folders in here')).page)
  await inside.click('#path')
  await inside.press('End')
  // The newline acts as Enter. The path now ends in sitex, which does not exist, so the dialog
  // stays open with a problem until Backspace restores it.
  await inside.type('x\n')
  await inside.waitFor('#problem', `There is no folder ${join(folder, 'sitex')}`)
  await inside.press('Backspace')
  await inside.press('Enter').catch(() => {}) // the window closes at once
  expect(await empty).toEqual([join(folder, 'site')])

  const saved = app.dialogs.save(window, { title: 'Save', defaultPath: notes })
  await answerDialog('index.html', '#confirm')
  // The file exists already, so a second dialog asks before the path is given back.
  await answerDialog('Replace', 'button:last-child')
  expect(await saved).toBe(notes)
})

test('a folder that answers late takes nothing from those who type already', async () => {
  const [late, other] = ['late', 'other'].map((name) => join(app.home, name)) as [string, string]
  for (const folder of [late, other]) mkdirSync(join(folder, 'inner'), { recursive: true })
  // Kept before the spy takes its place, or the mock would call itself.
  const { stat } = promises
  let answering = Promise.withResolvers<void>()
  const looks = vi.spyOn(promises, 'stat').mockImplementation(async (place, options) => {
    if (place === late) await answering.promise
    return stat(place, options)
  })
  // Named imports of built-in modules keep the old function until they are synchronised, so this
  // is needed after mocking and again after restoring.
  syncBuiltinESMExports()
  onTestFinished(() => {
    looks.mockRestore()
    syncBuiltinESMExports()
  })

  const opened = app.dialogs.open(window, { title: 'Choose', defaultPath: late, folder: true })
  const chooser = driver((await findDialog('Open')).page)
  await chooser.click('#confirm') // there is nothing to choose yet
  await chooser.click('#path')
  await chooser.type(`${other}\n`)
  await chooser.waitFor('#entries', 'inner/')
  answering.resolve()
  // The overtaken listing has gone on by now, so the answer below shows that it did not replace
  // the folder typed meanwhile.
  await vi.waitUntil(() => looks.mock.calls.some(([place]) => place === join(late, 'inner')))
  await answerDialog('inner/', '#confirm')
  expect(await opened).toEqual([other])

  // The mock reads this variable at each call, so a new promise holds back the next dialog as
  // well.
  answering = Promise.withResolvers()
  const saved = app.dialogs.save(window, { title: 'Save', defaultPath: late })
  const naming = driver((await findDialog('Save')).page)
  await naming.click('#name')
  await naming.press('End')
  // The name reads late at first. With r typed before the folder answers and .txt after it, it
  // becomes later.txt inside the folder late.
  await naming.type('r')
  answering.resolve()
  await naming.waitFor('#entries', 'inner/')
  await naming.type('.txt')
  await answerDialog('inner/', '#confirm')
  expect(await saved).toBe(join(late, 'later.txt'))
})

test('texts reach the clipboard, and a fixed theme reaches pages', async () => {
  await user.click('#field')
  await window.page.run('field.select()')
  app.clipboard.writeText('from outside')
  // The text may reach the clipboard later than the first paste, so pasting is repeated, and the
  // field may hold it several times.
  await vi.waitUntil(async () => {
    window.page.edit('paste')
    return window.page.run(`field.value.includes('from outside')`)
  })
  const changed = vi.fn()
  app.theme.on('changed', changed)
  // Whatever the theme was at first, one of the two values differs from it, so a change must be
  // reported.
  for (const source of ['dark', 'light'] as const) {
    app.theme.source = source
    expect(app.theme.shouldUseDarkColors).toBe(source === 'dark')
    await vi.waitUntil(() => window.page.run(`matchMedia('(prefers-color-scheme: ${source})').matches`))
  }
  expect(changed).toHaveBeenCalled()
})
