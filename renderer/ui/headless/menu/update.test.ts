import { expect, test } from 'vitest'
import { obeyed } from '../overlay/obeyed.fixture.ts'
import { Menu } from './menu.tsx'
import { type MenuProps, Msg } from './shape.ts'

const items = [
  { value: 'share', label: 'Share', disabled: true },
  { value: 'pin', label: 'Pin' },
  { value: 'rename', label: 'Rename' },
  { value: 'star', label: 'Star', closeOnClick: false },
]
const menu = (props: Partial<MenuProps> = {}) => obeyed(Menu, { items, ...props })
const press = (key: string) => Msg.PressedKey({ key, rtl: false })
const mouse = Msg.PressedTrigger({ by: 'mouse' })
const release = (value: string | null, heldMs: number, outside = false) =>
  Msg.ReleasedPress({ release: { value, outside, heldMs, moved: 0 } })

test('keys open it at either end, go round, and also stop at what is disabled', () => {
  const send = menu()
  expect(send(Msg.PressedTriggerKey({ key: 'ArrowUp' }))).toEqual([
    'Highlighted star none',
    'RequestedOpen list-navigation',
  ])
  expect(send(press('ArrowDown'))).toEqual(['Highlighted share keyboard'])
  expect(send(press('Enter'))).toEqual([])
  expect(send(press('p'))).toEqual(['Highlighted pin keyboard'])
  expect([send(press(' ')), send(Msg.ReleasedSpace())]).toEqual([[], []]) // it belongs to what is being typed
  send(Msg.CompletedWaitBeforeResetTyping())
  expect([send(press(' ')), send(Msg.ReleasedSpace())]).toEqual([[], ['Picked pin', 'RequestedClose item-press']])

  const fixed = menu({ loopFocus: false })
  expect(fixed(Msg.PressedTriggerKey({ key: 'ArrowDown' }))).toEqual([
    'Highlighted pin none',
    'RequestedOpen list-navigation',
  ])
  expect([fixed(press('End')), fixed(press('ArrowDown'))]).toEqual([['Highlighted star keyboard'], []])
})

test('one press opens it, chooses and closes it, but not by accident', () => {
  const send = menu()
  expect([send(mouse), send(release('pin', 199))]).toEqual([['RequestedOpen trigger-press'], []])
  expect([send(mouse), send(mouse)]).toEqual([['RequestedClose trigger-press'], ['RequestedOpen trigger-press']])
  expect(send(release('pin', 200))).toEqual(['Picked pin', 'RequestedClose item-press'])
  expect([send(mouse), send(release(null, 50, true))]).toEqual([
    ['RequestedOpen trigger-press'],
    ['RequestedClose cancel-open'],
  ])
})

test('an item may leave it open; one that is disabled does nothing', () => {
  const send = menu()
  send(mouse)
  const click = (value: string) => send(Msg.ClickedItem({ value, by: 'mouse' }))
  expect([click('share'), click('star'), click('pin')]).toEqual([
    [],
    ['Picked star', 'Highlighted star none'],
    ['Picked pin', 'RequestedClose item-press'],
  ])
  expect(click('pin')).toEqual([])
  const disabled = menu({ disabled: true })
  expect(
    [mouse, Msg.PressedTriggerKey({ key: 'ArrowDown' }), Msg.CompletedWaitBeforeHoverOpen()].flatMap((message) =>
      disabled(message),
    ),
  ).toEqual([])
})

test('a press so soon after the pointer has opened it keeps it open', () => {
  const send = menu({ openOnHover: true })
  const hover = Msg.CompletedWaitBeforeHoverOpen()
  expect([send(hover, 1000), send(mouse, 1499)]).toEqual([['RequestedOpen trigger-hover'], []])
  expect(send(Msg.CompletedWaitBeforeHoverClose())).toEqual([]) // it now stays without the pointer
  expect(send(mouse, 1499)).toEqual(['RequestedClose trigger-press'])
  expect([send(hover, 1000), send(mouse, 1500)]).toEqual([
    ['RequestedOpen trigger-hover'],
    ['RequestedClose trigger-press'],
  ])
  expect([send(hover), send(Msg.CompletedWaitBeforeHoverClose())]).toEqual([
    ['RequestedOpen trigger-hover'],
    ['RequestedClose trigger-hover'],
  ])
})
