/*
 * Drives a context menu in a real browser through the ways to open it: right button, bare event,
 * keyboard and resting finger. The stage holds the open state, so the menu only asks for a change
 * and `play` draws the scene that follows. Because that takes time, results are polled for with
 * `waitFor`.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from './menu.tsx'

const items = [
  { value: 'copy', label: 'Copy' },
  { value: 'delete', label: 'Delete' },
]

function showArea() {
  show(Stage, {
    draw: (scene, play) => (
      <Menu
        open={scene === 'open'}
        items={items}
        onRequestedOpen={() => play('open')}
        onRequestedClose={() => play('')}
      >
        {(menu) => [
          <button type="button">Before</button>,
          menu.contextTrigger(<div style="position:fixed;inset:40px 0 0">A file</div>),
          menu.positioner(
            <div class="vx-positioner">
              {menu.popup(
                <div class="vx-menu-popup">
                  {items.map(({ value, label }) => menu.item(<div key={value}>{label}</div>, value))}
                </div>,
              )}
            </div>,
          ),
        ]}
      </Menu>
    ),
  })
  const area = document.querySelector<HTMLElement>('[data-menu-context]')!
  // Looked up anew at each call, since the popup is gone from the page while the menu is closed.
  const popup = () => document.querySelector<HTMLElement>('[role=menu]')
  const place = () => popup()!.parentElement!.getBoundingClientRect()
  return { area, popup, place }
}
/**
 * The coordinates count from the area's corner, not from the window's.
 */
const press = (area: HTMLElement, x: number, y: number) =>
  userEvent.click(area, { button: 'right', position: { x, y }, force: true })

test('a context menu opens at the pointer, moves with the next press and gives the focus back', async () => {
  const { area, popup, place } = showArea()
  const button = document.querySelector('button')!
  const { left, top, height } = area.getBoundingClientRect()
  await press(area, 50, 30)
  // The menu lies 2 px right of the pointer and 5 px above it: a press at 50, 30 puts its corner
  // at 52, 25 within the area.
  await vi.waitFor(() => expect(place()).toMatchObject({ left: left + 52, top: top + 25 }))
  await press(area, 150, 10)
  await vi.waitFor(() => expect(place()).toMatchObject({ left: left + 152, top: top + 5 }))
  // At the edge it lies over the pointer.
  await press(area, 20, height - 2)
  // The area ends at the window's bottom. With the press 2 px above that, a menu hanging down
  // would not fit, so its bottom edge is held 5 px inside.
  await vi.waitFor(() => expect(place()).toMatchObject({ left: left + 22, bottom: top + height - 5 }))
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(popup()).toBeNull())
  expect(document.activeElement).toBe(area)

  button.focus()
  // This event carries no pressed button, so no release is to be awaited.
  area.dispatchEvent(new PointerEvent('contextmenu', { bubbles: true, cancelable: true, clientX: 9, clientY: 99 }))
  await vi.waitFor(() => expect(document.activeElement).toBe(popup()?.firstElementChild))
  await userEvent.keyboard('{Enter}')
  // The button had the focus before this opening, so it gets it back, and not the area.
  await vi.waitFor(() => expect(document.activeElement).toBe(button))
})

test('the context-menu key and a finger that rests open it too', async () => {
  const { area, popup } = showArea()
  area.focus()
  await userEvent.keyboard('{Shift>}{F10}{/Shift}')
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('Copy'))
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(popup()).toBeNull())

  const touch = (type: string, clientY: number) =>
    area.dispatchEvent(
      new TouchEvent(type, {
        bubbles: true,
        touches: [new Touch({ identifier: 1, target: area, clientX: 60, clientY })],
      }),
    )
  touch('touchstart', 100)
  // 11 px is one more than a resting finger may move, so the press is called off.
  touch('touchmove', 111)
  // A menu that stays away can't be polled for: the check would pass at once. The wait must
  // outlast the 500 ms of a long press.
  await new Promise((resolve) => setTimeout(resolve, 550))
  expect(popup()).toBeNull()
  touch('touchstart', 100)
  // Exactly 10 px still counts as resting, and the timer set by the new touchstart runs on.
  touch('touchmove', 110)
  await vi.waitFor(() => expect(popup()).not.toBeNull())
})
