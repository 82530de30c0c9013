/*
 * Checks the arithmetic of sliders without drawing one: first how values fall on the grid of a
 * scale, then how thumbs behave when they meet. The scales are chosen for their edges, such as a
 * step that doesn't divide the range or a range of no length.
 */
import { expect, test } from 'vitest'
import { closestValue, percentOf, steppedValue } from './scale.ts'
import { dragThumb, movableThumb, withThumbAt } from './thumbs.ts'

const percent = { min: 0, max: 100, step: 1 }

test('a value lies on the grid, also at the upper end', () => {
  const threes = { min: 0, max: 10, step: 3 }
  // Three steps fit into 10, so the grid ends at 9. 5 is 1.67 steps up, which rounds to two and
  // gives 6.
  expect([-1, 4, 5, 10].map((value) => closestValue(value, threes))).toEqual([0, 3, 6, 9])
  expect(percentOf(9, threes)).toBe(90)
  expect(closestValue(0.34, { min: 0.1, max: 0.4, step: 0.1 })).toBe(0.3)
  // 0.3 / 0.1 comes out just below 3; without rounding before `Math.floor`, the upper end would be
  // 0.3.
  expect(closestValue(9, { min: 0.1, max: 0.4, step: 0.1 })).toBe(0.4)
  expect([closestValue(7, { min: 5, max: 5, step: 1 }), percentOf(5, { min: 5, max: 5, step: 1 })]).toEqual([5, 0])
})

test.each([
  [0.2, 0.1, { min: 0, max: 1, step: 0.1 }, 0.3],
  [50, 10, { min: 0, max: 100, step: 25 }, 75],
  [50, -10, { min: 0, max: 100, step: 25 }, 25],
  [100, 1, percent, 100],
  [2e-7, 1e-7, { min: 0, max: 1, step: 1e-7 }, 3e-7],
])('from %d by %d it goes at least one step', (value, distance, scale, next) => {
  // 50 and 10 make 60, which rounds back to 50 on a grid of 25, so a whole step follows. At 100
  // even that leads nowhere.
  expect(steppedValue(value, distance, scale)).toBe(next)
})

test('thumbs push each other, swap places or stop', () => {
  const of = (values: readonly number[], gap = 0) => ({ scale: percent, gap, values })
  const from = (index: number, before: readonly number[]) => ({ index, before })
  const three = [20, 40, 60]
  expect(dragThumb(of(three), from(0, three), 70, 'push').values).toEqual([70, 70, 70])
  // Thumbs that were pushed along stay behind when the drag turns back.
  expect(dragThumb(of([70, 70, 70]), from(0, three), 10, 'push').values).toEqual([10, 70, 70])
  // The two lower thumbs need 30 each from 0 on, so the third can't get below 60.
  expect(dragThumb(of(three, 30), from(2, three), 20, 'push').values).toEqual([0, 30, 60])

  const two = [20, 40]
  expect(dragThumb(of(two), from(0, two), 50, 'swap')).toEqual({ index: 1, values: [40, 50] })
  expect(dragThumb(of([40, 50]), from(1, two), 30, 'swap')).toEqual({ index: 0, values: [30, 40] })
  expect(dragThumb(of(two), from(0, two), 30, 'swap')).toEqual({ index: 0, values: [30, 40] })
  expect(dragThumb(of(two, 5), from(0, two), 50, 'none')).toEqual({ index: 0, values: [35, 40] })

  expect(withThumbAt(of(two, 5), 1, 0)).toEqual([20, 25])
  // The first two are closer than the gap, so there is no answer, although 70 itself would fit.
  expect(withThumbAt(of([20, 22, 60], 5), 2, 70)).toBeNull()
  expect([movableThumb(of([10, 100, 100]), 2), movableThumb(of(two), 1)]).toEqual([1, 1])
})
