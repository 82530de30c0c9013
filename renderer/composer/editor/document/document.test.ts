/*
 * Checks documents against the prompts they stand for: a table of documents is written out and
 * places in each prompt are traced back, plain text makes the round trip, and chips of four types
 * are read as text. The small builders make bare JSON; nothing is a node until `doc` hands the
 * whole to the schema, which fills in the attributes left out.
 */
import { Node } from 'prosemirror-model'
import { expect, test } from 'vitest'
import { chipTextForm } from './chips.ts'
import { docFromPlainText, isDocEmpty } from './plain-text.ts'
import { ComposerSchema } from './schema.ts'
import { positionAt, serializeComposerDoc } from './serialize.ts'

const text = (text: string, ...marks: string[]) => ({ type: 'text', text, marks: marks.map((type) => ({ type })) })
const block = (type: string, content: object[] = [], attrs = {}) => ({ type, attrs, content })
const paragraph = (...content: object[]) => block('paragraph', content)
const item = (...content: object[]) => block('listItem', content)
const chip = { type: 'mentionChip', attrs: { id: 'c', label: 'notes.md' } }
const doc = (...content: object[]) => Node.fromJSON(ComposerSchema, { type: 'doc', content })

test.each<[string, ...object[]]>([
  ['', paragraph()],
  ['\n', paragraph(), paragraph()],
  ['See @notes.md now', paragraph(text('See '), chip, text(' now'))],
  [
    '***both*** `code` ~~gone~~',
    paragraph(text('both', 'bold', 'italic'), text(' '), text('code', 'code'), text(' '), text('gone', 'strike')),
  ],
  ['## Plan\nGo', block('heading', [text('Plan')], { level: 2 }), paragraph(text('Go'))],
  ['```ts\nlet a\n\n```', block('codeBlock', [text('let a\n')], { language: 'ts' }), paragraph()],
  [
    'Do:\n\n3. one\n   more\n   * deep\n4. two\n\nEnd',
    paragraph(text('Do:')),
    block(
      'orderedList',
      [
        item(paragraph(text('one')), paragraph(text('more')), block('bulletList', [item(paragraph(text('deep')))])),
        item(paragraph(text('two'))),
      ],
      { order: 3 },
    ),
    paragraph(text('End')),
  ],
])('a document is written as %j', (prompt, ...content) => {
  const written = doc(...content)
  // Building from JSON doesn't hold the content against the schema. Without this, a row could pass
  // with a document that the schema forbids.
  written.check()
  expect(serializeComposerDoc(written)).toBe(prompt)
  // Every word is found again at its place.
  for (const { 0: word, index } of prompt.matchAll(/(?<![@`])\b[a-z]{3,}\b/gi)) {
    if (word === 'notes') continue
    expect(written.textBetween(positionAt(written, index), positionAt(written, index + word.length))).toBe(word)
  }
})

test('a plain text comes back as it was', () => {
  // The stars must come back as typed, for plain text isn't read as markdown. The break at the end
  // makes an empty last paragraph, which is kept because a paragraph stands before it.
  const lines = 'One\r\n\n  two *three*\n'
  expect(serializeComposerDoc(docFromPlainText(lines))).toBe('One\n\n  two *three*\n')
  expect([isDocEmpty(docFromPlainText('\n')), isDocEmpty(doc(paragraph(chip)))]).toEqual([true, false])
})

test.each([
  ['mentionChip', { label: '#42' }, '#42'],
  ['mentionChip', { label: 'x', renderedText: '@session:abc' }, '@session:abc'],
  ['skillChip', { skillId: 'review' }, '/review'],
  ['toolChip', { toolDisplayName: 'Search', connectorName: 'Docs' }, 'Docs: Search'],
  ['contextChip', { label: 'page' }, '@page'],
])('a %s %j reads %s', (type, attrs, form) => {
  expect(chipTextForm(ComposerSchema.node(type, attrs))).toBe(form)
})
