/*
 * Drives the update logic of `HintTiles` message by message, without a view or a clock: the end of
 * a wait is simply the message `HintDue`.
 */
import { expect, test } from 'vitest'
import { update } from '#platform/page/testing.ts'
import { HintTiles } from './hint-tiles.tsx'

type Step =
  `Pointer${'Entered' | 'Left'}` | `Press${'Started' | 'Ended'}` | ('Focused' | 'Blurred' | 'HintDue' | 'Clicked')

/** Returns which hint shows after each step, and which tile was selected. */
function tiles() {
  // The items can stay empty, since the update functions work on ids alone.
  const props = { label: 'Places', items: [] }
  let model = HintTiles.definition.init(props)
  return (_tag: Step, id = 'a') => {
    const next = update(HintTiles, model, { _tag, id }, props)
    model = next.model
    // Of all that an update asks for, only an event counts here; waits and cancellations are
    // passed over.
    return next.asked.some((request) => 'event' in request) ? `selected ${id}` : model.openId
  }
}

test('one hint shows at a time: under the pointer, else where the keyboard is', () => {
  const step = tiles()
  expect([step('PointerEntered'), step('HintDue')]).toEqual([null, 'a'])
  expect([step('Focused', 'b'), step('PointerLeft'), step('Blurred', 'b')]).toEqual(['b', 'b', null])
  // A wait that ends after the pointer has left must not open anything.
  expect([step('PointerEntered'), step('PointerLeft'), step('HintDue')]).toEqual([null, null, null])
})

test('a finger that stays asks for the hint, and does not select', () => {
  const step = tiles()
  // The click after a long press is swallowed, so the hint stays open instead of a selection being
  // made.
  expect([step('PressStarted'), step('HintDue'), step('PressEnded'), step('Clicked')]).toEqual([null, 'a', 'a', 'a'])
  expect([step('PressStarted'), step('PressEnded'), step('Clicked')]).toEqual([null, null, 'selected a'])
})
