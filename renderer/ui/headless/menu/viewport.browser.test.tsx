/*
 * Follows one menu with two buttons in a real browser while the pointer goes from one button to
 * the other. The scene is the id of the button at which the menu stands, or empty when it is
 * closed, so the menu's own requests drive the test.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from './menu.tsx'

const items = [{ value: 'only', label: 'Only' }]

test('a menu that moves to another button lets the old content leave', async () => {
  show(Stage, {
    draw: (scene, play) => (
      <Menu
        open={scene !== ''}
        items={items}
        triggerId={scene || undefined}
        openOnHover
        delay={0}
        onRequestedOpen={({ triggerId }) => play(triggerId!)}
        onRequestedClose={() => play('')}
      >
        {(menu) => [
          <style>
            {'[data-ending-style] { opacity: 0; transition: opacity 60s } [data-menu-viewport] { width: 200px }'}
          </style>,
          ...['one', 'two'].map((name) =>
            menu.trigger(
              <button type="button" key={name} id={name} style="margin:20px">
                {name}
              </button>,
            ),
          ),
          menu.positioner(
            <div class="vx-positioner">
              {menu.popup(
                <div class="vx-menu-popup">
                  {menu.viewport(<div>{menu.item(<div>Only in {scene}</div>, 'only')}</div>)}
                </div>,
              )}
            </div>,
          ),
        ]}
      </Menu>
    ),
  })
  const button = (name: string) => document.getElementById(name)!
  const viewport = () => document.querySelector<HTMLElement>('[data-menu-viewport]')!
  await userEvent.hover(button('one'))
  await vi.waitFor(() => expect(viewport().textContent).toBe('Only in one'))
  await userEvent.hover(button('two'))
  // The mark is set two frames after the move, when both contents are in place.
  await vi.waitFor(() => expect(viewport().querySelector('[data-previous][data-ending-style]')).not.toBeNull())
  // The old content is put in front of the new. The buttons stand side by side, so nothing follows
  // the space after "right".
  expect([viewport().textContent, viewport().dataset.activationDirection]).toEqual(['Only in oneOnly in two', 'right '])
  expect([button('one').ariaExpanded, button('two').ariaExpanded]).toEqual(['false', 'true'])
  // The transition takes 60 s so that the old content can be examined; ending it here lets the
  // viewport remove it.
  for (const animation of viewport().getAnimations({ subtree: true })) animation.finish()
  await vi.waitFor(() => expect(viewport().textContent).toBe('Only in two'))
  // The menu was opened by hovering, and this click must not close it, or the arrow key would
  // reach no item.
  await userEvent.click(button('two'))
  await userEvent.keyboard('{ArrowDown}')
  expect(document.activeElement!.textContent).toBe('Only in two')
})
