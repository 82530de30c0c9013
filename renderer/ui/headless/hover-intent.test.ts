/*
 * Checks the geometry that tells whether a pointer is heading for a submenu and which way one
 * trigger lies from another.
 */
import { expect, test } from 'vitest'
import { activationDirection, inSafeTriangle } from './hover-intent.ts'

const rect = (left: number, top: number, width = 100, height = 100) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
})

test('a pointer on its way to a submenu may leave the trigger', () => {
  const submenu = rect(200, 100)
  const exit = { x: 180, y: 110 }
  const onItsWay = (x: number, y: number) => inSafeTriangle({ x, y }, exit, submenu)
  expect([onItsWay(190, 140), onItsWay(250, 150), onItsWay(200, 200)]).toEqual([true, true, true])
  // Above the triangle; behind its tip, which slack puts at x 179; beyond the submenu's far side.
  expect([onItsWay(190, 90), onItsWay(170, 110), onItsWay(301, 150)]).toEqual([false, false, false])
})

test('directions between triggers', () => {
  const from = rect(100, 100)
  const to = [rect(300, 104), rect(100, 0), rect(0, 300), from]
  // The first lies 4 px lower, within the dead zone of 5, so it gets no second word.
  expect(to.map((rect) => activationDirection(from, rect))).toEqual(['right ', ' up', 'left down', ' '])
})
