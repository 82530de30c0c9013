import { expect, test } from 'vitest'
import { closestValue, percentOf, steppedValue } from './scale.ts'

const percent = { min: 0, max: 100, step: 1 }

test('a value lies on the grid, also at the upper end', () => {
  const threes = { min: 0, max: 10, step: 3 }
  expect([-1, 4, 5, 10].map((value) => closestValue(value, threes))).toEqual([0, 3, 6, 9])
  expect(percentOf(9, threes)).toBe(90)
  expect(closestValue(0.34, { min: 0.1, max: 0.4, step: 0.1 })).toBe(0.3)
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
  expect(steppedValue(value, distance, scale)).toBe(next)
})
