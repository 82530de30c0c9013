/*
 * Plays through the select in a real browser with real keys and clicks: choosing, form data, focus
 * and the list's place over its button. `showSelect` puts it on a stage whose scene says whether
 * it is open, and the tests read the outcome from the page.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../kit.css'
import { Select } from './select.tsx'

const items = Array.from({ length: 60 }, (_, index) => ({ value: `v${index}`, label: `Option ${index}` }))

/** A select in a form, whose owner does as it is asked. */
function showSelect() {
  // A plain variable, so a pick alone draws nothing; the new value shows when the stage draws its
  // next scene.
  let value = ''
  const { element } = show(Stage, {
    draw: (scene, play) => (
      <form style="padding:20px">
        <Select
          open={scene === 'open'}
          value={value}
          items={items}
          placeholder="Choose"
          name="choice"
          required
          onRequestedOpen={() => play('open')}
          onRequestedClose={() => play('')}
          onPicked={(picked) => {
            value = picked.value
          }}
        >
          {(select) => [
            select.label(<div>Options</div>),
            select.trigger(<button type="button">{select.value(<span />)}</button>),
            select.positioner(
              <div class="vx-positioner">
                {select.popup(
                  <div class="vx-select-popup">
                    {items.map(({ value, label }) => select.item(<div>{label}</div>, value))}
                  </div>,
                )}
              </div>,
            ),
          ]}
        </Select>
        <button type="submit">Send</button>
      </form>
    ),
  })
  const trigger = element.querySelector<HTMLElement>('[role=combobox]')!
  return { form: element.querySelector('form')!, trigger }
}
const focused = () => document.activeElement!

test('it opens with the selected option in view and holds the choice for its form', async () => {
  const { form, trigger } = showSelect()
  // Nothing is chosen yet, which a required field doesn't accept.
  expect([trigger.textContent, form.checkValidity()]).toEqual(['Choose', false])
  await userEvent.click(form.querySelector('div')!) // its label
  expect(focused()).toBe(trigger)
  // Up on the closed select starts from the end, so Enter picks the last of the options 0 to 59.
  await userEvent.keyboard('{ArrowUp}{Enter}')
  expect([focused(), trigger.textContent, form.checkValidity()]).toEqual([trigger, 'Option 59', true])
  expect([...new FormData(form)]).toEqual([['choice', 'v59']])

  await userEvent.click(trigger)
  // The option has the focus, but after opening by mouse it must not show a focus ring.
  expect([focused().textContent, focused().matches(':focus-visible')]).toEqual(['Option 59', false])
  const list = document.querySelector('[role=listbox]')!
  expect([list.getAttribute('aria-labelledby'), list.scrollTop > 0]).toEqual([form.querySelector('div')!.id, true])
  expect(form.querySelector('[role=combobox]')!.getAttribute('aria-labelledby')).toBe(form.querySelector('div')!.id)
})

test('it closes when the focus leaves it', async () => {
  const { trigger } = showSelect()
  await userEvent.click(trigger)
  // Going back from the list leads to the button itself, not to what stands before it.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  expect([trigger.ariaExpanded, focused()]).toEqual(['false', trigger])
  await userEvent.keyboard('{ArrowDown}{Tab}')
  await vi.waitFor(() => expect([trigger.ariaExpanded, focused().textContent]).toEqual(['false', 'Send']))
})

test('the list lies over the button with the selected option where it was, unless the window changes', async () => {
  const { form, trigger } = showSelect()
  const top = innerHeight / 2
  // Halfway down the window there is room on both sides of the button; near an edge the list
  // wouldn't be laid over it.
  form.style.marginTop = `${top}px`
  trigger.focus()
  await userEvent.keyboard('{ArrowDown}{End}')
  // End goes to option 59, and thirty steps up lead to 59 - 30 = 29, which has plenty of options
  // before and after it.
  for (let step = 0; step < 30; step++) await userEvent.keyboard('{ArrowUp}')
  await userEvent.keyboard('{Enter}')
  // The old list has to be gone, or the queries below could find it in place of the new one.
  await vi.waitFor(() =>
    expect([trigger.textContent, document.querySelector('[role=listbox]')]).toEqual(['Option 29', null]),
  )

  const middle = (element: Element) => {
    const { top, height } = element.getBoundingClientRect()
    return Math.round(top + height / 2)
  }
  await userEvent.click(trigger)
  const list = document.querySelector<HTMLElement>('[role=listbox]')!
  const option = document.querySelector('[aria-selected=true]')!
  // Both middles are rounded, so they may differ by a pixel though they match.
  const isOver = () => Math.abs(middle(option) - middle(trigger.querySelector('span')!)) <= 1
  await vi.waitFor(() => expect(isOver()).toBe(true))
  expect(list.dataset.side).toBe('none')

  // The place over the button was worked out for the old window, so the select closes instead of
  // following.
  dispatchEvent(new Event('resize'))
  await vi.waitFor(() => expect(trigger.ariaExpanded).toBe('false'))
})
