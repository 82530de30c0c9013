/*
 * Checks how size and sharpness give way to each other when a pane is very large, very small or
 * zoomed.
 */
import { expect, test } from 'vitest'
import { pictureSize } from './picture-size.ts'

// In the second case ratio 2 gives 3.2 million pixels and 1.75 gives 2.45, both over 2 million;
// 1.5 gives 1.8.
test.each([
  ['as sharp as the screen', [800, 600, 2], [1600, 1200, 2]],
  ['coarser where that would be too many pixels', [1000, 800, 2], [1500, 1200, 1.5]],
  ['one pixel for each of a large pane', [1920, 1200, 2], [1920, 1200, 1]],
  ['not finer in a page that is zoomed out', [800, 600, 0.8], [800, 600, 1]],
  ['enlarged, not stretched, in a window that is larger still', [2560, 1200, 1], [1920, 900, 1]],
  ['never tiny', [100, 100, 1], [240, 220, 1]],
] as const)('%s', (_, [cssWidth, cssHeight, screenRatio], [width, height, dpr]) => {
  expect(pictureSize(cssWidth, cssHeight, screenRatio, 2)).toEqual({ width, height, dpr })
})
