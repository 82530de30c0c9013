/*
 * Sends messages to a select and compares the events that each one brings, written as text.
 * Messages to the same `send` build on each other: after a request to open, the later ones find
 * the list open. Berry is disabled and lies between two other options with b, so the tests also
 * show where a disabled option is passed over.
 */
import { expect, test } from 'vitest'
import { obeyed } from '../overlay/obeyed.fixture.ts'
import { Select } from './select.tsx'
import { Msg, type SelectProps } from './shape.ts'

const items = [
  { value: 'bn', label: 'Banana' },
  { value: 'by', label: 'Berry', disabled: true },
  { value: 'be', label: 'Beet' },
  { value: 'ch', label: 'Cherry' },
]
const select = (props: Partial<SelectProps> = {}) => obeyed(Select, { items, ...props })
const mouse = Msg.PressedTrigger({ by: 'mouse' })
const press = (key: string) => Msg.PressedKey({ key })
const trigger = (key: string) => Msg.PressedTriggerKey({ key })

test('on the closed button, typing picks at once', () => {
  const send = select({ value: 'bn' })
  expect([send(trigger('b')), send(trigger('b'))]).toEqual([['Picked be'], []])
  expect(select({ readOnly: true })(trigger('b'))).toEqual([])
})

test('keys begin at what is selected and stop at the ends', () => {
  const picks = (props: Partial<SelectProps>, ...keys: ReadonlyArray<string>) => {
    const send = select(props)
    send(trigger(keys[0]!))
    for (const key of keys.slice(1)) send(press(key))
    return send(press('Enter'))
  }
  const picked = (value: string) => [`Picked ${value}`, 'RequestedClose item-press']
  // The key that opens the list doesn't move the highlight as well: Beet is selected, and Enter
  // picks Beet.
  expect(picks({ value: 'be' }, 'ArrowDown')).toEqual(picked('be'))
  expect(picks({}, 'ArrowDown')).toEqual(picked('bn'))
  // ArrowUp opens at the last option, and ArrowDown has nowhere to go from there.
  expect(picks({}, 'ArrowUp', 'ArrowDown')).toEqual(picked('ch'))
  // A disabled option is highlighted when it is selected, but Enter can't pick it.
  expect(picks({ value: 'by' }, 'ArrowDown')).toEqual([])
  expect(picks({ value: 'by' }, 'ArrowDown', 'c')).toEqual(picked('ch'))
  expect(picks({ readOnly: true }, 'ArrowDown')).toEqual([])
})

test('one press opens it, chooses and closes it, but not by accident', () => {
  const send = select({ value: 'be' })
  const release = (value: string, heldMs: number, moved: number) =>
    send(Msg.ReleasedPress({ release: { value, outside: false, heldMs, moved } }))
  // Beet is selected. Banana fails by one pixel, and for Beet the distance doesn't count, because
  // it isn't another option.
  expect([send(mouse), release('bn', 100, 7), release('be', 100, 50)]).toEqual([
    ['RequestedOpen trigger-press'],
    [],
    [],
  ])
  expect(release('bn', 100, 8)).toEqual(['Picked bn', 'RequestedClose item-press'])
  // After 400 ms no movement is needed.
  expect([send(mouse), release('be', 400, 0)]).toEqual([
    ['RequestedOpen trigger-press'],
    ['Picked be', 'RequestedClose item-press'],
  ])
})

test('a browser that fills in a form knows the value or the label', () => {
  const fill = (text: string, props?: Partial<SelectProps>) => select(props)(Msg.Autofilled({ text }))
  // In turn: a value in other case, a label, a disabled option, one that is selected already, and
  // a text that fits nothing.
  expect([fill('CH'), fill('beet'), fill('Berry'), fill('ch', { value: 'ch' }), fill('x')]).toEqual([
    ['Picked ch'],
    ['Picked be'],
    [],
    [],
    [],
  ])
})

test('of several values, each pick adds or takes one, and the list stays open', () => {
  const send = select({ values: ['ch', 'bn'] })
  // With `values`, typing on the closed button picks nothing.
  expect(send(trigger('b'))).toEqual([])
  expect([send(mouse), send(press('Enter')), send(press('End')), send(press('Home'))]).toEqual([
    ['RequestedOpen trigger-press'],
    ['PickedValues ch'], // the first that is selected in the list was highlighted
    [],
    [],
  ])
  // `values` is still ch and bn, because the pick by Enter was merely a request. The new value
  // goes to the end, not to its place in the list.
  expect(send(Msg.ClickedItem({ value: 'be', by: 'mouse' }))).toEqual(['PickedValues ch,bn,be'])
})
