/*
 * Plays through the controls in a browser, with clicks and keys, and checks what is drawn, what
 * the callbacks get and what a form holds. `show` puts a control on a Stage, whose `draw` gets the
 * current value and `play` to set the next one, so a control whose value belongs to its owner can
 * be followed over several steps.
 */
import type { VNode } from 'preact'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawn, play, Stage, show } from '#platform/page/stage.fixture.tsx'
import '../kit.css'
import { installWindowFocusTracker } from '../headless/window-focus.ts'
import { Alert } from './alert.tsx'
import { CheckboxControl } from './checkbox-control.tsx'
import { DropdownMenu, overflowMenu } from './dropdown-menu.tsx'
import { Input } from './input.tsx'
import { ModalDialog } from './modal-dialog.tsx'
import { SelectControl } from './select-control.tsx'

/**
 * The `!` hides that nothing may be found; the menu test waits for just that null.
 */
const find = (selector: string) => document.querySelector<HTMLElement>(selector)!

test('coming back to the window closes nothing, whatever one presses for it', async () => {
  const closed = vi.fn()
  onTestFinished(installWindowFocusTracker())
  show(Stage, { draw: () => <ModalDialog open title="Rename" onClose={closed} /> })
  // Tells how often this press asked to close, and empties the record for the next. `open` is
  // fixed, so the dialog is there to be pressed again.
  const press = (selector: string) => {
    find(selector).click()
    return closed.mock.calls.splice(0).length
  }
  window.dispatchEvent(new Event('blur'))
  // While the window is blurred a press on the backdrop doesn't count, but the close button still
  // does.
  expect([press('.vx-dialog-backdrop'), press('.vx-dialog-close')]).toEqual([0, 1])
  window.dispatchEvent(new Event('focus'))
  // Right after the focus the backdrop is still ignored, as that press may be the one that brought
  // the window back. waitFor then presses again until it counts.
  expect(press('.vx-dialog-backdrop')).toBe(0)
  await vi.waitFor(() => expect(press('.vx-dialog-backdrop')).toBe(1))
})

test('a menu shows what its items are and tells once which was picked', async () => {
  const picked = vi.fn()
  const items = [
    { value: 'new', label: 'Newest', checked: true },
    { value: 'old', label: 'Oldest', checked: false, detail: '12', separatorBefore: true },
    { value: 'none', label: 'None', disabled: true },
  ]
  show(Stage, {
    draw: () => [
      <DropdownMenu key="a" triggerLabel="Sort" items={items} onPicked={({ value }) => picked(value)} />,
      overflowMenu({ key: 'b', label: 'More', items, onPick: picked }),
    ],
  })
  for (const button of document.querySelectorAll('button')) {
    await userEvent.click(button)
    const drawn = [...document.querySelectorAll('[role^=menuitem], [role=separator]')]
    // The empty text is the separator. `None` has no `checked`, so it goes without `aria-checked`,
    // unlike `Oldest` with its false.
    expect(drawn.map((item) => [item.textContent, item.ariaChecked])).toEqual([
      ['Newest', 'true'],
      ['', null],
      ['Oldest12', 'false'],
      ['None', null],
    ])
    // Forced, as the click would otherwise wait for the item to be enabled. It must neither pick
    // nor close, or the next click would have no target.
    await userEvent.click(drawn[3]!, { force: true })
    await userEvent.click(drawn[2]!)
    expect([picked.mock.calls.splice(0), button.ariaExpanded]).toEqual([[['old']], 'false'])
    // The popup may outlast the change of `aria-expanded`; without this wait the next round could
    // find the items of both menus.
    await vi.waitFor(() => expect(find('.vx-menu-popup')).toBeNull())
  }
  expect([...document.querySelectorAll('button')].map((button) => button.ariaLabel ?? button.textContent)).toEqual([
    'Sort',
    'More',
  ])
})

test('a select shows the choice whose value is empty, too', async () => {
  const items = [
    { value: '', label: 'All' },
    { value: 'a', label: 'One' },
  ]
  show(Stage, { draw: () => <SelectControl value="" items={items} onPicked={() => {}} /> })
  // An empty string is falsy, yet here it is the value of a choice and must not pass for nothing
  // chosen.
  expect(find('[role=combobox]').textContent).toBe('All')
  await userEvent.click(find('[role=combobox]'))
  expect(document.querySelector('[aria-selected=true]')?.textContent).toBe('All')
})

test('a select tells of every choice, also of the same again', async () => {
  const picked = vi.fn()
  const items = [{ value: 'a', label: 'A' }]
  show(Stage, { draw: () => <SelectControl value="a" items={items} onPicked={({ value }) => picked(value)} /> })
  await userEvent.click(find('button'))
  await userEvent.click(find('[role=option]'))
  // The value is `a` already, but picking it still calls back once and closes the list.
  expect([picked.mock.calls, find('button').ariaExpanded]).toEqual([[['a']], 'false'])
})

test('a field leaves keys to the browser that its owner does not act on', async () => {
  const { element } = show(Stage, {
    draw: (value, play) => (
      <Input value={value} clearable onInput={play} onClear={() => play('')} onKeyDown={({ key }) => key === 'x'} />
    ),
  })
  expect(element.querySelector('button')).toBeNull()
  await userEvent.type(find('input'), 'axb')
  // `onKeyDown` returns true for `x`, which keeps it from the field; for `a` and `b` it returns
  // false and the browser types them.
  expect(find('input')).toHaveProperty('value', 'ab')
  await userEvent.click(find('button'))
  expect(element.querySelector('button')).toBeNull()
  // The field isn't clicked again, so this works only if clearing leaves the focus in it.
  await userEvent.keyboard('c')
  expect(find('input')).toHaveProperty('value', 'c')
})

test('a checkbox is ticked by the space bar and by its label, and a form gets it', async () => {
  const { element, send } = show(Stage, {
    draw: (scene, play) => (
      <form>
        <CheckboxControl
          checked={scene === 'on'}
          indeterminate={scene === 'some'}
          readOnly={scene === 'fixed'}
          name="tests"
          label="Run the tests"
          onCheckedChange={(checked) => play(checked ? 'on' : 'off')}
        />
      </form>
    ),
  })
  // A form leaves out a box that isn't ticked, so there is no entry then; `on` is what a ticked
  // one sends without a `value`.
  const state = () => [find('button').ariaChecked, ...new FormData(element.querySelector('form')!).entries()]
  await userEvent.click(find('.vx-checkbox-label'))
  expect(state()).toEqual(['true', ['tests', 'on']])
  find('button').focus()
  await userEvent.keyboard('{Enter}')
  expect(state()).toEqual(['true', ['tests', 'on']])
  await userEvent.keyboard(' ')
  expect(state()).toEqual(['false'])
  for (const [scene, expected] of [
    ['some', 'mixed'],
    ['fixed', 'false'],
  ] as const) {
    send(play(scene))
    await drawn()
    expect(state()).toEqual([expected])
  }
  // The scene is still `fixed`; a click that got through would play `on` and show as `true`.
  await userEvent.click(find('button'))
  expect(state()).toEqual(['false'])
})

test('only an alert about a danger interrupts', () => {
  const role = (alert: VNode) => show(Stage, { draw: () => alert }).element.firstElementChild!.role
  expect([role(<Alert title="Slow" />), role(<Alert title="Full" color="danger" />)]).toEqual(['status', 'alert'])
})
