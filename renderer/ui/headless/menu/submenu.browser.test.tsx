/*
 * Drives nested menus in a real browser with keys and the pointer and reads the result from the
 * page. One component draws File and, within it, the menus that its items name, and keeps the open
 * names and a log in its model. The menus ask to open or close through messages, and the model
 * answers through `open`. Keys go to whatever has the focus, so the tests wait for it to settle
 * before they press the next one.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component, set, tagged } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from './menu.tsx'
import type { MenuItem, MenuParts } from './shape.ts'

interface NestedShape {
  props: { closeParentOnEsc?: boolean }
  model: { open: ReadonlyArray<string>; log: ReadonlyArray<string> }
  messages: { Opened: { name: string }; Closed: { name: string; reason: string }; Picked: { value: string } }
  events: {}
}
const Msg = tagged<NestedShape['messages']>()

/**
 * An item whose value is also a key here opens that menu, so such a value doubles as the text of
 * its trigger. Other values may repeat between menus: picking a.txt logs `picked new`.
 */
const menus: Readonly<Record<string, ReadonlyArray<MenuItem>>> = {
  File: [
    { value: 'new', label: 'New' },
    { value: 'Recent', label: 'Recent' },
    { value: 'Export', label: 'Export' },
    { value: 'quit', label: 'Quit' },
  ],
  Recent: [
    { value: 'new', label: 'a.txt' },
    { value: 'Older', label: 'Older' },
  ],
  Older: [{ value: 'b', label: 'b.txt' }],
  Export: [{ value: 'pdf', label: 'PDF' }],
}

/** A menu in which the items that are named like another menu open that. */
const Nested = component<NestedShape>('Nested', {
  init: () => ({ open: [], log: [] }),
  update: {
    Opened: (model, { name }) => set(model, { open: [...model.open, name] }),
    // Removes the name wherever it stands, so a menu that was added twice still closes. The log
    // keeps the order in which the messages arrive.
    Closed: ({ open, log }, { name, reason }) => ({
      open: open.filter((each) => each !== name),
      log: [...log, `${name} ${reason}`],
    }),
    Picked: (model, { value }) => set(model, { log: [...model.log, `picked ${value}`] }),
  },
  view: ({ model, props, send }) => {
    // `above` holds the parts of the menu around this one and is absent for File. With it, one
    // element becomes both an item of the menu above and the trigger of this menu, and
    // `parentItem` must equal that item's value.
    const draw = (name: string, above?: MenuParts) => (
      <Menu
        key={name}
        open={model.open.includes(name)}
        items={menus[name]!}
        parentItem={above && name}
        closeParentOnEsc={props.closeParentOnEsc}
        onRequestedOpen={() => send(Msg.Opened({ name }))}
        onRequestedClose={({ reason }) => send(Msg.Closed({ name, reason }))}
        onPicked={({ value }) => send(Msg.Picked({ value }))}
      >
        {(menu) => [
          above
            ? menu.submenuTrigger(above.item(<div class="vx-menu-item">{name}</div>, name))
            : menu.trigger(<button type="button">{name}</button>),
          menu.positioner(
            <div class="vx-positioner">
              {menu.popup(
                <div class="vx-menu-popup" data-testid={name}>
                  {menus[name]!.map(({ value, label }) =>
                    value in menus
                      ? draw(value, menu)
                      : menu.item(
                          <div key={value} class="vx-menu-item">
                            {label}
                          </div>,
                          value,
                        ),
                  )}
                </div>,
              )}
            </div>,
          ),
        ]}
      </Menu>
    )
    return (
      <div style="padding:20px">
        {draw('File')}
        <output>{model.log.join(', ')}</output>
      </div>
    )
  },
})

const named = (name: string) =>
  [...document.querySelectorAll<HTMLElement>('button, [role=menuitem]')].find(
    ({ textContent }) => textContent === name,
  )!
const focused = () => document.activeElement?.textContent
const log = () => document.querySelector('output')!.textContent
const openMenus = () => [...document.querySelectorAll('[aria-expanded=true]')].map(({ textContent }) => textContent)
/**
 * Retries until the open triggers match in document order; without names it waits until nothing is
 * open.
 */
const isOpen = (...names: ReadonlyArray<string>) => vi.waitFor(() => expect(openMenus()).toEqual(names))

test('keys lead into submenus and out again', async () => {
  show(Nested, {})
  named('File').focus()
  // The first ArrowDown opens File at New, the second goes on to Recent, and ArrowRight opens
  // that.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}{ArrowRight}')
  await vi.waitFor(() => expect(focused()).toBe('a.txt'))
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await vi.waitFor(() => expect(focused()).toBe('b.txt'))
  await isOpen('File', 'Recent', 'Older')
  await userEvent.keyboard('{ArrowLeft}')
  await vi.waitFor(() => expect(focused()).toBe('Older'))
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(focused()).toBe('Recent'))
  await userEvent.keyboard('{ArrowRight}')
  await vi.waitFor(() => expect(focused()).toBe('a.txt'))
  await userEvent.keyboard('{Enter}')
  await isOpen()
  await vi.waitFor(() => expect(focused()).toBe('File'))
  // A pick is logged before the closings it causes, and the inner menu closes before the outer
  // one.
  expect(log()).toBe('Older list-navigation, Recent escape-key, picked new, Recent item-press, File item-press')
})

test('Escape and Tab may close all of them', async () => {
  show(Nested, { closeParentOnEsc: true })
  named('File').focus()
  // ArrowUp opens File at its last item, Quit; the next one reaches Export.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowRight}')
  await vi.waitFor(() => expect(focused()).toBe('PDF'))
  await userEvent.keyboard('{Escape}')
  await isOpen()
  await vi.waitFor(() => expect(focused()).toBe('File'))
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowRight}')
  await vi.waitFor(() => expect(focused()).toBe('PDF'))
  // File handles Tab for its submenu as well. With Shift the browser's own move is prevented, so
  // the focus stays on the button.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await isOpen()
  expect(focused()).toBe('File')
})

test('the pointer opens a submenu, reaches it past other items, and leaves it for another', async () => {
  show(Nested, {})
  await userEvent.click(named('File'))
  await userEvent.hover(named('Recent'))
  await isOpen('File', 'Recent')
  // A missing popup gives undefined, which doesn't equal an empty list, so this waits for the
  // popup as well as for the end of its animation.
  await vi.waitFor(() => expect(document.querySelector('[data-testid=Recent]')?.getAnimations()).toEqual([]))

  const item = named('Export').getBoundingClientRect()
  const moveOver = (x: number) => {
    const at = { bubbles: true, clientX: x, clientY: item.top + 1, pointerType: 'mouse' }
    named('Export').dispatchEvent(new PointerEvent('pointermove', at))
  }
  // Leaves Recent 1 px above Export, then enters Export 5 px further right and 1 px below its top.
  // That is on the way to the submenu, so Recent stays highlighted.
  const leaving = { bubbles: true, clientX: item.right - 20, clientY: item.top - 1, pointerType: 'mouse' }
  named('Recent').dispatchEvent(new PointerEvent('pointerout', leaving))
  moveOver(item.right - 15)
  expect(named('Recent').dataset.highlighted).toBe('')
  await userEvent.hover(named('Older'))
  await isOpen('File', 'Recent', 'Older')

  // Near the left edge the pointer isn't on its way to the submenu, so Export takes over and
  // Recent closes together with Older.
  await userEvent.hover(named('Export'), { position: { x: 5, y: 15 } })
  await isOpen('File', 'Export')
  await userEvent.click(named('PDF'))
  await isOpen()
  expect(log()).toContain('picked pdf, Export item-press, File item-press')
})
