/*
 * Checks the limits of a pane's width and the events that dragging and arrow keys emit. Nothing
 * applies the emitted widths here, so the pane stays 345 px wide.
 */
import { expect, test } from 'vitest'
import { AttachRightPaneResize, clampRightPaneWidth, type PaneResized } from './pane-resize.ts'

// In a window of 400 px, 60 % is 240, so the minimum of 340 wins; a window of 0 leaves just the
// 900 limit.
test.each([
  [120, 1500, 340],
  [2000, 1000, 600],
  [500, 400, 340],
  [2000, 2000, 900],
  [2000, 0, 900],
  [Number.NaN, 2000, 460],
])('a pane of %d px in a window of %d px becomes %d px wide', (width, windowWidth, expected) => {
  expect(clampRightPaneWidth(width, windowWidth)).toBe(expected)
})

test('the edge is dragged with the pointer and moved with keys', () => {
  document.body.innerHTML = '<aside style="width: 345px"><div></div></aside>'
  const handle = document.querySelector('div')!
  const pane = document.querySelector('aside')!
  const heard: PaneResized[] = []
  const port = AttachRightPaneResize.attach(handle, {}, (event) => heard.push(event))
  const point = (type: string, clientX: number, button = 0) =>
    handle.dispatchEvent(new PointerEvent(type, { clientX, button, pointerType: 'mouse', bubbles: true }))

  point('pointerdown', 200, 2)
  expect(pane.dataset.resizing).toBeUndefined()
  point('pointerdown', 200)
  expect(pane.dataset.resizing).toBe('true')
  point('pointermove', 250)
  point('pointerup', 250)
  point('pointermove', 300)
  handle.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }))
  // Dragging right by 50 gives 345 - 50 = 295, the key 345 - 24 = 321; both are raised to 340. The
  // move after the release goes unheard.
  expect(heard).toEqual([
    { widthPx: 340, commit: false },
    { widthPx: 340, commit: true },
    { widthPx: 340, commit: true },
  ])
  point('pointerdown', 200)
  port?.detach?.()
  expect(pane.dataset.resizing).toBeUndefined()
})
