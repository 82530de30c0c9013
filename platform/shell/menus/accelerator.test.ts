/*
 * Checks that shortcut texts are parsed and written out in each system's notation, and that
 * incomplete or unknown ones give null.
 */
import { expect, test } from 'vitest'
import { describeKeys, parseAccelerator } from './accelerator.ts'

test.each([
  ['CmdOrCtrl+Shift+N', 'Ctrl+Shift+N', '⇧⌘N'],
  ['CommandOrControl+Shift+Space', 'Ctrl+Shift+Space', '⇧⌘Space'],
  ["CmdOrCtrl+'", "Ctrl+'", "⌘'"],
  ['CmdOrCtrl+Plus', 'Ctrl++', '⌘+'],
  ['Alt+Up', 'Alt+Up', '⌥Up'],
  ['F11', 'F11', 'F11'],
])('%s reads as %s, and as %s on a Mac', (text, elsewhere, mac) => {
  expect(describeKeys(parseAccelerator(text, false)!, false)).toBe(elsewhere)
  expect(describeKeys(parseAccelerator(text, true)!, true)).toBe(mac)
})

// `Ctrl+` splits into `Ctrl` and an empty key name; `Hyper` is missing from the modifiers.
test.each(['', 'Ctrl+', 'Hyper+N'])('"%s" is no accelerator', (text) => {
  expect(parseAccelerator(text, false)).toBeNull()
})
