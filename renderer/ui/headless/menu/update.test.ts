/*
 * Checks what a menu decides, without a page: the tests send it messages and compare its reports,
 * each a text of a name and its values. A menu keeps its state between messages and has its
 * requests to open and close granted, so the order of the lines matters. The second argument of
 * `send` is the time in milliseconds, which lets a test stand right beside a time limit without
 * waiting.
 */
import { expect, test } from 'vitest'
import type { Inputs } from '#platform/page/index.ts'
import { obeyed } from '../overlay/obeyed.fixture.ts'
import { Menu } from './menu.tsx'
import { type MenuAbove, type MenuShape, Msg } from './shape.ts'

/**
 * Share is disabled and comes first: opening with ArrowDown skips it and starts at Pin, while the
 * arrow keys do stop at it afterwards.
 */
const items = [
  { value: 'share', label: 'Share', disabled: true },
  { value: 'pin', label: 'Pin' },
  { value: 'rename', label: 'Rename' },
  { value: 'star', label: 'Star', closeOnClick: false },
]
const menu = (props: Partial<Omit<Inputs<MenuShape>, 'open' | 'children'>> = {}) =>
  obeyed(Menu, { items, above: null, ...props })
const press = (key: string) => Msg.PressedKey({ key, rtl: false })
const mouse = Msg.PressedTrigger({ triggerId: 'more', by: 'mouse' })
const release = (value: string | null, heldMs: number, outside = false) =>
  Msg.ReleasedPress({ release: { value, outside, heldMs, moved: 0 } })

test('keys open it at either end, go round, and also stop at what is disabled', () => {
  const send = menu()
  expect(send(Msg.PressedTriggerKey({ triggerId: 'more', key: 'ArrowUp' }))).toEqual([
    'Highlighted star none',
    'RequestedOpen list-navigation more',
  ])
  expect(send(press('ArrowDown'))).toEqual(['Highlighted share keyboard'])
  expect(send(press('Enter'))).toEqual([])
  expect(send(press('p'))).toEqual(['Highlighted pin keyboard'])
  expect([send(press(' ')), send(Msg.ReleasedSpace())]).toEqual([[], []]) // it belongs to what is being typed
  // Until this message, Space counts as part of the typed text. Afterwards it picks, though not
  // before the key comes up.
  send(Msg.CompletedWaitBeforeResetTyping())
  expect([send(press(' ')), send(Msg.ReleasedSpace())]).toEqual([[], ['Picked pin', 'RequestedClose item-press']])

  const fixed = menu({ loopFocus: false })
  expect(fixed(Msg.PressedTriggerKey({ triggerId: 'more', key: 'ArrowDown' }))).toEqual([
    'Highlighted pin none',
    'RequestedOpen list-navigation more',
  ])
  expect([fixed(press('End')), fixed(press('ArrowDown'))]).toEqual([['Highlighted star keyboard'], []])
})

test('one press opens it, chooses and closes it, but not by accident', () => {
  const send = menu()
  // Held for 199 ms, the press still counts as the one that opened the menu; at 200 ms, as below,
  // it chooses the item.
  expect([send(mouse), send(release('pin', 199))]).toEqual([['RequestedOpen trigger-press more'], []])
  expect([send(mouse), send(mouse)]).toEqual([['RequestedClose trigger-press'], ['RequestedOpen trigger-press more']])
  expect(send(release('pin', 200))).toEqual(['Picked pin', 'RequestedClose item-press'])
  // Let go outside, a press of just 50 ms closes it: the limit for choosing doesn't apply there.
  expect([send(mouse), send(release(null, 50, true))]).toEqual([
    ['RequestedOpen trigger-press more'],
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
    [mouse, Msg.PressedTriggerKey({ triggerId: 'more', key: 'ArrowDown' }), Msg.CompletedWaitBeforeHoverOpen()].flatMap(
      (message) => disabled(message),
    ),
  ).toEqual([])
})

test('a press so soon after the pointer has opened it keeps it open', () => {
  const send = menu({ openOnHover: true })
  const hover = (now = 0) => {
    send(Msg.EnteredTrigger({ trigger: { id: 'more', delay: 0, closeDelay: 0 } }))
    return send(Msg.CompletedWaitBeforeHoverOpen(), now)
  }
  // After 499 ms the press is taken as meant to open. It reports nothing but turns the reason from
  // hovering into a press, so the end of the hover wait no longer closes the menu, and another
  // press at the same moment does.
  expect([hover(1000), send(mouse, 1499)]).toEqual([['RequestedOpen trigger-hover more'], []])
  expect(send(Msg.CompletedWaitBeforeHoverClose())).toEqual([]) // it now stays without the pointer
  expect(send(mouse, 1499)).toEqual(['RequestedClose trigger-press'])
  // Here exactly 500 ms have passed, which is no longer below the limit.
  expect([hover(1000), send(mouse, 1500)]).toEqual([
    ['RequestedOpen trigger-hover more'],
    ['RequestedClose trigger-press'],
  ])
  expect([hover(), send(Msg.CompletedWaitBeforeHoverClose())]).toEqual([
    ['RequestedOpen trigger-hover more'],
    ['RequestedClose trigger-hover'],
  ])
})

test('another button moves the open menu there', () => {
  const send = menu({ openOnHover: true })
  const other = Msg.PressedTrigger({ triggerId: 'other', by: 'mouse' })
  const enter = Msg.EnteredTrigger({ trigger: { id: 'more', delay: 100, closeDelay: 0 } })
  expect([mouse, other, other].map((message) => send(message))).toEqual([
    ['RequestedOpen trigger-press more'],
    ['RequestedOpen trigger-press other'],
    ['RequestedClose trigger-press'],
  ])
  // Entering another button moves an open menu at once, without the delay of 100 ms. Entering it
  // again changes nothing, as the menu already stands there.
  expect([other, enter, enter].map((message) => send(message))).toEqual([
    ['RequestedOpen trigger-press other'],
    ['RequestedOpen trigger-hover more'],
    [],
  ])
})

test('checkboxes and radio items say what they should become, and leave it open', () => {
  const send = menu({
    items: [
      { value: 'wrap', label: 'Wrap lines', kind: 'checkbox', checked: true },
      { value: 'dark', label: 'Dark', kind: 'radio', checked: true },
      { value: 'help', label: 'Help', kind: 'link' },
      { value: 'lock', label: 'Lock', kind: 'checkbox', closeOnClick: true },
    ],
  })
  send(mouse)
  expect(send(release('help', 500))).toEqual([]) // only a click follows a link
  // A checkbox reports the opposite of `checked`, and Lock, which has none, becomes true. A radio
  // item stays true when it is picked again, and a link reports no such value.
  expect(['wrap', 'dark', 'help', 'lock'].map((value) => send(Msg.ClickedItem({ value, by: 'mouse' })))).toEqual([
    ['Picked wrap false', 'Highlighted wrap none'],
    ['Picked dark true', 'Highlighted dark none'],
    ['Picked help', 'Highlighted help none'],
    ['Picked lock true', 'RequestedClose item-press'],
  ])
})

test('keys move among the items that the filter leaves', () => {
  // The query is matched without its outer spaces, without regard to case, and within words too,
  // which leaves Pin and Spin.
  const send = menu({ query: ' PI ', autoHighlight: true, items: [...items, { value: 'spin', label: 'Spin' }] })
  expect(send(Msg.PressedTriggerKey({ triggerId: 'more', key: 'ArrowDown' }))[0]).toBe('Highlighted pin none')
  expect([send(press('ArrowDown')), send(press('ArrowDown'))]).toEqual([
    ['Highlighted spin keyboard'],
    ['Highlighted pin keyboard'],
  ])
  expect(send(Msg.PointedAt({ value: null }))).toEqual([])
  // `re` finds Share by its end, disabled as it is; `x` finds nothing, so the highlight goes.
  expect(['re', 'x', ''].map((text) => send(Msg.ChangedInput({ text })))).toEqual([
    ['Highlighted share none', 'RequestedQuery re input-change'],
    ['Highlighted  none', 'RequestedQuery x input-change'],
    ['RequestedQuery  input-clear'],
  ])
  send(Msg.ShowedPopup())
  send(Msg.PressedEscape())
  // The request to empty the query comes when the closing transition ends, after `Settled`.
  expect(send(Msg.FinishedTransition({ open: false }))).toEqual(['Settled false', 'RequestedQuery  none'])

  // With `filter` null the menu leaves the items as they are, so Share is there although it
  // doesn't match.
  const byOwner = menu({ query: 'nothing', filter: null, autoHighlight: 'always' })
  expect(byOwner(mouse)[0]).toBe('Highlighted share none')
})

test('a submenu belongs to an item, which then only opens that', () => {
  const top = menu()
  top(mouse)
  top(Msg.PointedAt({ value: 'pin' }))
  top(Msg.ChangedSubmenus({ submenus: [{ item: 'pin', open: true }] }))
  // An open submenu keeps its item highlighted when the pointer goes, and a click on that item
  // picks nothing.
  expect([top(Msg.ClickedItem({ value: 'pin', by: 'mouse' })), top(Msg.PointedAt({ value: null }))]).toEqual([[], []])

  const above: MenuAbove = {
    open: true,
    closeReason: null,
    active: 'pin',
    orientation: 'vertical',
    topLayer: true,
    disabled: false,
    disabledItems: ['share'],
  }
  const sub = menu({ above, parentItem: 'pin' })
  const inwards = Msg.PressedTriggerKey({ triggerId: 'item', key: 'ArrowRight' })
  // Pin is here the submenu's own first enabled item, not the item that it hangs from.
  expect([sub(inwards), sub(press('ArrowLeft'))]).toEqual([
    ['Highlighted pin none', 'RequestedOpen list-navigation item'],
    ['RequestedClose list-navigation'],
  ])
  // Share is among the `disabledItems` of the menu above, so its submenu doesn't open.
  expect(menu({ above, parentItem: 'share' })(inwards)).toEqual([])
})

test('a context menu takes its time with what the press does that has opened it', () => {
  const send = menu()
  const point = { x: 9, y: 9, width: 0, height: 0 }
  const ask = (by: 'mouse' | 'touch' | 'keyboard', now: number) =>
    send(Msg.PressedContextTrigger({ triggerId: 'row', by, point: by === 'keyboard' ? null : point }), now)
  const letGo = Msg.ReleasedContextPointer({ outside: true })
  // Let go outside after 499 ms, the press leaves the menu open; after 500 ms it closes it.
  expect([ask('mouse', 0), send(letGo, 499), send(letGo, 500)]).toEqual([
    ['RequestedOpen trigger-press row'],
    [],
    ['RequestedClose cancel-open'],
  ])
  expect([ask('keyboard', 1000), ask('keyboard', 1499)]).toEqual([
    ['Highlighted pin none', 'RequestedOpen trigger-press row'],
    [], // the browser's own event for the same key
  ])
  // The menu is still open, but 1000 ms old, so this touch is no echo: it opens the menu anew and
  // clears the highlight. 400 ms later a touch outside is still ignored.
  expect([ask('touch', 2000), send(Msg.PressedOutside({ by: 'touch' }), 2400)]).toEqual([
    ['Highlighted  none', 'RequestedOpen trigger-press row'],
    [], // the finger comes up
  ])
})
