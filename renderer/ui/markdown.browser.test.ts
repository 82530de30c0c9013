/*
 * Measures where the drawn text of list items begins, for lists that mix English and Hebrew.
 */
import { expect, test } from 'vitest'
import './markdown.css'

test('a short item in another script stays in line with the others of its list', () => {
  const item = (text: string) => `<li>${text}</li><li><p>${text}</p></li>`
  // With `dir="auto"` the first item's letters decide the direction of the whole list, so the
  // first list runs from the left and the second from the right.
  const lists = ['One', 'שלום'].map((first) => `<ul dir="auto"><li>${first}</li>${item('One')}${item('שלום')}</ul>`)
  document.body.innerHTML = `<div class="vx-markdown" style="width: 400px">${lists.join('')}</div>`
  const edges = (list: Element, edge: 'left' | 'right') =>
    [...list.querySelectorAll('li')].map((element) => {
      const text = document.createRange()
      // The range measures the text itself; the item's box would have the same edges however its
      // text is aligned.
      text.selectNodeContents(element.querySelector('p') ?? element)
      return Math.round(text.getBoundingClientRect()[edge])
    })
  const [english, hebrew] = document.querySelectorAll('ul')
  expect(new Set(edges(english!, 'left')).size).toBe(1)
  expect(new Set(edges(hebrew!, 'right')).size).toBe(1)
})
