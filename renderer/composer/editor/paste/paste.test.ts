/*
 * Checks what happens to pasted text and HTML before they reach the prompt: hidden characters,
 * backticks around code, and the signs of where HTML was copied from.
 */
import { expect, test } from 'vitest'
import { parseEditorPasteMeta, shouldWrapPasteAsInlineCode } from './code-paste.ts'
import { cleanSlackHtml, isSlackHtml, isTabularPaste, isTranscriptHtml } from './pasted-html.ts'
import { sanitizePastedText } from './sanitize-pasted-text.ts'

// Replaced line ends set `normalized` but don't count as removed. A joiner stays behind an emoji
// or a Persian or Hindi letter, but goes behind Latin letters and digits.
test.each([
  ['a\u2028b\u0085c\fd', 'a\nb\nc d', 0, true],
  ['a\u200b\u034fb\u{e0041}\ufeff', 'ab', 4, false],
  ['👩🏽\u200d💻 می\u200cخواهم क्\u200dष', '👩🏽\u200d💻 می\u200cخواهم क्\u200dष', 0, false],
  ['Auf\u200clage 1\u200d2', 'Auflage 12', 2, false],
])('of %j, what nobody sees is left out', (pasted, text, removed, normalized) => {
  expect(sanitizePastedText(pasted)).toEqual({ text, removed, normalized })
})

// Only the first row wraps. The others each bring one reason against it: prose, a `.` right
// before, an open backtick, an otherwise blank line, a line break.
test.each([
  ['call()', 'rust', 'use ', ' here', true],
  ['call()', 'markdown', 'use ', ' here', false],
  ['call()', 'rust', 'a.', ' here', false],
  ['call()', 'rust', 'use `', '` here', false],
  ['call()', 'rust', '', ' ', false],
  ['a\nb', 'rust', 'use ', ' here', false],
])('%j from a file in %s between %j and %j is code in a sentence: %s', (text, mode, before, after, wraps) => {
  const meta = parseEditorPasteMeta(JSON.stringify({ mode }))
  expect(shouldWrapPasteAsInlineCode(text, meta, { before, after, inCode: false })).toBe(wraps)
})

test('pasted HTML tells where it comes from', () => {
  expect(parseEditorPasteMeta('{}')).toBeNull()
  expect([isTabularPaste('<table><tr>', 'a'), isTabularPaste('<p>a\tb</p>', 'a\tb')]).toEqual([true, true])
  // `<ul>` is more than a plain wrapper, so the tab doesn't count; a single blank makes no
  // columns.
  expect([isTabularPaste('<ul><li>a', 'a\tb'), isTabularPaste('', 'a b')]).toEqual([false, false])
  expect(isTranscriptHtml('<div class="x vx-markdown">')).toBe(true)

  const slack =
    '<span class="c-mrkdwn__br" data-stringify-type="paragraph-break"></span><b data-stringify-type="bold">a</b>'
  expect([isSlackHtml(slack), isSlackHtml('<b>a</b>')]).toEqual([true, false])
  expect(cleanSlackHtml(slack)).toBe('<br><b>a</b>')
})
