/*
 * Runs a real menu in the browser and checks after each step whether it is open and, mostly, where
 * the focus lies. Each test calls `showMenu` first: the stage plays the owner, so a request to
 * open or close becomes another scene, and the scene decides the `open` prop. The helpers search
 * the document afresh on each call, so they tell the state at that moment.
 */
import type { ComponentProps } from 'preact'
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from './menu.tsx'

const items = [
  { value: 'pin', label: 'Pin' },
  { value: 'rename', label: 'Rename' },
]

/** A menu between two buttons, whose owner does as it is asked. */
function showMenu(props: Omit<Partial<ComponentProps<typeof Menu>>, 'children'> = {}) {
  // Returned while still empty; `onPicked` pushes into the same array later, so a test must
  // compare it after its steps.
  const picked: Array<string> = []
  show(Stage, {
    draw: (scene, play) => (
      <div style="display:flex;gap:40px;padding:20px">
        <button type="button">Before</button>
        <Menu
          {...props}
          open={scene === 'open'}
          items={items}
          onRequestedOpen={() => play('open')}
          onRequestedClose={() => play('')}
          onPicked={({ value }) => picked.push(value)}
        >
          {(menu) => [
            menu.trigger(<button type="button">Menu</button>),
            menu.positioner(
              <div class="vx-positioner">
                {menu.popup(
                  <div class="vx-menu-popup">
                    {items.map(({ value, label }) => menu.item(<div>{label}</div>, value))}
                  </div>,
                )}
              </div>,
            ),
          ]}
        </Menu>
        <button type="button">Behind</button>
      </div>
    ),
  })
  return picked
}

/**
 * The text has to match exactly. The popup is not among the candidates, although its text contains
 * that of its items.
 */
const named = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('button, [role=menuitem]')].find(
    ({ textContent }) => textContent === name,
  )!
/**
 * When the popup itself has the focus, this gives all labels in a row: `PinRename`.
 */
const focused = () => document.activeElement!.textContent
const isOpen = () => named('Menu').ariaExpanded === 'true'
const hasRing = () => document.activeElement!.matches(':focus-visible')

test('Tab leads from the button on, as if the menu were not there', async () => {
  showMenu()
  await userEvent.click(named('Menu'))
  // A click highlights no item, so the focus rests on the popup; the arrow key then moves it to
  // the first item.
  expect([isOpen(), focused(), hasRing()]).toEqual([true, 'PinRename', false])
  await userEvent.keyboard('{ArrowDown}')
  expect([focused(), hasRing()]).toEqual(['Pin', true])
  await userEvent.keyboard('{Tab}')
  expect([isOpen(), focused()]).toEqual([false, 'Behind'])
  // Shift+Tab leads from `Behind` back to the button, where ArrowUp opens the menu from its end.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{ArrowUp}')
  expect([isOpen(), focused()]).toEqual([true, 'Rename'])
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect([isOpen(), focused()]).toEqual([false, 'Menu'])
})

test('a key that is held too long does only one thing', async () => {
  const picked = showMenu()
  named('Menu').focus()
  // Three keydowns, then one release. The first opens the menu with `Pin` highlighted; the repeats
  // must not pick it.
  await userEvent.keyboard('{Enter>3/}')
  expect([picked, isOpen(), focused()]).toEqual([[], true, 'Pin'])
  await userEvent.keyboard('{Enter>3/}')
  expect([picked, isOpen(), focused()]).toEqual([['pin'], false, 'Menu'])
})

test('the focus follows the pointer and goes back to the button after a choice', async () => {
  const picked = showMenu()
  await userEvent.click(named('Menu'))
  await userEvent.hover(named('Rename'))
  expect([focused(), hasRing()]).toEqual(['Rename', false])
  await userEvent.click(named('Rename'))
  expect([picked, isOpen(), focused(), hasRing()]).toEqual([['rename'], false, 'Menu', false])
})

test('a press beside it only closes it', async () => {
  showMenu()
  await userEvent.click(named('Menu'))
  // Something lies over the button while the menu is open, so `force` skips the check that it can
  // be clicked.
  await userEvent.click(named('Behind'), { force: true })
  expect([isOpen(), focused()]).toEqual([false, 'Menu'])
  await userEvent.click(named('Menu'))
  await userEvent.click(named('Menu')) // it can be reached through the blocker
  expect(isOpen()).toBe(false)
})

test('opened by a resting pointer, it stays while that is on its way to it', async () => {
  // The offset leaves a gap of 30 px between button and popup, in which the pointer can be on its
  // way.
  showMenu({ openOnHover: true, delay: 0, sideOffset: 30 })
  const { left, bottom } = named('Menu').getBoundingClientRect()
  const move = (x: number, y: number) => {
    const target = document.elementFromPoint(x, y)!
    target.dispatchEvent(new PointerEvent('pointermove', { bubbles: true, clientX: x, clientY: y }))
  }
  await userEvent.hover(named('Menu'))
  await vi.waitFor(() => expect(isOpen()).toBe(true))
  // Opening by hover must not take the focus.
  expect(document.activeElement).toBe(document.body)
  const leaving = { bubbles: true, clientX: left + 10, clientY: bottom }
  named('Menu').dispatchEvent(new PointerEvent('pointerout', leaving))
  // Halfway down the gap, and only 2 px aside from where the pointer left the button.
  move(left + 12, bottom + 15)
  // That nothing happens can't be polled for, so a wrong close gets 20 ms to show itself.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(isOpen()).toBe(true)
  // Far to the side, off the way to the popup, this counts as leaving.
  move(left + 300, bottom + 15)
  await vi.waitFor(() => expect(isOpen()).toBe(false))
})
