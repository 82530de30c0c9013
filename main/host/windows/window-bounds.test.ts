/*
 * Checks the size of a first window and how a saved place is fitted to the displays, one of which
 * lies left of the main one, at negative x.
 */
import { expect, test } from 'vitest'
import { computeWindowBounds } from './window-bounds.ts'

const display = (x: number, width: number, height: number) => ({
  workArea: { x, y: 0, width, height },
  primary: x === 0,
})
const screens = [display(-1280, 1280, 1024), display(0, 1920, 1080)]
const saved = { x: 100, y: 50, width: 1000, height: 700, isMaximized: true }

test('the first window fits the display', () => {
  // 80 % of 1920 is 1536, held to 1440, and 84 % of 1080 is 907.2, rounded to 907.
  expect(computeWindowBounds(null, screens)).toEqual({ width: 1440, height: 907, isMaximized: false })
  expect(computeWindowBounds(null, [display(0, 1024, 700)])).toMatchObject({ width: 960, height: 680 })
  // Full HD at 200 %, below a panel.
  const small = [display(0, 960, 510)]
  // The least height of 680 gives way to the 510 that there are.
  expect(computeWindowBounds(null, small)).toMatchObject({ width: 960, height: 510 })
  expect(computeWindowBounds(saved, small)).toMatchObject({ width: 960, height: 510 })
})

// At x = -1300 the window starts 20 outside the left display, yet enough of it shows to keep the
// place.
test.each([
  ['where it was', {}, {}],
  ['on the other display', { x: -1300 }, {}],
  ['in the middle when that display has gone', { x: 2500 }, { x: undefined, y: undefined }],
  ['no larger than the display', { width: 3000 }, { width: 1920 }],
  ['large enough to work in', { width: 500, height: 300 }, { width: 720, height: 520 }],
])('a window comes back %s', (_, last, now) => {
  expect(computeWindowBounds({ ...saved, ...last }, screens)).toEqual({ ...saved, ...last, ...now })
})
