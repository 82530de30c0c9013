/*
 * Tests a menu with a filter field and a submenu, in a component that owns all of their state. The
 * menu reports what it wants through callbacks, these become messages, and `update` writes the
 * model from which the next view is drawn. Focus stays in the field while the highlight moves
 * among the items, so the tests look at the two separately.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { component, set, tagged } from '#platform/page/index.ts'
import { show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Menu } from './menu.tsx'

interface FilteredShape {
  props: {}
  /**
   * Menu and submenu each have a flag of their own, as each asks separately to be opened and
   * closed.
   */
  model: { open: boolean; openSub: boolean; query: string; picked: string }
  messages: {
    Wanted: { open: boolean }
    WantedSub: { open: boolean }
    Typed: { query: string }
    Picked: { value: string }
  }
  events: {}
}
const Msg = tagged<FilteredShape['messages']>()

const fruits = [
  { value: 'apple', label: 'Apple' },
  { value: 'apricot', label: 'Apricot' },
]
const more = [{ value: 'more', label: 'More fruits' }]

const Filtered = component<FilteredShape>('Filtered', {
  init: () => ({ open: false, openSub: false, query: '', picked: '' }),
  update: {
    Wanted: (model, { open }) => set(model, { open }),
    WantedSub: (model, { open }) => set(model, { openSub: open }),
    Typed: (model, { query }) => set(model, { query }),
    // Records the choice only; closing arrives as a `Wanted` message of its own.
    Picked: (model, { value }) => set(model, { picked: value }),
  },
  // The outer `items` must also name "more", or the filter could not find the submenu's trigger.
  // The same value as `parentItem` ties the submenu to that item, while "plum" belongs to the
  // inner menu's items alone.
  view: ({ model, send }) => (
    <Menu
      open={model.open}
      items={[...fruits, ...more]}
      query={model.query}
      autoHighlight
      onRequestedOpen={() => send(Msg.Wanted({ open: true }))}
      onRequestedClose={() => send(Msg.Wanted({ open: false }))}
      onRequestedQuery={(typed) => send(Msg.Typed(typed))}
      onPicked={(picked) => send(Msg.Picked(picked))}
    >
      {(menu) => [
        menu.trigger(<button type="button">Fruits {model.picked}</button>),
        menu.positioner(
          <div class="vx-positioner">
            {menu.popup(
              <div class="vx-menu-popup">
                {menu.input(<input />)}
                {menu.list(
                  <div>
                    {menu.group(
                      <div>
                        {menu.groupLabel(<h3>With A</h3>, 'a')}
                        {fruits.map(({ value, label }) => menu.item(<div key={value}>{label}</div>, value))}
                      </div>,
                      'a',
                    )}
                    <Menu
                      open={model.openSub}
                      items={[{ value: 'plum', label: 'Plum' }]}
                      parentItem="more"
                      onRequestedOpen={() => send(Msg.WantedSub({ open: true }))}
                      onRequestedClose={() => send(Msg.WantedSub({ open: false }))}
                    >
                      {(sub) => [
                        sub.submenuTrigger(menu.item(<div>More fruits</div>, 'more')),
                        sub.positioner(<div>{sub.popup(<div>{sub.item(<div>Plum</div>, 'plum')}</div>)}</div>),
                      ]}
                    </Menu>
                  </div>,
                )}
                {menu.empty(<p>No such fruit</p>)}
              </div>,
            )}
          </div>,
        ),
      ]}
    </Menu>
  ),
})

const field = () => document.querySelector('input')!
/**
 * Only visible elements count, in document order, so group labels and the empty message show up
 * beside the items.
 */
const list = () =>
  [...field().parentElement!.querySelectorAll('h3, p, [role=menuitem]')]
    .filter((element) => element.checkVisibility())
    .map(({ textContent }) => textContent)
/**
 * The field names the highlighted item by its id; `document.activeElement` would give the field
 * itself.
 */
const highlighted = () => document.getElementById(field().getAttribute('aria-activedescendant') ?? '')?.textContent

test('the filter field keeps the focus while keys choose among what it leaves', async () => {
  const { element } = show(Filtered, {})
  const button = element.querySelector('button')!
  await userEvent.click(button)
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
  await userEvent.keyboard('ap')
  // "More fruits" has no "ap" in it. The first item left is highlighted without an arrow key,
  // because of `autoHighlight`.
  expect([list(), highlighted()]).toEqual([['With A', 'Apple', 'Apricot'], 'Apple'])
  await userEvent.keyboard('x')
  expect(list()).toEqual(['No such fruit'])
  // Back at "ap" the highlight is on Apple again, so one step down makes Enter choose Apricot.
  await userEvent.keyboard('{Backspace}{ArrowDown}{Enter}')
  await vi.waitFor(() => expect(document.activeElement).toBe(button))
  expect(button.textContent).toBe('Fruits apricot')
  await userEvent.click(button)
  // Only `Typed` writes the query, so the menu itself has to ask for the empty text; the component
  // doesn't clear it on closing.
  await vi.waitFor(() => expect(field().value).toBe(''))
})

test('the arrow keys move the caret, and at the end of the text into a submenu', async () => {
  const { element } = show(Filtered, {})
  await userEvent.click(element.querySelector('button')!)
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
  // The caret now stands at 2, before the r, so that the next ArrowRight still has a character to
  // pass.
  await userEvent.keyboard('mor{ArrowLeft}')
  expect([list(), highlighted()]).toEqual([['More fruits'], 'More fruits'])
  await userEvent.keyboard('{ArrowRight}')
  // That key was spent on the caret, from 2 to 3, and the submenu stays shut.
  expect([document.activeElement, field().selectionStart]).toEqual([field(), 3])
  // At the end of the text the same key opens the highlighted item's submenu.
  await userEvent.keyboard('{ArrowRight}')
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('Plum'))
  await userEvent.keyboard('{ArrowLeft}')
  await vi.waitFor(() => expect(document.activeElement).toBe(field()))
  await userEvent.keyboard('e')
  // Both the text and the caret at 3 have outlived the visit to the submenu: at 2, the letter
  // would have made "moer".
  expect(field().value).toBe('more')
})
