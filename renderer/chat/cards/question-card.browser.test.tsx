/*
 * Draws the question card in a real browser and checks what needs layout and styles: where words
 * stand, and which element carries the star of a required field. `placeOf` measures single words
 * for the first test; the second reads computed styles.
 */
import { expect, test } from 'vitest'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { QuestionCard } from './question-card.tsx'

/** Where a word stands in a text. */
function placeOf(element: Element, word: string): DOMRect {
  // Goes through the text nodes in document order and takes the first hit. A word split over two
  // nodes isn't found.
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    const start = text.textContent!.indexOf(word)
    if (start < 0) continue
    // A range measures the word alone, where the element's box would cover the whole text.
    const range = document.createRange()
    range.setStart(text, start)
    range.setEnd(text, start + word.length)
    return range.getBoundingClientRect()
  }
  throw new Error(`"${word}" isn't shown.`)
}

test('questions, options and notes keep their lines, and names the order of an Arabic sentence', () => {
  const options = [{ value: 'c', label: 'احذف c.txt، ثم d.txt', description: 'يحذف e.txt، ثم f.txt' }]
  const { element } = show(QuestionCard, {
    questionId: 'q',
    sessionId: 's',
    title: 'Plan',
    fields: [
      { key: 'a', type: 'string', title: '1. Read\n2. Write', options },
      {
        key: 'b',
        type: 'multiselect',
        title: 'هل أحذف a.txt، ثم b.txt؟',
        options: [{ value: 'g', label: 'احذف g.txt، ثم h.txt' }],
      },
    ],
  })
  expect(placeOf(element, 'Write').top).toBeGreaterThan(placeOf(element, 'Read').top)
  // Each pair is split into its two letters. Read from right to left, the name that comes first
  // stands further right, so its `left` is the larger.
  for (const [first, second] of ['ab', 'cd', 'ef', 'gh']) {
    expect(placeOf(element, `${first}.txt`).left, first).toBeGreaterThan(placeOf(element, `${second}.txt`).left)
  }
})

test('a question is drawn, with the star of a required answer behind its words, not in its code', () => {
  const { element } = show(QuestionCard, {
    questionId: 'q',
    sessionId: 's',
    title: 'Plan',
    fields: [
      { key: 'a', type: 'string', required: true, title: 'May I change `total.ts`?' },
      { key: 'b', type: 'string', required: true, title: 'Is this right?\n\n```ts\nsum(1)\n```' },
    ],
  })
  const [first, second] = element.querySelectorAll('.vx-question-label')
  expect(first!.textContent).toBe('May I change total.ts?')
  // The star is generated by the stylesheet, so it is missing from `textContent` and has to be
  // read from the pseudo-element of the label's last child.
  expect(getComputedStyle(first!.lastElementChild!, '::after').content).toBe('"\u00a0*"')
  expect(second!.querySelector('pre')!.textContent).toBe('sum(1)')
  // This label ends in a code block, and no element inside it may carry the star.
  for (const part of second!.querySelectorAll('*')) expect(getComputedStyle(part, '::after').content).toBe('none')
})
