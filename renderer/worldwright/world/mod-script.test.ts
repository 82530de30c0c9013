/*
 * Checks validateModScript against a table of sources, expected errors and expected hooks; ok must
 * be true exactly when no error is expected.
 */
import { expect, it } from 'vitest'
import { validateModScript } from './mod-script.ts'

// Each "é" takes two bytes in UTF-8, so 32,768 of them exactly fill the limit, and one "!" more
// exceeds it.
it.each([
  ['function onTick() {}\nhooks.onChatTrigger  = run', [], ['onChatTrigger', 'onTick']],
  ['onTick(1); reimport(2)', [], []],
  ['  \n', ['Mod script source must not be empty'], []],
  ['// import ("x")', ['Dynamic import() is disallowed in mod scripts'], []],
  ['a.__proto__ = b', ['Prototype mutation (__proto__) is disallowed in mod scripts'], []],
  ['é'.repeat(32_768), [], []],
  [`${'é'.repeat(32_768)}!`, ['Mod script exceeds 65536 byte limit (65537 bytes)'], []],
])('looks through the script %.30j', (source, errors, detectedHooks) => {
  expect(validateModScript(source)).toMatchObject({ ok: errors.length === 0, errors, detectedHooks })
})
