/*
 * Checks in a real browser how text areas get their height, since it comes from measured text. The
 * first tests draw a Textarea on a stage and compare pixels or rows, the one about scrolling calls
 * the measurement itself, and the last takes the small readers one by one.
 */
import { expect, test, vi } from 'vitest'
import { play, Stage, show } from '#platform/page/stage.fixture.tsx'
import { Textarea } from '../controls/textarea.tsx'
import '../kit.css'
import { autosizeSignature, autosizeTextarea, readLineHeight, readRowsAttribute } from './autosize.ts'

/**
 * Padding and borders add 18 pixels to rows of 20 each.
 */
const box = 'box-sizing:border-box;line-height:20px;padding:8px;border:1px solid;width:200px;font-size:10px'

// 78 is three rows and the 18 around them, 178 is eight. Nine lines would need 198, so they
// scroll.
test.each([
  ['few lines', 1, '', 78, 'hidden'],
  ['as many as fit', 8, '', 178, 'hidden'],
  ['more', 9, '', 178, 'auto'],
  ['more than the style sheet allows', 8, 'max-height:120px', 120, 'auto'],
  ['a style sheet that wants it larger', 1, 'min-height:100px', 100, 'hidden'],
])('the height of a text area with %s', (_, lines, style, height, overflow) => {
  const value = Array(lines).fill('x').join('\n')
  const { element } = show(Stage, {
    draw: () => <Textarea value={value} autoResize attrs={{ style: `${box};${style}` }} />,
  })
  const area = element.querySelector('textarea')!
  expect([area.offsetHeight, area.style.overflowY]).toEqual([height, overflow])
})

test('it also follows texts that the program sets, and its width', async () => {
  const { element, send } = show(Stage, {
    draw: (value) => <Textarea value={value} rows={1} maxRows={20} autoResize attrs={{ style: box }} />,
  })
  const area = element.querySelector('textarea')!
  // Turns the height back into rows: 78 gives 3.
  const rows = () => (area.offsetHeight - 18) / 20
  send(play('some words '.repeat(20)))
  await vi.waitFor(() => expect(rows()).toBeGreaterThan(3))
  const before = rows()
  area.style.width = '100px'
  // A new width is measured only in a later frame, hence the wait.
  await vi.waitFor(() => expect(rows()).toBeGreaterThan(before))
  send(play(''))
  await vi.waitFor(() => expect(rows()).toBe(1))
})

test('a page that is scrolled to its end stays there while somebody types', () => {
  const value = Array(20).fill('x').join('\n')
  const { element } = show(Stage, {
    draw: () => (
      <div style="height:100px;overflow:auto">
        <Textarea value={value} maxRows={20} autoResize attrs={{ style: box }} />
      </div>
    ),
  })
  const page = element.querySelector('div')!
  // Twenty rows are 418 pixels in a page of 100, so this is close to the end. If the page got
  // shorter during the measurement, the browser would move it up.
  page.scrollTop = 300
  autosizeTextarea(element.querySelector('textarea')!)
  expect(page.scrollTop).toBe(300)
})

test('what the measurement reads', () => {
  expect(autosizeSignature('abc')).toBe('3:7aigaz')
  const lineHeight = (lineHeight: string, fontSize: string) => readLineHeight({ lineHeight, fontSize }).toFixed(1)
  // Without a height in pixels it is 1.45 times the font size: 20.3 for 14, and 23.2 for the 16
  // that stands in for a missing size.
  expect([lineHeight('18px', ''), lineHeight('normal', '14px'), lineHeight('', '')]).toEqual(['18.0', '20.3', '23.2'])
  const area = document.createElement('textarea')
  const rows = (text: string) => {
    area.setAttribute('data-rows', text)
    return readRowsAttribute(area, 'data-rows')
  }
  expect([rows('4.9'), rows('0'), rows('-2'), rows('word'), rows('')]).toEqual([4, 0, 0, 0, 0])
})
