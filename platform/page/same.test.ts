/*
 * Runs `same` over pairs of values that are easily confused, such as a missing and an undefined
 * field, or a list and an object with the same entries.
 */
import { expect, test } from 'vitest'
import { same } from './same.ts'

const log = () => {}

test.each<[what: string, a: unknown, b: unknown, equal: boolean]>([
  ['nested data', { id: 'a', sizes: [1, { w: 2 }] }, { sizes: [1, { w: 2 }], id: 'a' }, true],
  ['a changed leaf', { sizes: [1, { w: 2 }] }, { sizes: [1, { w: 3 }] }, false],
  ['a field more', { id: 'a' }, { id: 'a', open: true }, false],
  ['a field that is undefined', { id: 'a' }, { id: 'a', open: undefined }, true],
  ['a field named like an inherited one', {}, { constructor: 1 }, false],
  ['a list and its beginning', [1, 2], [1, 2, 3], false],
  ['a list and an object with its entries', [1], { 0: 1 }, false],
  ['not a number', { rate: Number.NaN }, { rate: Number.NaN }, true],
  ['the same function', { log }, { log }, true],
  ['two functions', { log }, { log: () => {} }, false],
  ['two instances', new Date(0), new Date(0), false],
  ['nothing and an empty object', null, {}, false],
])('%s', (_, a, b, equal) => {
  // Asks in both orders, because `same` chooses its branch by the first value: `[1]` against `{ 0:
  // 1 }` is compared as a list, the other way round as a plain object.
  expect([same(a, b), same(b, a)]).toEqual([equal, equal])
})
