/*
 * Derives titles from a system message without text and a user message made of parts, covering
 * wrapped prompts, markup, secrets and length.
 */
import { expect, test } from 'vitest'
import { deriveLocalChatTitle } from './chat-title.ts'

// The long case keeps 57 characters, eleven times five and two more, so that it has 60 with its
// dots.
test.each([
  ['Fix the tests', 'Fix the tests'],
  ['<system-reminder>Be kind.</system-reminder>\n\n## The  parser fails\nIt says…', 'The parser fails'],
  ['Name this chat.\n<message>- why?</message>', 'why?'],
  ['Original request: Add a button\n\nRecent conversation: …', 'Add a button'],
  ['Current title: Parser\nOriginal request: Add a button', ''],
  ['word '.repeat(20), `${'word '.repeat(11)}wo...`],
  ['My password is hunter2, log in', 'My password is … log in'],
  ['Use password: hunter2 and sk-proj-abcdefgh', 'Use password: … and [REDACTED]'],
  [' ', 'Local Chat'],
])('%j is called %j', (text, title) => {
  expect(
    deriveLocalChatTitle([
      { role: 'system', content: '' },
      { role: 'user', content: [{ type: 'text', text }] },
    ]),
  ).toBe(title)
})
